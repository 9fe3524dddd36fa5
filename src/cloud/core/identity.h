#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "cloud/core/session_records.h"

/// The identities of the players on this device, stored in the preferences for each project. Main thread only.
namespace tessary {

/// {0} is the id of the project, {1} the unique id of an identity.
struct PrefsKeys {
    static constexpr std::string_view CachedLegacyUsername = "Tessary.Proj{0}.Id{1}.AuthUserName";
    static constexpr std::string_view CachedLegacyGuestPassword = "Tessary.Proj{0}.Id{1}.AuthGuestPassword";
    static constexpr std::string_view CachedLegacySessionToken = "Tessary.Proj{0}.Id{1}.AuthSessionToken";
    static constexpr std::string_view AnalyticsId = "Tessary.Proj{0}.Id{1}.AnalyticsId";
    static constexpr std::string_view UniqueIdPool = "Tessary.Proj{0}.UniqueIdPool";
};

/// The guest account of an identity. Its password and token are kept in the credential store.
struct LegacyLoginData {
    std::string Username, GuestPassword;
    tessary::SessionToken SessionToken;

    static LegacyLoginData Get(const std::string& projectId, const UserGuid& uniqueId);
    static void SetCredentials(const std::string& projectId, const UserGuid& uniqueId, const std::string& username,
                               const std::string& guestPassword);
    static void Clear(const std::string& projectId, const UserGuid& uniqueId);
    /// Clears all identities that are not in use, and removes them from the pool of this process.
    static void ClearForProject(const std::string& projectId);

    static std::string GetUsernamePrefsKey(const std::string& projectId, const UserGuid& uniqueId);
    static std::string GetGuestPasswordPrefsKey(const std::string& projectId, const UserGuid& uniqueId);
    static std::string GetSessionTokenPrefsKey(const std::string& projectId, const UserGuid& uniqueId);
};

/// Lends identities to clients, so that each of several on a device has its own guest account, and the same one next
/// time. An id that is lent is locked against other processes until it is released, or the process ends.
struct UniqueIdPool {
    /// Returns a free id: the last one that was released, or else the oldest. Creates one if none is free.
    static UserGuid Get(const std::string& projectId);
    static std::optional<UserGuid> TryGet(const std::string& projectId);
    static void Release(const std::string& projectId, const UserGuid& id);

    static void RemoveProjectPool(const std::string& projectId);
    static std::string GetKeyForProject(const std::string& projectId);
    /// Clears all pools and releases their ids.
    static void ResetPoolInOrvel();
};

}  // namespace tessary
