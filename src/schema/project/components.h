/*
 * Describes at compile time which fields each synced component of the game has, and the value
 * ranges of some of them. The field lists come first, and the table at the end pairs each
 * component name with one list, so components with the same contents share it. TypeTable checks
 * such a table during compilation, and a Definition uses it to find types by id or name.
 * FingerprintOf hashes names, kinds, ranges and their order, so an edit here changes the
 * fingerprint and calls for a new schema id.
 */
#pragma once

#include "schema/record/record_type.h"

/// The components of the game: one for each group of synced members of an object template. Type ids 153 to 199 follow
/// the order of the names, which are the template's id and the group's number.
namespace tessary::project {

// One template may use this list for two components, as the templates marked creature A do. The
// component's name and type id tell them apart, not the fields.
inline constexpr auto labelText = Fields(Field<std::string_view>("text"));
inline constexpr auto effectOwner = Fields(Field<Entity>("owner"));
// The one row that uses this list also sets the frames trait, which the other rows leave at its
// default. The trait is part of the fingerprint, so peers must agree on it too.
inline constexpr auto childPosition = Fields(Field<Vector3>("position"));
// This is a component of its own, separate from the animator parameter with the same name.
// Templates with trainerAnimatorA or creatureAnimatorB2 have both, while trainerAnimatorB has no
// such parameter.
inline constexpr auto grounded = Fields(Field<bool>("Grounded"));
inline constexpr auto playerServiceFlags = Fields(Field<bool>("isReady"), Field<bool>("enabled"));
// Serves only the labelled item. The pickup item has its own "taken" inside pickupItem.
inline constexpr auto itemTaken = Fields(Field<bool>("taken"));
inline constexpr auto pickupItem =
    Fields(Field<bool>("active"), Field<bool>("taken"), Field<std::string_view>("itemName"), Field<bool>("uiAlert"));
// The integers here have no declared range, unlike the Ranged fields below. The controllerless
// creature has animator parameters but no component with these stats.
inline constexpr auto creatureStats =
    Fields(Field<int32_t>("expYield"), Field<int32_t>("level"), Field<int32_t>("exp"), Field<float>("maxHealth"),
           Field<float>("maxMana"), Field<Entity>("currentTarget"));

// Animator parameters, with the names that the animators use.
inline constexpr auto creatureAnimatorA =
    Fields(Field<float>("Vertical"), Field<float>("Horizontal"), Field<int32_t>("State"), Field<int32_t>("LastState"),
           Field<int32_t>("StateEnterStatus"), Field<float>("StateFloat"), Field<int32_t>("Mode"),
           Field<int32_t>("ModeStatus"), Field<bool>("Grounded"), Field<bool>("Movement"),
           Field<float>("SpeedMultiplier"), Field<float>("AimHorizontal"));
// Has the fields of creatureAnimatorA in the same order, but without the final AimHorizontal.
inline constexpr auto creatureAnimatorB1 = Fields(
    Field<float>("Vertical"), Field<float>("Horizontal"), Field<int32_t>("State"), Field<int32_t>("LastState"),
    Field<int32_t>("StateEnterStatus"), Field<float>("StateFloat"), Field<int32_t>("Mode"),
    Field<int32_t>("ModeStatus"), Field<bool>("Grounded"), Field<bool>("Movement"), Field<float>("SpeedMultiplier"));
// Starts with the same eleven names as creatureAnimatorB1, but five of the integers have a range
// here, so the two lists are not interchangeable. Both bounds count: -5 to 20 is 26 values, which
// fit in 5 bits, and -5 to 9999 is 10005 values, which need 14. A new animator state outside its
// range needs a wider range here first.
inline constexpr auto creatureAnimatorB2 = Fields(
    Field<float>("Vertical"), Field<float>("Horizontal"), Ranged("State", -5, 20), Ranged("LastState", -5, 20),
    Ranged("StateEnterStatus", -5, 20), Field<float>("StateFloat"), Ranged("Mode", -5, 9999),
    Ranged("ModeStatus", -5, 20), Field<bool>("Grounded"), Field<bool>("Movement"), Field<float>("SpeedMultiplier"),
    Field<bool>("Strafe"), Ranged("Random", 0, 100), Field<float>("ModePower"), Ranged("LastStance", -5, 10),
    Ranged("Stance", -5, 10), Field<float>("StateTime"), Ranged("StateExitStatus", -5, 9999));
// Differs from trainerAnimatorB in order as well as in length, with 21 fields against 11, and its
// integers have no range.
inline constexpr auto trainerAnimatorA = Fields(
    Field<bool>("Strafe"), Field<int32_t>("Mode"), Field<int32_t>("ModeStatus"), Field<float>("ModePower"),
    Field<int32_t>("Stance"), Field<float>("Vertical"), Field<float>("Horizontal"), Field<float>("UpDown"),
    Field<int32_t>("State"), Field<int32_t>("LastState"), Field<int32_t>("StateEnterStatus"),
    Field<int32_t>("StateExitStatus"), Field<float>("StateFloat"), Field<bool>("Movement"),
    Field<float>("AimHorizontal"), Field<bool>("Grounded"), Field<float>("SpeedMultiplier"), Field<int32_t>("Random"),
    Field<bool>("Sprint"), Field<int32_t>("StateProfile"), Field<int32_t>("LastStance"));
// The range -1 to 30 has exactly 32 values, which fill 5 bits, so raising the upper bound by one
// would need a sixth.
inline constexpr auto trainerAnimatorB = Fields(
    Ranged("Stance", 0, 10), Field<float>("Vertical"), Field<float>("Horizontal"), Field<float>("AimHorizontal"),
    Field<bool>("Strafe"), Ranged("State", -1, 30), Ranged("LastState", -1, 30), Ranged("StateEnterStatus", -1, 30),
    Ranged("StateExitStatus", -1, 30), Field<float>("SpeedMultiplier"), Ranged("Mode", -1, 30));

// Keep the rows sorted by name as text, not by the number at the end: "_921000499918785438"
// follows "_5090888786036234576" because 9 sorts after 5. The rows set no ids, which come from
// their position: the first is 153, so the first creatureStats row, the fourth in the table, is
// 156. Inserting or removing a row therefore shifts the ids of all rows after it. Names must be
// unique, but the number alone need not be: five text markers share theirs and differ in the
// template id.
inline constexpr auto components = std::to_array<ComponentType>({
    // Labelled item
    {"_055a9a95d494b4bf89a181a942186ce3_5436907370134493751", labelText},
    {"_055a9a95d494b4bf89a181a942186ce3_6645645470559427323", itemTaken},
    // Text marker
    {"_0b69496e571324d1c8574a1c87d18947_3999183342895342672", labelText},
    // Creature A
    {"_1c748e0c82f5f4534988a68ab5798403_1099637715173578639", creatureStats},
    {"_1c748e0c82f5f4534988a68ab5798403_3939961061812503585", labelText},
    {"_1c748e0c82f5f4534988a68ab5798403_5090888786036234576", labelText},
    {"_1c748e0c82f5f4534988a68ab5798403_921000499918785438", creatureAnimatorA},
    // Creature A
    {"_21656eb7f8431443082de9d2546c9462_1064427792095375604", labelText},
    {"_21656eb7f8431443082de9d2546c9462_3792061437309665099", creatureAnimatorA},
    {"_21656eb7f8431443082de9d2546c9462_3975170452256088922", creatureStats},
    {"_21656eb7f8431443082de9d2546c9462_9137362442754780549", labelText},
    // Owned effect
    {"_24c837469f9924b0d946fb1b7463bdbf_3450586740075510589", effectOwner},
    // Creature A
    {"_4c71288b1a094465da0da783c22167d3_5043439715318644186", creatureStats},
    {"_4c71288b1a094465da0da783c22167d3_5077626117112521163", creatureAnimatorA},
    {"_4c71288b1a094465da0da783c22167d3_871780225205449477", labelText},
    {"_4c71288b1a094465da0da783c22167d3_8940448641900195444", labelText},
    // Creature B1
    {"_63d485369273244a6a17d658e624e22f_3285220176726877850", creatureAnimatorB1},
    {"_63d485369273244a6a17d658e624e22f_3285220176726877863", creatureStats},
    {"_63d485369273244a6a17d658e624e22f_8311962811321988042", childPosition, {.frames = true}},
    {"_63d485369273244a6a17d658e624e22f_8993151890478084198", labelText},
    {"_63d485369273244a6a17d658e624e22f_8993151891140194226", labelText},
    // Player service
    {"_675f19afb6c974753a2d3d75e76acb79_7142751869104881600", playerServiceFlags},
    // Owned effect
    {"_834b9664e93e64f1c9b36506b9c35287_17051762973750607365", effectOwner},
    // Text marker
    {"_8584f6a3e31cc4196966d5fe89ec8e43_4107365956735644337", labelText},
    // Trainer avatar A
    {"_861edf5d44f9b4a779d51509bfb5992e_2228985114283205249", trainerAnimatorA},
    {"_861edf5d44f9b4a779d51509bfb5992e_2228985114283205253", grounded},
    {"_861edf5d44f9b4a779d51509bfb5992e_3185240743507740899", labelText},
    {"_861edf5d44f9b4a779d51509bfb5992e_3430755648232149777", labelText},
    // Text marker
    {"_99a5f43290f4445fc92822bed6d254f1_3999183342895342672", labelText},
    // Owned effect
    {"_a994fbf16052849bcabf0d82820a5787_8376693450926794642", effectOwner},
    // Creature B2
    {"_abfaeaca6daf742508708606ea05ad7e_2226792469792186984", creatureAnimatorB2},
    {"_abfaeaca6daf742508708606ea05ad7e_5275588819625057803", grounded},
    {"_abfaeaca6daf742508708606ea05ad7e_580821695641624333", creatureStats},
    {"_abfaeaca6daf742508708606ea05ad7e_7451332008320915406", labelText},
    // Text marker
    {"_c3e623ce245404a988a22fc4fcf9f119_3999183342895342672", labelText},
    // Text marker
    {"_cd387af7fe5a240edb171401985d878e_3999183342895342672", labelText},
    // Owned effect
    {"_d5e6408e9aa43364da79a0e6a8445a51_1803047035707532747", effectOwner},
    // Owned effect
    {"_d88a1cf31dba14f239934085291b3bc8_7511002666584960512", effectOwner},
    // Controllerless creature
    {"_dbf309a195f4e4805959bfb2fbbc2554_6564672214962580647", grounded},
    {"_dbf309a195f4e4805959bfb2fbbc2554_8450086016819783010", labelText},
    {"_dbf309a195f4e4805959bfb2fbbc2554_922087257564041412", creatureAnimatorB2},
    // Text marker
    {"_e6a58886e9ffd4f7785942bbe0fc132e_3999183342895342672", labelText},
    // Pickup item
    {"_ec9b33c0cb6da8242bb032f27940c592_4274161872565888529", pickupItem},
    // Trainer avatar B
    {"_f64e4f0ce9d8847819b7a0ab515f7ac2_1455025922496447499", labelText},
    {"_f64e4f0ce9d8847819b7a0ab515f7ac2_7572592981875579466", grounded},
    {"_f64e4f0ce9d8847819b7a0ab515f7ac2_787353497423378038", trainerAnimatorB},
    {"_f64e4f0ce9d8847819b7a0ab515f7ac2_9143690781457640161", labelText},
});

}  // namespace tessary::project
