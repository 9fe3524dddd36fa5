/*
 * Runs several game clients and a server through a long random session, then compares what the
 * clients hold. A seed becomes a Plan, a list of actions sorted by frame. MixedWorld hands each
 * due action to a Player, whose engine callbacks run it inside the frame, while Freight carries
 * synchronized data and reports each waking object so that its events can be tracked. After the
 * last frame the networks are repaired, and all copies of an entity are compared with the owner's
 * object; then one more player joins and the comparison is repeated. A failing plan can be cut
 * down by replaying it without some of its actions.
 */
#include "tests/soak/mixed_world.h"

#include <random>

#include "engine/describe.h"
#include "engine_extras/classes.h"
#include "engine_extras/physics/rigidbody.h"
#include "local/replication/server.h"
#include "tests/soak/seeds.h"
#include "tests/support/network_fixture.h"
#include "tests/support/world.h"
#include "toolkit/entities/uniqueness_manager.h"
#include "toolkit/scenes/scene_manager.h"
#include "toolkit_extras/queries/live_query.h"
#include "toolkit_extras/queries/tag_query.h"

namespace tessary {
namespace mixed_world {
namespace {

using engine::Ref;

// Play adds one more player after these have finished their actions, which is why Twins has
// playerCount + 1 places. Actions are planned for the first three peers, so the last one only
// watches.
constexpr size_t playerCount = 3;
constexpr int frameCount = 500;
constexpr float fieldSize = 60, sightRadius = 25;
/// After this time without a packet, the server and the client end their connection.
constexpr TimeSpan disconnectTimeout = std::chrono::seconds(2);

// The plan of a run.

TESSARY_ENUM(Verb, uint8_t, Make, Release, Destroy, Disable, Enable, Attach, Detach, Move, Scale, Change, Tag, Refer,
             Request, Transfer, Abandon, Adopt, Disconnect, Connect, LoadScene, Travel, MoveQuery, ChangeTagQuery,
             ShiftOrigin, Stall, Vanish, RestartServer, Weather)
TESSARY_ENUM(Moment, uint8_t, BetweenFrames, FixedUpdate, Update, LateUpdate)

/// An action is skipped if it is not allowed at its time, so any part of a list is a valid list.
struct Action {
    // Counts from 0 to frameCount - 1. This is the frame in which Play queues the action; a frozen
    // game, or a moment that does not come in that frame, makes it run later.
    int frame;
    size_t peer;
    Moment moment;
    Verb verb;
    std::string_view kind;  ///< the template, for Make
    uint32_t dice;          ///< the seed of all its random choices
};

// One template to be written as content. The sync text is pasted in front of the bindings inside a
// JSON object, so a text that is not empty must end with a comma.
struct Kind {
    std::string_view id;
    std::string_view sync;  ///< settings of its TessarySync
    bool isPooled = false, isGroup = false, isBody = false, loadsLate = false;
};

constexpr std::string_view preserves = R"("preserveChildren": true,)", unique = R"("uniquenessType": "NoDuplicates",)";
// MakePlan draws from this table by position and size, so adding, removing or moving an entry
// changes the plan that belongs to a seed.
constexpr Kind kinds[] = {
    {"crate", preserves},
    {"sack", R"("authorityTransferType": "Request",)"},
    {.id = "pooled", .isPooled = true},
    {.id = "pooledCrate", .sync = preserves, .isPooled = true},
    {"unique", unique},
    {"uniqueDestroyed", R"("uniquenessType": "NoDuplicates", "replacementStrategy": "Destroy",)"},
    {.id = "uniquePooled", .sync = unique, .isPooled = true},
    {.id = "uniquePersistent",
     .sync = R"("uniquenessType": "NoDuplicates", "lifetimeType": "Persistent",)",
     .loadsLate = true},
    {"persistent", R"("lifetimeType": "Persistent",)"},
    {"adopted", R"("lifetimeType": "Persistent", "orphanedBehavior": "AutoAdopt", "preserveChildren": true,)"},
    {.id = "cart", .isGroup = true},
    {.id = "pooledCart", .isPooled = true, .isGroup = true},
    {.id = "directBody", .isBody = true},
    {.id = "interpolatedBody", .sync = R"("RigidbodyUpdateMode": "Interpolated",)", .isBody = true},
    {.id = "late", .loadsLate = true},
    {.id = "lateCart", .isGroup = true, .loadsLate = true},
    {.id = "preservingCart", .sync = preserves, .isGroup = true},
    {.id = "preservingPooledCart", .sync = preserves, .isPooled = true, .isGroup = true},
    {.id = "uniqueCart", .sync = unique, .isGroup = true},
    {.id = "uniquePooledCart", .sync = unique, .isPooled = true, .isGroup = true},
};
/// No action creates these. The statue is in the scenes; the others are connection objects and the children of groups.
constexpr Kind otherKinds[] = {
    {"statue", unique},
    {"badge", R"("authorityTransferType": "NotTransferable",)"},
    {.id = "badgeCart", .sync = R"("authorityTransferType": "NotTransferable",)", .isGroup = true},
    {"wheel"},
};

// Shrinking drops entries of actions and keeps the other members, so a shorter plan still plays in
// the same content with the same network seeds.
struct Plan {
    uint32_t seed;
    bool hasStatue;
    std::string_view badge;  ///< the template of the connection objects; empty for none
    std::vector<Action> actions;
};

// Every choice comes from one generator in a fixed sequence of draws. Inserting or removing a draw
// changes all that follow it, and with them the meaning of the seeds noted from earlier runs.
Plan MakePlan(uint32_t seed, Features features) {
    std::mt19937 random(seed);
    // With Features::All this returns before it draws, so nothing is left out. Otherwise each
    // optional feature is in the plan with a chance of one half, and the draw shifts the later
    // ones; the two plans of one seed are therefore unrelated.
    const auto isUsed = [&] { return features == Features::All || random() % 2; };
    const auto roll = [&] { return static_cast<uint32_t>(random()); };
    // The members in braces are evaluated from left to right, so the statue is drawn before the
    // badge.
    Plan plan{seed, isUsed(), !isUsed() ? "" : random() % 2 ? "badge" : "badgeCart"};

    // One kind goes in without a toss, so the list is never empty and the modulo by its size below
    // is valid. The kind can be added again by the loop and is then twice as likely: with all
    // features there are 21 entries for 20 kinds.
    std::vector<std::string_view> usedKinds = {kinds[random() % std::size(kinds)].id};
    for (const Kind& kind : kinds)
        if (isUsed()) usedKinds.push_back(kind.id);
    // As with the kinds, one moment is certain, which keeps the modulo by the size of the list
    // valid.
    std::vector<Moment> moments = {static_cast<Moment>(random() % 4)};
    for (const Moment moment : {Moment::BetweenFrames, Moment::FixedUpdate, Moment::Update, Moment::LateUpdate})
        if (isUsed()) moments.push_back(moment);
    using enum Verb;
    // Each weight is the number of copies of the verb in the list that is drawn from. With all
    // features the list has 143 of these, 24 Make and 10 Connect, 177 together, so Attach has a
    // chance of 30 in 177 and Stall of 1 in 177. Weather, Vanish and RestartServer are planned
    // separately.
    constexpr std::pair<Verb, size_t> weights[] = {
        {Release, 4},   {Destroy, 4},        {Disable, 4},     {Enable, 5}, {Attach, 30},    {Detach, 8},
        {Move, 14},     {Scale, 4},          {Change, 6},      {Tag, 6},    {Refer, 6},      {Request, 16},
        {Transfer, 10}, {Abandon, 5},        {Adopt, 5},       {Stall, 1},  {Disconnect, 1}, {LoadScene, 1},
        {MoveQuery, 5}, {ChangeTagQuery, 3}, {ShiftOrigin, 4}, {Travel, 1},
    };
    std::vector<Verb> verbs(24, Make);
    // Connect is in every plan, so a peer that has lost its connection can come back during the
    // run. For a connected peer the action does nothing.
    verbs.insert(verbs.end(), 10, Connect);
    for (const auto& [verb, weight] : weights)
        if (isUsed()) verbs.insert(verbs.end(), weight, verb);

    // Each action gets a seed of its own. Dropping one action therefore leaves the random numbers
    // of the others unchanged, which shrinking relies on. A kind is drawn for every verb, although
    // only Make reads it.
    const auto add = [&](int frame, size_t peer, Verb verb, Moment moment = Moment::BetweenFrames) {
        plan.actions.push_back({frame, peer, moment, verb, usedKinds[roll() % usedKinds.size()], roll()});
    };
    const bool hasWeather = isUsed();
    for (int frame = 0; frame < frameCount; ++frame) {
        // The weather changes at frames 0, 120, 240, 360 and 480 for each peer, which makes 15
        // actions.
        for (size_t peer = 0; hasWeather && frame % 120 == 0 && peer < playerCount; ++peer) add(frame, peer, Weather);
        // The chance is 2 in 9 for each peer and frame, so 500 frames with 3 peers give about 333
        // actions.
        for (size_t peer = 0; peer < playerCount; ++peer)
            if (roll() % 9 < 2) add(frame, peer, verbs[roll() % verbs.size()], moments[roll() % moments.size()]);
    }
    // These two happen at most once in a run, at any frame. They are appended after the loop and
    // so are out of order until the sort.
    for (const Verb once : {Vanish, RestartServer})
        if (isUsed()) add(static_cast<int>(roll() % frameCount), roll() % playerCount, once);
    // Play walks through the list once and needs ascending frames. A stable sort keeps the order
    // in which actions of the same frame were added.
    std::ranges::stable_sort(plan.actions, {}, &Action::frame);
    return plan;
}

// The components of the games.

/// The members of each object.
struct Freight : engine::Component {
    /// An object's parent must have a lower rank, so that two peers cannot create a cycle.
    static constexpr int32_t RankCount = 1000;

    static const engine::ClassInfo& Class() {
        const SyncAttribute sync;
        // clang-format off
        static const engine::ClassInfo info = engine::Describe<Freight, Component>("Test.Freight")
            .ExecutionOrder(-2000)
            .Field<&Freight::number>("number").Mark(SyncAttribute{SyncMode::CreationOnly})
            .Field<&Freight::count>("count").Mark(sync)
            .Field<&Freight::label>("label").Mark(sync)
            .Field<&Freight::partner>("partner").Mark(sync);
        // clang-format on
        return info;
    }
    void OnWake() override;

    // The number identifies an object in the story, feeds the choice in Pick and, by its
    // remainder, gives the rank. It is synchronized on creation only, so it has to be the same at
    // all peers from then on.
    int32_t number = 0, count = 0;
    std::string label;
    Ref<TessarySync> partner;

    bool isCopy = false;         ///< whether another peer owned it when it last had an entity
    bool isSwitchedOff = false;  ///< whether an action has deactivated it
};

/// The state of one game in the world. It runs the actions that are due in each update.
struct Player : engine::Component {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Player, Component>("Test.Player");
        return info;
    }
    // Three of the four moments come from the engine's callbacks. BetweenFrames has no callback;
    // MixedWorld::RunFrame runs those actions itself.
    void OnFixedUpdate() override { act(Moment::FixedUpdate); }
    void OnUpdate() override { act(Moment::Update); }
    void OnLateUpdate() override { act(Moment::LateUpdate); }

    // Calling an empty std::function throws, so AddPlayer fills this in before it lets the game
    // run a frame.
    std::function<void(Moment)> act;
    // Play appends to this queue, and Act removes an action just before running it. Actions stay
    // here while the game is frozen.
    std::vector<Action> due;
    Ref<TessaryLiveQuery> area;
    Ref<TessaryTagQuery> tags;
    // A scene load and a journey exclude each other: either one starts only when both of these are
    // done.
    engine::SceneOperation load;
    engine::RoutineHandle journey;
    std::optional<Vector3> originShift;  ///< applied when the next object wakes, at the latest
    // The first counts the frames since the game was frozen, and the game thaws when it reaches
    // the second. It is 0 while the game runs.
    int stalledFrames = 0, stallLength = 0;
};

// Both the sender and the listener get this event through their engine, so a listener hears the
// objects of its own game and can tell which peer they belong to.
struct Wakes : Event<Freight&> {
    explicit Wakes(engine::Engine&) {}
};

void Freight::OnWake() { GetEngine().Get<Wakes>().Raise(*this); }

/// Delivers the template up to half a second after it is asked for.
struct LateProvider final : INetworkObjectProvider {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<LateProvider, INetworkObjectProvider>("Test.Late");
        return info;
    }
    void Initialize(TessarySyncConfig& config) override { engine = &config.GetEngine(); }
    // Make uses this overload to look at the template before it spawns an object, so it must
    // answer at once even for the late kinds.
    Ref<TessarySync> LoadAsset(const std::string& id) override {
        return engine->assets.Load<engine::SceneObject>("templates/" + id)->Get<TessarySync>();
    }
    // The delays run 7, 14, 21, 28, 5, 12 frames and so on, so a later request can overtake an
    // earlier one. The routine belongs to the Player, whose object is kept across scene loads, so
    // a change of scene does not end a pending delivery with it.
    void LoadAsset(const std::string& id, SyncCallback onLoaded) override {
        engine->scenes.FindFirst<Player>()->StartRoutine(Deliver(LoadAsset(id), std::move(onLoaded), ++count * 7 % 30));
    }
    // The parameters are taken by value because a coroutine outlives the call that starts it;
    // references to the caller's arguments could dangle after the first wait.
    static engine::Routine Deliver(Ref<TessarySync> prefab, SyncCallback onLoaded, int frames) {
        while (frames-- > 0) co_await engine::NextFrame();
        onLoaded(prefab);
    }

    // Both overloads of LoadAsset go through this pointer, so Initialize must come first.
    engine::Engine* engine = nullptr;
    int count = 0;
};

class MixedWorld final : public NetworkTest {
public:
    MixedWorld(const Plan& plan, const Story& story)
        : NetworkTest({.disconnectTimeout = disconnectTimeout}), plan_(plan), story_(story) {
        engine::RegisterExtraClasses();
        // The templates name these two classes in their text, so they are registered before
        // content is written and loaded. Player is added from code and needs no entry here.
        engine::RegisterClasses({&Freight::Class(), &LateProvider::Class()});
        WriteAllContent();
        subscriptions.Listen(onConsoleLine, [this](std::string_view line) { Tell("{0}", line); });
        // AddPlayer returns when its peer is connected, so the peers join one after another, and
        // each index is settled before the next game exists.
        for (size_t peer = 0; peer < playerCount; ++peer) AddPlayer();
        Run();
    }
    // The order matters. The story is silenced first, then the listeners go, then the games, while
    // the members that their callbacks use still exist. The inherited games would otherwise
    // outlive players_ and fault_. Problems logged up to the end are taken and dropped.
    ~MixedWorld() override {
        isPlaying_ = false;
        subscriptions.Reset();
        games.clear();  // their objects call back here when they are destroyed
        TakeProblems();
    }

    // The actions must be sorted by frame: the iterator stops at the first one that is not due, so
    // one with an earlier frame would block all after it. The second Check includes a peer that
    // received the finished world on joining instead of living through the changes.
    void Play() {
        auto next = plan_.actions.begin();
        for (int frame = 0; frame < frameCount; ++frame) {
            for (; next != plan_.actions.end() && next->frame == frame; ++next)
                players_[next->peer]->due.push_back(*next);
            RunFrame();
        }
        Settle();
        Check();
        AddPlayer();
        Run(3);
        Check();
    }

private:
    using Dice = std::minstd_rand;
    /// Each peer's object for one entity of the room.
    using Twins = std::array<Sync, playerCount + 1>;

    // Play is called directly, so this override has nothing to run.
    void TestBody() override {}

    template <class... Args>
    void Tell(std::string_view pattern, const Args&... args) const {
        // The time is that of the simulation, a sixtieth of a second per frame, so two runs of a
        // plan can be compared line by line.
        if (isPlaying_) story_.Tell(0, seconds_, pattern, args...);
    }
    template <class... Args>
    [[noreturn]] static void Fail(std::string_view pattern, const Args&... args) {
        // This ends the run only when it is thrown from outside the toolkit's listeners; those
        // must set fault_ instead.
        throw Exception(Format(pattern, args...));
    }

    /// Cancels the pending actions, repairs the networks and reconnects all peers.
    void Settle() {
        Tell("all are quiet");
        for (size_t peer = 0; peer < playerCount; ++peer) {
            Player& player = *players_[peer];
            player.due.clear();
            // RunFrame increases the counter before it compares. A game that has been frozen for
            // 40 of 170 frames gets the length 41 and thaws in the next frame. A running game has
            // the counter 0 and ignores the length until its next stall, which sets a new one.
            player.stallLength = player.stalledFrames + 1;
            games[peer]->network->Lose(0);
        }
        // This frame thaws the frozen games, before any of them is told to connect.
        RunFrame();
        // A peer may not have noticed yet that the server has disconnected it.
        for (int frame = 0; frame < 180; ++frame) {
            // 180 frames are 3 seconds, longer than the timeout of 2 seconds, so a connection that
            // is dead on one side has time to end within the loop. Connect ignores peers that are
            // connected or connecting, so repeating it each frame does no harm.
            for (size_t peer = 0; peer < playerCount; ++peer) Connect(peer);
            RunFrame();
        }
        Run(5);
    }

    // Setting up.

    static std::string Bindings(const std::string& path) {
        // The path names the object that has the TessarySync, from the root of the template down:
        // "cart" for the cart itself, "cart/left" for its left wheel. Position and rotation are
        // interpolated, the scale is not.
        const auto binding = [&](std::string_view name, bool isSmooth) {
            return Format(R"({"component": "{0}:Tessary.Toolkit.TessarySync", "name": "{1}"{2}})", path, name,
                          isSmooth ? R"(, "interpolationSettings": "smooth")" : "");
        };
        return Format(R"("bindings": [{0}, {1}, {2}])", binding("tessaryPosition", true),
                      binding("tessaryRotation", true), binding("tessaryLocalScale", false));
    }
    static constexpr std::string_view Components =
        R"({"class": "Test.Freight"}, {"class": "Tessary.Toolkit.TessaryNode"})";
    static constexpr std::string_view Arm = R"({"name": "Arm", "position": "1,0,0", "angles": "0,90,0"})";

    // A wheel has its own TessarySync and its own Arm, so other objects can be attached to it as
    // well as to the cart.
    static std::string Wheel(std::string_view cart, std::string_view name) {
        return Format(R"({"name": "{0}", "position": "0,0,1", "children": [{1}], "components": [{2},
                          {"class": "Tessary.Toolkit.TessarySync", "tessarySyncConfig": "configs/wheel", {3}}]})",
                      name, Arm, Components, Bindings(Format("{0}/{1}", cart, name)));
    }

    // The id serves as the name of the template, as the root of the binding paths and as the key
    // under which Make finds the kind.
    void AddKind(const Kind& kind) {
        const std::string id(kind.id);
        TemplateText text{.sync = std::string(kind.sync) + Bindings(id), .components = std::string(Components)};
        std::string children(Arm);
        if (kind.isGroup) {
            text.components += R"(, {"class": "Tessary.Toolkit.PrefabSyncGroup"})";
            children += Format(", {0}, {1}", Wheel(id, "left"), Wheel(id, "right"));
        }
        if (kind.isBody)
            text.components +=
                Format(R"(, {"class": "{0}", "isKinematic": true})", engine::Rigidbody::Class().fullName);
        // This and the next line write the same member, so a kind that is both pooled and late
        // would get only the late provider. No entry of the tables combines the two.
        if (kind.isPooled) text.config = R"("objectInstantiator": {"class": "Tessary.Toolkit.NetworkPool"})";
        if (kind.loadsLate) text.config = R"("objectProvider": {"class": "Test.Late"})";
        text.object = Format(R"("children": [{0}])", children);
        AddTemplate(id, text);
    }

    void WriteAllContent() {
        WriteContent("smooth", R"({"class": "Tessary.Interpolation.InterpolationSettings"})");
        for (const Kind& kind : kinds) AddKind(kind);
        for (const Kind& kind : otherKinds) AddKind(kind);
        // Both scenes contain this object with the same UUID and the NoDuplicates setting, so
        // loading the second scene additively brings in a competitor for the first one. The text
        // starts with a comma because it follows the bridge in the list of objects; without a
        // statue nothing is inserted. Its number is fixed, so all peers agree on it.
        const std::string statue = Format(
            R"(, {"name": "statue", "children": [{0}], "components": [{"class": "Test.Freight", "number": 400},
                  {"class": "Tessary.Toolkit.TessaryNode"}, {"class": "Tessary.Toolkit.TessarySync", {1} {2},
                   "tessarySyncConfig": "configs/statue", "scenePrefabInstanceUUID": "statue"}]})",
            Arm, unique, Bindings("statue"));
        for (int scene = 1; scene <= 2; ++scene)
            WriteContent(Format("scenes/{0}", scene), Format(R"({"objects": [{"name": "Bridge", "components": [
                                  {"class": "Tessary.Toolkit.TessaryBridge", "useBuildIndexAsId": true}]}{0}]})",
                                                             plan_.hasStatue ? statue : ""));
        // Travel uses the positions in this list: index 0 is scene "1" and index 1 is scene "2".
        WriteContent("project", R"({"preloaded": ["registry"], "scenes": ["1", "2"]})");
    }

    void AddPlayer() {
        // Taken before the game is added, this is the index of both the new game and its player.
        // games and players_ must grow in step, because the rest of the class uses one index for
        // both.
        const size_t peer = games.size();
        TestGame& game = AddGame([](TessaryBridge& bridge) {
            bridge.mainBridge = true;
            bridge.networkPrefix.clear();
        });
        // Each peer gets its own repeatable sequence of network faults. Plan seed 7 gives 70 to 73
        // and plan seed 8 starts at 80, so neighbouring plans do not share one.
        game.network->Seed(plan_.seed * 10 + peer);
        game.network->Narrow({.jitter = JitterOf(plan_.seed)});
        if (!plan_.badge.empty()) game.bridge->ClientConnectionEntry = game.Config(plan_.badge);
        // The listener is in place before the scene is loaded, so the statue is tracked too. It
        // applies a waiting shift of the origin while an object is still waking. ShiftOrigin looks
        // the player up by index, so no Freight may wake before the player has been added below.
        subscriptions.Listen(game.engine->Get<Wakes>(), [this, peer](Freight& freight) {
            Watch(peer, freight);
            ShiftOrigin(peer);
        });
        subscriptions.Listen(game.bridge->onDisconnected, [this, peer](auto, ConnectionCloseReason reason) {
            Tell("peer {0} is disconnected: {1}", peer, reason);
            DestroyWhatTheServerKeeps(peer);
        });

        engine::SceneObject& object = game.engine->Create("Player");
        // The player holds the queue of actions, the queries and the routines, so it must survive
        // a load in single mode.
        game.engine->scenes.KeepAcrossLoads(object);
        Player& player = *players_.emplace_back(object.Add<Player>());
        player.act = [this, peer](Moment moment) { Act(peer, moment); };
        player.area = object.Add<TessaryLiveQuery>();
        player.tags = object.Add<TessaryTagQuery>();
        // Actions set the tags "0" to "3" or an empty one, so this matches no object until
        // ChangeTagQuery picks another.
        player.tags->tessaryTag = "none";
        game.engine->scenes.LoadNow("1");
        Connect(peer);
        RunUntil([&] { return game.bridge->IsConnected(); });
    }

    /// Tracks an object, which may have several entities one after another.
    void Watch(size_t peer, Freight& freight) {
        const Sync sync = freight.GetObject().Get<TessarySync>();
        // This runs when an object is bound to an entity, and NetworkInstantiated tells whether
        // the entity came from the network or was made here. It sets the numbers that no action
        // sets, checks that no remote copy has made an entity, and clears the flags for the
        // object's new life.
        freight.Listen(sync->onNetworkedInstantiation, [this, peer, &freight](const Sync& sync) {
            const NetworkEntityState& state = *sync->EntityState();
            // The connection objects get 200, 400, 600 and 800. None of these has rank 0, so they
            // can serve as parents.
            if (state.IsMyClientConnection()) freight.number = static_cast<int32_t>(200 * (peer + 1));
            const bool isInGroup = sync->IsChildFromSyncGroup();
            // A cart with number 5000 gives both of its wheels 5001; they differ by name. If the
            // entity came from the network, the number comes with it.
            if (isInGroup && !state.NetworkInstantiated) freight.number = FreightOf(Above(sync)).number + 1;
            Tell("peer {0} binds {1}{2}", peer, Name(sync), state.NetworkInstantiated ? "" : ", a new entity");
            const auto& root = isInGroup ? Above(sync)->EntityState() : nullptr;
            // A child of a group is judged by the entity of its group, because its own flag may
            // not have been updated yet. For the others the flag counts, except during Make: an
            // object from a pool can still carry the flag of its previous use.
            const bool isCopy =
                isInGroup ? root && root->NetworkInstantiated && !root->ClientConnection : freight.isCopy && !isMaking_;
            if (isCopy && !state.NetworkInstantiated)
                fault_ = Format("the remote copy {0} of peer {1} has made an entity", Name(sync), peer);
            freight.isCopy = freight.isSwitchedOff = false;
            // The children of a new group are new too, even if the connection ends before they are bound.
            if (!state.NetworkInstantiated)
                for (const Sync& child : ObjectsOf(peer))
                    if (child->IsChildFromSyncGroup() && Above(child) == sync) FreightOf(child).isCopy = false;
        });
        freight.Listen(sync->onNetworkedDestruction,
                       [this, peer](const Sync& sync) { Tell("peer {0} loses {1}", peer, Name(sync)); });
        // The flag stays set when the connection ends. That is how the next binding can tell that
        // the object was a copy and must not make an entity.
        freight.Listen(sync->OnStateRemote, [&freight] { freight.isCopy = true; });
        freight.Listen(sync->OnStateAuthority, [this, peer, sync, &freight] {
            // The entity is tested first, so an object without one keeps its flag. The exchange
            // limits the message to objects that were copies until now.
            if (sync->EntityState() && std::exchange(freight.isCopy, false))
                Tell("peer {0} takes {1} over", peer, Name(sync));
        });
        freight.Listen(sync->OnConnectedEntityChanged, [this, peer, sync](const Sync& parent) {
            Tell("peer {0} sees {1} under {2}", peer, Name(sync), Name(parent));
        });
    }

    // Objects.

    static Freight& FreightOf(const Sync& sync) { return *sync->GetObject().Get<Freight>(); }
    static bool IsWheel(const Sync& sync) { return sync->AssetId() == "wheel"; }
    static bool IsBadge(const Sync& sync) { return sync->AssetId().starts_with("badge"); }
    // The search starts at the parent, or the object would find itself. An Arm has no TessarySync,
    // so for an object on an arm the search goes on to the owner of the arm.
    static Sync Above(const Sync& sync) {
        const auto parent = sync->GetTransform().Parent();
        return parent ? parent->GetObject().Get<TessarySync>(engine::Where::Parents, engine::Inactive::Include)
                      : nullptr;
    }
    // For a child of a group the remainder is not enough. A cart with number 4999 has rank 999 and
    // its wheels have number 5000, with remainder 0, but they must rank above the cart: they get
    // 1000. Rank 0 means that the number is unknown and is passed down unchanged.
    static int32_t RankOf(const Sync& sync) {
        if (!sync->IsChildFromSyncGroup()) return FreightOf(sync).number % Freight::RankCount;
        const int32_t rank = RankOf(Above(sync));
        return rank == 0 ? 0 : rank + 1;
    }
    static std::string Name(const Sync& sync) {
        if (!sync) return "nothing";
        return Format("{0} {1} (entity {2})", sync->Name(), FreightOf(sync).number, sync->EntityID().Index);
    }
    /// Whether neither the object nor any parent is about to be destroyed.
    static bool IsLiving(const Sync& sync) {
        return sync->IsActive() && sync->TessaryBridge() && !sync->GetObject().IsDoomed();
    }

    // Inactive objects are included because Enable needs them. Callers that want active ones must
    // filter the list.
    std::vector<Sync> ObjectsOf(size_t peer) const {
        std::vector<Sync> objects;
        for (const Ref<Freight>& freight : games[peer]->engine->scenes.FindAll<Freight>(engine::Inactive::Include))
            objects.push_back(freight->GetObject().Get<TessarySync>());
        return objects;
    }

    /// Returns a random object that is allowed. The choice does not depend on the number of objects, so it usually
    /// stays the same when earlier actions are dropped.
    Sync Pick(size_t peer, Dice& dice, const std::function<bool(const Sync&)>& isAllowed) const {
        // This is drawn even if no object turns out to be allowed, so the draws that follow in the
        // action do not depend on the result.
        const size_t salt = dice();
        const auto lot = [&](const Sync& sync) {
            return std::hash<std::string>()(Format("{0} {1} {2}", salt, FreightOf(sync).number, sync->Name()));
        };
        std::vector<Sync> objects = ObjectsOf(peer);
        std::erase_if(objects, std::not_fn(isAllowed));
        // The object with the lowest hash wins. One more object changes the result only if its own
        // hash is the lowest, about 1 time in 11 when there were 10; with an index modulo the
        // count, it could move almost every choice.
        return objects.empty() ? nullptr : std::ranges::min(objects, {}, lot);
    }

    // The result is a place in the common world, with x and z from 0 to 59.94 in steps of 0.06.
    // Callers subtract the peer's origin to get the coordinates of its engine.
    static Vector3 AnyPlace(Dice& dice) {
        const auto any = [&] { return static_cast<float>(dice() % 1000) / 1000 * fieldSize; };
        return {any(), 0, any()};
    }
    Vector3 OriginOf(size_t peer) const { return games[peer]->bridge->GetFloatingOrigin().ToCoreVector3(); }
    // Each peer may have shifted its origin differently, so places are comparable between peers
    // only with the origin added. Local x 15 with the origin at 10 is the same place as local x 25
    // with the origin at 0.
    Vector3 PlaceOf(size_t peer, const engine::Component& component) const {
        return component.GetTransform().Position() + OriginOf(peer);
    }

    // Playing.

    void RunFrame() override {
        for (size_t peer = 0; peer < players_.size(); ++peer) {
            Player& player = *players_[peer];
            TestGame& game = *games[peer];
            // The counter grows only while the game is frozen, as the first operand guards it. On
            // thawing, one long frame makes up for the lost time: after 30 frames it lasts half a
            // second. The exchange resets the counter for the next stall.
            if (game.isFrozen && ++player.stalledFrames == player.stallLength) {
                game.isFrozen = false;
                game.engine->RunFrame(std::exchange(player.stalledFrames, 0) / 60.0);
            }
            // This comes before the common frame, so such an action can freeze the game for that
            // very frame.
            if (!game.isFrozen) Act(peer, Moment::BetweenFrames);
        }
        NetworkTest::RunFrame();
        seconds_ += 1.0 / 60;
    }

    // Runs the queued actions of one moment in their order and leaves the others in place. An
    // action is used up even if it finds nothing to do.
    void Act(size_t peer, Moment moment) {
        std::vector<Action>& due = players_[peer]->due;
        for (auto next = due.begin(); next != due.end();) {
            if (next->moment != moment) {
                ++next;
                continue;
            }
            // The action is copied because erasing it ends its place in the vector. No action may
            // add to this queue, since that could invalidate the iterator.
            const Action action = *next;
            next = due.erase(next);
            Dice dice(action.dice);
            if (!ActOnGame(action, dice)) ActOnObject(action, dice);
        }
    }

    /// Returns false if the action is for an existing object.
    bool ActOnGame(const Action& action, Dice& dice) {
        const size_t peer = action.peer;
        TestGame& game = *games[peer];
        Player& player = *players_[peer];
        const auto tell = [&](const auto& detail) {
            Tell("peer {0}, {1}: {2} {3}", peer, action.moment, action.verb, detail);
        };
        switch (action.verb) {
            case Verb::Make:
                Make(action, dice);
                return true;
            case Verb::Disconnect:
                tell("");
                game.bridge->Disconnect();
                return true;
            case Verb::Connect:
                Connect(peer);
                return true;
            case Verb::LoadScene:
                if (player.load.IsDone() && player.journey.IsDone()) {
                    const auto mode = dice() % 2 ? engine::LoadMode::Single : engine::LoadMode::Additive;
                    player.load = game.engine->scenes.Load(dice() % 2 ? "1" : "2", {.mode = mode});
                    tell(player.load.GetScene().Name() + (mode == engine::LoadMode::Single ? " single" : " additive"));
                }
                return true;
            case Verb::Travel:
                if (player.load.IsDone() && player.journey.IsDone()) Travel(peer, dice);
                return true;
            case Verb::MoveQuery:
                // An extent of 0 means no limit, as MustSee also takes it, so one time in five the
                // peer asks for the whole world.
                player.area->extent = dice() % 5 ? sightRadius : 0;
                player.GetTransform().SetPosition(AnyPlace(dice) - OriginOf(peer));
                tell(Format("{0}, radius {1}", PlaceOf(peer, player), player.area->extent));
                return true;
            case Verb::ChangeTagQuery:
                // The range is the same as for Verb::Tag, so queries and objects can meet.
                player.tags->tessaryTag = ToText(dice() % 4);
                tell(player.tags->tessaryTag);
                return true;
            case Verb::ShiftOrigin:
                // The scalar is subtracted from each component, so x and z lie between -30 and 30
                // and y is -30. Small whole numbers are exact in a float, so the shift itself adds
                // no fraction to the origin.
                player.originShift = glm::round(AnyPlace(dice) - fieldSize / 2);
                // In the other half of the cases the shift waits for the next object to wake.
                // Without a connection it waits too.
                if (dice() % 2) ShiftOrigin(peer);
                return true;
            case Verb::Stall:
            case Verb::Vanish:
                game.isFrozen = true;
                // A stall takes 5 to 59 frames, less than a second, and stays below the timeout of
                // 2 seconds. Vanishing takes 130 to 189 frames, at least 2.1 seconds, so the
                // connection times out.
                player.stallLength = static_cast<int>(action.verb == Verb::Stall ? 5 + dice() % 55 : 130 + dice() % 60);
                tell(player.stallLength);
                return true;
            case Verb::RestartServer:
                tell("");
                // The action belongs to one peer, but the restart affects them all.
                world->RestartServer();
                return true;
            case Verb::Weather: {
                const float loss = static_cast<float>(dice() % 31) / 100,
                            delay = static_cast<float>(dice() % 101) / 1000;
                game.network->Lose(loss, delay);
                tell(Format("loss {0}, delay {1}", loss, delay));
                return true;
            }
            default:
                return false;
        }
    }

    void ShiftOrigin(size_t peer) {
        Player& player = *players_[peer];
        if (!player.originShift || !games[peer]->bridge->IsConnected()) return;
        // The shift is cleared before it is applied, so an object that wakes meanwhile cannot
        // apply it again.
        const Vector3 shift = *std::exchange(player.originShift, {});
        Tell("peer {0}: ShiftOrigin {1}", peer, shift);
        // The player is moved by hand against the shift to stay at its place in the world: local x
        // 20 with origin 0 becomes local x 10 with origin 10.
        player.GetTransform().SetPosition(player.GetTransform().Position() - shift);
        games[peer]->bridge->TranslateFloatingOrigin(shift);
    }

    void Make(const Action& action, Dice& dice) {
        const TestGame& game = *games[action.peer];
        const Sync prefab = game.Config(action.kind).Provider()->LoadAsset(std::string(action.kind));
        // Few unique ids, so that peers compete for them. All competitors have the same number.
        if (prefab->IsUnique()) dice.seed(std::hash<std::string_view>()(action.kind) + dice() % 2);
        const auto number = static_cast<int32_t>(dice() % 100'000);
        // The id is registered before Spawn, because the object needs it as soon as it is created.
        // It is the number as text, so equal numbers compete.
        if (prefab->IsUnique()) game.bridge->UniquenessManager()->RegisterUniqueId(ToText(number));
        Tell("peer {0}, {1}: Make {2} {3}", action.peer, action.moment, action.kind, number);

        // The dice may have been seeded from the kind above. Going back to the action's own seed
        // lets competing objects start at different places.
        dice.seed(action.dice);
        // Spawn can bind the object before it returns, and the listener in Watch then has to know
        // that a leftover copy flag means nothing.
        isMaking_ = true;
        const Sync sync = game.Spawn(action.kind, AnyPlace(dice) - OriginOf(action.peer));
        isMaking_ = false;
        if (!sync->HasStateAuthority()) return;  // it was bound to an entity that was waiting for an object
        FreightOf(sync).number = number;
        FreightOf(sync).isCopy = false;
    }

    /// Changes the scene, takes some objects along and leaves others behind.
    void Travel(size_t peer, Dice& dice) {
        std::vector<Sync> taken, left;
        for (const Sync& sync : ObjectsOf(peer)) {
            if (!IsLiving(sync) || Above(sync) || IsBadge(sync)) continue;
            const bool isTaken = dice() % 4 == 0;
            if (isTaken) taken.push_back(sync);
            if (!isTaken && sync->IsPersistent() && sync->HasStateAuthority()) left.push_back(sync);
        }
        const auto scene = static_cast<int32_t>(dice() % 2);
        std::vector<std::string> names;
        for (const Sync& sync : taken) names.push_back(Name(sync));
        Tell("peer {0} travels to scene {1} with {2}", peer, scene + 1, tessary::Join(names, ", "));
        const Ref<TessaryBridge>& bridge = games[peer]->bridge;
        // The handle is kept so that no other load or journey starts before this one is done.
        players_[peer]->journey = bridge->StartRoutine(TessarySceneManager::LoadScene(bridge, scene, taken, left));
    }

    /// Otherwise these objects would exist twice after the next connect.
    void DestroyWhatTheServerKeeps(size_t peer) {
        // The list is a snapshot, and destroying one object also destroys those below it, so each
        // reference is tested again before use. Unique objects may stay, as their id settles which
        // copy survives.
        for (const Sync& sync : ObjectsOf(peer))
            if (sync && sync->IsPersistent() && !sync->IsUnique() && sync->HasStateAuthority())
                engine::DestroyNow(sync->GetObject());
    }

    void Connect(size_t peer) {
        TessaryBridge& bridge = *games[peer]->bridge;
        if (bridge.IsConnected() || bridge.IsConnecting()) return;
        Tell("peer {0} connects", peer);
        ConnectionSettings settings;
        // The server side got the same value from the constructor, so both sides give up after the
        // same silence.
        settings.SetDisconnectTimeout(disconnectTimeout);
        bridge.Connect(Endpoint(), settings);
    }

    /// A connection object lasts as long as its connection.
    static bool IsAllowed(Verb verb, const Sync& sync) {
        // This is tested before IsLiving, which refuses inactive objects. The flag keeps the
        // action away from objects that something else has deactivated, such as those waiting in a
        // pool.
        if (verb == Verb::Enable) return FreightOf(sync).isSwitchedOff && !sync->GetObject().IsDoomed();
        if (!IsLiving(sync)) return false;
        const bool isOwn = sync->HasStateAuthority(), isFree = !IsBadge(sync);
        switch (verb) {
            case Verb::Release:
            case Verb::Destroy:
                return isOwn && isFree;
            case Verb::Disable:
                return isOwn && isFree && !Above(sync);
            case Verb::Attach:
                // Bodies with interpolated updates are not attached to a parent, but they can
                // still be parents of others.
                return isOwn && sync->RigidbodyUpdateMode == RigidbodyMode::Direct;
            case Verb::Detach:
                return isOwn && Above(sync);
            case Verb::Request:
                return !isOwn && !sync->IsOrphaned();
            case Verb::Transfer:
                return isOwn && sync->EntityState() && !sync->IsOrphaned();
            case Verb::Abandon:
                return isOwn && sync->IsPersistent() && sync->EntityState() && !sync->IsOrphaned();
            case Verb::Adopt:
                return sync->IsOrphaned();
            default:
                // This covers Move, Scale, Change, Tag and Refer, which write synchronized state
                // and so need the authority over it. Connection objects may be changed this way
                // too.
                return isOwn;
        }
    }

    void ActOnObject(const Action& action, Dice& dice) {
        const size_t peer = action.peer;
        const Sync sync = Pick(peer, dice, [&](const Sync& each) { return IsAllowed(action.verb, each); });
        if (!sync) return;
        Freight& freight = FreightOf(sync);
        engine::Transform& transform = sync->GetTransform();
        if (sync->IsChildFromSyncGroup() && sync->HasStateAuthority()) {
            // This peer may have become its owner, with its group, while there was no connection. No event reports
            // that.
            freight.isCopy = false;
            // It may leave the group before it has an entity, and then keeps its rank.
            freight.number = FreightOf(Above(sync)).number + 1;
        }
        // The name is read when this is called, so actions that may end the object call it first.
        const auto tell = [&](const auto& detail) {
            Tell("peer {0}, {1}: {2} {3} {4}", peer, action.moment, action.verb, Name(sync), detail);
        };
        switch (action.verb) {
            case Verb::Release:
                tell("");
                return sync->ReleaseInstance();
            case Verb::Destroy:
                tell("");
                if (dice() % 2) return engine::Destroy(sync->GetObject());
                return engine::DestroyNow(sync->GetObject());
            case Verb::Disable:
                tell("");
                freight.isSwitchedOff = true;
                return sync->GetObject().SetActive(false);
            case Verb::Enable:
                tell("");
                freight.isSwitchedOff = false;
                return sync->GetObject().SetActive(true);
            case Verb::Attach: {
                // A parent must rank strictly lower, which also excludes the object itself. Peers
                // agree on the numbers, so if one may hang rank 300 under rank 200, none may do
                // the reverse at the same time.
                const Sync parent =
                    Pick(peer, dice, [&](const Sync& each) { return IsLiving(each) && RankOf(each) < RankOf(sync); });
                if (!parent || RankOf(parent) == 0) return;  // its number may not have arrived yet
                const Ref<engine::Transform> place =
                    dice() % 3 ? Ref(parent->GetTransform()) : parent->GetTransform().Find("Arm");
                tell(Format("to {0} of {1}", place->Name(), Name(parent)));
                transform.SetParent(place);
                return;
            }
            case Verb::Detach:
                tell("");
                return sync->SetParent({});
            case Verb::Move:
                // Under a parent the place is local and at most 6 units away on each axis; without
                // one it is a place in the world, converted to the peer's coordinates.
                transform.SetLocalPosition(Above(sync) ? AnyPlace(dice) / 10.f : AnyPlace(dice) - OriginOf(peer));
                transform.SetEulerAngles({dice() % 90, dice() % 360, 0});
                return tell(PlaceOf(peer, transform));
            case Verb::Scale:
                // The factor is 0.75, 1, 1.25 or 1.5 and the same on each axis. Uneven factors
                // would shear rotated children, which a position, a rotation and a scale cannot
                // express.
                transform.SetLocalScale(Vector3(0.75f + static_cast<float>(dice() % 4) / 4));
                return tell(transform.LocalScale());
            case Verb::Change:
                freight.count = static_cast<int32_t>(dice() % 1000);
                freight.label = std::string(dice() % 30, 'x');
                return tell(freight.count);
            case Verb::Tag:
                sync->tessaryTag = dice() % 3 ? ToText(dice() % 4) : "";
                return tell(sync->tessaryTag);
            case Verb::Refer:
                // Any living object will do, including remote ones and the object itself. One time
                // in five the reference is cleared.
                freight.partner = dice() % 5 ? Pick(peer, dice, IsLiving) : nullptr;
                return tell("to " + Name(freight.partner));
            case Verb::Request:
                tell("");
                sync->RequestAuthority(dice() % 3 ? AuthorityType::Full : AuthorityType::State);
                return;
            case Verb::Transfer:
                // Adding 1 or 2 modulo 3 always gives another peer: peer 2 transfers to peer 0 or
                // 1.
                if (const size_t to = (peer + 1 + dice() % 2) % playerCount; games[to]->bridge->IsConnected()) {
                    // After a restart of the server, a peer can have the id that another one had before.
                    const ClientID receiver = games[to]->bridge->ClientID();
                    if (receiver == games[peer]->bridge->ClientID()) return;
                    tell(Format("to peer {0}", to));
                    sync->TransferAuthority(receiver, sync->EntityState()->AuthorityType.Value());
                }
                return;
            case Verb::Abandon:
                tell("");
                sync->AbandonAuthority();
                return;
            // ActOnGame has handled the verbs for the whole game, so only Adopt arrives here.
            default:
                tell("");
                sync->Adopt();
        }
    }

    // Checks.

    local::Room& Room() const { return *world->server->FindRoom(0); }

    /// Returns the room's id of the object's entity, or 0 if the room has none.
    uint32_t RoomId(size_t peer, const Sync& sync) const {
        // Each client has its own ids for entities. Translating them into the room's ids is what
        // makes objects, parents and partners comparable between peers. The peer must be in the
        // room, which Check makes certain before it calls this.
        if (!sync || !sync->EntityState()) return 0;
        const Entity entity = Room().Find(games[peer]->bridge->ClientID())->View().Names().ToRoom(sync->EntityID());
        return Room().Find(entity) ? entity.Index : 0;
    }

    void Check() {
        if (!fault_.empty()) Fail("{0}", fault_);
        std::map<uint32_t, Twins> entities;
        for (size_t peer = 0; peer < games.size(); ++peer) {
            if (!Room().Find(games[peer]->bridge->ClientID())) Fail("peer {0} is not connected", peer);
            for (const Sync& sync : ObjectsOf(peer)) {
                // Pooled and switched-off objects are inactive and need no entity.
                if (!sync->IsActive()) continue;
                const uint32_t id = RoomId(peer, sync);
                if (id == 0) Fail("{0} of peer {1} has no entity", Name(sync), peer);
                // The exchange stores the object and returns what was there. Anything but null
                // means that two active objects of one peer share an entity.
                if (std::exchange(entities[id][peer], sync)) Fail("peer {0} has {1} twice", peer, Name(sync));
            }
        }
        for (const auto& [id, twins] : entities) CheckEntity(twins);

        // The last player to join sees all entities except three queries of each peer and, without badges, its
        // connection.
        const size_t others = games.size() * (plan_.badge.empty() ? 4 : 3);
        // With four players, 12 entities are added for the queries, or 16 if the connections have
        // no objects of their own. The test waits for the extra player because the other peers may
        // have left entities out.
        if (games.size() > playerCount && Room().EntityCount() != entities.size() + others)
            Fail("the server has {0} entities in place of {1}", Room().EntityCount(), entities.size() + others);

        // The receiver of a transfer may have left, the owner may have less authority than was requested, and
        // connection objects stay with their peers.
        for (const std::string& problem : TakeProblems())
            if (problem.find("logId=EntityManagerAuthorityTransferFailed") == std::string::npos &&
                problem.find("logId=CoreClientAuthInsufficient") == std::string::npos &&
                problem.find("is NotTransferable") == std::string::npos)
                Fail("logged: {0}", problem);
    }

    void CheckEntity(const Twins& twins) const {
        const auto holds = [](const Sync& sync) { return sync && sync->HasStateAuthority(); };
        const auto owners = std::ranges::count_if(twins, holds);
        // The owner's object is the standard for the comparison, or the first copy found if nobody
        // owns the entity. There is always one, since an entry is made only when an object is
        // stored in it.
        const size_t source =
            (owners ? std::ranges::find_if(twins, holds) : std::ranges::find_if(twins, &Sync::OrNull)) - twins.begin();
        const Sync& original = twins[source];
        const bool mayBeOrphan = original->IsPersistent() && original->orphanedBehavior != OrphanedBehavior::AutoAdopt;
        // Nobody may own an entity only if it is persistent, does not adopt itself automatically
        // and reports that it is orphaned.
        if (owners > 1 || (owners == 0 && !(mayBeOrphan && original->IsOrphaned())))
            Fail("{0} of peer {1} has {2} owners", Name(original), source, owners);

        for (size_t peer = 0; peer < games.size(); ++peer) {
            const Sync& copy = twins[peer];
            if (!copy) {
                // A missing copy is a failure only if a query selects the object. A copy that is
                // there without need must still agree with the original.
                if (MustSee(peer, source, original))
                    Fail("peer {0} misses {1} of peer {2}", peer, Name(original), source);
                continue;
            }
            const auto compare = [&](std::string_view what, bool agrees, const auto& expected, const auto& actual) {
                if (!agrees)
                    Fail("{0} of {1} is {2} at peer {3}, but {4} at peer {5}", what, Name(original), expected, source,
                         actual, peer);
            };
            const std::string expected = StateOf(source, original), actual = StateOf(peer, copy);
            compare("the state", expected == actual, expected, actual);
            const engine::Transform &a = original->GetTransform(), &b = copy->GetTransform();
            compare("the place", glm::distance(PlaceOf(source, a), PlaceOf(peer, b)) < (Above(original) ? 0.5f : 0.01f),
                    PlaceOf(source, a), PlaceOf(peer, b));
            // A quaternion and its negative describe the same rotation, hence the absolute value.
            // The limit of 0.9999 allows about 1.6 degrees.
            compare("the rotation", std::abs(glm::dot(a.Rotation(), b.Rotation())) > 0.9999f, a.EulerAngles(),
                    b.EulerAngles());
            // The tolerance is relative, a thousandth of the length, because the scales of nested
            // objects multiply.
            compare("the scale", glm::distance(a.LossyScale(), b.LossyScale()) < 0.001f * glm::length(a.LossyScale()),
                    a.LossyScale(), b.LossyScale());
        }
    }

    /// For the owner, a parent without an entity counts as none. A remote copy must not have such a parent.
    std::string StateOf(size_t peer, const Sync& sync) const {
        const Freight& freight = FreightOf(sync);
        const uint32_t parent = RoomId(peer, Above(sync));
        // A remote copy under a parent without an entity is described as being on 0, which never
        // equals the owner's "nothing", so the comparison reports it.
        const bool hangs = parent != 0 || (Above(sync) && !sync->HasStateAuthority());
        return Format("[number {0}, count {1}, label '{2}', tag '{3}', partner {4}, on {5}]", freight.number,
                      freight.count, freight.label, sync->tessaryTag, RoomId(peer, freight.partner),
                      !hangs                                           ? "nothing"
                      : sync->GetTransform().Parent()->Name() == "Arm" ? Format("the arm of {0}", parent)
                                                                       : ToText(parent));
    }

    /// Whether the peer's queries select the object. If the peer needs it only as a parent or partner, the comparison
    /// of the other objects shows whether it is missing.
    bool MustSee(size_t peer, size_t source, const Sync& original) const {
        const Player& player = *players_[peer];
        if (player.area->extent == 0 || IsBadge(original) || original->tessaryTag == player.tags->tessaryTag)
            return true;
        // Distance is judged at the topmost parent that has an entity, so a whole stack is
        // selected or left out together.
        Sync top = original;
        while (RoomId(source, Above(top)) != 0) top = Above(top);
        // The margin leaves objects between 24.9 and 25 units undecided, where a small difference
        // in position could tip the query either way.
        return glm::distance(PlaceOf(source, *top), PlaceOf(peer, player)) < sightRadius - 0.1f;
    }

    // This and the story are references, so both must outlive the object. Temporaries passed to
    // the constructor last to the end of the full expression, which is why Play is called in the
    // same one.
    const Plan& plan_;
    const Story& story_;
    std::vector<Ref<Player>> players_;
    double seconds_ = 0;
    bool isPlaying_ = true, isMaking_ = false;
    std::string fault_;  // reported later, because the toolkit catches the exceptions of its listeners
};

// The handler covers the whole body, including the constructor, which already connects peers and
// can fail. Any Exception counts, so a shortened plan may fail in a different way from the full
// one. The run has its own Story and leaves the caller's alone.
bool Fails(const Plan& plan) try {
    MixedWorld(plan, Story()).Play();
    return false;
} catch (const Exception&) {
    return true;
}

}  // namespace
}  // namespace mixed_world

void PlayMixedWorld(uint32_t seed, Features features, const Story& story) {
    mixed_world::MixedWorld(mixed_world::MakePlan(seed, features), story).Play();
}

// Tries to drop ever smaller chunks of actions and keeps each shorter plan that still fails. If
// the full plan passes, nothing is played for the story.
void ShrinkMixedWorld(uint32_t seed, Features features, const Story& story) {
    using namespace mixed_world;
    Plan plan = MakePlan(seed, features);
    if (!Fails(plan)) return;
    // From 333 actions the sizes are 166, 110, 73, 48, 32, 21, 14, 9, 6, 4, 2 and 1; integer
    // division then gives 0 and ends the loop.
    for (size_t chunk = plan.actions.size() / 2; chunk > 0; chunk = chunk * 2 / 3) {
        // The chunks are taken from the end backwards, so a removal does not move the actions that
        // are still to be tried, and end stays valid for the shorter plan.
        for (size_t end = plan.actions.size(); end > 0; end -= std::min(end, chunk)) {
            Plan shorter = plan;
            const auto last = shorter.actions.begin() + static_cast<ptrdiff_t>(end);
            shorter.actions.erase(last - static_cast<ptrdiff_t>(std::min(end, chunk)), last);
            if (Fails(shorter)) plan = std::move(shorter);
        }
    }
    // The shortest plan found is played once more with the caller's story, and the exception of
    // its failure goes to the caller.
    MixedWorld(plan, story).Play();
}

}  // namespace tessary
