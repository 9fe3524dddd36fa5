/*
 * Loads and copies the described members of objects and records by walking their ClassInfo.
 * LoadMembers sends each JSON field through LoadMember, while CopyMembers goes over the member
 * tables directly. For an owned record, FindRecordClass and CreateRecord first choose and make the
 * instance to fill. A setter may destroy the target, so IsDestroyed is asked again before each
 * member.
 */
#include "engine/value_type.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "engine/class_info.h"

namespace tessary::engine {
namespace {

// Searches from the derived class towards its bases, so a former name in a derived class wins over
// a current name in a base.
const Member* FindStored(const ClassInfo* info, std::string_view name) {
    for (; info; info = info->base)
        for (const Member& member : info->members)
            if (member.isStored &&
                (member.name == name || std::ranges::find(member.formerNames, name) != member.formerNames.end()))
                return &member;
    return nullptr;
}

/// Whether a setter has destroyed the target. No further setter may then be called on it.
bool IsDestroyed(const void* target, const ClassInfo& info) {
    // Only a class with createObject is read as an Object; a plain record never counts as
    // destroyed.
    return info.createObject && !static_cast<const Object*>(target)->IsAlive();
}

}  // namespace

ObjectMap::ObjectMap(std::vector<std::pair<const Object*, Object*>> copies) : copies_(std::move(copies)) {
    std::ranges::sort(copies_);
}

Object* ObjectMap::Find(const Object* original) const {
    // Relies on the sorting in the constructor. The entry found may belong to the next higher
    // address, hence the comparison below.
    const auto found = std::ranges::lower_bound(copies_, original, {}, &std::pair<const Object*, Object*>::first);
    return found != copies_.end() && found->first == original ? found->second : nullptr;
}

void LoadMember(void* target, const ClassInfo& info, std::string_view name, const Json& json,
                const ContentReader& reader) {
    LoadAt("field", name, [&] {
        const Member* member = FindStored(&info, name);
        if (!member) throw ContentException(info.fullName + " has no such field");
        if (!IsDestroyed(target, info)) member->load(target, json, reader);
    });
}

void LoadMembers(void* target, const ClassInfo& info, const Json& json, const ContentReader& reader) {
    ForEachMember(json, [&](const std::string& name, const Json& value) {
        if (name != "class") LoadMember(target, info, name, value, reader);
    });
    if (info.afterLoading && !IsDestroyed(target, info)) info.afterLoading(target);
}

void CopyMembers(void* to, const void* from, const ClassInfo& info, const ObjectMap& copies) {
    if (info.beforeStoring && !IsDestroyed(from, info)) info.beforeStoring(const_cast<void*>(from));
    for (const ClassInfo* part = &info; part; part = part->base)
        for (const Member& member : part->members)
            if (member.isStored && member.copy && !IsDestroyed(to, info)) member.copy(to, from, copies);
    if (info.afterLoading && !IsDestroyed(to, info)) info.afterLoading(to);
}

const ClassInfo& FindRecordClass(const ClassInfo& base, const Json& json) {
    if (!json.is_object() || !json.contains("class")) return base;
    std::string name;
    ReadJson(json["class"], name);
    const ClassInfo* const info = FindClass(name);
    // Load casts the new record to the base type without a check, so an unrelated class must be
    // refused here.
    if (info && info->IsA(base)) return *info;
    throw ContentException(Format("\"{0}\" is not a known subclass of {1}", name, base.fullName));
}

// The caller owns the result. Load puts it into its unique_ptr before filling it, so a field that
// throws does not leak it.
void* CreateRecord(const ClassInfo& info) {
    if (info.createRecord) return info.createRecord();
    throw ContentException(info.fullName + " is abstract; \"class\" must name a subclass");
}

}  // namespace tessary::engine
