#pragma once

#include <memory>
#include <string>
#include <utility>

#include "engine/object.h"
#include "foundation/event.h"
#include "foundation/net/entity.h"
#include "foundation/net/ids.h"

namespace tessary {

class TessaryClientConnection;
class TessarySync;

/// A value that notifies its listeners whenever it is set, even to the same value.
template <class T>
class Observable {
public:
    explicit Observable(T value) : value_(value) {}

    T Value() const { return value_; }
    void UpdateValue(T value) { OnValueUpdated.Raise(std::exchange(value_, value), value); }

    Event<T, T> OnValueUpdated;  ///< the old value and the new one

private:
    T value_;
};
using ObservableAuthorityType = Observable<AuthorityType>;

/// This peer's state of one entity. The entities manager and the bound object share it, so it may outlive the entity.
struct NetworkEntityState {
    NetworkEntityState(Entity entity, tessary::AuthorityType authority, bool networkInstantiated, std::string uuid)
        : EntityID(entity),
          TessaryUUID(std::move(uuid)),
          AuthorityType(authority),
          NetworkInstantiated(networkInstantiated) {}

    const Entity EntityID;
    std::string TessaryUUID;                ///< the unique id, or empty
    ObservableAuthorityType AuthorityType;  ///< the authority of this peer, updated from the client
    bool IsOrphaned = false;                ///< whether no peer has authority
    const bool NetworkInstantiated;         ///< whether it was received, and not created for an object of this peer
    std::shared_ptr<TessaryClientConnection> ClientConnection;  ///< set if the entity represents a client connection
    float LastTimeRequestedOrphanAdoption = 0;                  ///< in unscaled time; abandoning sets it too
    engine::Ref<TessarySync> Sync;                              ///< null until an object binds to the entity

    bool HasStateAuthority() const { return ControlsState(AuthorityType.Value()); }
    bool HasInputAuthority() const { return ControlsInput(AuthorityType.Value()); }
    /// Whether the entity is this client's own connection. Authority over a connection is never transferred.
    bool IsMyClientConnection() const { return ClientConnection && HasStateAuthority(); }
};

}  // namespace tessary
