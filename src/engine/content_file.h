#pragma once

#include <string>
#include <vector>

#include "engine/scene_object.h"
#include "engine/value_type.h"

namespace tessary::engine {

/// Loads one content file into an asset or into scene objects. An asset is written as {"class": "Recipe", "energy": 3},
/// a scene as {"objects": [...]}, and a template as a single object:
///
///     {"name": "Pen", "tag": "Home", "position": "0,0,5", "angles": "0,90,0",
///      "components": [{"class": "Gate", "width": 2, "opensFor": "Pen/Lamb"}],
///      "children": [{"name": "Lamb", "template": "creatures/Lamb", "active": false}]}
///
/// A component entry modifies the existing component if that came with the template or is required by another
/// component; otherwise it adds one. Likewise, a child {"part": "Head/Ear", ...} modifies the template's object at that
/// path. See value_type.h for how values and references are written. Errors are thrown as ContentExceptions that name
/// the file, object, component and field.
class ContentFile final : public ContentReader {
public:
    ContentFile(Lifecycle& lifecycle, const std::string& file);

    /// Returns the class of the asset, or null if the file holds objects.
    const ClassInfo* AssetClass() const;
    void LoadAsset(Asset& asset) const;

    /// Creates the objects of a scene, or the one of a template, with their components. They belong to no scene and run
    /// no callbacks. LoadObjects then sets their values; other files can refer to them before that. If either fails, no
    /// object remains.
    std::vector<Ref<SceneObject>> CreateScene();
    Ref<SceneObject> CreateTemplate();
    void LoadObjects();

    Object* Find(const Json& json, const Wanted& wanted) const override;

private:
    /// An object or component, and its JSON in the file.
    struct Entry {
        /// Whether the path leads to or through the object.
        bool IsOn(std::string_view path) const;

        std::string objectPath;
        Ref<Object> target;
        const Json* json;
    };

    template <class Work>
    void InFile(Work work) const;
    void CreateObject(const Json& json, SceneObject* parent, std::string path);
    void CreateComponents(SceneObject& object, const Json& json, const std::string& path);
    Ref<Object> FindObject(std::string_view path) const;
    /// Returns the part of the path that two objects of the file have, because a copy has kept its name, or "".
    std::string_view AmbiguousPart(std::string_view path) const;
    /// Whether a setter has destroyed that object of the file, one above it or one of its components.
    bool HasLost(std::string_view path) const;
    /// Returns the message for a name in the file that cannot be resolved.
    std::string Missing(std::string_view kind, std::string_view path) const;

    Lifecycle& lifecycle_;
    CallbackScope scope_;  ///< for setters and OnAfterDeserialize
    std::string file_;
    std::shared_ptr<const Json> json_;
    std::vector<Ref<SceneObject>> roots_;
    std::vector<Entry> entries_;
};

}  // namespace tessary::engine
