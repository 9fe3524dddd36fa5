/*
 * Announces battle moves on banners that take turns, each with the element's colour and icon, the
 * creature, the move and a sound. OnWake must run first: it loads the sounds and pictures, finds
 * the banners and ensures an audio source. ShowNotification then fills the next slot, plays a
 * sound and starts PopUp, whose handle is kept in the slot so that reuse can stop it. SpellingsOf
 * stands apart and lists alternative spellings of a picture's path.
 */
#include "game/screen/move_banners.h"

#include "engine/describe.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"
#include "foundation/log/console.h"
#include "game/find.h"
#include "game/screen/motion.h"
#include "game/screen/pictures.h"
#include "packages/dice.h"

namespace tessary::game {
namespace {

struct ElementLook {
    std::string_view name;
    uint32_t color;
    std::string_view sampleMove;

    // Splits 0xRRGGBB into channels. 0xEC5255 gives 236, 82 and 85, so about 0.93, 0.32 and 0.33,
    // fully opaque.
    Color Glow() const { return {(color >> 16) / 255.0f, (color >> 8 & 255) / 255.0f, (color & 255) / 255.0f, 1}; }
};
// The first entry is what LookOf returns for an unknown type, so Neutral must stay in front. The
// names also select the pictures of the types.
constexpr ElementLook elementLooks[] = {
    {"Neutral", 0xCFC093, "Tackle"},     {"Fire", 0xEC5255, "Fire Blast"},         {"Water", 0x5198EC, "Water Pulse"},
    {"Nature", 0x41B353, "Nature Bolt"}, {"Electric", 0xC4C843, "Thunder Strike"}, {"Psychic", 0xDF84EF, "Mind Blast"},
    {"Air", 0x64E3FF, "Air Slash"},      {"Soul", 0x685982, "Soul Drain"},         {"Rock", 0x959595, "Rock Throw"}};

constexpr std::string_view typePictures = "Types", creaturePictures = "Gvl", movePictures = "Moves/Icons";

const ElementLook& LookOf(std::string_view type) {
    for (const ElementLook& look : elementLooks)
        if (ToLower(look.name) == ToLower(type)) return look;
    return elementLooks[0];
}

// Changes ASCII letters alone, so the bytes of multi-byte UTF-8 characters stay intact.
std::string InCapitals(std::string_view text) {
    std::string result(text);
    for (char& letter : result)
        if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
    return result;
}

/// Returns a path in which only the first letter of each name is a capital.
std::string Capitalised(std::string_view path) {
    std::vector<std::string> names;
    // "Moves/fire BLAST" becomes "Moves/Fire blast". An empty name, as after a final slash, needs
    // its own case because substr(1) throws on an empty text.
    for (const std::string_view name : Split(path, '/'))
        names.push_back(name.empty() ? "" : InCapitals(name.substr(0, 1)) + ToLower(name.substr(1)));
    return Join(names, "/");
}

void LogBanners(std::string_view text) { EngineConsole::Log(Format("BattleNotificationsManager: {0}", text)); }

}  // namespace

const engine::ClassInfo& BattleNotificationsManager::Class() {
    using Self = BattleNotificationsManager;
    static const engine::ClassInfo info =
        engine::Describe<Self, Component>("BattleNotificationsManager")
            .Method<&Self::ShowNotification>("ShowNotification", "type", "gvlName", "moveName")
            .Method<&Self::TestAllNotifications>("TestAllNotifications")
            .Method<&Self::TestNotification>("TestNotification");
    return info;
}

void BattleNotificationsManager::OnWake() {
    Preload();
    LogBanners("Initializing...");
    FindSlots();
    audioSource_ = GetObject().Get<engine::AudioSource>();
    LogBanners(audioSource_ ? "Using its audio source" : "Adding an audio source");
    if (!audioSource_) audioSource_ = GetObject().Add<engine::AudioSource>();
    LogBanners("Initialization complete");
}

void BattleNotificationsManager::Preload() {
    for (const auto& [path, clip] : GetEngine().assets.LoadAll<engine::AudioClip>("SFX/Moves")) {
        const std::string name = path.substr(path.rfind('/') + 1);
        // Cuts the digits off the end, so "Fire Blast1" and "Fire Blast2" become two variants
        // under "Fire Blast". PlayMoveSound looks up that key with the exact move name, including
        // its case.
        sounds_[name.substr(0, name.find_last_not_of("0123456789") + 1)].all.push_back(clip);
    }
    size_t sprites = 0;
    for (const std::string_view folder : {typePictures, creaturePictures, movePictures})
        sprites += PreloadPictures(GetEngine(), folder);
    EngineConsole::Log(Format("Preloaded {0} move sound sets and {1} sprites", sounds_.size(), sprites));
}

void BattleNotificationsManager::FindSlots() {
    for (size_t i = 0; i < slots_.size(); ++i) {
        const auto rectangle = PartOf<engine::Rectangle>(ChildAt(GetObject(), i == 0 ? "Notif" : "Notif2"));
        // The slot then stays without a banner, and ShowNotification skips it when its turn comes.
        if (!rectangle) continue;
        // Keeps the position from the layout, to which each new notification returns the banner.
        slots_[i] = {rectangle->GetObject(), rectangle->anchoredPosition};
        LogBanners(Format("{0} notification found at position {1}", i == 0 ? "First" : "Second", slots_[i].position));
        Show(slots_[i].banner, false);
        LogBanners(Format("Notification {0} components cached and disabled", i));
    }
}

void BattleNotificationsManager::ShowNotification(const std::string& type, const std::string& gvlName,
                                                  const std::string& moveName) {
    Slot& slot = slots_[currentNotifIndex_];
    // Moves on even if nothing can be shown. With two slots the calls use 0, 1, 0, so a third
    // quick move replaces the first banner.
    currentNotifIndex_ = (currentNotifIndex_ + 1) % slots_.size();
    // Otherwise the earlier PopUp would go on scaling this banner and hide it in the middle of the
    // new notification.
    slot.showing.Stop();
    if (!slot.banner || !IsActive()) return;

    const ElementLook& look = LookOf(type);
    slot.banner->Get<engine::Rectangle>()->anchoredPosition = slot.position;
    // Just the title is converted; the picture and the sound are looked up by the name as it was
    // passed.
    SetText(ChildAt(slot.banner, "Title"), ToValidUtf8(moveName));
    ShowPicture(ChildAt(slot.banner, "TypeIcon"), typePictures, look.name);
    ShowPicture(ChildAt(slot.banner, "GrovlinIcon"), creaturePictures, gvlName);
    ShowPicture(ChildAt(slot.banner, "MoveIcon"), movePictures, moveName);
    if (const auto glow = PartOf<engine::Image>(ChildAt(slot.banner, "BackGlow"))) glow->color = look.Glow();
    PlayMoveSound(moveName);
    slot.showing = StartRoutine(PopUp(slot.banner));
}

void BattleNotificationsManager::PlayMoveSound(const std::string& moveName) {
    const auto found = sounds_.find(moveName);
    if (found == sounds_.end() || !audioSource_) return;
    // A reference, so that the removal below lasts until the next call. Each variant plays once
    // before the set is refilled: with two, the order is 1, 2 or 2, 1, and then a new round
    // begins. The last of one round may also open the next.
    auto& unplayed = found->second.unplayed;
    if (unplayed.empty()) unplayed = found->second.all;
    const int32_t count = static_cast<int32_t>(unplayed.size());
    const auto chosen = unplayed.begin() + GetEngine().Get<engine::Dice>().NextInteger(0, count);
    // A new move cuts off the sound of the one before.
    audioSource_->Stop();
    audioSource_->PlayOnce(*chosen);
    // Must follow the playback, because erasing invalidates the iterator.
    unplayed.erase(chosen);
}

bool BattleNotificationsManager::IsPlayingSound() const { return audioSource_ && !audioSource_->Playbacks().empty(); }

engine::Routine BattleNotificationsManager::PopUp(engine::Ref<engine::SceneObject> banner) {
    const engine::Clock& clock = GetEngine().clock;
    // Set before the banner is activated, so that it does not flash at full size. This also resets
    // a banner whose routine was stopped halfway.
    banner->GetTransform().SetLocalScale(Vector3(0));
    banner->SetActive(true);
    // Waits before each step, and the last step has a share of 1, so the banner ends at exactly
    // full size. Growing, holding and shrinking take about 3.2 seconds together.
    for (Motion grow(0.1f); !grow.IsOver();) {
        co_await engine::NextFrame();
        grow.Advance(clock.DeltaTime());
        banner->GetTransform().SetLocalScale(Vector3(grow.Share()));
    }
    co_await engine::Seconds(3);
    for (Motion shrink(0.1f); !shrink.IsOver();) {
        co_await engine::NextFrame();
        shrink.Advance(clock.DeltaTime());
        banner->GetTransform().SetLocalScale(Vector3(1 - shrink.Share()));
    }
    banner->SetActive(false);
}

void BattleNotificationsManager::TestAllNotifications() { StartRoutine(ShowSamples()); }

engine::Routine BattleNotificationsManager::ShowSamples() {
    for (const ElementLook& look : elementLooks) {
        ShowNotification(std::string(look.name), "Dezuz", std::string(look.sampleMove));
        // Shorter than a banner's stay, so this also shows how a slot is reused: with two slots,
        // each banner is replaced after about a second.
        co_await engine::Seconds(0.5);
    }
}

void BattleNotificationsManager::TestNotification() { ShowNotification("Rock", "Sandy", "Fissure"); }

std::vector<std::string> BattleNotificationsManager::SpellingsOf(std::string_view path) {
    // Without a slash, rfind gives npos, and adding 1 wraps to 0, so the folder is empty and the
    // name is the whole path.
    const std::string folder(path.substr(0, path.rfind('/') + 1)), name(path.substr(folder.size()));
    const auto withBlanksAs = [&](std::string_view blank) { return Join(Split(name, ' '), blank); };
    std::vector<std::string> spellings;
    // Combines 7 forms of the name with 4 of the folder into 28 paths, starting with the path as
    // given. "Fire Blast" also yields "FireBlast", "Fire_Blast" and "Fire-Blast". Duplicates stay
    // in: a name without blanks appears several times.
    for (const std::string& last : {name, InCapitals(name), ToLower(name), Capitalised(name), withBlanksAs(""),
                                    withBlanksAs("_"), withBlanksAs("-")})
        for (const std::string& first : {folder, InCapitals(folder), ToLower(folder), Capitalised(folder)})
            spellings.push_back(first + last);
    return spellings;
}

}  // namespace tessary::game
