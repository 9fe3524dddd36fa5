/*
 * Checks objects, components and transforms against a running engine: what a reference does once
 * its object is destroyed, how searches walk the hierarchy, what a class demands of the object it
 * is added to, and what a change of parent does to placement. Bird is the component under test and
 * Flyer an interface it implements, so that a search can go by either. The last test converts
 * angles directly and needs no engine.
 */
#include <unordered_map>

#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Flyer {
public:
    // The virtual destructor makes the type polymorphic; without it the dynamic_cast from Flyer to
    // Object further down would not compile.
    virtual ~Flyer() = default;
};
struct Bird : Component, Flyer {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Bird, Component>("Test.Bird").OnePerObject().Requires<Probe>();
        return info;
    }
};
struct Undescribed : Bird {};

using SceneObjects = EngineTest;

TEST_F(SceneObjects, AReferenceIsNullAfterTheDestruction) {
    SceneObject& object = engine->Create("A");
    const Ref<SceneObject> ref = object, other = engine->Create("B");
    const Ref<SceneObject> none;
    std::unordered_map<Ref<SceneObject>, int> map{{ref, 1}, {other, 2}};
    DestroyNow(ref);
    DestroyNow(ref);
    EXPECT_FALSE(ref);
    EXPECT_EQ(ref, none);
    EXPECT_NE(ref, other);
    // A dead reference equals a null one, yet it must still find its own entry: its hash may not
    // change with the destruction, or a map keyed by references would lose entries.
    EXPECT_EQ(map.at(ref), 1);
    EXPECT_THROW(ref->SetActive(true), MissingObjectException);
    EXPECT_THROW(none->SetActive(true), MissingObjectException);
    EXPECT_THROW(Instantiate(ref), MissingObjectException);
    EXPECT_THROW(engine->scenes.KeepAcrossLoads(object), ArgumentException);
    // The plain C++ reference is read here after the destruction, so the memory and the name have
    // to outlast it; no frame has run in between.
    EXPECT_EQ(object.ToString(), "A (OrvelEngine.GameObject, destroyed)");
}

TEST_F(SceneObjects, ComponentsAreFoundByClassAndInterfaceInHierarchyOrder) {
    SceneObject& root = engine->Create("Root");
    SceneObject& first = engine->Create("First");
    SceneObject& below = engine->Create("Below");
    SceneObject& second = engine->Create("Second");
    first.GetTransform().SetParent(root.GetTransform());
    second.GetTransform().SetParent(root.GetTransform());
    below.GetTransform().SetParent(first.GetTransform());
    // Added in the order Second, Below, Root, so that a search returning components in the order
    // of their adding would fail. First gets none, and each Bird brings its required Probe along.
    for (SceneObject* object : {&second, &below, &root}) object->Add<Bird>();
    below.SetActive(false);

    const auto names = [](const auto& found) {
        std::vector<std::string> names;
        for (const auto& ref : found) names.push_back(dynamic_cast<Object&>(*ref).Name());
        return names;
    };
    EXPECT_THAT(names(root.GetAll<Flyer>(Where::Children)), ElementsAre("Root", "Second"));
    EXPECT_THAT(names(root.GetAll<Probe>(Where::Children, Inactive::Include)), ElementsAre("Root", "Below", "Second"));
    // The walk towards the root begins with the object itself: Below is left out here just because
    // it is inactive, and First has no Bird.
    EXPECT_THAT(names(below.GetAll<Bird>(Where::Parents)), ElementsAre("Root"));
    EXPECT_THAT(names(below.GetAll<Bird>(Where::Parents, Inactive::Include)), ElementsAre("Below", "Root"));
    EXPECT_EQ(first.Get<Bird>(), nullptr);
    EXPECT_EQ(below.Get<Bird>()->Name(), "Below");

    EXPECT_THAT(names(engine->scenes.FindAll<SceneObject>()), ElementsAre("Root", "First", "Second"));
    EXPECT_EQ(engine->scenes.FindFirst<Flyer>(), root.Get<Flyer>());
    EXPECT_FALSE(engine->scenes.FindByName("Below"));
    EXPECT_TRUE(engine->scenes.FindByName("Below", Inactive::Include));
    below.tag = second.tag = "Player";
    EXPECT_THAT(names(engine->scenes.FindByTag("Player")), ElementsAre("Second"));
    EXPECT_THAT(names(engine->scenes.FindByTag("Player", Inactive::Include)), ElementsAre("Below", "Second"));
}

TEST_F(SceneObjects, AddingAComponentFollowsTheRulesOfItsClass) {
    SceneObject& object = engine->Create("A");
    object.Add<Bird>();
    EXPECT_THAT(object.Components(), testing::SizeIs(3));  // transform, required probe, bird
    EXPECT_THROW(object.Add<Bird>(), InvalidOperationException);
    EXPECT_THROW(object.Add<Undescribed>(), InvalidOperationException);
    EXPECT_THROW(object.Add<Transform>(), InvalidOperationException);
}

TEST_F(SceneObjects, ANewParentKeepsEitherWorldOrLocalPlacement) {
    Transform& parent = engine->Create("Parent").GetTransform();
    Transform& child = engine->Create("Child").GetTransform();
    parent.SetPosition({1, 2, 3});
    parent.SetEulerAngles({0, 90, 0});
    parent.SetLocalScale({2, 2, 2});
    child.SetPosition({1, 2, 7});

    ASSERT_TRUE(child.SetParent(parent));
    EXPECT_TRUE(Approximately(child.Position(), {1, 2, 7}));
    // The offset to the parent is (0, 0, 4) in the world. The turn by 90 degrees sends the
    // parent's x axis to -z, which gives (-4, 0, 0), and the scale of 2 halves it.
    EXPECT_TRUE(Approximately(child.LocalPosition(), {-2, 0, 0}));
    EXPECT_TRUE(Approximately(child.LossyScale(), {1, 1, 1}));
    EXPECT_TRUE(Approximately(Vector3(child.LocalToWorld() * child.WorldToLocal() * glm::vec4(4, 5, 6, 1)), {4, 5, 6}));
    ASSERT_TRUE(child.SetParent(nullptr, Transform::Keep::LocalValues));
    EXPECT_TRUE(Approximately(child.Position(), {-2, 0, 0}));
}

TEST_F(SceneObjects, AChildKeepsItsSizeUnderARotatedAndScaledParent) {
    Transform& parent = engine->Create("Parent").GetTransform();
    Transform& child = engine->Create("Child").GetTransform();
    parent.SetLocalScale({1, 2, 4});
    child.SetLocalScale({3, 2, 1});
    // With a turn by 90 degrees the child's x axis lies along the parent's z axis, so its local x
    // scale must become 3 / 4. The second angles align no axes, so no axis can be handled by
    // itself.
    for (const Vector3& angles : {Vector3(0, 90, 0), Vector3(20, 45, 70)}) {
        parent.SetEulerAngles(angles);
        child.SetParent(parent);
        EXPECT_TRUE(Approximately(child.LossyScale(), {3, 2, 1})) << ToText(child.LossyScale());
        child.SetParent(nullptr);
    }
}

TEST_F(SceneObjects, ManyChangesOfParentsDistortNothing) {
    Transform& cart = engine->Create("Cart").GetTransform();
    Transform& box = engine->Create("Box").GetTransform();
    cart.SetEulerAngles({10, 20, 30});
    box.SetEulerAngles({50, 60, 70});
    const Vector3 ahead = box.Forward();
    // Each round attaches and detaches one of the two; rounding errors that grew from round to
    // round would show in the direction.
    for (int i = 0; i < 1000; ++i) {
        Transform &child = i % 2 ? cart : box, &parent = i % 2 ? box : cart;
        child.SetParent(parent);
        child.SetParent(nullptr);
    }
    EXPECT_LT(glm::distance(box.Forward(), ahead), 0.001f);
}

TEST_F(SceneObjects, AnObjectCannotBecomeItsOwnParent) {
    Transform& top = engine->Create("Top").GetTransform();
    Transform& middle = engine->Create("Middle").GetTransform();
    Transform& bottom = engine->Create("Bottom").GetTransform();
    middle.SetParent(top);
    bottom.SetParent(middle);
    EXPECT_FALSE(top.SetParent(bottom));
    EXPECT_FALSE(top.SetParent(top));
    EXPECT_EQ(top.Parent(), nullptr);
    EXPECT_THAT(console[0], HasSubstr("that object is its descendant"));
    EXPECT_EQ(top.Find("Middle/Bottom"), &bottom);
    // A name without a slash is sought among the direct children, and Bottom is a grandchild.
    EXPECT_EQ(top.Find("Bottom"), nullptr);
    EXPECT_THROW(top.Child(1), ArgumentOutOfRangeException);
}

TEST(Rotation, AnglesConvertToRotationsAndBack) {
    // At x = 90 and x = 270 the turns about y and z share one axis, so many pairs give the same
    // rotation; the expected values take z as 0.
    for (const Vector3& angles :
         {Vector3(0, 0, 0), Vector3(10, 200, 300), Vector3(350, 5, 90), Vector3(90, 30, 0), Vector3(270, 30, 0)}) {
        const Vector3 back = ToEulerAngles(FromEulerAngles(angles));
        EXPECT_LT(glm::length(back - angles), 0.1f) << ToText(back);
    }
    EXPECT_TRUE(Approximately(FromEulerAngles({90, 77, 0}) * Vector3(0, 0, 1), {0, -1, 0}));
}

}  // namespace
}  // namespace tessary::engine
