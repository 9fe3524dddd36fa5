/*
 * Connects a trainer object to the engine and hands the long-running work to helpers that it owns:
 * the sign-in, the camera, the flying spheres and the authority over the companion. The engine and
 * the player service reach its fields and methods through the names described in Class(). A
 * sign-in goes from ConnectToWorld to SignIn, comes back through Login once a bridge is connected,
 * and ends in LoginSuccess, which prepares the trainer and lets SignIn start the play, or in
 * LoginError. Routines that belong to the play go through StartSequence, so that EndSequences can
 * stop them together and put the trainer and the screens back. Several entry points first ask
 * IsOwn, because a trainer may be the copy of another player's.
 */
#include "game/trainer/trainer.h"

#include "engine/describe.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/log/console.h"
#include "game/find.h"
#include "game/gvl_serializer.h"
#include "game/screen/effects.h"
#include "game/trainer/companion_authority.h"
#include "game/trainer/dialogue_sync.h"
#include "game/trainer/flying_spheres.h"
#include "game/trainer/sign_in.h"
#include "game/trainer/trainer_camera.h"
#include "packages/animals/ai_control.h"
#include "packages/animals/animal_controller.h"
#include "packages/animals/animal_input.h"
#include "packages/animals/runtime_set.h"
#include "packages/dialogue/dialogue.h"
#include "packages/dialogue/sequencer.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit_extras/queries/tag_query.h"

namespace tessary::game {

using engine::Ref;

namespace {

/// Selects the overload of a trainer's method that has these parameters.
template <class... Parameters>
constexpr auto overload = [](void (MPlayerController::*method)(Parameters...)) { return method; };

// Decides by the shader's name and two switches of the material. A switch that the material lacks
// counts as off, so a material without both of them is never shiny. For example, a shader named
// "Lit" with _SpecularHighlights at 1 is shiny, while "Simple Lit" with the same value is not.
bool IsShiny(const engine::Material& material) {
    // The search below is case-sensitive, so the name is lowered first; "Unlit" would otherwise
    // slip past the test for "unlit".
    const std::string shader = ToLower(material.shader);
    const auto isOn = [&](const char* name) { return material.floats.contains(name) && material.floats.at(name) != 0; };
    return shader.find("unlit") == shader.npos && shader.find("simple") == shader.npos &&
           (isOn("_SpecularHighlights") || isOn("_EnvironmentReflections"));
}

}  // namespace

// The strings are the names by which scenes, events and commands find the members, so renaming a
// C++ member is harmless as long as its string stays. Where a method has several overloads, its
// bare address is ambiguous, and the overload helper picks one by its parameter types.
const engine::ClassInfo& MPlayerController::Class() {
    using Self = MPlayerController;
    // Built on the first call and then shared by all trainers, so nothing in it may depend on a
    // single instance.
    static const engine::ClassInfo info =
        engine::Describe<Self, Component>("Harvell.Controller.AI.MPlayerController")
            .Field<&Self::dryRun>("dryRun")
            .Field<&Self::debug>("debug")
            .Field<&Self::accountCreationEndpoint>("accountCreationEndpoint")
            .Field<&Self::emailInput>("emailInput")
            .Field<&Self::passwordInput>("passwordInput")
            .Field<&Self::connectButton>("connectButton")
            .Field<&Self::manualLoginButton>("manualLoginButton")
            .Field<&Self::backButton>("backButton")
            .Field<&Self::storedAccountText>("storedAccountText")
            .Field<&Self::errorDialog>("errorDialog")
            .Field<&Self::playerName>("playerName")
            .Field<&Self::playerLevel>("playerLevel")
            .Field<&Self::playerNameFloat>("playerNameFloat")
            .Field<&Self::playerLevelFloat>("playerLevelFloat")
            .Field<&Self::onLoginSuccess>("onLoginSuccess")
            .Field<&Self::onLoginSuccessAndFreeToPlay>("onLoginSuccessAndFreeToPlay")
            .Field<&Self::onSignedOut>("onSignedOut")
            .Field<&Self::itemsSet>("itemsSet")
            .Field<&Self::takeItemButton>("takeItemButton")
            .Field<&Self::coinsText>("coinsText")
            .Field<&Self::gemsText>("gemsText")
            .Field<&Self::OnLocalCoinPickup>("OnLocalCoinPickup")
            .Field<&Self::cmMainTarget>("cmMainTarget")
            .Field<&Self::mobileCanvas>("mobileCanvas")
            .Field<&Self::meatObject>("meatObject")
            .Field<&Self::panels>("panels")
            .Field<&Self::OnBattleStart>("OnBattleStart")
            .Field<&Self::OnBattleEnd>("OnBattleEnd")
            .Field<&Self::cameraBrain>("cameraBrain")
            .Field<&Self::statSet>("statSet")
            .Field<&Self::damageableSet>("damageableSet")
            .Field<&Self::UIHealthEvent>("UIHealthEvent")
            .Field<&Self::UIMPEvent>("UIMPEvent")
            .Field<&Self::companionLevelText>("companionLevelText")
            .Field<&Self::expSlider>("expSlider")
            .Field<&Self::levelUpPanel>("levelUpPanel")
            .Field<&Self::companionBaseAttack>("companionBaseAttack")
            .Field<&Self::companionBaseDefense>("companionBaseDefense")
            .Field<&Self::companionBaseHealth>("companionBaseHealth")
            .Field<&Self::companionBaseMana>("companionBaseMana")
            .Field<&Self::spherePrefab>("spherePrefab")
            .Field<&Self::companionExpUI>("companionExpUI")
            .Field<&Self::sphereTravelTime>("sphereTravelTime")
            .Field<&Self::poolSize>("poolSize")
            .Field<&Self::OnFloatingSpheresSent>("OnFloatingSpheresSent")
            .Field<&Self::OnFloatingSpheresReceived>("OnFloatingSpheresReceived")
            // Commands.
            .Method<&Self::AssignCompanion>("AssignCompanion", "companion")
            .Method<&Self::LoginError>("LoginError", "errorStr")
            .Method<&Self::CompanionDied>("CompanionDied", "spawnPoint")
            .Method<&Self::NewDamageEvent>("NewDamageEvent", "syncObj", "damage", "isCritical")
            .Method<&Self::SetBattleUI>("SetBattleUI")
            .Method<&Self::Notify>("Notify", "text")
            .Method<&Self::SetQuestVariable>("SetQuestVariable", "key", "value")
            .Method<&Self::TakeItemSuccess>("TakeItemSuccess", "itemId", "itemName", "amount", "uiAlert")
            .Method<&Self::ClearBattleUI>("ClearBattleUI", "avoidEvents")
            .Method<&Self::AddStat>("AddStat", "syncObj", "statName", "value", "localGvl")
            .Method<&Self::RemoveStat>("RemoveStat", "syncObj", "statName", "value", "localGvl")
            .Method<&Self::UpdateCompanionExp>("UpdateCompanionExp", "exp", "newLevel")
            .Method<overload<Ref<TessarySync>>(&Self::SendFloatingSpheresToCompanionExpUI)>(
                "SendFloatingSpheresToCompanionExpUI", "from")
            .Method<&Self::SendBattleMoveNotification>("SendBattleMoveNotification", "type", "gvlName", "moveName")
            .Method<&Self::LoginSuccess>("LoginSuccess", "posStr", "username", "_address")
            // For controls and events. An event with an object as argument calls the first overload that accepts it.
            .Method<&Self::ConnectToWorld>("ConnectToWorld")
            .Method<&Self::SetManualLogin>("SetManualLogin")
            .Method<&Self::CancelManualLogin>("CancelManualLogin")
            .Method<overload<ObjectRef>(&Self::PickItem)>("PickItem", "obj")
            .Method<overload<>(&Self::PickItem)>("PickItem")
            .Method<&Self::DropItem>("DropItem", "itemId")
            .Method<&Self::RefreshUI>("RefreshUI")
            .Method<&Self::SpawnCompanion>("SpawnCompanion")
            .Method<&Self::OrderFollowPlayer>("OrderFollowPlayer")
            .Method<overload<>(&Self::OrderAttackNow)>("OrderAttackNow")
            .Method<overload<int32_t>(&Self::OrderAttackNow)>("OrderAttackNow", "attack")
            .Method<&Self::GiveFood>("GiveFood")
            .Method<&Self::MP_GiveFood>("MP_GiveFood")
            .Method<&Self::RequestCompanionAuthority>("RequestCompanionAuthority")
            .Method<&Self::AbandonCompanionAuthority>("AbandonCompanionAuthority")
            .Method<&Self::MoveTo>("MoveTo", "pos")
            .Method<&Self::TransportTo>("TransportTo", "tp")
            .Method<&Self::OpenBrowser>("OpenBrowser", "url")
            .Method<&Self::RefreshGrovlinStats>("RefreshGrovlinStats")
            .Method<overload<ObjectRef>(&Self::SendFloatingSpheresToCompanionExpUI)>(
                "SendFloatingSpheresToCompanionExpUI", "from")
            .Method<&Self::ShowTimeSlider>("ShowTimeSlider", "targetObject")
            .Method<&Self::ShowTimeSliderInBattle>("ShowTimeSliderInBattle", "targetObject")
            .Method<&Self::StartConversation>("StartConversation")
            .Method<&Self::ContinueDialogue>("ContinueDialogue")
            .Method<&Self::OnStartConversationAnimation>("OnStartConversationAnimation", "actor")
            .Method<&Self::OnEndConversationAnimation>("OnEndConversationAnimation", "actor")
            .Method<&Self::IncrementMainProgress>("IncrementMainProgress", "condition")
            .Method<&Self::Announce>("Announce", "text");
    return info;
}

// Each helper receives a reference to a trainer that is still being constructed. SignIn merely
// stores it; a helper's constructor must not use trainer members that are not initialised yet.
MPlayerController::MPlayerController()
    : signIn_(std::make_unique<SignIn>(*this)),
      camera_(std::make_unique<TrainerCamera>(*this)),
      spheres_(std::make_unique<FlyingSpheres>(*this)),
      authority_(std::make_unique<CompanionAuthority>(*this)) {}
// Defined here, where the helpers' headers are included, because a unique_ptr needs the complete
// type to delete what it owns.
MPlayerController::~MPlayerController() = default;

// Sets up only the trainer that this device controls. For another player's trainer it returns
// before any routine, pool or stored account is touched.
void MPlayerController::OnWake() {
    if (!IsOwn()) return;
    // Started with StartRoutine rather than StartSequence, so it is not in sequences_ and keeps
    // running when EndSequences stops the rest.
    StartRoutine(authority_->CheckCompanionIntegrity());
    WatchItemsNearby();
    spheres_->FillPool();
    if (debug) LogShinyMaterials();
    signIn_->LoadStored();
}

void MPlayerController::OnStart() { signIn_->ReachFirstControl(); }

void MPlayerController::OnUpdate() { signIn_->OnUpdate(); }

// Goes through inactive objects too, so that materials which appear later are listed as well. A
// renderer may have empty material slots, which are skipped. A material used by several renderers
// is logged once for each.
void MPlayerController::LogShinyMaterials() const {
    for (const auto& renderer : GetEngine().scenes.FindAll<engine::Renderer>(engine::Inactive::Include))
        for (const auto& material : renderer->materials)
            if (material && IsShiny(*material))
                EngineConsole::Log(Format("{0} -> {1}", *material, renderer->GetObject()));
}

Ref<TessarySync> MPlayerController::Sync() const { return GetObject().Get<TessarySync>(); }

// An object without a sync component exists only locally and counts as own, which lets the trainer
// work without a network object. With one, the state authority decides, and the answer can change
// when authority moves, so ask again instead of keeping it.
bool MPlayerController::IsOwn() const {
    const Ref<TessarySync> sync = Sync();
    return !sync || sync->HasStateAuthority();
}

Ref<engine::AnimalController> MPlayerController::Animal() const { return GetObject().Get<engine::AnimalController>(); }

void MPlayerController::AllowInput(bool isAllowed) const { Enable(GetObject().Get<engine::AnimalInput>(), isAllowed); }

void MPlayerController::CloseScreens() const {
    GetEngine().Get<engine::Dialogue>().EndConversation();
    for (const ObjectRef& panel : panels) Show(panel, false);
}

// Moves through the animal controller if there is one and sets the transform directly otherwise.
void MPlayerController::Place(const Vector3& position) const {
    const Ref<engine::AnimalController> animal = Animal();
    if (animal) {
        animal->Teleport(position);
    } else {
        GetTransform().SetPosition(position);
    }
}

// Keeps a handle to the routine so that EndSequences can stop it. Finished handles are dropped on
// each call, which keeps the list from growing during long play: with A done and B running,
// starting C leaves B and C. The caller gets a copy of the handle, so later changes to the list do
// not affect it.
engine::RoutineHandle MPlayerController::StartSequence(engine::Routine routine) {
    const engine::RoutineHandle started = StartRoutine(std::move(routine));
    std::erase_if(sequences_, [](const engine::RoutineHandle& each) { return each.IsDone(); });
    return sequences_.emplace_back(started);
}

// Returns the trainer to its state before play. It can run when nothing was started, since the
// story and the fade are looked up and skipped if absent, and an empty list of sequences stops
// nothing.
void MPlayerController::EndSequences() {
    // Comes first, so that tracking is already paused when the conversation is ended and the
    // sequencer is reset below.
    if (const auto story = FindOne<GvlDialogueSync>(GetEngine())) story->PauseTracking();
    CloseScreens();
    ClearBattleUI(false);
    companion = nullptr;
    authority_->Forget();
    hasLostCompanion_ = false;
    GetObject().tag.clear();
    // The list is emptied before the first Stop. If stopping a sequence leads to another call of
    // StartSequence, that call changes the new list and not the one being walked.
    for (engine::RoutineHandle& sequence : std::exchange(sequences_, {})) sequence.Stop();

    GetEngine().Get<engine::Dialogue>().GetSequencer().Reset();  // or its alerts would reach the sign-in screen
    if (const auto fade = FindOne<ImageFadeOverTime>(GetEngine())) Show(fade->GetObject(), false);
    camera_->Aim(/*isAtBattle*/ false);
    Enable(GetObject().Get<engine::AIControl>(), false);
    Show(mobileCanvas, false);
}

// With dryRun set, no connection is made: LoginSuccess is called directly with a fixed place, name
// and address. The place is serialized because LoginSuccess takes it as text and parses it again.
void MPlayerController::ConnectToWorld() {
    if (!dryRun) return signIn_->Connect();
    LoginSuccess(GvlSerializer::serialize({338, 0, 270}), "TEST", "0x0");
    GetEngine().Get<engine::Dialogue>().Set(std::string(mainProgressVariable), int64_t{9});
}

void MPlayerController::SetManualLogin() { signIn_->ShowPasswordLogin(); }

void MPlayerController::CancelManualLogin() { signIn_->HidePasswordLogin(); }

// Can come more than once, as the sign-in runs again whenever the bridge connects.
void MPlayerController::Login(Ref<TessaryBridge> connected) { signIn_->OnConnected(connected); }

bool MPlayerController::IsPlaying() const { return signIn_->IsPlaying(); }

// Can be true while no sign-in is under way, because the creation of an account outlives the
// attempt that began it.
bool MPlayerController::IsCreatingAccount() const { return signIn_->IsCreatingAccount(); }

// Prepares everything the play relies on before it tells SignIn to start: the name, the camera's
// query, the labels, the place and the address. A call for another player's trainer does nothing.
void MPlayerController::LoginSuccess(const std::string& posStr, const std::string& username,
                                     const std::string& accountAddress) {
    if (!IsOwn()) return;
    // The cleaned name is for display and dialogue. The camera's tag below is built from the
    // username as received, so that it still matches if cleaning changed any bytes.
    const std::string name = ToValidUtf8(username);
    GetEngine().Get<engine::Dialogue>().Set("PlayerName", name);
    if (const Ref<engine::Camera> camera = engine::Camera::Main(GetEngine())) {
        // An existing query is reused, so that a repeated sign-in changes its tag instead of
        // adding a second component. The username TEST gives the tag "user:TEST".
        const Ref<TessaryTagQuery> query = camera->GetObject().Get<TessaryTagQuery>();
        (query ? *query : camera->GetObject().Add<TessaryTagQuery>()).tessaryTag = "user:" + username;
    }
    SetText(playerName, name);
    SetText(playerNameFloat, name);
    // Both labels start at level 1 whatever the account has reached, since this call carries no
    // level.
    SetText(playerLevel, "1");
    SetText(playerLevelFloat, "lvl. 1");
    GetObject().layer = "Player";
    // A place that cannot be parsed does not stop the sign-in. Parsing comes before Place is
    // entered, so the trainer then stays where it is and only a warning is logged.
    try {
        Place(GvlSerializer::deserializeVector3(posStr));
    } catch (const FormatException&) {
        EngineConsole::Warning("The place to start from cannot be read: " + ToValidUtf8(posStr));
    }
    // Must follow Place, which moves the trainer through this same controller.
    Enable(Animal(), false);
    address = accountAddress;
    EngineConsole::Log("Address: " + ToValidUtf8(address));
    // Stays last, so that the play begins with the name, place and address already set.
    signIn_->OnAccepted();
}

// Serves a refused sign-in as well as an error during play, since End closes either one and shows
// the reason. The text is made valid UTF-8 before it reaches the screen.
void MPlayerController::LoginError(const std::string& errorStr) {
    if (IsOwn()) signIn_->End(ToValidUtf8(errorStr));
}

}  // namespace tessary::game
