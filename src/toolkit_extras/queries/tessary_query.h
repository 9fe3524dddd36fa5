#pragma once

#include "engine/component.h"
#include "foundation/net/entity.h"
#include "foundation/net/simulation_frame.h"
#include "toolkit/bridge/bridge_store.h"

namespace tessary {

class ClientCore;

/// Makes the queries known to content files.
void RegisterQueryClasses();

/// Tells the server which entities this client wants to hear of. A query is a record on an entity of the client: on
/// that of the networked object at or above it, otherwise on one of its own. Without a bridge it switches itself off.
class TessaryQuery : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    TessaryBridgeResolver BridgeResolve;        ///< asked first, when it starts
    Entity EntityID = Entity::InvalidRelative;  ///< carries the record; invalid again after a disconnect

    void OnStart() override;
    void OnEnabled() override;
    void OnUpdate() override;
    void OnDisabled() override;

protected:
    // These four are called only while the bridge is connected.
    virtual void CreateQuery() = 0;
    virtual bool NeedsUpdate() const = 0;
    /// Sends the query, or withdraws it.
    virtual void UpdateQuery(bool queryActive) = 0;
    virtual void OnFloatingOriginShifted() {}
    /// The entities of the connection are gone, and the next one will use their ids again.
    virtual void OnDisconnected() { EntityID = Entity::InvalidRelative; }

    bool IsConnected() const;
    ClientCore& Client() const;
    AbsoluteSimulationFrame CurrentFrame() const;

private:
    void OnConnected();
    void BorrowEntity();

    engine::Ref<TessaryBridge> bridge_;
};

}  // namespace tessary
