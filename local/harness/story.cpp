#include "local/harness/story.h"

#include "local/harness/visitor.h"

namespace tessary::game {
namespace {

std::string Arrive(Visitor& visitor) {
    visitor.SignIn(visitor.email);
    visitor.WaitToRead("Trainer/coinsText", "10");
    visitor.Rest(1.5);
    visitor.onScene("arrival");
    return "The new player has an account, ten coins and a companion.";
}

std::string Fight(Visitor& visitor) {
    visitor.AskForTheQuest();
    const std::string quest = visitor.Read("mobileCanvas/Quest Tracker/Text_Title");
    visitor.WinAFight();
    return Format("The guide gives the quest \"{0}\". Sprig beats a Mossback and reaches level {1}.", quest,
                  visitor.Read("Companion/companionLevelText"));
}

std::string Trade(Visitor& visitor) {
    const std::string drop = visitor.PickUpTheDrop();
    visitor.BuyAnApple();
    visitor.WaitFor("the end of the quest", [&] { return !visitor.Sees("mobileCanvas/Quest Tracker"); });
    visitor.FollowTheRoadTo({449, 470});
    visitor.LookTowards(visitor.PlaceOf("Shopkeeper"));
    const float hungry = visitor.Health();
    visitor.Feed();
    visitor.WaitFor("the apple to do good", [&] { return visitor.Health() > hungry; });
    return Format(
        "The trainer picks up {0} and buys an apple at the shop: the quest is done. Sprig eats. {1} coins are left.",
        drop, visitor.Read("Trainer/coinsText"));
}

std::string FindTreasure(Visitor& visitor) {
    visitor.OpenTheChest();
    visitor.WaitToRead("Trainer/gemsText", "1");
    return Format("The trainer opens the chest and takes all. The bag holds: {0}.", visitor.LookIntoTheBag());
}

std::string WatchTheNight(Visitor& visitor) {
    visitor.FollowTheRoadTo({463, 465.7f});
    visitor.LookTowards(Visitor::Meadow);
    visitor.HurryToTheNight();
    visitor.onScene("night");
    return "Night falls, and the lanterns shine.";
}

std::string Lose(Visitor& visitor) {
    visitor.FollowTheRoadTo({572, 467});
    visitor.Attack();
    const std::string foe = visitor.Read("Foe/Name") + ", " + visitor.Read("Foe/Level");
    visitor.WaitFor(
        "the last blow", [&] { return visitor.Health() == 0; }, 60);
    visitor.Rest(1);
    visitor.onScene("defeat");
    visitor.WaitForTheCompanionsReturn();
    visitor.Rest(2);
    visitor.onScene("return");
    visitor.WaitFor("the guide's mark", [&] { return visitor.SeesAMarkOver("Guide"); });
    visitor.VisitTheGuide();
    return Format("In the dark hollow {0} is too strong. Sprig falls, and comes back where they began.", foe);
}

constexpr Chapter firstDay[] = {{"arrival", Arrive},     {"fight", Fight},         {"trade", Trade},
                                {"chest", FindTreasure}, {"night", WatchTheNight}, {"defeat", Lose}};

}  // namespace

std::span<const Chapter> ChaptersOfTheFirstDay() { return firstDay; }

std::string PlayOn(Visitor& visitor) {
    const std::string quest = visitor.Read("mobileCanvas/Quest Tracker/Text_Title");
    if (visitor.SeesAMarkOver("Guide")) {
        visitor.VisitTheGuide();
        visitor.Rest(1);
        visitor.onScene("guide");
        return Format("The guide has news: {0}, \"{1}\".", visitor.Read("NotificationManager/QuestNotif/Text_Title"),
                      visitor.Read("NotificationManager/QuestNotif/Text_Value"));
    }
    if (quest == "New Places") {
        std::vector<std::string> seen;
        for (const Foe& foe : std::span(foes).subspan(1, 3)) {
            visitor.FollowTheRoadTo(foe.place);
            visitor.LookAt(Format("[Network] {0}", foe.kind));
            visitor.onScene(foe.kind);
            seen.emplace_back(foe.kind);
            if (visitor.SeesAMarkOver("Guide")) break;
        }
        return Format("The trainer has seen where they live: {0}.", Join(seen, ", "));
    }

    int32_t apples = visitor.LookIntoTheBag().AmountOf("Apple");
    if (visitor.SeesAMarkOver("Shopkeeper") || (apples < 2 && std::stoi(visitor.Read("Trainer/coinsText")) >= 5)) {
        visitor.VisitTheShop();
        return Format("The trainer goes to the shop. The bag holds: {0}.", visitor.LookIntoTheBag());
    }

    if (apples == 0 && visitor.Health() < 0.5f) {
        visitor.TakeAnAppleFromTheTree();
        return "The trainer runs into the fruit tree, and an apple falls.";
    }
    if (visitor.Health() < 0.7f) {
        const bool hasApple = apples > 0;
        if (hasApple) visitor.Feed(), --apples;
        visitor.Rest(hasApple ? 5 : 20);
    }
    const std::string level = visitor.Read("Companion/companionLevelText");
    const Foe* foe = foes;
    for (const Foe& next : foes)
        if (next.level <= std::stoi(level) + 2 && next.apples <= apples) foe = &next;
    if (quest == "Green Leaves") foe = &foes[1];
    visitor.FollowTheRoadTo(foe->place);
    const std::string fight = Format("{0}, level {1}: Sprig, level {2},", foe->kind, foe->level, level);
    if (visitor.Fight(*foe)) return Format("{0} wins and finds {1}.", fight, visitor.PickUpTheDrop());
    visitor.onScene("defeat");
    visitor.WaitForTheCompanionsReturn();
    return fight + " falls.";
}

}  // namespace tessary::game
