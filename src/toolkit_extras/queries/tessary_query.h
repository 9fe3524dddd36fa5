#pragma once

#include "engine/component.h"
#include "foundation/net/entity.h"
#include "foundation/net/simulation_frame.h"
#include "toolkit/bridge/bridge_store.h"

namespace tessary {

class ClientCore;

/// Registers the query classes, so that content files can use them.
void RegisterQueryClasses();

/// The base class of queries, which tell the server which entities this client wants to receive. A query is a record on
/// one of the client's entities: that of the networked object at or above it, or else one that it creates. Without a
/// bridge it disables itself.
class TessaryQuery : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    TessaryBridgeResolver BridgeResolve;        ///< the first way to find the bridge, when the query starts
    Entity EntityID = Entity::InvalidRelative;  ///< has the query's record; invalid after a disconnect

    void OnStart() override;
    void OnEnabled() override;
    void OnUpdate() override;
    void OnDisabled() override;

protected:
    // These four are called only while the bridge is connected.
    virtual void CreateQuery() = 0;
    virtual bool NeedsUpdate() const = 0;
    /// Sends the query, or removes it from the entity.
    virtual void UpdateQuery(bool queryActive) = 0;
    virtual void OnFloatingOriginShifted() {}
    /// Called after the connection's entities were removed. The next connection will use their ids again.
    virtual void OnDisconnected() { EntityID = Entity::InvalidRelative; }

    bool IsConnected() const;
    ClientCore& Client() const;
    AbsoluteSimulationFrame CurrentFrame() const;

private:
    void OnConnected();
    void BorrowEntity();

    engine::Ref<TessaryBridge> bridge_;
    bool canSend_ = true;  ///< whether this peer could change the entity in the last frame
};

}  // namespace tessary
