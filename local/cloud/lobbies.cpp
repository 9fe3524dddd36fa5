/*
 * Runs the lobbies of the cloud server, in which players gather, set attributes, exchange messages
 * and start a room together. The lobbies are held in memory in lobbies_. Requests about one lobby
 * get it through Find, AsMember or AsOwner, which refuse by throwing, and changes are pushed to
 * the members. Answers that contain a lobby go through View, which hides parts of it from
 * outsiders. Update removes players who have gone silent. Code that calls Remove must call
 * ForgetEmptyLobbies afterwards, because Remove can leave a lobby without players.
 */
#include "local/cloud/lobbies.h"

#include <algorithm>
#include <set>

#include "foundation/hash.h"
#include "local/cloud/cloud_server.h"
#include "local/cloud/lobby_search.h"
#include "local/cloud/rooms.h"

namespace tessary::local {
namespace {

constexpr size_t lobbyAttributeOctets = 2048, playerAttributeOctets = 256;

[[noreturn]] void RefuseLobbyAction() { throw ApiError(403, ErrorCode::LobbyActionNotAllowed); }

// Counts the octets that begin a character, so a character of several octets counts once. A
// missing text has length 0.
size_t CountCharacters(const std::optional<std::string>& text) {
    return text ? std::ranges::count_if(*text, BeginsCharacter) : 0;
}

// The value must be an integer or a text. An aggregate needs an index, and the index must be for
// the same kind of value. Without an aggregate, "owner" applies, which suits both kinds; the other
// four calculate and so need a number. An indexed integer with "sum" is valid, an indexed text
// with "sum" is not.
bool IsValidAttribute(const CloudAttribute& attribute) {
    const bool isNumber = holds_alternative<int64_t>(attribute.value);
    if (attribute.Key.empty() || (!isNumber && !holds_alternative<std::string>(attribute.value))) return false;
    if (!attribute.index) return !attribute.aggregate;
    const std::string aggregate = attribute.aggregate.value_or("owner");
    const bool addsUp = aggregate == "sum" || aggregate == "avg" || aggregate == "min" || aggregate == "max";
    return KindOfSlot(*attribute.index) == attribute.value.index() && (aggregate == "owner" || (isNumber && addsUp));
}

/// Checks the size of the attributes. Each counts as at least four octets, because many tiny ones would exceed the size
/// of a response.
void CheckAttributeSize(const CloudAttributes& attributes, size_t limit) {
    size_t size = 0;
    // With the minimum of four, a limit of 2048 octets allows at most 512 attributes, and one of
    // 256 at most 64.
    for (const CloudAttribute& each : attributes)
        size += std::max<size_t>(each.Key.size() + ToText(each.value).size(), 4);
    if (size > limit) throw ApiError(400, ErrorCode::LobbyAttributeSizeLimit);
}

/// Returns the list with these changes. If several have the same key, the first one counts, as in the clients.
CloudAttributes Changed(CloudAttributes list, const std::optional<CloudAttributes>& changes, size_t limit) {
    // The list is a copy, so an exception from here on leaves the attributes of the lobby or
    // player as they were.
    if (!changes) return list;
    if (!std::ranges::all_of(*changes, IsValidAttribute)) throw ApiError(400, ErrorCode::LobbyInvalidAttribute);
    // The changes are measured by themselves first, which also bounds the number of lookups in the
    // loop below. The second check, after the merge, is needed because small changes can add up:
    // 1500 octets on top of 1000 under other keys exceed 2048.
    CheckAttributeSize(*changes, limit);
    CloudAttributes incoming;
    for (const CloudAttribute& change : *changes)
        if (!FindAttribute(incoming, change.Key)) incoming.push_back(change);
    MergeAttributesWith(list, incoming);
    CheckAttributeSize(list, limit);
    return list;
}

/// Returns the changed attributes as they are in the list, each of them once.
CloudAttributes Among(CloudAttributes list, const CloudAttributes& changes) {
    std::erase_if(list, [&](const CloudAttribute& each) { return !FindAttribute(changes, each.Key); });
    return list;
}

void CheckLobbyOptions(const CreateLobbyOptions& options) {
    if (!IsLocalRegion(options.Region.value_or(""))) throw ApiError(404, ErrorCode::LobbyRegionNotFound);
    // The limits differ at the edge: a name may have up to 63 characters and a tag up to 15, but a
    // slug may have the full 256.
    if (CountCharacters(options.Name) >= 64) throw ApiError(400, ErrorCode::LobbyNameTooLong);
    if (CountCharacters(options.Tag) >= 16) throw ApiError(400, ErrorCode::LobbyTagTooLong);
    if (CountCharacters(options.SimulatorSlug) > 256) throw ApiError(400, "The simulator slug is too long.");
    if (options.MaxPlayers < 0 || options.MaxPlayers > RoomList::MaxPlayers)
        throw ApiError(400, ErrorCode::RoomsInvalidMaxPlayers);
}

bool IsFull(const LobbyData& lobby) { return std::ssize(lobby.Players()) >= lobby.MaxPlayers; }

/// Whether the lobby is like the one that the player would create. An empty option matches anything.
bool Resembles(const LobbyData& lobby, const CreateLobbyOptions& wanted) {
    // The region needs no comparison, because CheckLobbyOptions lets only the local one pass and
    // Open gives it to each lobby.
    const auto fits = [](const std::optional<std::string>& text, const std::string& actual) {
        return !text || text->empty() || *text == actual;
    };
    return fits(wanted.Tag, lobby.Tag) && fits(wanted.SimulatorSlug, lobby.SimulatorSlug) &&
           (wanted.MaxPlayers == 0 || wanted.MaxPlayers == lobby.MaxPlayers);
}

}  // namespace

LobbyList::LobbyList(CloudServer& server, RoomList& rooms) : server_(server), rooms_(rooms) {
    const auto add = [this](std::string_view method, std::string_view path,
                            std::string (LobbyList::*operation)(const ApiCall&)) {
        server_.Routes().Add(method, path, std::bind_front(operation, this));
    };
    add("POST", "/lobbies", &LobbyList::Create);
    add("POST", "/lobbies/match", &LobbyList::Match);
    add("POST", "/lobbies/search", &LobbyList::Search);
    add("POST", "/lobbies/stats", &LobbyList::Stats);
    add("GET", "/lobbies/*", &LobbyList::Get);
    add("POST", "/lobbies/*/players", &LobbyList::Join);
    add("DELETE", "/lobbies/*/players/*", &LobbyList::Leave);
    add("PATCH", "/lobbies/*/players/*/attrs", &LobbyList::SetPlayerAttributes);
    add("PATCH", "/lobbies/*/attrs", &LobbyList::SetLobbyAttributes);
    add("POST", "/lobbies/*/messages", &LobbyList::PassOnMessages);
    add("POST", "/lobbies/*/play", &LobbyList::Play);
}

// Takes the roll at most once a second, however often it is called.
void LobbyList::Update() {
    const DateTime now = server_.Now();
    if (now < nextRollCall_) return;
    nextRollCall_ = now + std::chrono::seconds(1);
    for (Lobby& lobby : lobbies_)
        for (size_t i = lobby.Players().size(); i-- > 0;)
            if (const std::string& userId = lobby.Players()[i].UserId;
                now - server_.LastHeardOf(userId).value_or(DateTime()) >= MaxSilence)
                Remove(lobby, userId, "disconnected");
    // This waits until the loop is done, since dropping a lobby during the walk would invalidate
    // the iteration.
    ForgetEmptyLobbies();
}

// Membership does not end with a connection but when Update finds the player silent for too long,
// so someone who logs in again may still be in lobbies.
void LobbyList::CompleteLogin(const Account& account, LoginResponse& response) {
    response.LobbyIds = LobbiesOf(account.id);
}

// Permissions and visibility.

LobbyList::Lobby& LobbyList::Find(const std::string& id) {
    const auto found = std::ranges::find(lobbies_, id, &Lobby::Id);
    if (found == lobbies_.end()) throw ApiError(404, ErrorCode::LobbyNotFound);
    return *found;
}

LobbyList::Lobby& LobbyList::AsMember(const ApiCall& call) {
    Lobby& lobby = Find(call.params[0]);
    if (!lobby.FindPlayer(call.Caller().id)) RefuseLobbyAction();
    return lobby;
}

// The owner is also a member: Open admits the owner before the lobby is stored, and Remove passes
// the ownership on when the owner goes.
LobbyList::Lobby& LobbyList::AsOwner(const ApiCall& call) {
    Lobby& lobby = Find(call.params[0]);
    if (lobby.OwnerId != call.Caller().id) RefuseLobbyAction();
    return lobby;
}

LobbyData LobbyList::View(const LobbyData& lobby, const std::string& userId) const {
    // The erasures below must act on a separate copy, because the parameter is the stored lobby.
    // Members get the view complete, outsiders without the attributes that are not public.
    LobbyData view = lobby.Clone();
    if (lobby.RoomId != 0) view.RoomData = rooms_.View(lobby.RoomId, userId);
    if (lobby.FindPlayer(userId)) return view;
    // Access to the room would bypass the lobby's secret.
    if (lobby.IsPrivate) {
        view.RoomData.reset();
        view.RoomId = 0;
    }
    const auto isHidden = [](const CloudAttribute& attribute) { return attribute.isPublic == false; };
    std::erase_if(*view.lobbyAttributes, isHidden);
    for (const Player& player : view.Players()) std::erase_if(*player.playerAttributes, isHidden);
    return view;
}

std::string LobbyList::Answer(const LobbyData& lobby, const ApiCall& call) const {
    return TessaryJson::SerializeObject(View(lobby, call.Caller().id));
}

// The text is serialised once and is the same for each member, so this suits only payloads that do
// not depend on the recipient. The payload type supplies the path.
template <class Payload>
void LobbyList::PushToMembers(const Lobby& lobby, const Payload& payload) {
    const std::string body = TessaryJson::SerializeObject(payload);
    for (const Player& member : lobby.Players()) server_.Push(member.UserId, Payload::PushPath, body);
}

// Coming and going.

std::string LobbyList::Create(const ApiCall& call) {
    return Answer(Open(call.Body<LobbyCreationRequest>(), call.Caller()), call);
}

LobbyList::Lobby& LobbyList::Open(const CreateLobbyOptions& options, const Account& owner) {
    CheckLobbyOptions(options);
    // The lobby is built outside lobbies_ and stored as the last step, so a taken name or a
    // refused owner leaves nothing behind.
    Lobby lobby{{.Id = NewGuid(),
                 .Name = options.Name.value_or(""),
                 .Region = std::string(EndpointData::LocalRegion),
                 .Tag = options.Tag.value_or(""),
                 .MaxPlayers = options.MaxPlayers == 0 ? DefaultMaxPlayers : options.MaxPlayers,
                 .Unlisted = options.Unlisted,
                 .OwnerId = owner.id,
                 .SimulatorSlug = options.SimulatorSlug.value_or(""),
                 .lobbyAttributes = Changed({}, options.LobbyAttributes, lobbyAttributeOctets)},
                options.Secret.value_or("")};
    lobby.IsPrivate = !lobby.secret.empty();
    // Names are unique among existing lobbies, but any number of lobbies may have none.
    if (!lobby.Name.empty() && std::ranges::count(lobbies_, lobby.Name, &Lobby::Name) > 0)
        throw ApiError(409, ErrorCode::LobbyNameAlreadyExists);
    // The new lobby is not in lobbies_ yet, so it does not count towards the owner's own limit
    // here. The push in Admit reaches nobody, as there are no members so far.
    Admit(lobby, owner, options.PlayerAttributes);
    return lobbies_.emplace_back(std::move(lobby));
}

std::string LobbyList::Match(const ApiCall& call) {
    const auto request = call.Body<FindLobbyRequest>();
    // The options are checked even if an existing lobby will do, so that a bad request fails
    // regardless of which lobbies happen to be open.
    CheckLobbyOptions(request.create);
    for (const LobbyData* candidate : SearchLobbies(Listed(), request.find)) {
        const bool isOpen = !candidate->Closed && !candidate->IsPrivate && !IsFull(*candidate);
        if (!isOpen || !Resembles(*candidate, request.create)) continue;
        // Admit changes the lobby that the candidate points to, so the answer below already
        // includes the caller. If Admit refuses, the request fails and no further candidate is
        // tried.
        Admit(Find(candidate->Id), call.Caller(), request.create.PlayerAttributes);
        return Answer(*candidate, call);
    }
    return Answer(Open(request.create, call.Caller()), call);
}

std::string LobbyList::Join(const ApiCall& call) {
    const auto request = call.Body<JoinLobbyRequest>();
    Lobby& lobby = Find(call.params[0]);
    // The secret is required of members too, because this comes before Admit recognises them.
    if (lobby.IsPrivate && !EqualsInConstantTime(request.Secret.value_or(""), lobby.secret))
        throw ApiError(403, ErrorCode::LobbyInvalidSecret);
    Admit(lobby, call.Caller(), request.Attributes);
    return Answer(lobby, call);
}

/// Adds a player. Does nothing for a member, because the response to an earlier request may have been lost.
void LobbyList::Admit(Lobby& lobby, const Account& account, const std::optional<CloudAttributes>& attributes) {
    // This precedes the other checks, so that a repeated request succeeds even if the lobby has
    // been closed or has filled up since.
    if (lobby.FindPlayer(account.id)) return;
    if (lobby.Closed) RefuseLobbyAction();
    if (IsFull(lobby)) throw ApiError(409, ErrorCode::LobbyFull);
    if (LobbiesOf(account.id).size() >= MaxLobbiesOfAPlayer) throw ApiError(409, ErrorCode::LobbyLimit);
    const Player player{account.id, account.PublicName(), Changed({}, attributes, playerAttributeOctets)};
    // The push goes out before the player is added, so only the earlier members receive it; the
    // newcomer learns the state from the answer.
    PushToMembers(lobby, PlayerJoinedPayload{lobby.Id, player});
    lobby.players->push_back(player);
}

std::string LobbyList::Leave(const ApiCall& call) {
    const std::string& userId = call.params[1];
    // The path names the player who is to go. Anyone may name themselves, but naming somebody else
    // is a kick and takes the owner.
    const bool isKick = userId != call.Caller().id;
    Lobby& lobby = isKick ? AsOwner(call) : AsMember(call);
    // AsOwner has checked the caller but not the player to be kicked, who may not be in this
    // lobby.
    if (!lobby.FindPlayer(userId)) RefuseLobbyAction();
    // Remove notifies those who stay, so the kicked player has to be told separately.
    if (isKick)
        server_.Push(userId, PlayerLeftPayload::PushPath,
                     TessaryJson::SerializeObject(PlayerLeftPayload{lobby.Id, userId, "kicked"}));
    Remove(lobby, userId, isKick ? "kicked" : "left");
    // This may destroy the lobby, so the reference must not be used after it.
    ForgetEmptyLobbies();
    return {};
}

// The id is taken by value because Update passes a reference into the very player that the first
// line erases.
void LobbyList::Remove(Lobby& lobby, std::string userId, std::string reason) {
    std::erase_if(*lobby.players, [&](const Player& player) { return player.UserId == userId; });
    PushToMembers(lobby, PlayerLeftPayload{lobby.Id, userId, std::move(reason)});
    if (userId != lobby.OwnerId || lobby.Players().empty()) return;
    // Players are appended as they join, so the front is the one who has been there longest. If A
    // owns a lobby of A, B and C and leaves, B takes over.
    lobby.OwnerId = lobby.Players().front().UserId;
    PushToMembers(lobby, OwnerChangedPayload{lobby.Id, lobby.OwnerId});
}

void LobbyList::ForgetEmptyLobbies() {
    lobbies_.remove_if([](const Lobby& lobby) { return lobby.Players().empty(); });
}

// Within a lobby.

std::string LobbyList::SetPlayerAttributes(const ApiCall& call) {
    const CloudAttributes changes = call.Body<SetAttributesRequest>().Attributes;
    const Lobby& lobby = AsMember(call);
    // Even the owner of the lobby cannot set the attributes of another player.
    if (call.params[1] != call.Caller().id) RefuseLobbyAction();
    CloudAttributes& attributes = *lobby.FindPlayer(call.Caller().id)->playerAttributes;
    attributes = Changed(attributes, changes, playerAttributeOctets);
    // The push carries the values as they stand after the merge. It may include attributes that
    // are not public, since members see those in View as well.
    PushToMembers(lobby, PlayerAttributesChangedPayload{lobby.Id, call.Caller().id, Among(attributes, changes)});
    return {};
}

std::string LobbyList::SetLobbyAttributes(const ApiCall& call) {
    const CloudAttributes changes = call.Body<SetAttributesRequest>().Attributes;
    const Lobby& lobby = AsOwner(call);
    *lobby.lobbyAttributes = Changed(lobby.Attributes(), changes, lobbyAttributeOctets);
    PushToMembers(lobby, LobbyAttributesChangedPayload{lobby.Id, Among(lobby.Attributes(), changes)});
    return {};
}

std::string LobbyList::PassOnMessages(const ApiCall& call) {
    const auto request = call.Body<SendMessageRequest>();
    const Lobby& lobby = AsMember(call);
    const std::string& senderId = call.Caller().id;
    const auto time = static_cast<int32_t>(server_.Now().time_since_epoch() / std::chrono::seconds(1));
    const std::string body = TessaryJson::SerializeObject(MessagesReceived{lobby.Id, senderId, time, request.Messages});
    // The serialised text may be longer than the received one, and would close the connection of every recipient.
    if (body.size() > ApiAnswer::MaxBodySize) throw ApiError(413, "The messages are too long.");
    // Without targets, the messages go to everyone except the sender. With targets, they go to the
    // members named, including the sender if listed; ids from outside the lobby are ignored. In a
    // lobby of A, B and C, a message from A reaches B and C, but with the targets A and X it
    // reaches only A.
    for (const Player& member : lobby.Players())
        if (request.Targets ? std::ranges::count(*request.Targets, member.UserId) > 0 : member.UserId != senderId)
            server_.Push(member.UserId, MessagesReceived::PushPath, body);
    return {};
}

std::string LobbyList::Play(const ApiCall& call) {
    const auto request = call.Body<StartGameSessionRequest>();
    Lobby& lobby = AsOwner(call);
    RoomCreationRequest room{.SimSlug = lobby.SimulatorSlug,
                             .MaxClients = request.MaxPlayers == 0 ? lobby.MaxPlayers : request.MaxPlayers};
    if (!lobby.Tag.empty()) room.Tags = {lobby.Tag};
    lobby.RoomId = static_cast<int64_t>(rooms_.Open(room, lobby.OwnerId, /*isListed*/ false));
    // These flags can be set here but not cleared: starting another session without them leaves a
    // closed lobby closed.
    lobby.Unlisted |= request.UnlistLobby;
    lobby.Closed |= request.CloseLobby;
    for (const Player& member : lobby.Players()) {
        // The view of the room is made for the individual member, so this cannot use PushToMembers
        // with its single text.
        const PlayCallbackResponse push{lobby.Id, *rooms_.View(lobby.RoomId, member.UserId)};
        server_.Push(member.UserId, PlayCallbackResponse::PushPath, TessaryJson::SerializeObject(push));
    }
    return {};
}

// Questions.

std::string LobbyList::Get(const ApiCall& call) { return Answer(Find(call.params[0]), call); }

std::string LobbyList::Search(const ApiCall& call) {
    const FindLobbyOptions options = call.Body<FetchLobbiesRequest>().find;
    std::vector<LobbyData> found;
    // A limit of 0 or less means no limit by number; the size of the answer still restricts the
    // list below.
    for (const LobbyData* lobby : SearchLobbies(Listed(), options))
        if (options.Limit <= 0 || std::ssize(found) < options.Limit) found.push_back(View(*lobby, call.Caller().id));
    CutToFitAnAnswer(found);
    return TessaryJson::SerializeObject(found);
}

std::string LobbyList::Stats(const ApiCall& call) {
    const auto request = call.Body<StatsRequest>();
    const auto regions = request.Regions.value_or(std::vector<std::string>());
    const auto tags = request.Tags.value_or(std::vector<std::string>());
    // Tags and regions share this limit, so 60 of one and 41 of the other are refused. Each tag
    // costs a pass through the lobbies.
    if (regions.size() + tags.size() > 100) throw ApiError(400, "There are too many tags and regions.");
    LobbyPlayerStats stats{static_cast<int32_t>(server_.CountPlayersHeardWithin(MaxSilence)),
                           CountMembers([](const LobbyData&) { return true; }), rooms_.CountPlayers({})};
    // Another region is answered with zeros, not with an error. The local one gets the totals,
    // because each lobby is in it.
    for (const std::string& region : regions)
        stats.Regions.push_back({IsLocalRegion(region) ? stats.PlayersInLobbies : 0,
                                 IsLocalRegion(region) ? stats.PlayersInRooms : 0, region});
    for (const std::string& tag : tags)
        stats.Tags.push_back(
            {CountMembers([&](const LobbyData& lobby) { return lobby.Tag == tag; }), rooms_.CountPlayers({tag}), tag});
    return TessaryJson::SerializeObject(LobbyStats{stats});
}

// The pointers lead into lobbies_ and stay valid as long as the lobby exists. Private lobbies are
// included, so Match has to skip them itself.
std::vector<const LobbyData*> LobbyList::Listed() const {
    std::vector<const LobbyData*> listed;
    for (const Lobby& lobby : lobbies_)
        if (!lobby.Unlisted) listed.push_back(&lobby);
    return listed;
}

std::vector<std::string> LobbyList::LobbiesOf(const std::string& userId) const {
    std::vector<std::string> ids;
    for (const Lobby& lobby : lobbies_)
        if (lobby.FindPlayer(userId)) ids.push_back(lobby.Id);
    return ids;
}

/// Counts the players in the matching lobbies. Each player counts once.
int32_t LobbyList::CountMembers(const std::function<bool(const LobbyData&)>& counts) const {
    // The views refer to the ids inside the lobbies, which do not change while the set exists.
    std::set<std::string_view> members;
    for (const Lobby& lobby : lobbies_)
        if (counts(lobby))
            for (const Player& player : lobby.Players()) members.insert(player.UserId);
    return static_cast<int32_t>(members.size());
}

}  // namespace tessary::local
