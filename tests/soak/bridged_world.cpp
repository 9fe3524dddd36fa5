/*
 * Plays a random ten-second story with three connected games, then checks that they agree. Two
 * peers each make a post first; after that Play lets random peers act while the network loses
 * messages and one peer leaves and returns. Deeds go to the story under the object's number, and
 * each sent call is kept with the number of times that the peers must run it. After a quiet period
 * without loss, the objects are matched by number, and the calls are compared with the lists that
 * the games have collected.
 */
#include "tests/soak/bridged_world.h"

#include <random>

#include "engine/describe.h"
#include "tests/soak/seeds.h"
#include "tests/support/network_fixture.h"
#include "tests/support/world.h"

namespace tessary {
namespace {

/// The numbers of the calls that a game has received, in their order.
struct HeardCalls : std::vector<int32_t> {
    explicit HeardCalls(engine::Engine&) {}
};

/// The members of each object of the world. The number identifies the object on all peers.
struct Cargo : engine::Component {
    static const engine::ClassInfo& Class() {
        const SyncAttribute sync;
        // clang-format off
        static const engine::ClassInfo info = engine::Describe<Cargo, Component>("Test.Cargo")
            .Field<&Cargo::number>("number").Mark(SyncAttribute{SyncMode::CreationOnly})
            .Field<&Cargo::count>("count").Mark(sync)
            .Field<&Cargo::weight>("weight").Mark(sync)
            .Field<&Cargo::label>("label").Mark(sync)
            .Field<&Cargo::partner>("partner").Mark(sync)
            .Method<&Cargo::Call>("Call", "call").Mark(CommandAttribute{MessageTarget::All});
        // clang-format on
        return info;
    }
    void Call(int32_t call) { GetEngine().Get<HeardCalls>().push_back(call); }

    int32_t number = 0, count = 0;
    float weight = 0;
    std::string label;
    engine::Ref<TessarySync> partner;
};

/// Posts always stay with the peer that created them, so it is known where their commands must run. Crates carry other
/// objects and leave them behind when destroyed. Sacks carry nothing.
class BridgedWorld final : public NetworkTest {
public:
    // The posts are made before anything else, so they get the numbers 1 and 2 from peers 0 and 1,
    // and Call relies on that to find the owner. The last peer makes none, as a peer that leaves
    // cannot be the steady owner that a post needs.
    BridgedWorld(uint32_t seed, const Story& story) : random_(seed), story_(story) {
        engine::RegisterClasses({&Cargo::Class()});
        WriteContent("smooth", R"({"class": "Tessary.Interpolation.InterpolationSettings"})");
        AddKind("post", R"("preserveChildren": true, "authorityTransferType": "NotTransferable")");
        AddKind("crate", R"("preserveChildren": true)");
        AddKind("sack", R"("authorityTransferType": "Request")");
        for (size_t peer = 0; peer < PeerCount; ++peer) Join().network->Narrow({.jitter = JitterOf(seed)});
        for (size_t peer = 0; peer < Wanderer; ++peer) Make(peer, "post");
        Run();
    }

    void Play() {
        // leavesAt is at most 479 and the pause at most 119 frames, so the return falls on frame
        // 598 at the latest and still happens within the loop. If both fall on the same frame, the
        // peer leaves first, because Leave is checked before Connect.
        const int leavesAt = Below(Frames - 120), returnsAt = leavesAt + Below(120);
        for (const auto& game : games) game->network->Seed(random_());
        for (int frame = 0; frame < Frames; ++frame, RunFrame(), seconds_ += 1.0 / 60) {
            if (frame % 120 == 0)
                for (const auto& game : games) game->network->Lose(Below(31) / 100.f, Below(100) / 1000.f);
            if (frame == leavesAt) Leave();
            if (frame == returnsAt) games[Wanderer]->bridge->Connect(Endpoint());
            if (Below(2)) Act(Below(PeerCount));
        }
        for (const auto& game : games) game->network->Lose(0);
        // Long enough for the server to time out a connection whose disconnect message was lost.
        Run(12);
        // Taken before the checks but judged after them, so a disagreement between the peers is
        // reported in preference to a logged message.
        const std::vector<std::string> problems = TakeProblems();
        CheckObjects();
        CheckCalls();
        // A command for the owner may arrive just after it has transferred the object, and the requester may have left.
        for (const std::string& problem : problems)
            if (problem.find("logId=CoreClientCommandUnownedEntity") == std::string::npos &&
                problem.find("logId=EntityManagerAuthorityTransferFailed") == std::string::npos)
                throw Exception("logged: " + problem);
    }

private:
    static constexpr size_t PeerCount = 3, Wanderer = 2;  // the last peer reconnects
    static constexpr int Frames = 600;
    struct SentCall {
        size_t sender;
        std::array<std::optional<int>, PeerCount> times;  ///< how often each peer must run it, if that is certain
    };

    // Empty because the world is constructed directly and driven by Play.
    void TestBody() override {}

    void AddKind(const std::string& id, const std::string& settings) {
        const auto binding = [&](std::string_view name,
                                 std::string_view more = R"(, "interpolationSettings": "smooth")") {
            return Format(R"({"component": "{0}:Tessary.Toolkit.TessarySync", "name": "{1}"{2}})", id, name, more);
        };
        AddTemplate(id, {.sync = Format(R"({0}, "bindings": [{1}, {2}, {3}])", settings, binding("tessaryPosition"),
                                        binding("tessaryRotation"), binding("tessaryLocalScale", "")),
                         .components = R"({"class": "Test.Cargo"})"});
    }

    // Gives 0 to limit - 1. The limit must not be 0, so Act handles an empty list before it picks
    // from it.
    int Below(size_t limit) { return static_cast<int>(random_() % limit); }
    static Cargo& CargoOf(const Sync& sync) { return *sync->GetObject().Get<Cargo>(); }
    // 0 stands for an empty reference or an object that is switched off. Real numbers begin at 1,
    // because Make increments before it assigns.
    static int32_t NumberOf(const Sync& sync) { return sync && sync->IsActive() ? CargoOf(sync).number : 0; }
    std::vector<Sync> ObjectsOf(size_t peer, engine::Inactive inactive = engine::Inactive::Skip) const {
        std::vector<Sync> objects = games[peer]->engine->scenes.FindAll<TessarySync>(inactive);
        std::erase_if(objects, [](const Sync& sync) { return !sync->GetObject().Get<Cargo>(); });  // the global query
        return objects;
    }
    template <class... Args>
    void Tell(size_t peer, const Sync& sync, std::string_view deed, const Args&... args) const {
        story_.Tell(CargoOf(sync).number, seconds_, "peer {0} {1}", peer, Format(deed, args...));
    }

    void Make(size_t peer, std::string_view kind) {
        const Sync sync = games[peer]->Spawn(kind, {Below(20), 0, Below(20)});
        // Assigned before the next frame runs, as the number is synced at creation only and a
        // later value would not reach the other peers.
        CargoOf(sync).number = ++made_;
        Tell(peer, sync, "makes it, a {0}", kind);
    }

    void Leave() {
        story_.Tell(0, seconds_, "peer {0} disconnects", Wanderer);
        games[Wanderer]->bridge->Disconnect();
        // Calls that this peer has sent so far may or may not have arrived, so their expected
        // counts become unknown. Its later calls keep theirs, as hasLeft_ tells Call that it will
        // not leave again.
        for (SentCall& call : calls_)
            if (call.sender == Wanderer) call.times = {};
        hasLeft_ = true;
    }

    void Act(size_t peer) {
        const std::vector<Sync> objects = ObjectsOf(peer, engine::Inactive::Include);
        // With no objects the peer must make one. Otherwise it does so in 1 of 8 cases while it
        // sees fewer than 12, switched-off ones included, so the world stays small.
        if (objects.empty() || (objects.size() < 12 && Below(8) == 0)) return Make(peer, Below(2) ? "crate" : "sack");
        const Sync sync = objects[Below(objects.size())], other = objects[Below(objects.size())];
        if (!sync->GetObject().IsActive()) {
            Tell(peer, sync, "switches it on");
            return sync->GetObject().SetActive(true);
        }
        if (!sync->TessaryBridge()) return;  // its entity was destroyed, and it will be destroyed in this frame
        if (sync->EntityState() && Below(4) == 0) return Call(peer, sync);
        if (sync->HasStateAuthority()) return Change(peer, sync, other);
        if (sync->AssetId() == "post" || Below(2)) return;
        Tell(peer, sync, "asks for it");
        sync->RequestAuthority(AuthorityType::Full);
    }

    // Needs state authority over sync. Draws 9 to 11 fall to the default, so a quarter of the
    // changes are counts.
    void Change(size_t peer, const Sync& sync, const Sync& other) {
        Cargo& cargo = CargoOf(sync);
        engine::Transform& transform = sync->GetTransform();
        const bool isPost = sync->AssetId() == "post";
        switch (Below(12)) {
            case 0:
                if (isPost) return;
                Tell(peer, sync, "switches it off");
                transform.SetParent({});  // otherwise it would keep a parent that does not know of it
                return sync->GetObject().SetActive(false);
            case 1:
                // The second draw halves the chance to 1 in 24. The deed is told before the object
                // is destroyed, because Tell reads the number from it.
                if (isPost || Below(2)) return;
                Tell(peer, sync, "destroys it");
                return engine::DestroyNow(sync->GetObject());
            case 2:
            // A parent must have a lower number than its child: object 5 may hang under 3, but not
            // under 7 or itself. Numbers therefore fall along a chain of parents, so no chain can
            // lead back to its start, whatever the peers do at the same time.
            case 3:
                // Only below an older object, because two peers could otherwise create a cycle.
                if (isPost || !other->TessaryBridge() || other->AssetId() == "sack" || NumberOf(other) >= cargo.number)
                    return;
                Tell(peer, sync, "hangs it under {0}", NumberOf(other));
                transform.SetParent(other->GetTransform());
                return;
            case 4:
                Tell(peer, sync, "takes it off its parent");
                transform.SetParent({});
                return;
            case 5:
            case 6:
                // Division by 7 gives values up to about 12.7 that mostly have no exact binary
                // form, so the comparison of states also notices lost precision. The position is
                // relative to the current parent.
                transform.SetLocalPosition(Vector3(Below(90), Below(90), 0) / 7.f);
                transform.SetEulerAngles({0, Below(360), 0});
                return Tell(peer, sync, "moves it to {0}", transform.LocalPosition());
            case 7:
                cargo.partner = other;
                return Tell(peer, sync, "gives it the partner {0}", NumberOf(other));
            case 8:
                cargo.label = std::string(Below(30), static_cast<char>('a' + Below(26)));
                return Tell(peer, sync, "labels it '{0}'", cargo.label);
            default:
                cargo.count = Below(1000);
                cargo.weight = Below(1000) / 3.f;
                return Tell(peer, sync, "counts {0}", cargo.count);
        }
    }

    void Call(size_t peer, const Sync& sync) {
        constexpr MessageTarget targets[] = {MessageTarget::All, MessageTarget::Other, MessageTarget::AuthorityOnly};
        const MessageTarget target = targets[Below(3)];
        // The counts start as unknown. Only calls to posts get certain ones below, since other
        // objects may change owners, vanish or be switched off while the command is on its way.
        SentCall call{peer};
        if (sync->AssetId() == "post") {
            const size_t owner = CargoOf(sync).number - 1;
            // Peers 0 and 1 stay connected, so their counts are certain. The last one is counted
            // only for its own calls after it has left, as it may be away when others call. If
            // peer 1 sends to Other on post 1, peer 0 must run it once and peer 1 not at all; with
            // AuthorityOnly on post 2 it is the reverse.
            for (size_t hearer = 0; hearer < (hasLeft_ && peer == Wanderer ? PeerCount : Wanderer); ++hearer)
                call.times[hearer] =
                    target == MessageTarget::All || (target == MessageTarget::Other ? hearer != peer : hearer == owner);
        }
        // The number doubles as the index in calls_, so it must be taken just before the push.
        const auto number = static_cast<int32_t>(calls_.size());
        calls_.push_back(call);
        Tell(peer, sync, "sends call {0} to {1}", number, target);
        sync->SendOrderedCommand<&Cargo::Call>(CargoOf(sync), target, number);
    }

    /// Floats are written so that they are read back exactly, so equal strings mean equal values.
    static std::string StateOf(const Sync& sync) {
        const Cargo& cargo = CargoOf(sync);
        const Vector3 place = sync->TessaryPosition() + 0.f, scale = sync->TessaryLocalScale();  // -0 equals 0
        const auto parent = sync->GetTransform().Parent();
        return Format("{0} under {1} at {2} {3} {4}, size {5} {6} {7}, ", sync->AssetId(),
                      parent ? NumberOf(parent->GetObject().Get<TessarySync>()) : 0, place.x, place.y, place.z, scale.x,
                      scale.y, scale.z) +
               Format("count {0}, weight {1}, label '{2}', partner {3}", cargo.count, cargo.weight, cargo.label,
                      NumberOf(cargo.partner));
    }

    void CheckObjects() const {
        std::map<int32_t, std::vector<Sync>> twins;
        for (size_t peer = 0; peer < PeerCount; ++peer) {
            if (!games[peer]->bridge->IsConnected()) throw Exception(Format("peer {0} is not connected", peer));
            for (const Sync& sync : ObjectsOf(peer)) {
                std::vector<Sync>& seen = twins[NumberOf(sync)];
                // A list must hold one copy from each earlier peer. At peer 1, a size of 0 means
                // that peer 0 lacks the object, and a size of 2 that peer 1 has it twice.
                if (seen.size() != peer)
                    throw Exception(Format("peer {0} has object {1} twice, or alone", peer, NumberOf(sync)));
                seen.push_back(sync);
            }
        }
        for (const auto& [number, seen] : twins) {
            if (seen.size() != PeerCount) throw Exception(Format("peer {0} misses object {1}", seen.size(), number));
            const auto owners = std::ranges::count_if(seen, [](const Sync& one) { return one->HasStateAuthority(); });
            if (owners != 1) throw Exception(Format("object {0} has {1} owners", number, owners));
            // Peer 0 is the measure for the others. The rotation check takes the absolute value
            // because a quaternion and its negative are the same rotation; its bound of 0.99999
            // allows about half a degree.
            for (size_t peer = 1; peer < PeerCount; ++peer) {
                if (StateOf(seen[peer]) != StateOf(seen[0]))
                    throw Exception(Format("object {0} is\n  at peer 0: {1}\n  at peer {2}: {3}", number,
                                           StateOf(seen[0]), peer, StateOf(seen[peer])));
                // Rotations are rounded when they are sent.
                if (std::abs(glm::dot(seen[peer]->TessaryRotation(), seen[0]->TessaryRotation())) < 0.99999f)
                    throw Exception(Format("object {0} is turned otherwise at peer {1}", number, peer));
            }
        }
    }

    void CheckCalls() const {
        for (size_t peer = 0; peer < PeerCount; ++peer) {
            std::vector<int> times(calls_.size());
            // One entry per sender, so the order is checked only among calls of the same sender.
            // -1 lies below the first number, 0.
            std::array<int32_t, PeerCount> last{-1, -1, -1};
            for (const int32_t number : games[peer]->engine->Get<HeardCalls>()) {
                ++times[number];
                // A call that a peer sends to itself runs at once, but may also return to it together with the
                // authority.
                const size_t sender = calls_[number].sender;
                // exchange gives the previous number from this sender: 4 then 7 passes, 7 then 4
                // throws. A repeated number passes here and is left to the counts below.
                if (std::exchange(last[sender], number) > number && sender != peer)
                    throw Exception(Format("peer {0} ran call {1} too late", peer, number));
            }
            // An unknown count allows 0 or 1 runs: value_or yields 0 for none and 1 for more, so 2
            // runs still fail. A known count must match exactly.
            for (size_t number = 0; number < calls_.size(); ++number)
                if (times[number] != calls_[number].times[peer].value_or(times[number] > 0))
                    throw Exception(Format("peer {0} ran call {1} {2} times", peer, number, times[number]));
        }
    }

    std::mt19937 random_;
    const Story& story_;
    double seconds_ = 0;
    int32_t made_ = 0;
    bool hasLeft_ = false;
    std::vector<SentCall> calls_;
};

}  // namespace

void PlayBridgedWorld(uint32_t seed, const Story& story) { BridgedWorld(seed, story).Play(); }

}  // namespace tessary
