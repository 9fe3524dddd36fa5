/*
 * Checks that an object instantiated from content files can be read and changed while it is still
 * inactive, and that those changes hold once it is switched on. The fixture writes a template, a
 * second object that builds on it and the assets they name, then restarts the engine. The test
 * first reads the merged values from the inactive copy, then alters a parameter, a material and
 * the body's motion. Only after that does it activate the copy, so the later expectations are sums
 * over the earlier changes.
 */
#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/physics.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/physics/rigidbody_2d.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/text_label.h"
#include "packages/animals/animal_controller.h"
#include "packages/classes.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

class CreatureTemplate : public EngineTest {
protected:
    CreatureTemplate() {
        RegisterPackageClasses();
        WriteContent("Moss", R"({"class": "OrvelEngine.Material", "shader": "Toy", "floats": {"_Wet": 0.5},
            "mainTextureOffset": "0,1", "keywords": ["_EMISSION"]})");
        WriteContent("Hops", R"({"class": "OrvelEngine.Poses",
            "all": [{"state": 1, "swings": [{"part": "*", "shift": "0,0.34,0", "perSecond": 2}]}]})");
        // The root is inactive, so copies start inactive too. Gravity is off so that only the
        // test's own calls move the body. The trigger's target path starts with this template's
        // name, yet it must lead to the child of whichever copy holds the trigger.
        WriteContent("Creature", R"({"name": "Creature", "active": false, "components": [
            {"class": "OrvelEngine.Animator", "poses": "Hops",
             "parameters": {"integers": {"State": 1}, "floats": {"Vertical": 0}, "bools": {"Grounded": false}}},
            {"class": "OrvelEngine.AnimalController", "Grounded": true, "enabled": false},
            {"class": "OrvelEngine.Rigidbody", "usesGravity": false, "mass": 2, "interpolation": "Interpolate"},
            {"class": "OrvelEngine.Collider", "shape": "Capsule", "size": "1,2,1"},
            {"class": "OrvelEngine.Renderer", "mesh": "sphere", "materials": ["Moss"]}],
          "children": [
            {"name": "Name", "components": [
              {"class": "OrvelEngine.Rectangle", "size": "80,20"}, {"class": "OrvelEngine.TextLabel", "text": " Sprig "}]},
            {"name": "Nose", "components": [
              {"class": "OrvelEngine.Rigidbody2D", "bodyType": "Kinematic"},
              {"class": "OrvelEngine.Collider", "isTrigger": true,
               "onEntered": [{"target": "Creature/Name", "method": "SetActive", "argument": false}]}]}]})");
        // Overrides only what differs: Vertical 0.5 replaces the template's 0, Turn is added, and
        // State keeps its 1.
        WriteContent("Sprig", R"({"name": "Sprig", "template": "Creature", "components": [
            {"class": "OrvelEngine.Animator", "parameters": {"floats": {"Vertical": 0.5, "Turn": 2}}}]})");
        Restart();
    }
};

TEST_F(CreatureTemplate, ACopyIsUsableBeforeItWakes) {
    const Ref<SceneObject> source = engine->assets.Load<SceneObject>("Sprig");
    ASSERT_THAT(console, testing::IsEmpty());
    SceneObject& copy = Instantiate(source);
    Animator& animator = *copy.Get<Animator>();
    EXPECT_EQ(animator.Get<float>(HashName("Vertical")), 0.5f);
    EXPECT_EQ(animator.Get<float>(HashName("Turn")), 2);
    EXPECT_EQ(animator.poses->all.at(0).swings.at(0).perSecond, 2);
    EXPECT_TRUE(AnimalController::Class().FindMember("Grounded")->Get<bool>(*copy.Get<AnimalController>()));
    // The controller's field Grounded is true while the animator's parameter of the same name is
    // false, so mixing up the two would show here.
    EXPECT_FALSE(copy.Get<AnimalController>()->IsEnabled() || animator.Get<bool>(HashName("Grounded")));
    SceneObject& name = copy.GetTransform().Find("Name")->GetObject();
    EXPECT_EQ(name.Get<TextLabel>()->text, " Sprig ");
    EXPECT_EQ(name.Get<Rectangle>()->size, Vector2(80, 20));
    EXPECT_EQ(copy.Get<Rigidbody2D>(Where::Children, Inactive::Include)->bodyType, BodyType::Kinematic);

    // The pointer is compared again after activation: waking must neither move the parameter nor
    // set it back.
    int32_t* const state = animator.Find<int32_t>(HashName("State"));
    ++*state;
    copy.Get<Renderer>()->OwnMaterial(0).floats.at("_Wet") *= 2;
    // Both calls come before any physics exists, so they have to be kept until the first step.
    copy.Get<Rigidbody>()->MovePosition({0, 7, 0});
    copy.Get<Rigidbody>()->AddForce({100, 0, 0});
    RunFrames(1, 0.1);
    EXPECT_EQ(engine->Find<Physics>(), nullptr);

    copy.SetActive(true);
    RunFrames(1, 0.02);
    EXPECT_EQ(animator.Find<int32_t>(HashName("State")), state);
    EXPECT_EQ(*state, 2);
    // The copy counted from 1 to 2, but the loaded source must still hold 1.
    EXPECT_EQ(source->Get<Animator>()->Get<int32_t>(HashName("State")), 1);
    EXPECT_EQ(copy.Get<Renderer>()->ShownMaterial(0)->floats.at("_Wet"), 1);
    EXPECT_FLOAT_EQ(copy.GetTransform().Position().y, 7);
    // Force 100 on mass 2 for one step of 0.02 s gives 100 / 2 * 0.02 = 1.
    EXPECT_FLOAT_EQ(copy.Get<Rigidbody>()->Velocity().x, 1);
    RunFrames(1, 0.02);
    EXPECT_FALSE(name.IsActiveSelf()) << "the nose, a body of its own, touches the capsule";
    EXPECT_THAT(console, testing::IsEmpty());
}

}  // namespace
}  // namespace tessary::engine
