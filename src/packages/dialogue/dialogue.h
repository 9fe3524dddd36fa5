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

    /// Variables that have no value yet get that of the database.
    void Use(const Ref<DialogueDatabase>& database);
    /// Ends conversation and sequences. Variables and quests are as at the start, without their events.
    void Reset();

    LuaValue Get(const std::string& variable) const;
    void Set(const std::string& variable, LuaValue value);
    /// Puts the values in for "[var=Name]". What a value holds is shown as it is.
    std::string Fill(std::string_view text) const;

    /// Gives what the chunk returns first. Throws what Lua says. Each text is compiled once.
    LuaValue Run(const std::string& chunk);
    /// The same, but a failure gives nil and is told to the console, once for each chunk.
    LuaValue TryRun(const std::string& chunk);
    /// Likewise for an expression. An empty one holds.
    bool Holds(const std::string& condition);
    /// Throws what Lua says about the text, without running it.
    void Compile(const std::string& chunk);
    /// Takes the place of a function of that name.
    void Register(const std::string& name, LuaFunction function);

    /// "Unassigned", "Active", "Success", "Failure", "Abandoned", "Grantable" or "ReturnToNPC".
    std::string QuestState(const std::string& title) const;
    /// Capitals do not matter in the state. Throws for any other.
    void SetQuestState(const std::string& title, const std::string& state);
    /// The first of the database that is under way; null for none.
    const Quest* TrackedQuest() const;
    /// And the indicators above heads. Happens by itself when a quest changes or a conversation ends.
    void RefreshTracker() { onRefresh.Raise(); }

    /// Nothing while one runs, or when it has no line to begin with. The actor speaks, the listener is the player.
    void StartConversation(const Ref<Conversation>& conversation, const Ref<Transform>& actor = {},
                           const Ref<Transform>& listener = {});
    void Respond(size_t index);
    /// Goes on from a line that has no responses.
    void Continue();
    void EndConversation();

    /// What is being said.
    struct Speech {
        Ref<Conversation> conversation;
        Ref<Transform> actor, listener;
        std::string text;
        std::vector<std::string> responses;
    };
    bool IsTalking() const { return isTalking_; }
    const Speech& GetSpeech() const { return speech_; }

    /// See sequencer.h.
    void PlaySequence(const std::string& script);
    Sequencer& GetSequencer() { return *sequencer_; }

    Event<const std::string&, const LuaValue&> onVariableChanged;  ///< to another value, also by Lua
    Event<const std::string&> onQuestChanged;                      ///< to another state, likewise
    Event<Ref<Transform>> onStarted, onEnded;                      ///< a conversation, with its actor
    Event<> onSpeechChanged;                                       ///< also by the end of the conversation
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
    std::set<std::string> reported_;  ///< chunks that have failed

    bool isTalking_ = false;
    Speech speech_;
    const Line* line_ = nullptr;  ///< of the speech's conversation; null between two lines
    std::vector<const Response*> offered_;
    Epoch turn_;  ///< ends whenever the conversation moves on: scripts and handlers may end it or start another

    std::unique_ptr<LuaInterpreter> lua_;
    std::unique_ptr<Sequencer> sequencer_;
};

}  // namespace tessary::engine
