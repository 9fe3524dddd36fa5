#include "packages/dialogue/dialogue.h"

#include <algorithm>
#include <cmath>

#include "engine/transform.h"
#include "packages/dialogue/conversation.h"
#include "packages/dialogue/dialogue_database.h"
#include "packages/dialogue/lua_interpreter.h"
#include "packages/dialogue/sequencer.h"

namespace tessary::engine {
namespace {

constexpr std::string_view questStateNames[] = {"Unassigned", "Active",    "Success",    "Failure",
                                                "Abandoned",  "Grantable", "ReturnToNPC"};

/// The Lua table Variable stays empty, so that every access reaches these functions.
constexpr const char* variableTable = R"(
    local get, set = GetVariable, SetVariable
    GetVariable, SetVariable = nil
    Variable = setmetatable({}, {
        __index = function(_, name) return get(name) end,
        __newindex = function(_, name, value) set(name, value) end,
        __metatable = false}))";

bool IsSameValue(const LuaValue& a, const LuaValue& b) {
    const auto isNotANumber = [](const LuaValue& value) {
        return std::holds_alternative<double>(value) && std::isnan(std::get<double>(value));
    };
    return a == b || (isNotANumber(a) && isNotANumber(b));
}

bool IsOpen(std::string_view questState) { return questState == "Active" || questState == "ReturnToNPC"; }

/// Reports the error of a listener. The conversation continues.
void ReportListener(const Exception& error) { EngineConsole::Error("Conversation: " + error.ToString()); }

}  // namespace

Dialogue::Dialogue(Engine& engine)
    : lua_(std::make_unique<LuaInterpreter>()), sequencer_(std::make_unique<Sequencer>(engine, *this)) {
    Register("GetVariable", [this](LuaArguments given) { return Get(TextArgument(given, 0)); });
    Register("SetVariable", [this](LuaArguments given) {
        Set(TextArgument(given, 0), given[1]);
        return LuaValue();
    });
    Run(variableTable);
    Register("CurrentQuestState", [this](LuaArguments given) { return LuaValue(QuestState(TextArgument(given, 0))); });
    Register("SetQuestState", [this](LuaArguments given) {
        SetQuestState(TextArgument(given, 0), TextArgument(given, 1));
        return LuaValue();
    });
}

Dialogue::~Dialogue() = default;

void Dialogue::Use(const Ref<DialogueDatabase>& database) {
    database_ = database;
    if (database_) variables_.insert(database_->variables.all.begin(), database_->variables.all.end());
    RefreshTracker();
}

void Dialogue::Reset() {
    EndConversation();
    sequencer_->Reset();
    variables_.clear();
    questStates_.clear();
    Use(database_);
}

LuaValue Dialogue::Get(const std::string& variable) const {
    const auto found = variables_.find(variable);
    return found == variables_.end() ? LuaValue() : found->second;
}

void Dialogue::Set(const std::string& variable, LuaValue value) {
    value = Canonical(std::move(value));
    if (IsSameValue(Get(variable), value)) return;
    variables_[variable] = value;
    onVariableChanged.Raise(variable, value);
}

std::string Dialogue::Fill(std::string_view text) const {
    constexpr std::string_view opening = "[var=";
    std::string filled;
    for (size_t begin, end; (end = text.find(']', begin = text.find(opening))) != text.npos;) {
        filled += text.substr(0, begin);
        begin += opening.size();
        filled += LuaText(Get(std::string(text.substr(begin, end - begin))));
        text.remove_prefix(end + 1);
    }
    return filled += text;
}

LuaValue Dialogue::Run(const std::string& chunk) { return lua_->Run(chunk); }

LuaValue Dialogue::TryRun(const std::string& chunk) {
    try {
        return Run(chunk);
    } catch (const LuaException& error) {
        if (reported_.insert(chunk).second)
            EngineConsole::Error(Format("Lua: {0} (in: {1})", error.Message(), Split(Trim(chunk), '\n').front()));
        return {};
    }
}

bool Dialogue::Holds(const std::string& condition) {
    return condition.empty() || IsTrue(TryRun("return " + condition));
}

void Dialogue::Compile(const std::string& chunk) { lua_->Compile(chunk); }

void Dialogue::Register(const std::string& name, LuaFunction function) { lua_->Register(name, std::move(function)); }

std::string Dialogue::QuestState(const std::string& title) const {
    const auto found = questStates_.find(title);
    return std::string(found == questStates_.end() ? questStateNames[0] : found->second);
}

void Dialogue::SetQuestState(const std::string& title, const std::string& state) {
    const auto name = std::ranges::find(questStateNames, ToLower(state), ToLower);
    if (name == std::end(questStateNames)) throw ArgumentException(Format("\"{0}\" is not a quest state", state));
    if (QuestState(title) == *name) return;
    questStates_[title] = *name;
    if (IsOpen(*name)) latestQuest_ = title;
    RefreshTracker();
    onQuestChanged.Raise(title);
}

const Quest* Dialogue::TrackedQuest() const {
    const Quest* tracked = nullptr;
    if (!database_) return tracked;
    for (const Quest& quest : database_->quests)
        if (IsOpen(QuestState(quest.title)) && (!tracked || quest.title == latestQuest_)) tracked = &quest;
    return tracked;
}

void Dialogue::StartConversation(const Ref<Conversation>& conversation, const Ref<Transform>& actor,
                                 const Ref<Transform>& listener) {
    if (isTalking_ || !conversation) return;
    const Line* const first = FindLine(*conversation, "start");
    if (!first || isTalking_) return;
    isTalking_ = true;
    speech_ = {conversation, actor, listener};
    const Epoch::Watch watch(BeginTurn());
    onStarted.RaiseGuarded(ReportListener, actor);
    if (!watch.HasEnded()) Speak(*first);
}

void Dialogue::Respond(size_t index) {
    if (!HasLine() || index >= offered_.size()) return;
    const Response& response = *offered_[index];
    const Epoch::Watch watch(turn_);
    // The condition may have changed since the response was offered, for example if the coins were spent.
    const bool isOpen = Holds(response.condition);
    if (watch.HasEnded()) return;
    if (isOpen) {
        Leave(response.script, response.next);
    } else {
        Offer();
    }
}

void Dialogue::Continue() {
    if (HasLine() && offered_.empty()) Leave({}, line_->next);
}

void Dialogue::EndConversation() {
    if (!std::exchange(isTalking_, false)) return;
    BeginTurn();
    sequencer_->ReleaseCamera();
    const Ref<Transform> actor = std::exchange(speech_, {}).actor;
    onSpeechChanged.Raise();
    RefreshTracker();
    onEnded.RaiseGuarded(ReportListener, actor);
}

void Dialogue::PlaySequence(const std::string& script) { sequencer_->Play(script, Sequencer::Owner::Game); }

/// Whether there is a current line. Lines belong to an asset, which may have been destroyed.
bool Dialogue::HasLine() {
    if (!speech_.conversation) EndConversation();
    return line_ != nullptr;
}

const Epoch& Dialogue::BeginTurn() {
    turn_.End();
    line_ = nullptr;
    offered_.clear();
    sequencer_->Cancel(Sequencer::Owner::Line);
    return turn_;
}

const Line* Dialogue::FindLine(const Conversation& conversation, const std::string& name) {
    for (const Line& line : conversation.lines)
        if (line.name == name && Holds(line.condition)) return &line;
    return nullptr;
}

void Dialogue::Leave(const std::string& script, const std::string& next) {
    const Conversation& conversation = *speech_.conversation;
    const Epoch::Watch watch(BeginTurn());
    if (!script.empty()) TryRun(script);
    const Line* const line = watch.HasEnded() || next.empty() ? nullptr : FindLine(conversation, next);
    if (watch.HasEnded()) return;
    if (line) {
        Speak(*line);
    } else {
        EndConversation();
    }
}

void Dialogue::Speak(const Line& line) {
    const Epoch::Watch watch(turn_);
    if (!line.script.empty()) TryRun(line.script);
    if (watch.HasEnded()) return;
    line_ = &line;
    speech_.text = Fill(line.text);
    sequencer_->Play(line.sequence, Sequencer::Owner::Line);
    Offer();
}

void Dialogue::Offer() {
    const Epoch::Watch watch(turn_);
    offered_.clear();
    speech_.responses.clear();
    for (const Response& response : line_->responses) {
        const bool isOpen = Holds(response.condition);
        if (watch.HasEnded()) return;
        if (!isOpen) continue;
        offered_.push_back(&response);
        speech_.responses.push_back(Fill(response.text));
    }
    onSpeechChanged.Raise();
}

}  // namespace tessary::engine
