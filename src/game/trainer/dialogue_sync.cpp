/*
 * Links the story's Lua code, variables and quests to the trainer, the scene and the player
 * service. OnWake registers the Lua functions and listens to the story, and OnStart collects the
 * lists of conditions. The story's changes are ignored until TrackQuestVariables sets active. From
 * then on, a change passes through OnVariableChanged, which sends it to the service and has the
 * conditions evaluated; RaiseLater raises their events after a delay. PauseTracking clears active
 * and increases pauses_, which tells the waiting routines that they are cancelled.
 */
#include "game/trainer/dialogue_sync.h"

#include "engine/describe.h"
#include "foundation/log/console.h"
#include "foundation/numbers.h"
#include "game/creatures/grovlin_controller.h"
#include "game/screen/notifications.h"
#include "game/trainer/requests.h"
#include "game/trainer/trainer.h"
#include "packages/animals/ai_brain.h"
#include "packages/animals/ai_control.h"
#include "packages/dialogue/dialogue.h"
#include "packages/dialogue/dialogue_database.h"

namespace tessary::game {

using engine::LuaArguments;
using engine::LuaValue;
using engine::NumberArgument;
using engine::Ref;
using engine::TextArgument;

namespace {

int32_t IntegerArgument(LuaArguments arguments, size_t index) {
    return SaturateCast<int32_t>(NumberArgument(arguments, index));
}

/// Parses a JSON array of integers. Throws a JsonException for any other text.
std::vector<int32_t> ReadIntegers(const std::string& text) {
    // Checked before parsing, so that an empty text or a single number such as "5" fails with a
    // message that quotes the text.
    if (!Trim(text).starts_with('[')) throw JsonException(Format("\"{0}\" is not a list", text));
    return TessaryJson::DeserializeObject<std::vector<int32_t>>(text);
}

/// Registers the Lua functions for lists of integers, which are stored in variables as text.
void RegisterListFunctions(engine::Dialogue& story) {
    // Takes the text of the list itself, so "[4,7]" gives 2, whereas the other three functions
    // take the name of the variable that stores it.
    story.Register("Len", [](LuaArguments list) { return int64_t(ReadIntegers(TextArgument(list, 0)).size()); });
    story.Register("ResetArray", [&story](LuaArguments arguments) {
        story.Set(TextArgument(arguments, 0), std::string("[]"));
        return LuaValue();
    });
    story.Register("Add", [&story](LuaArguments arguments) {
        const std::string variable = TextArgument(arguments, 0);
        // The variable must already contain a list, for example the "[]" from ResetArray.
        // Otherwise the exception leaves the function before Set, and the variable keeps its
        // value. Duplicates are kept: adding 4 to "[4]" stores two elements.
        std::vector<int32_t> list = ReadIntegers(engine::LuaText(story.Get(variable)));
        list.push_back(IntegerArgument(arguments, 1));
        story.Set(variable, TessaryJson::SerializeObject(list));
        return LuaValue();
    });
    story.Register("Contains", [&story](LuaArguments arguments) {
        const std::string variable = TextArgument(arguments, 0);
        // Unlike Len and Add, this answers false for a variable without a list and logs an error,
        // so a condition that asks can still be evaluated.
        try {
            const std::vector<int32_t> list = ReadIntegers(engine::LuaText(story.Get(variable)));
            return std::ranges::count(list, IntegerArgument(arguments, 1)) > 0;
        } catch (const JsonException&) {
            EngineConsole::Error(Format("Variable {0} is not a list", variable));
            return false;
        }
    });
}

// Throws instead of returning null, so that callers can use the result without a check.
engine::SceneObject& ObjectNamed(const engine::Engine& engine, const std::string& name) {
    if (const auto found = engine.scenes.FindByName(name)) return *found;
    throw engine::MissingObjectException(Format("There is no object \"{0}\"", name));
}

}  // namespace

const engine::ClassInfo& GvlDialogueSync::Class() {
    using Self = GvlDialogueSync;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("Harvell.Controller.AI.GvlDialogueSync")
                                              .Field<&Self::player>("player")
                                              .Field<&Self::conditions>("conditions")
                                              .Method<&Self::ExecuteConditions>("ExecuteConditions")
                                              .Method<&Self::PlaySequence>("PlaySequence", "sequence")
                                              .Method<&Self::DebugLog>("DebugLog", "text")
                                              .Method<&Self::RunLuaCode>("RunLuaCode", "luaCode");
    return info;
}

engine::Dialogue& GvlDialogueSync::Story() const { return GetEngine().Get<engine::Dialogue>(); }

Ref<MPlayerController> GvlDialogueSync::Trainer() const { return PartOf<MPlayerController>(player); }

void GvlDialogueSync::OnWake() {
    RegisterFunctions();
    Listen(Story().onQuestChanged, [this](const std::string& title) { OnQuestStateChange(title); });
    Listen(Story().onVariableChanged, [this](const std::string& name, const LuaValue& value) {
        const bool isCleared = std::holds_alternative<std::monostate>(value);
        // While the stored values are being restored, active is false, so they are not sent back
        // to the service that they come from. A cleared variable is sent as the text "nil". The
        // prefix separates variables from quests in the record: main.progress becomes
        // "var#main.progress".
        if (active) OnVariableChanged("var#" + name, isCleared ? "nil" : engine::LuaText(value));
    });
}

void GvlDialogueSync::OnStart() {
    // The lists are collected once, so an observer that is created later is not watched. Inactive
    // observers are included. The owner is kept beside the pointer because the list is a member of
    // it and disappears with it.
    watched_.push_back({*this, &conditions});
    for (const auto& observer : GetEngine().scenes.FindAll<GvlConditionObserver>(engine::Inactive::Include))
        watched_.push_back({observer, &observer->conditions});
}

void GvlDialogueSync::RegisterFunctions() {
    RegisterListFunctions(Story());
    // The interpreter outlives this component. Later calls to these functions fail in Lua.
    const auto add = [this](const char* name, LuaValue (*function)(GvlDialogueSync&, LuaArguments)) {
        Story().Register(name, [self = Ref(this), function](LuaArguments given) { return function(*self, given); });
    };
    // The exact amount is enough: a price of 5 holds with 5 coins.
    add("HasCoin",
        [](auto& self, auto given) -> LuaValue { return NumberArgument(given, 0) <= self.Trainer()->GetCoins(); });
    add("HasItem", [](auto& self, auto given) -> LuaValue {
        return self.Trainer()->HasItem(TextArgument(given, 0), NumberArgument(given, 1));
    });
    add("ItemCount",
        [](auto& self, auto given) -> LuaValue { return int64_t{self.Trainer()->ItemCount(TextArgument(given, 0))}; });
    add("GetCompanionLevel", [](auto& self, auto) -> LuaValue { return int64_t{self.GetCompanionLevel()}; });
    add("BuyItem", [](auto& self, auto given) {
        self.BuyItem(TextArgument(given, 0), TextArgument(given, 1), IntegerArgument(given, 2),
                     IntegerArgument(given, 3));
        return LuaValue();
    });
    add("UpdateQuestState", [](auto& self, auto given) {
        self.UpdateQuestState(TextArgument(given, 0), TextArgument(given, 1));
        return LuaValue();
    });
    add("MoveToTarget", [](auto& self, auto given) {
        self.MoveToTarget(TextArgument(given, 0), TextArgument(given, 1));
        return LuaValue();
    });
    add("Rotate", [](auto& self, auto given) {
        // The first argument names the object to turn, the second the one whose rotation it takes.
        const Quaternion rotation = ObjectNamed(self.GetEngine(), TextArgument(given, 1)).GetTransform().Rotation();
        ObjectNamed(self.GetEngine(), TextArgument(given, 0)).GetTransform().SetRotation(rotation);
        return LuaValue();
    });
}

void GvlDialogueSync::TrackQuestVariables() {
    // Set first, because ExecuteConditions returns at once while it is false. This first
    // evaluation also covers the values that were restored without one.
    active = true;
    ExecuteConditions();
}

void GvlDialogueSync::PauseTracking() {
    active = false;
    // The flag alone could not cancel delayed events: if tracking paused and resumed within a
    // delay, the routine would find active true again. The count differs from the one that it
    // remembers.
    ++pauses_;
}

void GvlDialogueSync::OnVariableChanged(const std::string& variable, const std::string& value) {
    // Removes the four characters of "var#", so "var#Alert" is compared as "Alert". These two
    // variables are neither sent nor cause an evaluation. A quest keeps its prefix and so never
    // matches.
    const std::string_view name = std::string_view(variable).substr(variable.starts_with("var#") ? 4 : 0);
    if (name == "Alert" || name == "PlayerName") return;
    // A text of 63 octets is still sent. A longer one would arrive truncated, so it is held back,
    // but the conditions are evaluated all the same because the local value has changed.
    if (variable.size() > mostOctetsInCommand || value.size() > mostOctetsInCommand) {
        EngineConsole::Warning(Format("{0} is too long to be stored; its last stored value stays.", variable));
    } else {
        AskService<&PlayerHandler::UpdateQuestVariable>(GetEngine(), PartOf<TessarySync>(player), variable, value);
    }
    // Without this check, a condition that sets a variable would call itself.
    if (!isEvaluating_) ExecuteConditions();
}

void GvlDialogueSync::OnQuestStateChange(const std::string& title) {
    if (!active) return;
    const std::string state = Story().QuestState(title);
    // If quest A changes while B is tracked, A is sent first and then B, which makes B the last in
    // the record.
    OnVariableChanged("quest#" + title, state);
    // The next sign-in restores the quests in the order of the record. The last open one is then tracked again.
    if (const engine::Quest* const tracked = Story().TrackedQuest(); tracked && tracked->title != title)
        OnVariableChanged("quest#" + tracked->title, Story().QuestState(tracked->title));
    const bool isNew = state == "Active";
    // Other states are sent to the service as well, but the player gets no notice or sound for
    // them.
    if (!isNew && state != "Success") return;
    if (const auto notices = FindOne<NotificationManager>(GetEngine()))
        notices->ShowNotification("quest", isNew ? "New Quest" : "Quest Completed!", title, 5);
    PlaySound(player, isNew ? "SFX/new-item" : "SFX/quest-completed");
}

void GvlDialogueSync::ExecuteConditions() {
    if (!IsActive() || !active) return;
    engine::Dialogue& story = Story();
    // A variable that a condition sets during this pass is still sent, but starts no nested pass.
    // Only the conditions after it in this pass see the new value.
    isEvaluating_ = true;
    for (const auto& [owner, list] : watched_) {
        for (size_t i = 0; owner && i < list->size(); ++i) {
            const bool holds = engine::IsTrue(story.TryRun("return " + list->at(i).condition));
            // The Lua code that has just run may have destroyed the owner or shortened the list,
            // so both are checked again before the element is read.
            if (!owner || i >= list->size()) break;
            const Condition& condition = list->at(i);
            if ((holds ? condition.events : condition.onFalse).HasHandlers())
                StartRoutine(RaiseLater({owner, list}, i, holds));
        }
    }
    isEvaluating_ = false;
}

// The list is passed by value, because the routine outlives the loop that starts it. The result is
// fixed at the evaluation: after the delay the condition is not run again, even if it would now
// give another answer.
engine::Routine GvlDialogueSync::RaiseLater(Watched watched, size_t index, bool holds) {
    const uint32_t pausesBefore = pauses_;
    const auto& [owner, list] = watched;
    co_await engine::Seconds(holds ? list->at(index).delay : list->at(index).falseDelay);
    if (!owner || pauses_ != pausesBefore || index >= list->size()) co_return;
    const Condition& condition = list->at(index);
    (holds ? condition.events : condition.onFalse).Raise();
}

void GvlDialogueSync::BuyItem(const std::string& id, const std::string& name, int32_t price, int32_t amount) {
    const Ref<TessarySync> sync = PartOf<TessarySync>(player);
    EngineConsole::Log(Format("buying: {0} | {1} | {2}", sync ? sync->ToString() : "", id, price));
    // The sound confirms that the command was sent, not that the service has accepted it. A free
    // item makes no sound.
    if (AskService<&PlayerHandler::BuyItem>(GetEngine(), sync, id, name, price, amount) && price > 0)
        PlaySound(player, "SFX/buy");
}

void GvlDialogueSync::UpdateQuestState(const std::string& title, const std::string& state) {
    // A quest that already has the state is left alone, whatever the letter case: "active" changes
    // nothing for an "Active" quest.
    if (ToLower(Story().QuestState(title)) != ToLower(state)) Story().SetQuestState(title, state);
}

void GvlDialogueSync::MoveToTarget(const std::string& objectName, const std::string& targetName) const {
    EngineConsole::Log(Format("Moving to target: {0} -> {1}", objectName, targetName));
    // Both objects are looked up before anything changes, so a wrong name throws and leaves the
    // target and the state as they were.
    engine::SceneObject &object = ObjectNamed(GetEngine(), objectName), &target = ObjectNamed(GetEngine(), targetName);
    engine::AIControl& control = *FindAround<engine::AIControl>(object);
    EngineConsole::Log(Format("Moving to target: {0}", control));
    EngineConsole::Log(Format("Moving to target: {0}", target));
    control.SetTarget(target.GetTransform(), true);
    FindAround<engine::AIBrain>(object)->Play(GetEngine().assets.Load<engine::AIState>("Moves/State - Patrol"));
}

int32_t GvlDialogueSync::GetCompanionLevel() const {
    const Ref<GrovlinController> companion = PartOf<GrovlinController>(Trainer()->companion);
    EngineConsole::Log(companion ? Format("companion level: {0}", companion->level) : "companion is null");
    // Without a companion the level counts as 1, so Lua code can compare the result without a test
    // for nil.
    return companion ? companion->level : 1;
}

void GvlDialogueSync::PlaySequence(const std::string& sequence) { Story().PlaySequence(sequence); }

void GvlDialogueSync::DebugLog(const std::string& text) { EngineConsole::Log(text); }

// Runs the text as it is, without the "return " that conditions get, and ignores the result.
void GvlDialogueSync::RunLuaCode(const std::string& luaCode) { Story().TryRun(luaCode); }

}  // namespace tessary::game
