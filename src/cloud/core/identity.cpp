#include "cloud/core/identity.h"

#include <algorithm>
#include <map>

#include "foundation/file_lock.h"
#include "foundation/hash.h"
#include "foundation/json.h"
#include "foundation/log/log.h"
#include "foundation/platform.h"
#include "foundation/random.h"
#include "foundation/settings/credential_store.h"
#include "foundation/settings/prefs.h"

namespace tessary {
namespace {

/// Runs the action and logs its exceptions, because the game can be played without stored data.
template <class Action>
void WarnOfStorageFailure(Action action) {
    try {
        action();
    } catch (...) {
        Log::GetLogger<UniqueIdPool>().Warning(Warning::PrefsFailedToSave, {{"exception", CurrentException()}});
    }
}

/// The ids of one project in this process.
class ProjectIds {
public:
    explicit ProjectIds(const std::string& projectId) : key_(UniqueIdPool::GetKeyForProject(projectId)) {}

    /// Returns a free id, or a new one if allowed. Other processes add ids too, so the stored list is read and written
    /// under a lock, and saved at once.
    std::optional<UserGuid> Take(bool mayMakeOne) {
        std::optional<FileLock> listLock;
        WarnOfStorageFailure([&] {
            listLock.emplace(LockPath(""));
            Prefs::Reload();
        });
        LearnStoredIds();
        for (size_t i = free_.size(); i-- > 0;) {
            const UserGuid id(free_[i]);
            if (!TryLock(free_[i])) continue;
            free_.erase(free_.begin() + static_cast<ptrdiff_t>(i));
            return id;
        }
        return mayMakeOne ? std::optional(MakeId()) : std::nullopt;
    }

    void Release(const std::string& id) {
        locks_.erase(id);
        free_.push_back(id);
    }

private:
    std::vector<std::string> StoredIds() const {
        try {
            const std::string stored = Prefs::GetString(key_, "");
            if (!stored.empty()) return TessaryJson::DeserializeObject<std::vector<std::string>>(stored);
        } catch (const Exception& error) {
            Log::GetLogger<UniqueIdPool>().Warning(Warning::RuntimeCloudAuthClientMsg,
                                                   "The stored unique ids cannot be read and are ignored.",
                                                   {{"exception", error}});
        }
        return {};
    }

    void LearnStoredIds() {
        for (const std::string& id : StoredIds()) {
            if (id.empty() || std::ranges::find(all_, id) != all_.end()) continue;
            all_.push_back(id);
            free_.insert(free_.begin(), id);
        }
    }

    UserGuid MakeId() {
        const std::string id = all_.emplace_back(NewHyphenatedGuid());
        TryLock(id);
        WarnOfStorageFailure([&] {
            Prefs::SetString(key_, TessaryJson::SerializeObject(all_));
            Prefs::SaveOrForget(key_);
        });
        return UserGuid(id);
    }

    bool TryLock(const std::string& id) {
        bool isTaken = false;
        WarnOfStorageFailure([&] {
            auto lock = FileLock::TryTake(LockPath(id));
            isTaken = !lock;
            if (lock) locks_[id] = std::move(lock);
        });
        return !isTaken;
    }

    /// Returns the path of an id's lock file. It contains a hash, because ids come from files and settings and may not
    /// be valid in a path.
    std::filesystem::path LockPath(const std::string& id) const {
        return Platform::Current().persistentDataPath / "identities" / SHA1Hash(key_ + id);
    }

    const std::string key_;
    std::vector<std::string> all_;   ///< the oldest first
    std::vector<std::string> free_;  ///< the last one is taken next
    std::map<std::string, std::unique_ptr<FileLock>> locks_;
};

std::map<std::string, ProjectIds>& IdsByProject() {
    static auto& ids = *new std::map<std::string, ProjectIds>;  // never destroyed: clients release ids at shutdown
    return ids;
}

ProjectIds& IdsOf(const std::string& projectId) {
    return IdsByProject().try_emplace(projectId, projectId).first->second;
}

}  // namespace

UserGuid UniqueIdPool::Get(const std::string& projectId) { return *IdsOf(projectId).Take(/*mayMakeOne*/ true); }

std::optional<UserGuid> UniqueIdPool::TryGet(const std::string& projectId) {
    return IdsOf(projectId).Take(/*mayMakeOne*/ false);
}

void UniqueIdPool::Release(const std::string& projectId, const UserGuid& id) {
    IdsOf(projectId).Release(id.Serialize());
}

void UniqueIdPool::RemoveProjectPool(const std::string& projectId) {
    IdsByProject().erase(projectId);
    Prefs::DeleteKey(GetKeyForProject(projectId));
}

std::string UniqueIdPool::GetKeyForProject(const std::string& projectId) {
    return Format(PrefsKeys::UniqueIdPool, projectId);
}

void UniqueIdPool::ResetPoolInOrvel() { IdsByProject().clear(); }

LegacyLoginData LegacyLoginData::Get(const std::string& projectId, const UserGuid& uniqueId) {
    return {
        Prefs::GetString(GetUsernamePrefsKey(projectId, uniqueId), ""),
        CredentialStore::GetString(GetGuestPasswordPrefsKey(projectId, uniqueId)).value_or(""),
        tessary::SessionToken(CredentialStore::GetString(GetSessionTokenPrefsKey(projectId, uniqueId)).value_or(""))};
}

void LegacyLoginData::SetCredentials(const std::string& projectId, const UserGuid& uniqueId,
                                     const std::string& username, const std::string& guestPassword) {
    CredentialStore::SetString(GetGuestPasswordPrefsKey(projectId, uniqueId), guestPassword);
    Prefs::SetString(GetUsernamePrefsKey(projectId, uniqueId), username);
}

void LegacyLoginData::Clear(const std::string& projectId, const UserGuid& uniqueId) {
    for (const auto keyOf : {GetUsernamePrefsKey, GetGuestPasswordPrefsKey, GetSessionTokenPrefsKey})
        Prefs::DeleteKey(keyOf(projectId, uniqueId));
}

void LegacyLoginData::ClearForProject(const std::string& projectId) {
    while (const std::optional<UserGuid> id = UniqueIdPool::TryGet(projectId)) Clear(projectId, *id);
}

std::string LegacyLoginData::GetUsernamePrefsKey(const std::string& projectId, const UserGuid& uniqueId) {
    return Format(PrefsKeys::CachedLegacyUsername, projectId, uniqueId.Serialize());
}

std::string LegacyLoginData::GetGuestPasswordPrefsKey(const std::string& projectId, const UserGuid& uniqueId) {
    return Format(PrefsKeys::CachedLegacyGuestPassword, projectId, uniqueId.Serialize());
}

std::string LegacyLoginData::GetSessionTokenPrefsKey(const std::string& projectId, const UserGuid& uniqueId) {
    return Format(PrefsKeys::CachedLegacySessionToken, projectId, uniqueId.Serialize());
}

}  // namespace tessary
