/*
 * Plays a new player's first day as a fixed list of chapters, and picks one activity at a time for
 * the play that follows. The chapters depend on their order, since each continues from the place,
 * the coins and the companion that the one before left behind. PlayOn needs no memory between
 * calls: it decides from what the screen, the bag and the marks show at that moment.
 */
#include "local/harness/story.h"

#include "local/harness/scripted_player.h"

namespace tessary::game {
namespace {

std::string Arrive(ScriptedPlayer& player) {
    player.SignIn(player.email);
    player.WaitToRead("Trainer/coinsText", "10");
    player.Rest(1.5);
    player.onScene("arrival");
    return "The new player has an account, ten coins and a companion.";
}

std::string Fight(ScriptedPlayer& player) {
    player.AskForTheQuest();
    const std::string quest = player.Read("mobileCanvas/Quest Tracker/Text_Title");
    player.WinAFight();
    return Format("The guide gives the quest \"{0}\". Sprig beats a Mossback and reaches level {1}.", quest,
                  player.Read("Companion/companionLevelText"));
}

std::string Trade(ScriptedPlayer& player) {
    const std::string drop = player.PickUpTheDrop();
    player.BuyAnApple();
    // The tracker disappears when no quest is left, so this is how the chapter learns that the
    // purchase has completed the quest.
    player.WaitFor("the end of the quest", [&] { return !player.Sees("mobileCanvas/Quest Tracker"); });
    player.FollowTheRoadTo({449, 470});
    player.LookTowards(player.PlaceOf("Shopkeeper"));
    // Read before feeding, because the wait below needs the old value to notice the rise.
    const float hungry = player.Health();
    player.Feed();
    player.WaitFor("the apple to do good", [&] { return player.Health() > hungry; });
    return Format(
        "The trainer picks up {0} and buys an apple at the shop: the quest is done. Sprig eats. {1} coins are left.",
        drop, player.Read("Trainer/coinsText"));
}

std::string FindTreasure(ScriptedPlayer& player) {
    player.OpenTheChest();
    player.WaitToRead("Trainer/gemsText", "1");
    return Format("The trainer opens the chest and takes all. The bag holds: {0}.", player.LookIntoTheBag());
}

std::string WatchTheNight(ScriptedPlayer& player) {
    player.FollowTheRoadTo({463, 465.7f});
    player.LookTowards(ScriptedPlayer::Meadow);
    player.HurryToTheNight();
    player.onScene("night");
    return "Night falls, and the lanterns shine.";
}

std::string Lose(ScriptedPlayer& player) {
    player.FollowTheRoadTo({572, 467});
    player.Attack();
    // Read while the fight is on, because the sentence that uses it is built long after the foe is
    // gone.
    const std::string foe = player.Read("Foe/Name") + ", " + player.Read("Foe/Level");
    player.WaitFor(
        "the last blow", [&] { return player.Health() == 0; }, 60);
    player.Rest(1);
    player.onScene("defeat");
    player.WaitForTheCompanionsReturn();
    player.Rest(2);
    player.onScene("return");
    player.WaitFor("the guide's mark", [&] { return player.SeesAMarkOver("Guide"); });
    player.VisitTheGuide();
    return Format("In the dark hollow {0} is too strong. Sprig falls, and comes back where they began.", foe);
}

// Trade picks up what the foe of Fight dropped, so these two cannot change places.
constexpr Chapter firstDay[] = {{"arrival", Arrive},     {"fight", Fight},         {"trade", Trade},
                                {"chest", FindTreasure}, {"night", WatchTheNight}, {"defeat", Lose}};

}  // namespace

std::span<const Chapter> ChaptersOfTheFirstDay() { return firstDay; }

std::string PlayOn(ScriptedPlayer& player) {
    const std::string quest = player.Read("mobileCanvas/Quest Tracker/Text_Title");
    // The branches are in order of priority: news from the guide comes before exploring, shopping,
    // healing and fighting.
    if (player.SeesAMarkOver("Guide")) {
        player.VisitTheGuide();
        player.Rest(1);
        player.onScene("guide");
        return Format("The guide has news: {0}, \"{1}\".", player.Read("NotificationManager/QuestNotif/Text_Title"),
                      player.Read("NotificationManager/QuestNotif/Text_Value"));
    }
    if (quest == "New Places") {
        std::vector<std::string> seen;
        // Visits the entries 1, 2 and 3 of the table, but stops as soon as the guide has a mark,
        // so the line may name fewer than three.
        for (const Foe& foe : std::span(foes).subspan(1, 3)) {
            player.FollowTheRoadTo(foe.place);
            player.LookAt(Format("[Network] {0}", foe.kind));
            player.onScene(foe.kind);
            seen.emplace_back(foe.kind);
            if (player.SeesAMarkOver("Guide")) break;
        }
        return Format("The trainer has seen where they live: {0}.", Join(seen, ", "));
    }

    int32_t apples = player.LookIntoTheBag().AmountOf("Apple");
    // With one apple and five coins the trainer shops; with two apples it takes a mark over the
    // shopkeeper, however many coins there are.
    if (player.SeesAMarkOver("Shopkeeper") || (apples < 2 && std::stoi(player.Read("Trainer/coinsText")) >= 5)) {
        player.VisitTheShop();
        return Format("The trainer goes to the shop. The bag holds: {0}.", player.LookIntoTheBag());
    }

    // Reached without apples when the coins do not suffice, for example with four coins. At a
    // health from 0.5 up to 0.7 the companion rests instead.
    if (apples == 0 && player.Health() < 0.5f) {
        player.TakeAnAppleFromTheTree();
        return "The trainer runs into the fruit tree, and an apple falls.";
    }
    if (player.Health() < 0.7f) {
        const bool hasApple = apples > 0;
        // The count is lowered by hand, because the choice of the foe below must not rely on the
        // apple that was just eaten.
        if (hasApple) player.Feed(), --apples;
        player.Rest(hasApple ? 5 : 20);
    }
    const std::string level = player.Read("Companion/companionLevelText");
    // The first foe is the fallback, and the last one in the table that fits wins. At level 3 with
    // one apple, a foe of level 5 that asks for one apple fits, but one of level 6 does not.
    const Foe* foe = foes;
    for (const Foe& next : foes)
        if (next.level <= std::stoi(level) + 2 && next.apples <= apples) foe = &next;
    // This quest overrides the choice, whatever the level and the apples.
    if (quest == "Green Leaves") foe = &foes[1];
    player.FollowTheRoadTo(foe->place);
    const std::string fight = Format("{0}, level {1}: Sprig, level {2},", foe->kind, foe->level, level);
    if (player.Fight(*foe)) return Format("{0} wins and finds {1}.", fight, player.PickUpTheDrop());
    player.onScene("defeat");
    // Waits here so that the next call starts with a companion that can act.
    player.WaitForTheCompanionsReturn();
    return fight + " falls.";
}

}  // namespace tessary::game
