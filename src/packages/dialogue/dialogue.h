#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/object.h"
#include "foundation/epoch.h"
#include "foundation/event.h"
#include "packages/dialogue/lua_value.h"

namespace tessary::engine {

struct Conversation;
struct DialogueDatabase;
struct Line;
class LuaInterpreter;
struct Quest;
struct Response;
class Sequencer;
class Transform;

/// Holds the story state of one game: engine.Get<Dialogue>(). It has the variables, the quests, the current
/// conversation, and the Lua interpreter through which content uses them. Lua provides the table Variable and the
/// functions CurrentQuestState(title) and SetQuestState(title, state). Dialogue outlives the scenes, so a registered
/// function must hold a Ref to the objects that it needs. The components in dialogue_screen.h display the state.
class Dialogue {
public:
    explicit Dialogue(Engine& engine);
    ~Dialogue();

    /// Uses a database. Variables without a value get the one in the database.
    void Use(const Ref<DialogueDatabase>& database);
    /// Ends the conversation and all sequences. Resets variables and quests without raising their events.
    void Reset();

    LuaValue Get(const std::string& variable) const;
    void Set(const std::string& variable, LuaValue value);
    /// Replaces each "[var=Name]" by the value of that variable. The values themselves are not filled.
    std::string Fill(std::string_view text) const;

    /// Runs a chunk and returns its first result. Throws Lua's errors. Each text is compiled once.
    LuaValue Run(const std::string& chunk);
    /// Like Run, but a failure returns nil and is logged once for each chunk.
    LuaValue TryRun(const std::string& chunk);
    /// Evaluates a condition, with the same error handling. An empty one is true.
    bool Holds(const std::string& condition);
    /// Compiles a chunk without running it. Throws Lua's errors.
    void Compile(const std::string& chunk);
    /// Registers a Lua function. Replaces an existing one with the same name.
    void Register(const std::string& name, LuaFunction function);

    /// Returns "Unassigned", "Active", "Success", "Failure", "Abandoned", "Grantable" or "ReturnToNPC".
    std::string QuestState(const std::string& title) const;
    /// Sets the state of a quest. The state is case-insensitive. Throws if there is no such state.
    void SetQuestState(const std::string& title, const std::string& state);
    /// Returns the quest that was accepted or became ready last, or the first open one if that is over. Null if no
    /// quest is open.
    const Quest* TrackedQuest() const;
    /// Updates the quest tracker and the indicators above heads. This happens automatically when a quest changes or a
    /// conversation ends.
    void RefreshTracker() { onRefresh.Raise(); }

    /// Starts a conversation between the actor, who speaks, and the listener, who is the player. Does nothing if
    /// another one is running or this one has no line to start with.
    void StartConversation(const Ref<Conversation>& conversation, const Ref<Transform>& actor = {},
                           const Ref<Transform>& listener = {});
    void Respond(size_t index);
    /// Continues after a line without responses.
    void Continue();
    void EndConversation();

    /// The line that is being spoken.
    struct Speech {
        Ref<Conversation> conversation;
        Ref<Transform> actor, listener;
        std::string text;
        std::vector<std::string> responses;
    };
    bool IsTalking() const { return isTalking_; }
    const Speech& GetSpeech() const { return speech_; }

    /// Plays a sequence; see sequencer.h.
    void PlaySequence(const std::string& script);
    Sequencer& GetSequencer() { return *sequencer_; }

    Event<const std::string&, const LuaValue&> onVariableChanged;  ///< raised when the value has changed, also by Lua
    Event<const std::string&> onQuestChanged;                      ///< raised when the state has changed, also by Lua
    Event<Ref<Transform>> onStarted, onEnded;                      ///< the argument is the actor of the conversation
    Event<> onSpeechChanged;                                       ///< also raised at the end of the conversation
    Event<> onRefresh;

private:
    bool HasLine();
    const Epoch& BeginTurn();
    const Line* FindLine(const Conversation& conversation, const std::string& name);
    void Leave(const std::string& script, const std::string& next);
    void Speak(const Line& line);
    void Offer();

    Ref<DialogueDatabase> database_;
    std::map<std::string, LuaValue, std::less<>> variables_;
    std::map<std::string, std::string_view> questStates_;
    std::string latestQuest_;         ///< the one that was accepted or became ready last
    std::set<std::string> reported_;  ///< the chunks whose errors have been logged

    bool isTalking_ = false;
    Speech speech_;
    const Line* line_ = nullptr;  ///< the current line; null between two lines
    std::vector<const Response*> offered_;
    Epoch turn_;  ///< ends when the conversation continues, because scripts and handlers may end it or start another

    std::unique_ptr<LuaInterpreter> lua_;
    std::unique_ptr<Sequencer> sequencer_;
};

}  // namespace tessary::engine
