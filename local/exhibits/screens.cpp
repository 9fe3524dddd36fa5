/*
 * Copies a screen template, strips it down to engine components and fills it with sample data, so
 * that the screen can be drawn without a running game. The Fill functions address objects by path
 * through a Page, whose writing calls go through Show and so make visible what they change.
 * FillPlates lays the base for several client screens, and the callers then add their own parts,
 * so it has to run first. The table near the end pairs each filler with a template and with the
 * world view behind it.
 */
#include "local/exhibits/screens.h"

#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/palette.h"
#include "engine_extras/screen/sprite.h"
#include "packages/dialogue/conversation.h"
#include "packages/dialogue/dialogue.h"
#include "packages/dialogue/dialogue_database.h"
#include "packages/dialogue/dialogue_screen.h"

namespace tessary::gallery {

// The holder stays inactive until the foreign components are gone, so the copy is never active
// with them. Hidden parts of the template are searched as well, since a filler may show them
// later.
Page::Page(engine::Engine& engine, std::string_view path) : holder_(engine.Create("Page")) {
    holder_->SetActive(false);
    holder_->Add<engine::EventSystem>();
    canvas_ = Instantiate(engine.assets.Load<engine::SceneObject>(path), {.parent = holder_->GetTransform()});
    // Remove all components except the engine's own, because the others need a running game.
    for (const auto& component : canvas_->GetAll<engine::Component>(engine::Where::Children, engine::Inactive::Include))
        if (!component->GetClass().fullName.starts_with("OrvelEngine.")) engine::DestroyNow(component);
    holder_->SetActive(true);
}

Page::~Page() {
    // Without a holder there is nothing to destroy and no way to reach the engine.
    if (!holder_) return;
    // The dialogue is looked up in the engine and not on the canvas, so destroying the holder
    // alone would not end its conversation.
    if (auto* const dialogue = holder_->GetEngine().Find<engine::Dialogue>()) dialogue->EndConversation();
    engine::DestroyNow(holder_);
}

engine::SceneObject& Page::operator[](std::string_view path) const {
    const auto found = canvas_->GetTransform().Find(path);
    if (!found) throw InvalidOperationException(Format("The screen has no \"{0}\"", path));
    return found->GetObject();
}

// Calls itself with the path up to the last slash, so parents are activated from the top down:
// "a/b/c" activates "a", then "a/b", then "a/b/c". If the last part is unknown, it throws after
// its parents have been activated.
engine::SceneObject& Page::Show(std::string_view path) const {
    if (const size_t slash = path.rfind('/'); slash != path.npos) Show(path.substr(0, slash));
    (*this)[path].SetActive(true);
    return (*this)[path];
}

// Hiding does not last: a later Show, Write or Fill on this object or on anything below it
// activates it again.
void Page::Hide(std::string_view path) const { (*this)[path].SetActive(false); }

// The object at the path must itself carry the TextLabel; its children are not searched.
void Page::Write(std::string_view path, std::string_view text) const {
    Show(path).Get<engine::TextLabel>()->text = text;
}

void Page::Type(std::string_view path, std::string_view text) const {
    Show(path).Get<engine::TextField>()->text = text;
}

void Page::Fill(std::string_view path, float value) const { Show(path).Get<engine::Slider>()->SetValue(value); }

void Page::SetSprite(std::string_view path, std::string_view sprite) const {
    Show(path).Get<engine::Image>()->sprite = canvas_->GetEngine().assets.Load<engine::Sprite>(sprite);
}

// Looking up a control also shows it, because the lookup goes through Show.
engine::Control& Page::ControlAt(std::string_view path) const { return *Show(path).Get<engine::Control>(); }

void Page::Focus(std::string_view path) const { holder_->Get<engine::EventSystem>()->Reach(ControlAt(path)); }

// The name becomes the last part of the returned path, so it must be unique in the list and
// contain no slash. Neither the source nor the list is activated here.
std::string Page::Append(std::string_view source, const std::string& list, const std::string& name) const {
    Instantiate((*this)[source], {.parent = (*this)[list].GetTransform()}).SetName(name);
    return list + "/" + name;
}

engine::TextLabel& Page::AddLabel(std::string text, const Vector3& place) const {
    engine::SceneObject& object = holder_->GetEngine().Create(text);
    // The position is set while the object has no parent, so `place` is in world coordinates.
    object.GetTransform().SetPosition(place);
    // The parent is the holder and not the canvas, so the label is destroyed with the page but
    // cannot be reached by a path.
    object.GetTransform().SetParent(holder_->GetTransform());
    engine::TextLabel& label = object.Add<engine::TextLabel>();
    // The text also names the object, so it may be moved from only after Create has used it.
    label.text = std::move(text);
    label.color = engine::palette::cream;
    label.outline = engine::palette::night;
    return label;
}

Vector3 Page::Over(std::string_view name, float height) const {
    const auto actor = holder_->GetEngine().scenes.FindByName(name);
    return actor ? actor->GetTransform().Position() + Vector3(0, height, 0) : Vector3(-1000);
}

namespace {

// Not for the sign-in screen, whose panel it hides. Hide throws on an unknown path, so the
// template must contain all three of these objects.
void FillPlates(const Page& page) {
    page.Hide("Sign In");
    page.Hide("Peek");
    page.Hide("mobileCanvas/Quest Tracker");
    page.Write("Companion/companionLevelText", "7");
    page.Fill("Companion/Health", 0.74f);
    page.Fill("Companion/Mana", 0.55f);
    page.Fill("Companion/expSlider", 0.4f);
    page.Write("Trainer/playerName", "Mira");
    page.Write("Trainer/coinsText", "1,280");
    page.Write("Trainer/gemsText", "2");
}

void FillPlay(const Page& page) {
    FillPlates(page);
    // FillPlates has just hidden the tracker; Write brings it back.
    page.Write("mobileCanvas/Quest Tracker/Text_Title", "First Steps");
    page.Write("mobileCanvas/Quest Tracker/Text_Value", "Bring the guide an apple");
    page.Show("mobileCanvas/takeItemButton");
    // The actors must already stand in the world, because the label does not follow them. If one
    // is missing, Over puts its label out of sight.
    page.AddLabel("Mira", page.Over("trainer", 1.85f));
    page.AddLabel("Mossback", page.Over("mossback", 1.75f));
}

void FillTouch(const Page& page) {
    FillPlay(page);
    page.Show("mobileCanvas/Stick");
    page.Hide("mobileCanvas/Key Hint");
    page.Show("mobileCanvas/Talk");
    // Only direct children of the canvas are visited, and those without a "Key" are skipped.
    for (const auto& control : page["mobileCanvas"].GetTransform().Children())
        if (const auto sign = control->Find("Key")) sign->GetObject().SetActive(false);
}

void FillLevelUp(const Page& page) {
    FillPlates(page);
    // FillPlates only hides a child of this canvas and nothing below writes into it, so it is
    // shown explicitly.
    page.Show("mobileCanvas");
    page.Write("levelUpPanel/LevelUp_Badge/LevelUpBadge/Level Text", "7");
    page.Write("levelUpPanel/RewardItem/Attack/Text", "+2.0 ATK");
    page.Write("levelUpPanel/RewardItem/Defence/Text", "+0.5 DEF");
    page.Write("levelUpPanel/RewardItem/Health/Text", "+20.0 HP");
    page.Write("levelUpPanel/RewardItem/Mana/Text", "+20.0 MP");
}

void FillNotices(const Page& page) {
    FillPlates(page);
    page.Show("mobileCanvas");
    page.Write("NotificationManager/ItemNotif/Text_Title", "New item");
    page.Write("NotificationManager/ItemNotif/Text_Value", "1 Apple");
    page.Write("NotificationManager/QuestNotif/Text_Title", "Quest Completed!");
    page.Write("NotificationManager/QuestNotif/Text_Value", "First Steps");
    page.Write("Alert", "Well done!");
}

void FillBag(const Page& page) {
    FillPlates(page);
    const std::string slots = "InventoryManager/Panel/Items/Grid/Slot ", details = "InventoryManager/Panel/Details/";
    constexpr std::pair<const char*, const char*> items[] = {
        {"grovsense", "1"}, {"inventorybag", "1"}, {"apple1", "3"}, {"greenleaf", "12"},
        {"shinyleaf", "1"}, {"hpbooster", "1"},    {"gem1", "2"}};
    // Slots count from 0 and must exist in the template, since none are appended. The third item,
    // "apple1", goes to "Slot 2" with the count 3, which is why the focus and the details below
    // show slot 2, "Apple" and "3". Keep them in step when the items change.
    for (int i = 0; const auto& [id, count] : items) {
        const std::string slot = slots + std::to_string(i++);
        page.SetSprite(slot + "/GradeFrame/ItemIcon", std::string("ItemImages/") + id);
        page.Write(slot + "/Text (TMP)", count);
    }
    page.Hide("InventoryManager/Panel/Items/Empty");
    page.Show(slots + "2/Focus");
    page.Write(details + "Text", "Apple");
    page.Write(details + "Item/BottomText", "3");
    page.Write(details + "Item Info/Description/Text",
               "A perfectly ripe apple from the Trees. Its crimson skin sparkles with restorative essence, capable of "
               "healing 100 HP when consumed. Grovlins particularly enjoy its sweet, energizing properties.");
}

void FillChest(const Page& page) {
    FillPlates(page);
    constexpr std::pair<const char*, const char*> items[] = {
        {"apple1", "Apple (2)"},
        {"greenleaf", "Green Leaf (4)"},
        {"gem1", "Gem (1)"},
        {"hpbooster", "HP Booster (1)"},
        {"uncommongiftbox", "Uncommon Gift Box (1)"},
        {"applejuicerblueprintpart", "Apple Juicer Blueprint Part (1)"}};
    for (const auto& [id, text] : items) {
        // The item id names the row, so an id may occur only once in the table.
        const std::string row =
            page.Append("ChestController/Slot", "ChestController/NewItemOverlay/Result/RewardItems", id);
        page.SetSprite(row + "/ItemIcon", std::string("ItemImages/") + id);
        page.Write(row + "/Text", text);
    }
}

// Leaves out FillPlates, which would hide the "Sign In" panel.
void FillSignIn(const Page& page) {
    page.Type("Sign In/Email/emailInput", "mira@example.com");
    page.Type("Sign In/Password/passwordInput", "a secret");
    page.Focus("Sign In/Password/passwordInput");
    page.Show("errorDialog");
    page.Show("manualLoginButton");
    page.Show("Sign In/backButton");
}

void FillWorlds(const Page& page) {
    const std::string entry = "Connect Panel/List/World";
    for (int id = 1; const char* name : {"Applewood", "Bramble Hill", "Lantern Lane", "Local World",
                                         "Meadow of the quiet morning su...", "Mossy Hollow", "Pine Ridge"}) {
        const std::string row = page.Append(entry, "Connect Panel/List", name);
        page.Write(row + "/Name", name);
        // The ids run from 78120563 for the first world to 78120941 for the seventh.
        page.Write(row + "/Id", std::to_string(78120500 + 63 * id++));
    }
    // The copied entry is itself in the list and would otherwise appear as an extra row. The
    // number in the title below is fixed, so it must match the count of names.
    page.Hide(entry);
    page.Write("Connect Panel/Title", "Worlds (7)");
    // This path exists only because the loop named a row "Bramble Hill".
    page.Show("Connect Panel/List/Bramble Hill").Get<engine::Image>()->color = engine::palette::honey;
}

void FillPopup(const Page& page) {
    FillWorlds(page);
    page.Write("Popup/Panel/Title", "Error fetching worlds");
    page.Write("Popup/Panel/Text",
               "Schema not found. Please check if the schema currently used by the project matches the "
               "one used by the replication server.");
}

// The third value must be the name of a view that Views() returns. FillBattle and FillTalk can be
// used before their definitions because the header declares them.
constexpr ScreenShow shows[] = {
    {"play", "screens/Client", "day", FillPlay},
    {"battle", "screens/Client", "fight", FillBattle},
    {"level_up", "screens/Client", "day", FillLevelUp},
    {"notices", "screens/Client", "day", FillNotices},
    {"bag", "screens/Client", "day", FillBag},
    {"talk", "screens/Client", "creatures", FillTalk},
    {"chest", "screens/Client", "day", FillChest},
    {"touch", "screens/Client", "night", FillTouch},
    {"signin", "screens/Client", "day", FillSignIn},
    {"worlds", "screens/Worlds", "dusk", FillWorlds},
    {"popup", "screens/Worlds", "dusk", FillPopup},
    {"avatar", "screens/Avatars", "creatures", [](const Page& page) { page.ControlAt("Toggle 0").Click(); }},
    {"style", "screens/Style", "day", [](const Page& page) { page.Focus("Panel/Reached"); }}};

}  // namespace

// The table is private to this file and is reached through this span. Since constinit rules out
// initialisation at run time, static initialisers elsewhere can read it too.
constinit const std::span<const ScreenShow> screenShows = shows;

void FillBattle(const Page& page) {
    FillPlates(page);
    page.Show("mobileCanvas/Key Hint/Fight");
    page.Write("Foe/Name", "Mossback");
    page.Write("Foe/Level", "lvl. 3");
    page.Fill("Foe/Health", 0.42f);
    page.Write("BattleNotificationsManager/Notif/Title", "Spark");
    page.Write("BattleNotificationsManager/Notif2/Title", "Tackle");
    // The partly filled slider and the disabled control together show Spark as a move that is not
    // usable yet.
    page.Fill("mobileCanvas/Spark/Time Slider", 0.6f);
    page.ControlAt("mobileCanvas/Spark").isInteractable = false;
    page.AddLabel("5", page.Over("sprig", 1.62f)).size = 28;
    // AddLabel gives every label the same colours, so the critical hit gets its larger size and
    // its own colour afterwards.
    engine::TextLabel& critical = page.AddLabel("24!", page.Over("mossback", 1.65f));
    critical.size = 44;
    critical.color = engine::palette::honey;
}

void FillTalk(const Page& page) {
    FillPlates(page);
    page.Hide("mobileCanvas/takeItemButton");
    engine::Button& talk = *page.Show("mobileCanvas/Talk").Get<engine::Button>();
    engine::Assets& assets = talk.GetEngine().assets;
    engine::Dialogue& dialogue = talk.GetEngine().Get<engine::Dialogue>();
    // The dialogue belongs to the engine and not to this page, so it is reset to drop what an
    // earlier conversation may have left in it.
    dialogue.Use(assets.Load<engine::DialogueDatabase>("gallery/Story"));
    dialogue.Reset();
    page.AddIfMissing<engine::SpeechPanel>();
    page.AddIfMissing<engine::QuestTracker>();
    page.AddIfMissing<engine::SequenceScreen>();

    // Runs at each change of speech and replaces the sample coins from FillPlates with the
    // dialogue's own variable.
    const auto count = [&dialogue, coins = page["Trainer/coinsText"].Get<engine::TextLabel>()] {
        coins->text = dialogue.Fill("[var=coins]");
    };
    // This runs again on later clicks, after FillTalk has returned. It captures by reference,
    // which works because `dialogue` and `assets` refer to objects of the engine; a plain local
    // variable used here would be gone by then.
    const auto begin = [&] { dialogue.StartConversation(assets.Load<engine::Conversation>("gallery/Talk")); };
    talk.Listen(dialogue.onSpeechChanged, count);
    talk.Listen(talk.onClicked, begin);
    // Comes after the listeners are registered, so that the first speech already updates the
    // coins.
    begin();
}

}  // namespace tessary::gallery
