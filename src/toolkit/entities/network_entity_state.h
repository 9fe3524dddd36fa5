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
    std::string TessaryUUID;                ///< the unique id; empty when it has none
    ObservableAuthorityType AuthorityType;  ///< what this peer holds; it follows the client
    bool IsOrphaned = false;                ///< no peer holds authority
    const bool NetworkInstantiated;  ///< it came from the network, and was not made for an object that stood here
    std::shared_ptr<TessaryClientConnection> ClientConnection;  ///< when the entity stands for one
    float LastTimeRequestedOrphanAdoption = 0;                  ///< unscaled; abandoning counts too
    engine::Ref<TessarySync> Sync;                              ///< none until an object has taken the entity

    bool HasStateAuthority() const { return ControlsState(AuthorityType.Value()); }
    bool HasInputAuthority() const { return ControlsInput(AuthorityType.Value()); }
    /// Authority over a connection never moves.
    bool IsMyClientConnection() const { return ClientConnection && HasStateAuthority(); }
};

}  // namespace tessary
