/*
 * Runs the cloud storage client against the fixture's server and compares what players get back,
 * and in several tests what was sent, with expected text. The helpers start operations without
 * waiting, so calls made one after another fall into the same frame until something lets time
 * pass. Outcome does that: it advances until its operation has completed and turns the ending into
 * a string. Tests therefore first start the operations that should meet, and only then ask for
 * outcomes. The player and the server are shared by the helpers, and some tests replace, log out
 * or restart them halfway. The last two tests check the value and object types alone, without
 * player or server.
 */
#include <random>
#include <set>

#include "cloud/game_services.h"
#include "cloud/services/storage/cloud_storage.h"
#include "foundation/tasks/main_thread.h"
#include "foundation/vectors.h"
#include "tests/support/cloud_fixture.h"
#include "tests/support/seed_count.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using testing::ThrowsMessage;

// The smallest object with a named field. The one description serves both directions: 5 is written
// as {"score":5} and read back through the same key.
struct SavedScore {
    int32_t score = 0;
    void DescribeJson(JsonRecord& json) { json("score", score); }
};

class StorageTest : public CloudFixture {
protected:
    using Items = std::map<std::string, int32_t>;

    // Looked up through player on each call, so the helpers follow a test that assigns another
    // client to player. It must not be called once player is null.
    CloudStorage& Storage() const { return player->GameServices().CloudStorage(); }

    /// "ok", the JSON of the result, "canceled", or the kind of the error.
    template <class T>
    std::string Outcome(const StorageOperation<T>& operation) {
        AdvanceUntil([&] { return operation.IsCompleted(); }, 120s, 1100ms);
        // Cancellation and failure are ruled out first, because Result() is only meaningful for an
        // operation that succeeded.
        if (operation.IsCanceled()) return "canceled";
        if (operation.HasFailed()) return ToText(operation.Error()->Type());
        if constexpr (!std::is_void_v<T>) return TessaryJson::SerializeObject(operation.Result());
        return "ok";
    }
    // Calls Outcome only for its waiting, then gives the full error text instead of just the kind.
    // "none" stands for success and for cancellation alike.
    template <class T>
    std::string Failure(const StorageOperation<T>& operation) {
        Outcome(operation);
        return operation.HasFailed() ? operation.Error()->ToString() : "none";
    }
    // Returns at once with the operation still pending, like Load and Delete below, so that a test
    // can have several in flight. All three use the type "n", so equal ids mean the same object.
    StorageOperation<> Save(const std::string& id, int32_t number) {
        return Storage().SaveObjectAsync({"n", id}, number);
    }
    StorageOperation<int32_t> Load(const std::string& id) { return Storage().LoadObjectAsync<int32_t>({"n", id}); }
    StorageOperation<> Delete(const std::string& id) { return Storage().DeleteObjectAsync({"n", id}); }

    // Keeps only method and body, which is enough to tell which operations were merged into one
    // request and in what order the requests went out.
    std::vector<std::string> Sent() const {
        std::vector<std::string> sent;
        for (const SeenRequest& request : Requests("/cloudstorage"))
            sent.push_back(request.method + " " + request.body);
        return sent;
    }
    // Switches the same client to another account, so operations left over from the previous
    // player meet the new login. Throttling is lifted for the login and set back to the default
    // afterwards, since the tests depend on it again. The return type has to be void because
    // ASSERT_EQ returns from the function.
    void Become(const std::string& name) {
        player->AuthClient().Logout();
        player->RequestFactory().SetRequestThrottling({});
        ASSERT_EQ(Await(player->AuthClient().LoginWithPassword(name, "password", true)), Result::Success);
        player->RequestFactory().SetRequestThrottling(RequestFactory::DefaultRequestInterval);
    }

    std::shared_ptr<CloudService> player = NewPlayer();
};

// The value is captured when the save is called: score becomes 6 before anything is sent, yet 5 is
// stored. The ids 42 and "42" name the same object. Deleting an object that is gone fails, just as
// loading it does.
TEST_F(StorageTest, AnObjectIsSavedLoadedAndDeleted) {
    SavedScore score{5};
    const auto save = Storage().SaveObjectAsync({"player", 42}, score);
    score.score = 6;
    // The storage counts as busy from the call on, before time has advanced at all.
    EXPECT_TRUE(Storage().IsBusy());
    EXPECT_EQ(Outcome(save), "ok");
    EXPECT_FALSE(Storage().IsBusy());
    EXPECT_EQ(Outcome(Storage().LoadObjectAsync<SavedScore>({"player", "42"})), R"({"score":5})");
    EXPECT_EQ(Outcome(Storage().DeleteObjectAsync({"player", 42})), "ok");
    EXPECT_THAT(
        Sent(),
        ElementsAre(
            R"(PUT {"objects":[{"type":"player","id":"42","data":{"score":5},"owner_id":null,"version":null}]})",
            R"(POST {"object_ids":[{"type":"player","id":"42"}]})",
            R"(DELETE {"object_ids":[{"type":"player","id":"42"}]})"));
    EXPECT_EQ(Failure(Storage().LoadObjectAsync<SavedScore>({"player", 42})),
              "ObjectNotFound: ObjectNotFound: No object with the provided ID was found: player/42.");
    EXPECT_EQ(Outcome(Storage().DeleteObjectAsync({"player", 42})), "ObjectNotFound");
}

// Six changes become one DELETE and one PUT. The two saves of "a" collapse into the later value 3,
// yet both report "ok", and "old" is listed once although it is deleted twice.
TEST_F(StorageTest, OperationsOfAFrameShareARequest) {
    ASSERT_EQ(Outcome(Save("old", 0)), "ok");
    const StorageOperation<> changes[] = {Save("a", 1),  Save("b", 2),
                                          Delete("old"), Save("a", 3),
                                          Delete("old"), Storage().SaveObjectAsync({"v", 1}, Vector3(1.5f, 0, -2))};
    for (const auto& change : changes) EXPECT_EQ(Outcome(change), "ok");

    // Seven loads ask for four distinct objects, so one POST carries four ids. Each load then
    // converts the shared answer to its own type: the stored 3 reads as 3 and 3.0 but fails as a
    // list, without harming the others.
    const auto a = Load("a"), again = Load("a"), b = Load("b"), old = Load("old");
    const auto asList = Storage().LoadObjectAsync<std::vector<int32_t>>({"n", "a"});
    const auto asFloat = Storage().LoadObjectAsync<double>({"n", "a"});
    const auto vector = Storage().LoadObjectAsync<Vector3>({"v", 1});
    EXPECT_THAT((std::vector{Outcome(a), Outcome(again), Outcome(b), Outcome(old), Outcome(asList), Outcome(asFloat),
                             Outcome(vector)}),
                ElementsAre("3", "3", "2", "ObjectNotFound", "DeserializationFailed", "3.0", R"("1.5,0,-2")"));
    EXPECT_EQ(asFloat.ToString(), "Result: double");
    EXPECT_THAT(Sent(), ElementsAre(StartsWith("PUT"), R"(DELETE {"object_ids":[{"type":"n","id":"old"}]})",
                                    StartsWith(R"(PUT {"objects":[{"type":"n","id":"a","data":3,)"),
                                    R"(POST {"object_ids":[{"type":"n","id":"a"},{"type":"n","id":"b"},)"
                                    R"({"type":"n","id":"old"},{"type":"v","id":"1"}]})"));
}

// Save, delete and save of "a" may not be merged, so they take three requests. "b" has nothing to
// wait for and travels with the first PUT, although it was started last.
TEST_F(StorageTest, OperationsOnOneObjectKeepTheirOrder) {
    for (const auto& change : {Save("a", 1), Delete("a"), Save("a", 2), Save("b", 3)}) EXPECT_EQ(Outcome(change), "ok");
    EXPECT_THAT(Sent(), ElementsAre(HasSubstr(R"("id":"b")"), StartsWith("DELETE"), StartsWith("PUT")));
    EXPECT_EQ(Outcome(Load("a")), "2");
}

TEST_F(StorageTest, ChangesOfItemsKeepTheOthers) {
    const StorageObjectId full("n", "full"), list("n", "list"), missing("n", "missing"), fresh("n", "new");
    ASSERT_EQ(Outcome(Storage().SaveObjectAsync(full, Items{{"a", 1}, {"b", 2}, {"c", 3}})), "ok");
    ASSERT_EQ(Outcome(Storage().SaveObjectAsync(list, std::vector{1, 2})), "ok");
    server->Run({.path = "/cloudstorage", .status = 404});  // from a proxy, because the object exists
    // Saving items into a missing object creates it, so this 404 must end as an error. Were it
    // taken for "no such object", {"a":9} would replace the whole object and lose b and c.
    EXPECT_EQ(Outcome(Storage().SaveItemsAsync(full, Items{{"a", 9}})), "ObjectNotFound");

    const size_t sentBefore = Sent().size();
    // Item changes need the current object, so they are loaded together, applied in order and
    // saved together. For "full", {a:1,b:2,c:3} gains score 5 and then loses a. Unknown keys, a
    // missing object and an empty key list are no errors, but a list has no keyed items and gives
    // InvalidValue.
    const StorageOperation<> changes[] = {
        Storage().SaveItemsAsync(full, SavedScore{5}),
        Storage().SaveItemsAsync(fresh, Items{{"a", 4}}),
        Storage().DeleteAsync({{full, {"a", "none"}}, {missing, {"a"}}, {list, {}}}),
        Storage().DeleteItemsAsync(list, {"0"}),
        Storage().SaveItemsAsync(fresh, std::vector{1}),
        Storage().DeleteAsync({}),
    };
    std::vector<std::string> outcomes;
    for (const auto& change : changes) outcomes.push_back(Outcome(change));
    EXPECT_THAT(outcomes, ElementsAre("ok", "ok", "ok", "InvalidValue", "InvalidValue", "EmptyArgument"));
    EXPECT_EQ(Sent().size(), sentBefore + 2) << "one load and one save";

    EXPECT_EQ(Outcome(Storage().LoadObjectAsync<Items>(full)), R"({"b":2,"c":3,"score":5})");
    // A key that does not exist is left out of the result instead of failing the load.
    EXPECT_EQ(Outcome(Storage().LoadItemsAsync<Items>(full, {"c", "none"})), R"({"c":3})");
    // InvalidValue rather than ObjectNotFound also shows that the empty key list above did not
    // delete the list.
    EXPECT_EQ(Outcome(Storage().LoadItemsAsync<Items>(list, {"0"})), "InvalidValue");
    EXPECT_EQ(Outcome(Storage().LoadObjectAsync<Items>(fresh)), R"({"a":4})");
    EXPECT_EQ(Outcome(Storage().LoadObjectAsync<Items>(missing)), "ObjectNotFound");
}

// Operations started by anna, or while nobody was logged in, must fail rather than run under bob's
// login. Both players use the id "a", so a mix-up would show: bob's 2 would become 1 or 0, or be
// gone.
TEST_F(StorageTest, OperationsBelongToThePlayerWhoStartedThem) {
    Become("bob");
    ASSERT_EQ(Outcome(Save("a", 2)), "ok");
    Become("anna");
    ASSERT_EQ(Outcome(Load("a")), "ObjectNotFound");
    const auto coolingSave = Save("a", 1);
    const auto coolingLoad = Load("a");
    Settle();
    const auto queuedDeletion = Delete("a");
    player->AuthClient().Logout();
    const auto nobodys = Save("a", 0);
    Become("bob");
    const auto bobs = Save("b", 3);

    EXPECT_EQ(
        Failure(coolingSave),
        "NotLoggedIn: NotLoggedIn: The user must be logged in to tessary Cloud before CloudStorage.SaveObjectAsync "
        "can be used.\nStorage Object IDs: 'n/a'");
    EXPECT_THAT((std::vector{Outcome(coolingLoad), Outcome(queuedDeletion), Outcome(nobodys)}),
                testing::Each("NotLoggedIn"));
    EXPECT_EQ(Outcome(bobs), "ok");
    EXPECT_EQ(Outcome(Load("a")), "2");
}

// Sends hand-written requests that name another player as owner_id. The one array serves all three
// methods. The load yields nothing, the deletion fails, and the save succeeds without touching the
// named owner's object.
TEST_F(StorageTest, NoRequestAccessesAnotherPlayersObjects) {
    ASSERT_EQ(Outcome(Save("a", 1)), "ok");
    const auto stranger = NewPlayer();
    const std::string object =
        Format(R"([{"type":"n","id":"a","data":9,"owner_id":"{0}"}])", player->AuthClient().UserId());
    EXPECT_THAT(Ask(*stranger, "POST", "/cloudstorage", R"({"object_ids":)" + object + "}").Result,
                StartsWith(R"({"data":[],)"));
    EXPECT_FALSE(Ask(*stranger, "DELETE", "/cloudstorage", R"({"object_ids":)" + object + "}").IsSuccess());
    EXPECT_TRUE(Ask(*stranger, "PUT", "/cloudstorage", R"({"objects":)" + object + "}").IsSuccess());
    // Nor does a token that was only offered to the client.
    EXPECT_EQ(Await(player->AuthClient().LoginWithToken(stranger->AuthClient().SessionToken())),
              Result::AlreadyLoggedIn);
    // Would give 9 if the stranger's save had reached this object.
    EXPECT_EQ(Outcome(Load("a")), "1");
}

TEST_F(StorageTest, AnyResponseEndsItsOperations) {
    const std::pair<local::CloudScript, const char*> loads[] = {
        {{.body = R"({"data":[{"type":"n","id":"z","data":1}]})"},
         "RequestException: RequestException: Received unexpected object n/z from the server, instead of the ones "
         "queried n/a."},
        {{.body = R"({"data":[{"type":"n","id":"a","data":"x"}]})"},
         "DeserializationFailed: Failed to deserialize json as type int.\nJson: \"\"x\"\"\nException: "},
        {{.body = "{}"}, "None: "},
        {{.body = R"({"data":[7)"}, "None: "},
        {{.status = 404}, "ObjectNotFound: ObjectNotFound: No object with the provided ID was found: n/a."},
        {{.delayMs = 60'000}, "RequestException: "},
    };
    // Taken by value, because the array is const and the path has to be filled in on a copy.
    for (auto [script, error] : loads) {
        script.path = "/cloudstorage";
        server->Run(script);
        EXPECT_THAT(Failure(Load("a")), StartsWith(error));
    }
    const std::pair<int32_t, const char*> saves[] = {{401, "RequestException: You are unauthorized"},
                                                     {403, "RequestException: You do not have permission"},
                                                     {404, "ObjectNotFound: No object with the provided ID was found."},
                                                     {500, "RequestException: Internal Server Error."}};
    for (const auto& [status, error] : saves) {
        server->Run({.path = "/cloudstorage", .status = status});
        // Both saves exist before the first is awaited, so they share a request and the single
        // scripted status has to fail both.
        for (const auto& save : {Save("a", 1), Save("b", 1)}) {
            ASSERT_THAT(Failure(save), StartsWith(error));
            // The HTTP status stays available even where the error has a kind of its own, as with
            // 404.
            EXPECT_EQ(save.Error()->RequestException()->HttpStatusCode, status);
        }
    }
    EXPECT_EQ(Outcome(Storage().SaveObjectAsync({"n", "a"}, std::optional<SavedScore>())), "NullArgument");
    EXPECT_EQ(Outcome(Storage().SaveObjectAsync({"n", "a"}, nullptr)), "NullArgument");
    EXPECT_EQ(Outcome(Storage().SaveObjectAsync<const char*>({"n", "a"}, nullptr)), "NullArgument");
    // Every failure so far had its error read through Outcome or Failure, which counts as
    // observing it, so none may be logged.
    EXPECT_EQ(CountInLog("StorageOperationError") + CountInLog("Unhandled"), 0u) << LogText();

    (void)Load("nobody looks");
    // The load just started was discarded, so nobody reads its error. Time has to pass for it to
    // fail, and then it is logged exactly once.
    Advance(2s);
    EXPECT_EQ(CountInLog("StorageOperationError"), 1u) << LogText();
}

TEST_F(StorageTest, TheServerStoresOnlyLoadableObjects) {
    const std::string large(600'000, 'x');
    for (const char* id : {"a", "b"}) ASSERT_EQ(Outcome(Storage().SaveObjectAsync({"n", id}, large)), "ok");
    // Each object was saved and fits by itself, but both loads share one answer of over 1,200,000
    // characters, which is refused, so both fail.
    for (const auto& load : {Load("a"), Load("b")}) EXPECT_EQ(Outcome(load), "RequestException");
    // The small save fails along with the oversized one because they share a request, and nothing
    // of that request is stored, as the load of "c" confirms.
    for (const auto& save : {Save("c", 1), Storage().SaveObjectAsync({"n", "d"}, std::string(1'010'000, 'x'))})
        EXPECT_EQ(Outcome(save), "RequestException");
    EXPECT_EQ(Outcome(Load("c")), "ObjectNotFound");

    // The deepest document that a request can carry must not make the account's file unreadable.
    const StorageDocument deep{std::string(125, '[') + std::string(125, ']')};
    ASSERT_EQ(Outcome(Storage().SaveObjectAsync({"n", "deep"}, deep)), "ok");
    // The restart makes the server read its stored data again, so the following load proves that
    // the nested document can be parsed from there too.
    StopServer();
    StartServer();
    Advance(2s);
    AdvanceUntil([&] { return Storage().IsReady(); });
    EXPECT_EQ(Outcome(Storage().LoadObjectAsync<StorageDocument>({"n", "deep"})), deep.text);
}

// The stop is requested before any time has passed. Both operations then end as canceled, not as
// failed, and no request leaves the client.
TEST_F(StorageTest, AStoppedTokenCancelsQueuedOperations) {
    std::stop_source stop;
    const auto save = Storage().SaveObjectAsync({"n", "a"}, 1, stop.get_token());
    const auto load = Storage().LoadObjectAsync<int32_t>({"n", "a"}, stop.get_token());
    stop.request_stop();
    EXPECT_EQ(Outcome(save) + Outcome(load), "canceledcanceled");
    EXPECT_THAT(Sent(), ElementsAre());
}

TEST_F(StorageTest, ADisposalCanWaitForAllOperations) {
    // The braces deduce an initializer_list, whose array lives as long as this variable. The
    // changes of "a" must go one after another, so the disposal has to wait through several
    // requests.
    const auto changes = {Save("a", 1), Delete("a"), Save("a", 2), Storage().SaveItemsAsync({"n", "b"}, Items()),
                          Delete("a")};
    std::optional<StorageOperation<>> next;  // of a routine, which looks once a frame whether the last one has ended
    // Starts one more save during the disposal, as soon as the last change has completed. The
    // check of next keeps it to a single start, and the queue is drained here because this
    // callback takes the place of the fixture's own.
    eachFrame = [&] {
        MainThreadQueue::Instance().Drain();
        if (!next && std::rbegin(changes)->IsCompleted()) next = Save("c", 1);
    };
    const Task<> disposal = player->DisposeAsync(true);
    AdvanceUntil([&] { return disposal.IsCompleted(); });
    // Checked without advancing any further: everything must already have ended when the disposal
    // completes.
    for (const auto& change : changes) EXPECT_TRUE(change.IsCompletedSuccessfully());
    EXPECT_TRUE(next->IsCompletedSuccessfully());
    EXPECT_THAT((std::vector{Outcome(Load("a")), Outcome(Save("a", 1)), Outcome(Delete("a"))}),
                testing::Each("CloudStorageHasBeenDisposed"));
}

TEST_F(StorageTest, OperationsEndIfACallbackDestroysTheService) {
    player = NewClient(true);
    RunUntil([&] { return player->IsLoggedIn(); });
    ASSERT_EQ(Outcome(Load("a")), "ObjectNotFound");
    const auto cooling = Load("a");
    // The callback drops the client while its storage is still handing out results, and then
    // throws. Neither may keep the remaining operations from ending.
    Save("a", 1).OnSuccess([&] {
        player = nullptr;
        throw InvalidOperationException("The game's own fault.");
    });
    // These three are at different stages when the client goes. The save of "b" shares the request
    // that has just succeeded, the deletion waits for the save of "a", and the item deletion must
    // load its object first. Hence "ok", "canceled" and "RequestException".
    const auto together = Save("b", 1), heldBack = Delete("a"), loading = Storage().DeleteItemsAsync({"n", "c"}, {"x"});
    RunUntil([&] { return !player; });
    EXPECT_EQ(Outcome(together), "ok");
    EXPECT_EQ(Outcome(heldBack), "canceled");
    EXPECT_EQ(Outcome(cooling) + Outcome(loading), "RequestExceptionRequestException");
}

/// In the end each object is as the last change that was reported left it, or as a later one that had no answer did.
TEST_F(StorageTest, RandomOperationsEndInAgreement) {
    using State = std::optional<Items>;  // none if there is no such object
    // Pairs an operation with its effect on a model of the object, so the effect can be replayed
    // after the real ending is known.
    struct Change {
        StorageOperation<> operation;
        std::function<void(State&)> apply;
    };
    for (int seed = 0; seed < SeedCount(2); ++seed) {
        SCOPED_TRACE(seed);
        // Seeded with the loop counter, which the trace prints, so a failing run can be repeated.
        std::mt19937 random(seed);
        Become(Format("player{0}", seed));
        std::map<std::string, std::vector<Change>> history;
        for (int32_t step = 0; step < 120; ++step) {
            // Only four ids and three keys, so that operations often collide on one object or
            // item.
            const std::string id = ToText(random() % 4), key = ToText(random() % 3);
            // Of 32 equally likely values, 20 change something, 2 load, 4 disturb the server and 6
            // let time pass. Changes without a wait between them can meet in one frame.
            const uint32_t deed = random() % 32;
            if (deed < 4) {
                // "0" is also one of the random keys, while "whole" is written only here. If an
                // item change lost the other items, "whole" would be missing at the end.
                const Items items{{"0", step}, {"whole", step}};
                history[id].push_back(
                    {Storage().SaveObjectAsync({"n", id}, items), [=](State& state) { state = items; }});
            } else if (deed < 12) {
                const auto save = Storage().SaveItemsAsync({"n", id}, Items{{key, step}});
                history[id].push_back({save, [=](State& state) {
                                           // Saving an item creates a missing object, whereas
                                           // deleting one below leaves it missing. An object that
                                           // loses its last item stays as an empty one.
                                           if (!state) state.emplace();
                                           (*state)[key] = step;
                                       }});
            } else if (deed < 17) {
                const auto deletion = Storage().DeleteItemsAsync({"n", id}, {key});
                history[id].push_back({deletion, [=](State& state) {
                                           if (state) state->erase(key);
                                       }});
            } else if (deed < 20) {
                history[id].push_back({Delete(id), [](State& state) { state.reset(); }});
            } else if (deed < 22) {
                // The object may not exist or the server may be disturbed. Without this mark such
                // a failure would be logged and break the check for an empty log.
                Load(id).MarkErrorAsObserved();
            } else if (deed == 22) {
                // Limited to POST, so it hits loads, including those that item changes make first.
                // An item save must not mistake this for a missing object.
                server->Run({.method = "POST", .path = "/cloudstorage", .status = 404});
            } else if (deed == 23) {
                server->Run({.path = "/cloudstorage", .status = 500});
            } else if (deed == 24) {
                server->Run({.path = "/cloudstorage", .drop = true});
            } else if (deed == 25) {
                StopServer();
                StartServer();
            } else {
                Advance(std::chrono::milliseconds(random() % 6000));
            }
        }
        AdvanceUntil([&] { return !Storage().IsBusy(); }, 1000s, 4s);
        // Restarting before the comparison checks what the server really kept, not just what it
        // had in memory.
        StopServer();
        StartServer();
        Settle();
        AdvanceUntil([&] { return Storage().IsReady(); }, 60s, 2s);
        for (const auto& [id, changes] : history) {
            // Collects every state the object may be in, starting from none. A successful change
            // replaces each state by its result; any other keeps the old states and adds the
            // results. After a save of {0:3,whole:3}, a failed deletion leaves that or none, and a
            // successful save of key 1 with 7 gives {0:3,1:7,whole:3} or {1:7}.
            std::set<State> possible{std::nullopt};
            for (const auto& [operation, apply] : changes) {
                const std::set<State> before = possible;
                if (Outcome(operation) == "ok") possible.clear();
                // A copy, because apply changes the state and the elements of a set are const.
                for (State state : before) {
                    apply(state);
                    possible.insert(state);
                }
            }
            std::vector<std::string> outcomes;
            // A missing object is written as the outcome its load would have. Both sides go
            // through a sorted map, so equal states give equal text.
            for (const State& state : possible)
                outcomes.push_back(state ? TessaryJson::SerializeObject(*state) : "ObjectNotFound");
            EXPECT_THAT(outcomes, testing::Contains(Outcome(Storage().LoadObjectAsync<Items>({"n", id}))));
        }
        EXPECT_EQ(CountInLog("Unhandled") + CountInLog("StorageOperationError"), 0u) << LogText();
        ClearLog();
    }
}

// A Value made from a number keeps its C++ type, so 5 cannot be read as a double, while one parsed
// from JSON can. As with an argument reports a mismatch as false; As without one throws.
TEST(StorageValueTest, CanBeReadOnlyAsItsOwnType) {
    const Value five = 5;
    double real = 1;
    EXPECT_EQ(five.As<int32_t>(), 5);
    EXPECT_FALSE(five.As(real));
    EXPECT_EQ(Value::FromJson("5").As<double>(), 5);
    EXPECT_FALSE(Value::FromJson("five").As(real));
    // Equality is not transitive here: five equals both Value("5") and 5, yet those two differ.
    EXPECT_TRUE(five == Value("5") && five == 5 && Value("5") != 5 && Value("abc") == "abc");
    EXPECT_THAT([&] { (void)static_cast<bool>(five); },
                ThrowsMessage<InvalidCastException>("Failed not cast 5 to bool."));
    EXPECT_THAT([&] { five.As<float>(); },
                ThrowsMessage<StorageException>("Failed to deserialize value '5' as float."));

    // An empty optional becomes JSON null, which reads as an empty optional of another type too,
    // but not as a plain number.
    const Value missing = std::optional<std::string>();
    EXPECT_EQ(missing.Json(), "null");
    EXPECT_EQ(missing.As<std::optional<int32_t>>(), std::nullopt);
    EXPECT_FALSE(missing.As(real));
    EXPECT_EQ((StorageItem{"k", Value(SavedScore{5})}).ToString(), R"({ k: {"score":5} })");
}

// Covers an object as a set of keyed items, which converts to maps and lists but not to a class.
TEST(StorageObjectTest, ItemsConvertToMapsAndLists) {
    StorageObject object({"", "x"}, {{"score", 5}, {"name", "abc"}});
    EXPECT_EQ(TessaryJson::SerializeObject(object), R"({"score":"5","name":"abc"})");
    EXPECT_EQ((object.To<std::map<std::string, std::string>>().at("name")), "abc");
    EXPECT_THAT([&] { object.To<std::vector<int32_t>>(); },
                ThrowsMessage<StorageException>(
                    StartsWith("CloudStorage.LoadObjectAsync failed to deserialize list element 'abc' to type int.")));
    EXPECT_THAT([&] { object.To<SavedScore>(); },
                ThrowsMessage<StorageException>("Failed to convert loaded data to type SavedScore."));
    EXPECT_THAT([&] { object["none"]; },
                ThrowsMessage<StorageException>(StartsWith("No item with the key 'none' exists in the storage /x.\n")));
    // Add refuses a key that exists, unlike SetItems below, which overwrites it.
    EXPECT_THROW(object.Add({"score", 6}), ArgumentException);
    SavedScore saved;
    // Having an item named "score" is not enough. Only an object made from a whole value, as in
    // the next line, gives one back.
    EXPECT_FALSE(object.TryGetObject(saved));
    EXPECT_TRUE(StorageObject::From({"", "x"}, SavedScore{5}).TryGetObject(saved));
    EXPECT_EQ(saved.score, 5);

    // An item is removed only if key and value both match: score is 5, not 6, so it stays and the
    // count is 1.
    EXPECT_EQ(object.RemoveItems(std::vector<StorageItem>{{"score", 6}, {"name", "abc"}}), 1u);
    // With a repeated key the last value wins, so "2" ends up as 2.
    object.SetItems({{"10", 10}, {"2", 0}, {"2", 2}});
    int32_t number = 0;
    EXPECT_TRUE(object.TryGetValue("2", number) && number == 2);
    // Numeric keys come first, in order of number and not of text, so "2" precedes "10". The item
    // with the key "score" follows, although it was added first.
    EXPECT_THAT(object.To<std::vector<int32_t>>(), ElementsAre(2, 10, 5));
}

}  // namespace
}  // namespace tessary
