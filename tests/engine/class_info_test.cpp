/*
 * Checks that a class can describe its fields, methods and marks as data, and that objects can be
 * used through this description. Creature and its subclass Dragon each build one ClassInfo on
 * first use and return the same one afterwards, so the tests can compare addresses. Lookups by
 * name or by pointer start at the class that is asked and climb to its bases. A lookup that finds
 * nothing gives a null pointer, while a wrong object, type or argument throws.
 */
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

struct Synced {
    std::string callback;
};

struct Creature : Component {
    static const ClassInfo& Class();

    void Heal(int32_t amount) { health += amount; }
    void Heal(int32_t amount, const std::string& by) {
        health += amount;
        healer = by;
    }
    void Rest() {}
    int32_t Level() const { return health / 10; }
    static int32_t Double(int32_t value) { return 2 * value; }

    int32_t health = 10;
    std::string healer;
};
struct Dragon : Creature {
    static const ClassInfo& Class();
    void Rest() {}
    Ref<SceneObject> hoard;
};

const ClassInfo& Creature::Class() {
    // Mark, FormerName and NotPublic apply to whatever was described last, or to the class if
    // nothing was yet: "class" marks Creature, "OnHealth" marks health, "command" marks the second
    // Heal. Moving such a line changes its owner. The casts choose an overload, as &Creature::Heal
    // alone is ambiguous.
    static const ClassInfo info =
        Describe<Creature, Component>("Test.Creature")
            .Mark(Synced{"class"})
            .Field<&Creature::health>("health")
            .FormerName("hp")
            .Mark(Synced{"OnHealth"})
            .Field<&Creature::healer>("healer")
            .NotPublic()
            .Property<&Creature::Level>("level")
            .Method<static_cast<void (Creature::*)(int32_t)>(&Creature::Heal)>("Heal", "amount")
            .Method<static_cast<void (Creature::*)(int32_t, const std::string&)>(&Creature::Heal)>("Heal", "amount",
                                                                                                   "by")
            .Mark(Synced{"command"})
            .Method<&Creature::Rest>("Rest")
            .Method<&Creature::Double>("Double", "value");
    return info;
}
const ClassInfo& Dragon::Class() {
    static const ClassInfo info = Describe<Dragon, Creature>("Test.Dragon")
                                      .ExecutionOrder(5)
                                      .Field<&Dragon::hoard>("hoard")
                                      .Method<&Dragon::Rest>("Rest")
                                      .NotPublic();
    return info;
}

using ClassInfos = EngineTest;

TEST_F(ClassInfos, MembersAreReadAndWrittenByName) {
    Dragon& dragon = engine->Create("Smaug").Add<Dragon>();
    const Member& health = *Dragon::Class().FindMember("health");
    // Also feeds the property below: 35 / 10 is cut to level 3.
    health.Set(dragon, 35);
    EXPECT_EQ(health.Get<int32_t>(dragon), 35);
    EXPECT_EQ(&health.Address<int32_t>(dragon), &dragon.health);
    EXPECT_EQ(Dragon::Class().FindMember("level")->Get<int32_t>(dragon), 3);
    EXPECT_EQ(Dragon::Class().FindMember("enabled")->Get<bool>(dragon), true);

    // A former name does not count when code asks for a member; stored content may still use one.
    EXPECT_EQ(Dragon::Class().FindMember("hp"), nullptr);
    // Types must match exactly: a float is not converted, even if its value is whole.
    EXPECT_THROW(health.Set(dragon, 35.0f), InvalidCastException);
    EXPECT_THROW(health.Get<int32_t>(dragon.GetTransform()), InvalidCastException);
    // The level is computed by a getter and has nothing to write to.
    EXPECT_THROW(Dragon::Class().FindMember("level")->Set(dragon, 4), NotSupportedException);
}

TEST_F(ClassInfos, MethodsAreFoundByTheirPointers) {
    const ClassInfo& info = Dragon::Class();
    // Dragon hides Rest of its base, yet each of the two is found by its own pointer. The list of
    // a class holds only its own methods, so Dragon's Rest is at 0.
    EXPECT_EQ(info.FindMethod<&Dragon::Rest>(), &info.methods[0]);
    EXPECT_EQ(info.FindMethod<&Creature::Rest>(), Creature::Class().FindMethod("Rest"));
    EXPECT_EQ(info.FindMethod<static_cast<void (Creature::*)(int32_t, const std::string&)>(&Creature::Heal)>(),
              &Creature::Class().methods[1]);
    // Level was described as a property, so it is not among the methods.
    EXPECT_EQ(info.FindMethod<&Creature::Level>(), nullptr);
    EXPECT_EQ(Creature::Class().FindMethod<&Dragon::Rest>(), nullptr);
}

TEST_F(ClassInfos, MethodsAreCalledByNameWithCheckedArguments) {
    Dragon& dragon = engine->Create("Smaug").Add<Dragon>();
    const int32_t amount = 5;
    const std::string healer = "Bard";
    const Argument arguments[] = {amount, healer};
    // The arguments choose the overload: a number and a string fit the second Heal, which adds 5
    // to the initial 10.
    const Method& heal = *Dragon::Class().FindMethod("Heal", arguments);
    heal.Call(dragon, arguments);
    EXPECT_EQ(dragon.health, 15);
    EXPECT_EQ(dragon.healer, "Bard");
    // A static method is called in the same way; the object does not affect the result.
    EXPECT_EQ(Dragon::Class().FindMethod("Double")->Call<int32_t>(dragon, {21}), 42);
    EXPECT_TRUE(Dragon::Class().FindMethod("Double")->isStatic);

    EXPECT_THROW(heal.Call(dragon, {5}), ArgumentException);
    EXPECT_THROW(heal.Call(dragon, {5.0f, healer}), ArgumentException);
    EXPECT_THROW(heal.Call(dragon.GetTransform(), arguments), InvalidCastException);
    EXPECT_THROW(Dragon::Class().FindMethod("Double")->Call<float>(dragon, {21}), InvalidCastException);
    // Without arguments to choose by, the overload described first is found, the one with a single
    // parameter.
    EXPECT_EQ(Dragon::Class().FindMethod("Heal")->parameters.size(), 1u);
    EXPECT_FALSE(Dragon::Class().FindMethod("Rest")->isPublic);
    EXPECT_EQ(Dragon::Class().FindMethod("Fly"), nullptr);
}

TEST_F(ClassInfos, NamesAndMarksAreData) {
    const ClassInfo& creature = Creature::Class();
    EXPECT_EQ(creature.marks.Find<Synced>()->callback, "class");
    EXPECT_EQ(creature.FindMember("health")->marks.Find<Synced>()->callback, "OnHealth");
    EXPECT_EQ(creature.FindMember("healer")->marks.Find<Synced>(), nullptr);
    EXPECT_EQ(creature.methods[1].marks.Find<Synced>()->callback, "command");
    EXPECT_EQ(creature.methods[1].parameters[1].name, "by");
    EXPECT_EQ(creature.methods[1].parameters[1].type->fullName(), "System.String");
    // The type of a reference is the class it refers to, under its full name.
    EXPECT_EQ(Dragon::Class().FindMember("hoard")->type->fullName(), "OrvelEngine.GameObject");
    EXPECT_EQ(Dragon::Class().ShortName(), "Dragon");
    EXPECT_TRUE(Dragon::Class().IsA(creature));
    EXPECT_FALSE(creature.IsA(Dragon::Class()));
    RegisterClasses({&Dragon::Class()});
    EXPECT_EQ(FindClass("Test.Dragon"), &Dragon::Class());
    // Only the full name finds a class, not the short one.
    EXPECT_EQ(FindClass("Dragon"), nullptr);
}

}  // namespace
}  // namespace tessary::engine
