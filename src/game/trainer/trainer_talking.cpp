/*
 * Connects the trainer with the dialogue system: it stores quest values that arrive as text,
 * drives conversations and their staging, and shows announcements. Changes to variables and quest
 * states go straight into the dialogue's own store, and SetQuestVariable then refreshes the
 * tracker. Conversation starts and announcements are routines, because they have to wait for a
 * suitable moment.
 */
#include "foundation/log/console.h"
#include "foundation/numbers.h"
#include "game/find.h"
#include "game/trainer/dialogue_sync.h"
#include "game/trainer/trainer.h"
#include "game/trainer/trainer_camera.h"
#include "packages/animals/animal_controller.h"
#include "packages/dialogue/dialogue.h"
#include "packages/dialogue/selector.h"
#include "packages/dialogue/sequencer.h"

namespace tessary::game {

using engine::Ref;

namespace {

/// Returns the value that has this text form, even if it was a text such as "12", "True" or "nil".
engine::LuaValue StoredValue(const std::string& text) {
    if (text == "nil") return {};
    if (text == "True" || text == "False") return text == "True";
    // A number is accepted only if it turns back into the same text. "12" becomes 12, but "007"
    // would come back as "7" and therefore stays a text.
    if (const auto whole = ParseInteger<int64_t>(text); whole && ToText(*whole) == text) return *whole;
    if (const auto number = ParseDouble(text); number && ToText(*number) == text) return *number;
    return ToValidUtf8(text);
}

// Compares exactly, so "active" in lower case also ends up as "Unassigned".
std::string StoredQuestState(const std::string& text) {
    for (const char* state : {"Active", "Success", "Failure", "Abandoned", "Grantable", "ReturnToNPC"})
        if (text == state) return text;
    return "Unassigned";
}

}  // namespace

void MPlayerController::SetQuestVariable(const std::string& key, const std::string& value) {
    if (!IsOwn()) return;
    engine::Dialogue& dialogue = GetEngine().Get<engine::Dialogue>();
    // The key is a kind and a name, as in "var#Visits" or "quest#Visits"; further pieces are
    // ignored. With "var#Visits" and "12", the variable Visits becomes the number 12. A key
    // without "#" stores nothing.
    if (const std::vector<std::string_view> pieces = Split(key, '#'); pieces.size() >= 2) {
        const std::string name(pieces[1]);
        if (pieces[0] == "var") dialogue.Set(name, StoredValue(value));
        if (pieces[0] == "quest") {
            const std::string state = StoredQuestState(value);
            EngineConsole::Log(Format("quest successfully processed: {0} | quest | {1} | {2}", key, name, state));
            dialogue.SetQuestState(name, state);
        }
    }
    dialogue.RefreshTracker();
}

void MPlayerController::StartConversation() { StartSequence(UseSelectionSoon()); }

engine::Routine MPlayerController::UseSelectionSoon() {
    co_await engine::Seconds(1);
    // Looked up after the wait, so it uses what is selected then, not at the time of the call.
    if (const auto selector = FindAround<engine::Selector>(GetObject())) selector->UseSelection();
    EngineConsole::Log("Start conv... ");
}

void MPlayerController::ContinueDialogue() {
    EngineConsole::Log("Continue...");
    GetEngine().Get<engine::Dialogue>().PlaySequence("Continue();");
}

void MPlayerController::OnStartConversationAnimation(Ref<engine::Transform> actor) {
    camera_->BeginShoulderShot();
    const Ref<engine::AnimalController> own = Animal();
    if (const auto other = actor ? actor->GetObject().Get<engine::AnimalController>() : nullptr; own && other) {
        // Points from the trainer to the actor, so its opposite makes the actor face the trainer.
        // For (0, 0, 0) and (2, 0, 0), they turn toward (2, 0, 0) and (-2, 0, 0).
        const Vector3 way = actor->Position() - GetTransform().Position();
        own->TurnToward(way);
        other->TurnToward(-way);
    }
}

void MPlayerController::OnEndConversationAnimation(Ref<engine::Transform>) { camera_->EndShoulderShot(); }

void MPlayerController::IncrementMainProgress(const std::string& condition) {
    engine::Dialogue& dialogue = GetEngine().Get<engine::Dialogue>();
    // The condition is a Lua expression; "return" makes its value the result of the chunk.
    if (!engine::IsTrue(dialogue.TryRun("return " + condition))) return;
    const std::string variable(mainProgressVariable);
    const int32_t progress = SaturateCast<int32_t>(engine::LuaNumber(dialogue.Get(variable)));
    EngineConsole::Log(Format("Incrementing mainprogress: {0}", progress));
    // Both the cast and the addition stop at the limits of int32_t, so progress can't wrap to a
    // negative number. The sum is widened because the variable is stored as a 64-bit integer.
    dialogue.Set(variable, int64_t{SaturateAdd(progress, 1)});
}

void MPlayerController::Announce(const std::string& text) { StartSequence(AlertWhenFree(text, 5)); }

// The text is a copy, as the routine runs on after Announce has returned.
engine::Routine MPlayerController::AlertWhenFree(std::string text, double seconds) {
    engine::Dialogue& dialogue = GetEngine().Get<engine::Dialogue>();
    const engine::Clock& clock = GetEngine().clock;
    co_await engine::Until([&] { return !dialogue.IsTalking(); });
    // One event may announce the same text several times.
    const auto isNeedless = [&] {
        return dialogue.IsTalking() ||
               (dialogue.GetSequencer().HasAlert() && engine::LuaText(dialogue.Get("Alert")) == text);
    };
    // The delay counts from the end of the talk, because earliest is computed only here: if
    // talking ends at second 20, the alert comes at 25 or later. A needless alert ends the wait
    // early.
    co_await engine::Until([&, earliest = clock.Time() + seconds] {
        const bool isBusy = isBattle_ || hasLostCompanion_ || dialogue.GetSequencer().HasAlert() ||
                            (levelUpPanel && levelUpPanel->IsActive());
        return isNeedless() || (clock.Time() >= earliest && !isBusy);
    });
    // Asked again, since the wait ends both when the alert may be shown and when it has become
    // needless.
    if (!isNeedless()) ShowAlert(text, 4);
}

}  // namespace tessary::game
