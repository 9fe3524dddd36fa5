/*
 * Passes the ClassInfo addresses of the extra components and assets to RegisterClasses, in three
 * calls that run one after the other.
 */
#include "engine_extras/classes.h"

#include "engine_extras/input.h"
#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/figure.h"
#include "engine_extras/looks/light.h"
#include "engine_extras/looks/particle_system.h"
#include "engine_extras/looks/poses.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/looks/terrain.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/physics/rigidbody_2d.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/sprite.h"
#include "engine_extras/screen/text_label.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"

namespace tessary::engine {

// A new class needs its header above and its Class() in one of these lists, or this function
// leaves it out.
void RegisterExtraClasses() {
    RegisterClasses({&Camera::Class(), &Light::Class(), &Terrain::Class(), &ParticleSystem::Class(), &Figure::Class()});
    RegisterClasses({&Animator::Class(), &Poses::Class(), &Material::Class(), &Renderer::Class(), &Collider::Class(),
                     &Body::Class(), &Rigidbody::Class(), &Rigidbody2D::Class(), &Rectangle::Class(),
                     &TextLabel::Class()});
    // InputSettings is listed although it is an asset, because the file "settings/input" names it
    // in "class". Its Class() returns a function-local static, so the address stays valid after
    // this call and is the same each time.
    RegisterClasses({&Sprite::Class(), &Image::Class(), &Slider::Class(), &CanvasGroup::Class(), &Rows::Class(),
                     &Control::Class(), &Button::Class(), &Toggle::Class(), &ToggleGroup::Class(), &TextField::Class(),
                     &EventSystem::Class(), &AudioClip::Class(), &AudioSource::Class(), &InputSettings::Class()});
}

}  // namespace tessary::engine
