/*
 * Turns the JSON of one content file into an asset or into scene objects. Objects take two passes:
 * the first creates them with their components and records each one with its JSON in entries_, and
 * LoadObjects then sets the values in the same order. A reference can therefore name an object
 * that comes later in the file. Find resolves references against roots_ or the engine's assets,
 * and uses entries_ to tell destroyed or ambiguous targets from wrong names. Work that can fail
 * runs in InFile, which destroys the roots on an error.
 */
#include "engine/content_file.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <set>

#include "engine/class_info.h"
#include "engine/engine.h"
#include "engine/lifecycle.h"
#include "foundation/files.h"

namespace tessary::engine {
namespace {

// Returns "" for a missing member and for JSON that is not an object, so callers treat absent and
// empty alike.
std::string ReadText(const Json& json, const char* name) {
    std::string text;
    if (json.is_object() && json.contains(name)) ReadJson(json[name], text);
    return text;
}

const ClassInfo& FindRegistered(const std::string& name) {
    if (const ClassInfo* const info = FindClass(name)) return *info;
    throw ContentException("no class of this name is registered");
}

/// Loads the placement or the structure of an object. Everything else is a described member.
void LoadObjectMember(SceneObject& object, const std::string& name, const Json& json, const ContentReader& reader) {
    // CreateObject and CreateComponents have already used these, so they must not reach LoadMember
    // as fields.
    if (name == "components" || name == "children" || name == "template" || name == "part") return;
    if (name != "position" && name != "angles" && name != "scale")
        return LoadMember(&object, SceneObject::Class(), name, json, reader);
    Transform& transform = object.GetTransform();
    Vector3 vector;
    // These three bypass LoadMember, so the field's name is added to errors here.
    LoadAt("field", name, [&] { ReadJson(json, vector); });
    if (name == "position") transform.SetLocalPosition(vector);
    if (name == "angles") transform.SetLocalRotation(FromEulerAngles(vector));
    if (name == "scale") transform.SetLocalScale(vector);
}

}  // namespace

ContentFile::ContentFile(Lifecycle& lifecycle, const std::string& file)
    : lifecycle_(lifecycle), scope_(lifecycle), file_(file) {
    InFile([&] { json_ = std::make_shared<Json>(TessaryJson::DeserializeObject(ReadFile(file))); });
}

template <class Work>
void ContentFile::InFile(Work work) const {
    try {
        work();
    } catch (...) {
        for (const Ref<SceneObject>& root : roots_) DestroyNow(root);
        // An error that already names a file keeps that file: a fault inside a template is
        // reported there, not in the scene that uses it.
        throw ContentException::InFile(file_, *CurrentException());
    }
}

const ClassInfo* ContentFile::AssetClass() const {
    const std::string name = ReadText(*json_, "class");
    const ClassInfo* info = nullptr;
    // An unregistered class is an error, while null means that the file names no class.
    if (!name.empty()) InFile([&] { LoadAt("class", name, [&] { info = &FindRegistered(name); }); });
    return info;
}

void ContentFile::LoadAsset(Asset& asset) const {
    InFile([&] { LoadMembers(&asset, asset.GetClass(), *json_, *this); });
}

std::vector<Ref<SceneObject>> ContentFile::CreateScene() {
    InFile([&] {
        if (!json_->is_object() || !json_->contains("objects")) throw ContentException("a scene must have \"objects\"");
        ForEachElement((*json_)["objects"], [&](const Json& json) { CreateObject(json, {}, {}); });
    });
    return roots_;
}

Ref<SceneObject> ContentFile::CreateTemplate() {
    InFile([&] { CreateObject(*json_, {}, {}); });
    // Without a parent, CreateObject either adds one root or throws, so there is a first element.
    return roots_.front();
}

void ContentFile::CreateObject(const Json& json, SceneObject* parent, std::string path) {
    const std::string name = ReadText(json, "name"), source = ReadText(json, "template");
    const std::string part = ReadText(json, "part");
    Ref<SceneObject> object;
    // The path grows from the parent's: "Pen/" with the name "Lamb" gives "Pen/Lamb", and with the
    // part "Head/Ear" it gives "Pen/Head/Ear".
    path += part.empty() ? name : part;
    LoadAt("object", path, [&] {
        if (!part.empty()) {
            const Ref<Transform> found = parent && parent->IsAlive() ? parent->GetTransform().Find(part) : nullptr;
            if (!found) throw ContentException("there is no such part");
            object = found->GetObject();
        } else if (source.empty()) {
            if (name.empty()) throw ContentException("it has no name");
            object = lifecycle_.CreateObject(name);
        } else {
            const Ref<Object> loaded = lifecycle_.engine.assets.LoadObjectOrThrow(source);
            // Null if the file loads as something other than a scene object, which is then
            // reported like a failed load.
            const auto* const original = dynamic_cast<const SceneObject*>(loaded.OrNull());
            if (!original) throw ContentException(Missing("template", source));
            object = lifecycle_.Copy(*original);
            if (object && !name.empty())
                object->SetName(name);  // at once, because earlier entries of the file may refer to it
        }
        if (!parent) {
            roots_.push_back(object);
        } else if (!parent->IsAlive()) {  // the setters of a template may destroy anything
            DestroyNow(object);
        } else if (object && part.empty()) {
            lifecycle_.Attach(*object, &parent->GetTransform(), {});
        }
        // Recorded even if the object is already gone, because HasLost needs the entry to
        // recognise references to it. The pointer leads into json_, which must stay unchanged
        // until LoadObjects is done.
        entries_.push_back({path, object, &json});
        if (object && json.contains("components")) CreateComponents(*object, json["components"], path);
    });
    // Children are created outside LoadAt, so an error in "Pen/Lamb" names that object alone and
    // not "Pen" in front of it.
    SceneObject* const made = object.OrNull();
    if (made && json.contains("children"))
        ForEachElement(json["children"], [&](const Json& child) { CreateObject(child, made, path + "/"); });
}

void ContentFile::CreateComponents(SceneObject& object, const Json& json, const std::string& path) {
    std::vector<const Component*> described;
    ForEachElement(json, [&](const Json& entry) {
        const std::string name = ReadText(entry, "class");
        LoadAt("component", name, [&] {
            const ClassInfo& info = FindRegistered(name);
            // Each entry takes the first component of exactly this class that no earlier entry has
            // taken. With two Gates from a template and three Gate entries, the first two entries
            // modify them and the third adds a Gate. A component that was added as a requirement
            // of an earlier entry is found in the same way.
            const auto present = std::ranges::find_if(object.Components(), [&](const Component* component) {
                return &component->GetClass() == &info && std::ranges::find(described, component) == described.end();
            });
            Component& component = present != object.Components().end() ? **present : object.Add(info);
            described.push_back(&component);
            entries_.push_back({path, component, &entry});
        });
    });
}

void ContentFile::LoadObjects() {
    InFile([&] {
        for (const Entry& entry : entries_) {
            // A setter called for an earlier entry may have destroyed this target.
            if (!entry.target) continue;
            LoadAt("object", entry.objectPath, [&] {
                const ClassInfo& info = entry.target->GetClass();
                if (auto* const object = dynamic_cast<SceneObject*>(entry.target.OrNull())) {
                    ForEachMember(*entry.json, [&](const std::string& name, const Json& value) {
                        LoadObjectMember(*object, name, value, *this);
                    });
                } else {
                    LoadAt("component", info.fullName, [&] { LoadMembers(&*entry.target, info, *entry.json, *this); });
                }
            });
        }
    });
}

Object* ContentFile::Find(const Json& json, const Wanted& wanted) const {
    // A plain string means an asset or an object of this file, depending on the field; the form
    // {"asset": ...} asks for an asset in either case.
    const bool isAsset = wanted.isAsset || json.is_object();
    std::string text;
    ReadJson(json.is_object() && json.contains("asset") ? json["asset"] : json, text);
    const std::string path = text.substr(0, text.find(':'));
    // "Pen/Lamb:Mover" gives the path "Pen/Lamb" and the class "Mover". Without a colon the path
    // is the whole text, and min keeps the start within it, so the class is empty.
    const std::string componentClass = text.substr(std::min(path.size() + 1, text.size()));
    const Ref<Object> found = isAsset ? lifecycle_.engine.assets.LoadObjectOrThrow(path) : FindObject(path);
    // A target that existed but was destroyed by a setter gives null; only a name that was wrong
    // from the start is an error.
    if (!found && !isAsset && HasLost(path)) return nullptr;
    if (!found) throw ContentException(Missing(isAsset ? "asset" : "object", path));
    if (const std::string_view twice = isAsset ? "" : AmbiguousPart(path); !twice.empty())
        throw ContentException(Format("there are two objects \"{0}\"; rename one", twice));

    const auto isMeant = [&](Object& candidate) {
        return (componentClass.empty() || candidate.GetClass().fullName == componentClass) && wanted.fits(candidate);
    };
    // The object itself is tried before its components, so "Pen/Lamb" in a field that wants a
    // Mover gives the first Mover on that object.
    if (isMeant(*found)) return &*found;
    if (const auto* const object = dynamic_cast<const SceneObject*>(&*found))
        for (Component* component : object->Components())
            if (isMeant(*component)) return component;
    // The object may remain while the component that was meant has been destroyed.
    if (!isAsset && HasLost(path)) return nullptr;
    throw ContentException(Format("\"{0}\" is not a {1}", text, wanted.typeName));
}

bool ContentFile::Entry::IsOn(std::string_view path) const {
    // "Pen" is on "Pen" and "Pen/Lamb" but not on "Penny", hence the test for the slash.
    return path.starts_with(objectPath) && (path.size() == objectPath.size() || path[objectPath.size()] == '/');
}

std::string_view ContentFile::AmbiguousPart(std::string_view path) const {
    // Entries on one path are all beginnings of it, so equal lengths mean equal paths. For
    // "Pen/Lamb", the entries "Pen" and "Pen/Lamb" insert 3 and 8; a second object "Pen" fails to
    // insert 3 and is returned. The cast leaves out components, which share their object's path.
    std::set<size_t> depths;
    const auto twice = std::ranges::find_if(entries_, [&](const Entry& entry) {
        return entry.IsOn(path) && dynamic_cast<const SceneObject*>(entry.target.OrNull()) &&
               !depths.insert(entry.objectPath.size()).second;
    });
    return twice == entries_.end() ? std::string_view() : twice->objectPath;
}

bool ContentFile::HasLost(std::string_view path) const {
    return std::ranges::any_of(entries_, [&](const Entry& entry) { return !entry.target && entry.IsOn(path); });
}

std::string ContentFile::Missing(std::string_view kind, std::string_view path) const {
    // The file is looked up for objects too: if an object's name turns out to be an asset's path,
    // the message shows how to write an asset reference.
    if (!lifecycle_.engine.assets.FindFile(path)) return Format("there is no {0} \"{1}\"", kind, path);
    if (kind == "object") return Format("there is no object \"{0}\"; write {\"asset\": \"{0}\"}", path);
    return Format("the {0} \"{1}\" cannot be loaded", kind, path);
}

Ref<Object> ContentFile::FindObject(std::string_view path) const {
    const std::string_view name = path.substr(0, path.find('/'));
    for (const Ref<SceneObject>& root : roots_) {
        if (!root || root->Name() != name) continue;
        if (name.size() == path.size()) return root;
        // For "Pen/Lamb" the root's name is "Pen" and the search below it is for "Lamb". If that
        // fails, the loop goes on, as another root may have the same name.
        if (const Ref<Transform> below = root->GetTransform().Find(path.substr(name.size() + 1)))
            return below->GetObject();
    }
    return {};
}

}  // namespace tessary::engine
