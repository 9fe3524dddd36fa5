#include "toolkit_extras/queries/tessary_query.h"

#include "core/client_core.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit_extras/queries/live_query.h"
#include "toolkit_extras/queries/tag_query.h"

namespace tessary {

void RegisterQueryClasses() { engine::RegisterClasses({&TessaryLiveQuery::Class(), &TessaryTagQuery::Class()}); }

const engine::ClassInfo& TessaryQuery::Class() {
    // Runs after the game's scripts, so that their changes are sent in the same frame.
    static const engine::ClassInfo info =
        engine::Describe<TessaryQuery, Component>("Tessary.Toolkit.TessaryQuery").ExecutionOrder(900);
    return info;
}

void TessaryQuery::OnStart() {
    bridge_ = GetEngine().Get<TessaryBridgeStore>().TryGetBridge(GetObject().GetScene(), BridgeResolve, *this);
    // The object of a connection is in the scene that is never unloaded, which only a main bridge serves.
    if (const auto sync = GetObject().Get<TessarySync>(engine::Where::Parents); sync && !bridge_)
        bridge_ = sync->TessaryBridge();
    if (!bridge_) return SetEnabled(false);

    Listen(bridge_->OnAfterFloatingOriginShifted(), [this](const FloatingOriginShiftArgs&) {
        if (IsConnected()) OnFloatingOriginShifted();
    });
    Listen(bridge_->onConnected, [this](const TessaryBridge::Self&) { OnConnected(); });
    Listen(bridge_->onDisconnected, [this](const TessaryBridge::Self&, ConnectionCloseReason) { OnDisconnected(); });
    OnConnected();
}

void TessaryQuery::OnConnected() {
    // An earlier listener may have disconnected again.
    if (!IsConnected() || !GetObject().IsActive()) return;
    BorrowEntity();
    if (IsEnabled()) CreateQuery();
}

void TessaryQuery::BorrowEntity() {
    const engine::Ref<TessarySync> sync = GetObject().Get<TessarySync>(engine::Where::Parents);
    if (sync && sync->EntityState()) EntityID = sync->EntityID();
}

void TessaryQuery::OnEnabled() {
    if (!IsConnected()) return;
    // A networked object that was inactive has a new entity now.
    if (EntityID.IsValid() && !Client().EntityExists(EntityID)) {
        EntityID = Entity::InvalidRelative;
        BorrowEntity();
    }
    UpdateQuery(true);
}

void TessaryQuery::OnUpdate() {
    if (!IsConnected()) return;
    const Entity former = EntityID;
    if (former.IsValid() && !Client().EntityExists(former)) BorrowEntity();  // the networked object may have a new one
    // What is sent without authority is lost, so a new owner sends the query again.
    const bool couldSend = std::exchange(canSend_, !EntityID.IsValid() || Client().CanSendUpdates(EntityID));
    if (canSend_ && (!couldSend || EntityID != former || NeedsUpdate())) UpdateQuery(true);
}

void TessaryQuery::OnDisabled() {
    if (IsConnected()) UpdateQuery(false);
}

bool TessaryQuery::IsConnected() const { return bridge_ && bridge_->IsConnected(); }
ClientCore& TessaryQuery::Client() const { return *bridge_->Client(); }
AbsoluteSimulationFrame TessaryQuery::CurrentFrame() const { return Client().NetworkTime().ClientSimulationFrame(); }

}  // namespace tessary
