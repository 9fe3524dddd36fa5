/*
 * Describes the synced state of the object templates as data: field lists first, then one table
 * that gives each template its records. A list is shared wherever templates sync the same members,
 * and the record name keeps the resulting types apart. The order of the table decides the type
 * ids. DataInteropHandler finds a component type by that id and uses its fields to unpack and pack
 * records, and its frames trait to tell how many simulation frames must come with the data.
 */
#pragma once

#include "game_schema/templates.h"
#include "schema/definition.h"

/// The components of the game, one for each group of synced members of an object template. A name consists of the
/// template's id and the group's number. The type ids follow the order of the names, from 153.
namespace tessary::game_schema {

using namespace templates;

// One template can use this list twice: Sprig has two label records that differ only in the group
// number. In turn, Gem and Booster share a group number and differ in the template id.
inline constexpr auto labelText = Fields(Field<std::string_view>("text"));
// Shared by the five effects of moves, each of which has this as its only record.
inline constexpr auto effectOwner = Fields(Field<Entity>("owner"));
// Used by Cairn alone, in the only row with the frames trait. GetComponent therefore expects
// exactly one simulation frame with it, for its one field, and none with the other components.
inline constexpr auto childPosition = Fields(Field<Vector3>("position"));
// A group of its own, apart from the animator parameter of the same name. Trainer, Russet and
// Blowball sync both, the spare trainer only this one.
inline constexpr auto grounded = Fields(Field<bool>("Grounded"));
inline constexpr auto playerServiceFlags = Fields(Field<bool>("isReady"), Field<bool>("enabled"));
// Coins sync this next to their label. Apple has its own taken field inside appleState instead.
inline constexpr auto itemTaken = Fields(Field<bool>("taken"));
inline constexpr auto appleState =
    Fields(Field<bool>("active"), Field<bool>("taken"), Field<std::string_view>("itemName"), Field<bool>("uiAlert"));
// Shared by five creatures. A change here alters the records of all of them, and Blowball has no
// such record.
inline constexpr auto creatureStats =
    Fields(Field<int32_t>("expYield"), Field<int32_t>("level"), Field<int32_t>("exp"), Field<float>("maxHealth"),
           Field<float>("maxMana"), Field<Entity>("currentTarget"));

// Animator parameters, with the names that the animators use.
inline constexpr auto sprigAnimator =
    Fields(Field<float>("Vertical"), Field<float>("Horizontal"), Field<int32_t>("State"), Field<int32_t>("LastState"),
           Field<int32_t>("StateEnterStatus"), Field<float>("StateFloat"), Field<int32_t>("Mode"),
           Field<int32_t>("ModeStatus"), Field<bool>("Grounded"), Field<bool>("Movement"),
           Field<float>("SpeedMultiplier"), Field<float>("AimHorizontal"));
// The same parameters in the same order as sprigAnimator, but without AimHorizontal at the end.
inline constexpr auto cairnAnimator = Fields(
    Field<float>("Vertical"), Field<float>("Horizontal"), Field<int32_t>("State"), Field<int32_t>("LastState"),
    Field<int32_t>("StateEnterStatus"), Field<float>("StateFloat"), Field<int32_t>("Mode"),
    Field<int32_t>("ModeStatus"), Field<bool>("Grounded"), Field<bool>("Movement"), Field<float>("SpeedMultiplier"));
// Also serves Blowball. Ranged fields state their lowest and highest value: -5 to 20 spans 26
// values, while Mode reaches up to 9999. An animator that gains a state above 20 needs a wider
// range here. TriggerReplay looks up State and Mode by name as 32-bit integers, so those names
// must match the animator's.
inline constexpr auto russetAnimator = Fields(
    Field<float>("Vertical"), Field<float>("Horizontal"), Ranged("State", -5, 20), Ranged("LastState", -5, 20),
    Ranged("StateEnterStatus", -5, 20), Field<float>("StateFloat"), Ranged("Mode", -5, 9999),
    Ranged("ModeStatus", -5, 20), Field<bool>("Grounded"), Field<bool>("Movement"), Field<float>("SpeedMultiplier"),
    Field<bool>("Strafe"), Ranged("Random", 0, 100), Field<float>("ModePower"), Ranged("LastStance", -5, 10),
    Ranged("Stance", -5, 10), Field<float>("StateTime"), Ranged("StateExitStatus", -5, 9999));
// The longest list, with 21 parameters. Its integers have no range, unlike those of the spare
// trainer.
inline constexpr auto trainerAnimator = Fields(
    Field<bool>("Strafe"), Field<int32_t>("Mode"), Field<int32_t>("ModeStatus"), Field<float>("ModePower"),
    Field<int32_t>("Stance"), Field<float>("Vertical"), Field<float>("Horizontal"), Field<float>("UpDown"),
    Field<int32_t>("State"), Field<int32_t>("LastState"), Field<int32_t>("StateEnterStatus"),
    Field<int32_t>("StateExitStatus"), Field<float>("StateFloat"), Field<bool>("Movement"),
    Field<float>("AimHorizontal"), Field<bool>("Grounded"), Field<float>("SpeedMultiplier"), Field<int32_t>("Random"),
    Field<bool>("Sprint"), Field<int32_t>("StateProfile"), Field<int32_t>("LastStance"));
// Leaves out Grounded, which the spare trainer syncs only through its separate group. The ranges
// start at -1 here and not at -5, except for Stance, which starts at 0.
inline constexpr auto spareTrainerAnimator = Fields(
    Ranged("Stance", 0, 10), Field<float>("Vertical"), Field<float>("Horizontal"), Field<float>("AimHorizontal"),
    Field<bool>("Strafe"), Ranged("State", -1, 30), Ranged("LastState", -1, 30), Ranged("StateEnterStatus", -1, 30),
    Ranged("StateExitStatus", -1, 30), Field<float>("SpeedMultiplier"), Ranged("Mode", -1, 30));

// Group numbers are compared as text, not as numbers. Sprig's 921000499918785438 is the smallest
// of its four numbers, yet it comes last because it starts with a 9. Counting from 153, Coins have
// 153 and 154, Gem has 155, Sprig 156 to 159, and the last row has 199. A row inserted in the
// middle shifts the ids of all rows after it.
inline constexpr auto components = GameTypes(std::to_array<ComponentType>({
    {record<coins, "5436907370134493751">, labelText},
    {record<coins, "6645645470559427323">, itemTaken},
    {record<gem, "3999183342895342672">, labelText},
    {record<sprig, "1099637715173578639">, creatureStats},
    {record<sprig, "3939961061812503585">, labelText},
    {record<sprig, "5090888786036234576">, labelText},
    {record<sprig, "921000499918785438">, sprigAnimator},
    {record<mossback, "1064427792095375604">, labelText},
    {record<mossback, "3792061437309665099">, sprigAnimator},
    {record<mossback, "3975170452256088922">, creatureStats},
    {record<mossback, "9137362442754780549">, labelText},
    {record<spark, "3450586740075510589">, effectOwner},
    {record<burdock, "5043439715318644186">, creatureStats},
    {record<burdock, "5077626117112521163">, sprigAnimator},
    {record<burdock, "871780225205449477">, labelText},
    {record<burdock, "8940448641900195444">, labelText},
    {record<cairn, "3285220176726877850">, cairnAnimator},
    {record<cairn, "3285220176726877863">, creatureStats},
    {record<cairn, "8311962811321988042">, childPosition, {.frames = true}},
    {record<cairn, "8993151890478084198">, labelText},
    {record<cairn, "8993151891140194226">, labelText},
    {record<playerService, "7142751869104881600">, playerServiceFlags},
    {record<seed, "17051762973750607365">, effectOwner},
    {record<greenLeaf, "4107365956735644337">, labelText},
    {record<trainer, "2228985114283205249">, trainerAnimator},
    {record<trainer, "2228985114283205253">, grounded},
    {record<trainer, "3185240743507740899">, labelText},
    {record<trainer, "3430755648232149777">, labelText},
    {record<shinyLeaf, "3999183342895342672">, labelText},
    {record<burr, "8376693450926794642">, effectOwner},
    {record<russet, "2226792469792186984">, russetAnimator},
    {record<russet, "5275588819625057803">, grounded},
    {record<russet, "580821695641624333">, creatureStats},
    {record<russet, "7451332008320915406">, labelText},
    {record<brokenArmor, "3999183342895342672">, labelText},
    {record<blueprint, "3999183342895342672">, labelText},
    {record<stonefall, "1803047035707532747">, effectOwner},
    {record<dust, "7511002666584960512">, effectOwner},
    {record<blowball, "6564672214962580647">, grounded},
    {record<blowball, "8450086016819783010">, labelText},
    {record<blowball, "922087257564041412">, russetAnimator},
    {record<booster, "3999183342895342672">, labelText},
    {record<apple, "4274161872565888529">, appleState},
    {record<spareTrainer, "1455025922496447499">, labelText},
    {record<spareTrainer, "7572592981875579466">, grounded},
    {record<spareTrainer, "787353497423378038">, spareTrainerAnimator},
    {record<spareTrainer, "9143690781457640161">, labelText},
}));

}  // namespace tessary::game_schema
