/*
 * Turns script text into timed commands and runs them once a frame. Play parses each piece and
 * puts it into waiting_, and Advance, which the constructor hooks into the frame, moves what is
 * due to due_ and calls the handler stored in each command. Handlers raise events, change the
 * dialogue or set up a camera glide, which Advance then moves on in every frame. A malformed piece
 * or a failing handler is reported, and the commands after it still run.
 */
#include "packages/dialogue/sequencer.h"

#include "engine/engine.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/run_after_step.h"
#include "packages/dialogue/dialogue.h"

namespace tessary::engine {
namespace {

// The shot over a shoulder, in metres. It aims low, because the speech panel covers the lower part of the window.
constexpr float shotBehind = 2.6f, shotBeside = 2.4f, shotHeight = 1.8f, shotAimHeight = 0.75f;
constexpr float usualDistance = 2.5f, widthOfHead = 0.8f;

/// Removes the first argument from the list and returns it.
std::string_view TakeArgument(std::string_view& arguments) {
    // Without a comma, the whole rest is taken and the list becomes empty, so further calls give
    // empty texts for missing arguments. "OTS Left,Vivi,1" gives "OTS Left" and leaves "Vivi,1".
    const size_t comma = std::min(arguments.find(','), arguments.size());
    const std::string_view first = Trim(arguments.substr(0, comma));
    arguments.remove_prefix(std::min(comma + 1, arguments.size()));
    return first;
}

float ReadSeconds(std::string_view text, float otherwise) {
    if (Trim(text).empty()) return otherwise;
    const std::optional<float> seconds = ParseFloat(Trim(text));
    // NaN must not get through: as a due time it would break the sorting on which the binary
    // searches in waiting_ rely.
    if (!seconds || !std::isfinite(*seconds) || *seconds < 0)
        throw FormatException(Format("\"{0}\" is not a number of seconds", text));
    return *seconds;
}

void ReportCommand(std::string_view command) {
    EngineConsole::Error(Format("Sequence: {0} (in: {1})", CurrentException()->Message(), command));
}

}  // namespace

Sequencer::Sequencer(Engine& engine, Dialogue& dialogue) : engine_(engine), dialogue_(dialogue) {
    RunAfterStep(engine, FrameSteps::Update, FrameSteps::DelayedTasks, {"Sequences", [this] { Advance(); }});
}

void Sequencer::Play(std::string_view script, Owner owner) {
    for (const std::string_view piece : Split(script, ';')) {
        if (Trim(piece).empty()) continue;
        try {
            Command command = Parse(Trim(piece), owner);
            // The place is behind all commands with the same due time, so commands without a delay
            // run in the order of the script.
            const auto place = std::ranges::upper_bound(waiting_, command.due, {}, &Command::due);
            waiting_.insert(place, std::move(command));
        } catch (const FormatException&) {
            ReportCommand(Trim(piece));
        }
    }
}

void Sequencer::Cancel(Owner owner) {
    // If a running command leads back here, Advance still has the rest of due_ before it, so that
    // list must be cleaned as well.
    for (auto* const commands : {&waiting_, &due_})
        std::erase_if(*commands, [&](const Command& command) { return command.owner == owner; });
}

void Sequencer::Reset() {
    waiting_.clear();
    due_.clear();
    ReleaseCamera();
    onFade.Raise(0, 0);
    alertEnd_ = 0;
    onAlert.Raise({}, 0);
}

bool Sequencer::HasAlert() const {
    return engine_.clock.Time() < alertEnd_ ||
           std::ranges::find(waiting_, &Sequencer::ShowAlert, &Command::run) != waiting_.end();
}

Sequencer::Command Sequencer::Parse(std::string_view text, Owner owner) const {
    constexpr std::pair<std::string_view, decltype(Command::run)> commands[] = {
        {"Fade", &Sequencer::Fade},  {"SetVariable", &Sequencer::SetVariable}, {"ShowAlert", &Sequencer::ShowAlert},
        {"Camera", &Sequencer::Aim}, {"Continue", &Sequencer::Continue},       {"None", &Sequencer::None}};
    const size_t open = text.find('('), close = text.rfind(')');
    // The last closing bracket counts, so an argument may contain brackets itself, as in
    // SetVariable(Alert,Hi (you)). If the opening one is missing, open is npos and thus greater
    // than close, which the same test catches.
    if (close == text.npos || open > close) throw FormatException("A command needs both brackets");
    const std::string_view name = Trim(text.substr(0, open)), time = Trim(text.substr(close + 1));
    if (!time.empty() && time[0] != '@') throw FormatException("Only \"@seconds\" may follow a command");
    const double due = engine_.clock.Time() + (time.empty() ? 0 : ReadSeconds(time.substr(1), 0));
    for (const auto& [known, run] : commands)
        if (known == name)
            return {run, std::string(text), std::string(text.substr(open + 1, close - open - 1)), due, owner};
    throw FormatException(Format("There is no command \"{0}\"", name));
}

void Sequencer::Advance() {
    // Commands that these commands add wait for the next frame, so that lines that form a loop cannot freeze the game.
    const auto later = std::ranges::upper_bound(waiting_, engine_.clock.Time(), {}, &Command::due);
    std::move(waiting_.begin(), later, std::back_inserter(due_));
    waiting_.erase(waiting_.begin(), later);
    while (!due_.empty()) {
        // The command is moved out of the list before it runs, because its handler may cause a
        // Cancel or Reset that changes due_.
        const Command command = std::move(due_.front());
        due_.erase(due_.begin());
        try {
            (this->*command.run)(command.arguments);
        } catch (...) {
            ReportCommand(command.text);
        }
    }
    if (glide_) MoveCamera();
}

void Sequencer::MoveCamera() {
    // A duration of 0 completes the glide in one step, without a division by zero. With 2 seconds
    // and a frame of 0.02, each step adds 0.01.
    glide_->progress += glide_->seconds > 0 ? engine_.clock.DeltaTime() / glide_->seconds : 1;
    if (const Ref<Camera> camera = Camera::Main(engine_)) {
        // smoothstep clamps its result, so a last step beyond 1 still ends exactly on the target.
        const float share = glm::smoothstep(0.0f, 1.0f, glide_->progress);
        camera->GetTransform().SetPosition(glm::mix(glide_->from.eye, glide_->to.eye, share));
        camera->LookAt(glm::mix(glide_->from.aim, glide_->to.aim, share));
    }
    if (glide_->progress >= 1) glide_.reset();
}

void Sequencer::Fade(std::string_view arguments) {
    const std::string_view way = TakeArgument(arguments);
    if (way != "stay" && way != "unstay") throw FormatException("A fade must be \"stay\" or \"unstay\"");
    onFade.Raise(way == "stay" ? 1 : 0, ReadSeconds(arguments, 1));
}

void Sequencer::SetVariable(std::string_view arguments) {
    const std::string name(TakeArgument(arguments));
    const std::string_view text = Trim(arguments);
    // The order decides the type: "true" becomes a boolean, "7" a number and the rest a text.
    // Infinity and NaN stay texts.
    if (text == "true" || text == "false") return dialogue_.Set(name, text == "true");
    if (const auto number = ParseDouble(text); number && std::isfinite(*number)) return dialogue_.Set(name, *number);
    dialogue_.Set(name, std::string(text));
}

void Sequencer::ShowAlert(std::string_view arguments) {
    const float seconds = ReadSeconds(arguments, 3);
    alertEnd_ = engine_.clock.Time() + seconds;
    // The text is read when the command runs, so a SetVariable(Alert,Hello) earlier in the same
    // script already counts.
    onAlert.Raise(LuaText(dialogue_.Get("Alert")), seconds);
}

void Sequencer::Aim(std::string_view arguments) {
    const float side = TakeArgument(arguments).find("Left") != std::string_view::npos ? 1 : -1;
    // Each TakeArgument shortens the list, so the side, the name and the seconds must be read in
    // this order.
    const Ref<SceneObject> named = engine_.scenes.FindByName(TakeArgument(arguments));
    const float seconds = ReadSeconds(arguments, 0);
    const Dialogue::Speech& speech = dialogue_.GetSpeech();
    const Ref<Transform> subject = named ? named->GetTransform() : speech.actor;
    const Ref<Camera> camera = Camera::Main(engine_);
    if (!subject || !camera) return;

    // If the listener is the one to look at, the view goes over the actor's shoulder instead. If
    // nobody else is there, a point in front of the subject stands in for the shoulder.
    const Ref<Transform> other = subject == speech.listener ? speech.actor : speech.listener;
    const Vector3 seen = subject->Position(), shoulder = other ? other->Position() : seen + subject->Forward() * 2.0f;
    // Both directions are level, so a difference in height does not tilt the shot. When ahead is
    // (0, 0, 1), left is (1, 0, 0).
    const Vector3 ahead = Normalized({seen.x - shoulder.x, 0, seen.z - shoulder.z}), left(ahead.z, 0, -ahead.x);
    const Vector3 eye = camera->GetTransform().Position();
    // Stay on the side on which the camera is, because a glide to the other side could lead through a head.
    const float aside = glm::dot(eye - shoulder, left);
    // A camera 1.1 m aside keeps its side. At 0.5 m it is within the width of a head, and the
    // script decides.
    const float beside = std::abs(aside) > widthOfHead ? std::copysign(shotBeside, aside) : side * shotBeside;
    // The closer they stand, the more the view comes from the side, or the near head would hide the other one.
    const float behind = shotBehind * std::min(glm::distance(seen, shoulder) / usualDistance, 1.0f);
    const Shot wanted{shoulder - ahead * behind + left * beside + Vector3(0, shotHeight, 0),
                      glm::mix(shoulder, seen, 0.7f) + Vector3(0, shotAimHeight, 0)};
    // The glide starts from an aim point on the current line of sight, as far away as the new one,
    // so the view turns from where it points now without a jump.
    glide_ = Glide{{eye, eye + camera->GetTransform().Forward() * glm::distance(eye, wanted.aim)}, wanted, seconds};
}

void Sequencer::Continue(std::string_view) { dialogue_.Continue(); }

}  // namespace tessary::engine
