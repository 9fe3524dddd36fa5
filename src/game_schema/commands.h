/*
 * Describes the game's commands as data: field lists come first, then table rows that join a
 * record name, a field list, the permitted sender and sometimes traits. Several templates can
 * share one field list, because the name in the row tells their commands apart. The position of a
 * row decides its type id, so the first table must stay sorted, while additions go to a second
 * table with its own range of ids. Both tables end up in one array, which becomes part of the
 * schema definition, and DataInteropHandler looks up a command's type there to unpack or pack it.
 */
#pragma once

#include "game_schema/templates.h"
#include "schema/definition.h"

/// The commands of the game, one for each networked method of an object template. A name consists of the template's id
/// and the command's id. The type ids 7 to 64 follow the order of the names.
namespace tessary::game_schema {

using namespace templates;

// Creatures
inline constexpr auto attackNow = Fields();
// Five creatures use this list: Sprig, Mossback, Burdock, Cairn and Russet. The first three also
// share the command id, so only the template id in front of it keeps their names distinct.
inline constexpr auto attackNowWithMode = Fields(Field<int32_t>("modeId"));
// Only Cairn has this form of the attack, next to attackNow and attackNowWithMode.
inline constexpr auto attackNowWithObject = Fields(Field<Entity>("obj"));
// The rows name the simulator or host as sender, while the attack commands of the same creatures
// name the master. Russet has no such row.
inline constexpr auto setGrovlinTarget = Fields(Field<Entity>("target"));
// An empty list still makes a full command, because the type id alone carries the message. Only
// Russet has this one.
inline constexpr auto setPlayerTarget = Fields();
// Russet registers this next to setPlayerTarget. Both lists are empty, so the record name is all
// that separates the two.
inline constexpr auto setPlayerTargetAndFollow = Fields();
inline constexpr auto destroyGrovlin = Fields(Field<float>("time"));
// Used only in laterCommands, where the suffix of the name is the plain word AddExp and not a
// hexadecimal id.
inline constexpr auto addExp = Fields(Field<int32_t>("newExp"));

// Player service
inline constexpr auto relocateCompanion = Fields(Field<Entity>("trainer"));
// Has the same field as relocateCompanion, but its row adds the costly trait.
inline constexpr auto spawnCompanion = Fields(Field<Entity>("trainer"));
// The sender must own the first entity, which here is the creature itself and not a trainer.
inline constexpr auto killGrovlin = Fields(Field<Entity>("grovlin"));
inline constexpr auto updateGrovlinStats = Fields(Field<Entity>("gvl"));
// The creature is the first entity, so its owner is the permitted sender. Another entity field
// placed in front of it would change who may send the command, although the row stays the same.
inline constexpr auto addGvlExp =
    Fields(Field<Entity>("gvlSync"), Field<int32_t>("level"), Field<int32_t>("expYield"), Field<bool>("isWild"));
// Only playerSync matters for the sender rule, because it comes first. The companion is plain
// data.
inline constexpr auto abandonCompanionAuthority = Fields(Field<Entity>("playerSync"), Field<Entity>("companionSync"));
// The trainer comes first for the sender rule. Both texts arrive as valid UTF-8, because
// UnpackField converts text fields.
inline constexpr auto playerLogin =
    Fields(Field<Entity>("trainer"), Field<std::string_view>("email"), Field<std::string_view>("password"));
// The order matters: with itemSync first, a player would have to own an item before picking it up.
inline constexpr auto pickItem = Fields(Field<Entity>("playerSync"), Field<Entity>("itemSync"));
inline constexpr auto dropItem = Fields(Field<Entity>("playerSync"), Field<std::string_view>("itemId"));
// The item is given as text, so playerSync is the only entity and the sole basis of the sender
// rule.
inline constexpr auto buyItem =
    Fields(Field<Entity>("playerSync"), Field<std::string_view>("itemId"), Field<std::string_view>("itemName"),
           Field<int32_t>("spentCoins"), Field<int32_t>("amount"));
// The value is text whatever the variable holds, so a count of 3 travels as the character 3.
inline constexpr auto updateQuestVariable =
    Fields(Field<Entity>("playerSync"), Field<std::string_view>("variable"), Field<std::string_view>("value"));

// Trainers
inline constexpr auto loginSuccess =
    Fields(Field<std::string_view>("posStr"), Field<std::string_view>("username"), Field<std::string_view>("_address"));
// Both trainer templates register this, whereas loginSuccess has a row for the main trainer only.
inline constexpr auto loginError = Fields(Field<std::string_view>("errorStr"));
inline constexpr auto notify = Fields(Field<std::string_view>("text"));
inline constexpr auto setBattleUI = Fields();
// Registered for the main trainer only, whereas setBattleUI has a row for the spare one too.
inline constexpr auto clearBattleUI = Fields(Field<bool>("avoidEvents"));
inline constexpr auto companionDied = Fields(Field<Vector3>("spawnPoint"));
// Both rows with this list add assignsMaster. A row for a further trainer template needs that
// trait as well.
inline constexpr auto assignCompanion = Fields(Field<Entity>("companion"));
inline constexpr auto updateCompanionExp = Fields(Field<int32_t>("exp"), Field<bool>("newLevel"));
// Contains two entities, but their order has no effect on who may send it, because the row asks
// for the simulator or host.
inline constexpr auto addStat = Fields(Field<Entity>("syncObj"), Field<std::string_view>("statName"),
                                       Field<float>("value"), Field<Entity>("localGvl"));
// Copies the list, so a field added to addStat appears here too. They remain two commands:
// removeStat has type id 43 and addStat 45.
inline constexpr auto removeStat = addStat;
inline constexpr auto newDamageEvent =
    Fields(Field<Entity>("syncObj"), Field<float>("damage"), Field<bool>("isCritical"));
inline constexpr auto sendBattleMoveNotification =
    Fields(Field<std::string_view>("type"), Field<std::string_view>("gvlName"), Field<std::string_view>("moveName"));
inline constexpr auto sendFloatingSpheresToCompanionExpUI = Fields(Field<Entity>("from"));
// Goes to a trainer, while updateQuestVariable goes to the player service. It needs no player
// entity, because its sender rule does not depend on one.
inline constexpr auto setQuestVariable = Fields(Field<std::string_view>("key"), Field<std::string_view>("value"));
inline constexpr auto takeItemSuccess = Fields(Field<std::string_view>("itemId"), Field<std::string_view>("itemName"),
                                               Field<int32_t>("amount"), Field<bool>("uiAlert"));

// The rows of spawnCompanion and playerLogin use this. Rows without traits keep the defaults of
// CommandTraits.
inline constexpr CommandTraits costly{.cost = 20};  // the game server calls a service or creates a creature
// Sets one trait and leaves the cost at its default.
inline constexpr CommandTraits assignsMaster{.assignsMaster = true};

// Rows are sorted by template id first and command id second, since each name starts with a
// template id of fixed length. The first row gets type id 7, so Sprig has 7 to 11, Mossback 12 to
// 16, Burdock 17 to 21, Cairn 22 to 27, the player service 28 to 38, the trainer 39 to 53, Russet
// 54 to 58 and the spare trainer 59 to 64. A row inserted in the middle would shift the ids of all
// rows after it, which is why additions belong in laterCommands.
inline constexpr auto sortedCommands = std::to_array<CommandType>({
    {record<sprig, "839f0eea044347dd800c4b2f324112c8">, setGrovlinTarget, SentBy::SimulatorOrHost},
    {record<sprig, "9b728f524cb9498ea70318db0344acca">, destroyGrovlin, SentBy::SimulatorOrHost},
    {record<sprig, "bf34679d90834d81b3301cd6c01ed539">, attackNow, SentBy::Master},
    {record<sprig, "c5658cc3ed9b44589fb5a31a0d589703">, attackNowWithMode, SentBy::Master},
    {record<sprig, "d9e0eb5fe00744139b017bb3a5b9e30c">, setPlayerTargetAndFollow, SentBy::Master},
    {record<mossback, "839f0eea044347dd800c4b2f324112c8">, setGrovlinTarget, SentBy::SimulatorOrHost},
    {record<mossback, "9b728f524cb9498ea70318db0344acca">, destroyGrovlin, SentBy::SimulatorOrHost},
    {record<mossback, "bf34679d90834d81b3301cd6c01ed539">, attackNow, SentBy::Master},
    {record<mossback, "c5658cc3ed9b44589fb5a31a0d589703">, attackNowWithMode, SentBy::Master},
    {record<mossback, "d9e0eb5fe00744139b017bb3a5b9e30c">, setPlayerTargetAndFollow, SentBy::Master},
    {record<burdock, "839f0eea044347dd800c4b2f324112c8">, setGrovlinTarget, SentBy::SimulatorOrHost},
    {record<burdock, "9b728f524cb9498ea70318db0344acca">, destroyGrovlin, SentBy::SimulatorOrHost},
    {record<burdock, "bf34679d90834d81b3301cd6c01ed539">, attackNow, SentBy::Master},
    {record<burdock, "c5658cc3ed9b44589fb5a31a0d589703">, attackNowWithMode, SentBy::Master},
    {record<burdock, "d9e0eb5fe00744139b017bb3a5b9e30c">, setPlayerTargetAndFollow, SentBy::Master},
    {record<cairn, "0086deef0e83490197612c95e4b91d2c">, setGrovlinTarget, SentBy::SimulatorOrHost},
    {record<cairn, "35bb61edc65d44a591d8e9c800b7b996">, attackNow, SentBy::Master},
    {record<cairn, "3aac644e219647a48ccf682d5c3bd26c">, destroyGrovlin, SentBy::SimulatorOrHost},
    {record<cairn, "e84f9d9b08574c29878c4ba254114505">, attackNowWithObject, SentBy::Master},
    {record<cairn, "ea2035bc2550447f8cef2c7b24b8dc50">, attackNowWithMode, SentBy::Master},
    {record<cairn, "f0000e8b6c1d43c285da42923f2e5c09">, setPlayerTargetAndFollow, SentBy::Master},
    {record<playerService, "35ec2c24678843378760091367943282">, relocateCompanion, SentBy::OwnerOfFirstEntity},
    {record<playerService, "4d084e6be06d45f6a9b7e782d87d3390">, killGrovlin, SentBy::OwnerOfFirstEntity},
    {record<playerService, "58625ef8c40245c18f5e4a41a7d17a66">, dropItem, SentBy::OwnerOfFirstEntity},
    {record<playerService, "603b1e42681f4951b3cdee03ab22bdae">, addGvlExp, SentBy::OwnerOfFirstEntity},
    {record<playerService, "6d6af3b7f6b74882942f8b28a4538409">, spawnCompanion, SentBy::OwnerOfFirstEntity, costly},
    {record<playerService, "7f1dceb52d0a44479fe006fc7dfc1f1e">, playerLogin, SentBy::OwnerOfFirstEntity, costly},
    {record<playerService, "89c083b8eedd44d082ac551b2a5150bf">, pickItem, SentBy::OwnerOfFirstEntity},
    {record<playerService, "ad0fd3f20dac4a9b9af3c9ef21c0a957">, updateGrovlinStats, SentBy::OwnerOfFirstEntity},
    {record<playerService, "e13b069fc9f547e488ae85d48549f9f8">, buyItem, SentBy::OwnerOfFirstEntity},
    {record<playerService, "f5590d31f008462ea4399eb96a155f88">, abandonCompanionAuthority, SentBy::OwnerOfFirstEntity},
    {record<playerService, "fecbea35e3e34a94921a15b7f75ee7dc">, updateQuestVariable, SentBy::OwnerOfFirstEntity},
    {record<trainer, "09c3e98422654a8883da6f58d9876c13">, notify, SentBy::SimulatorOrHost},
    {record<trainer, "12cf987370ae45f3a77565d81b44dc14">, loginError, SentBy::SimulatorOrHost},
    {record<trainer, "199e392a6fef4961ac03865d8f5ad6fd">, clearBattleUI, SentBy::SimulatorOrHost},
    {record<trainer, "5ce23019594c41e297a0ede522a3b193">, companionDied, SentBy::SimulatorOrHost},
    {record<trainer, "5d5b4398ee5c4ebab8c63ae85e992373">, removeStat, SentBy::SimulatorOrHost},
    {record<trainer, "6e66fc436b8944318de8bb2e8c51eeb6">, loginSuccess, SentBy::SimulatorOrHost},
    {record<trainer, "70edf364aa9846b8919ae9ea29b9f6c0">, addStat, SentBy::SimulatorOrHost},
    {record<trainer, "7a04491a16b6453ea60076d345ba32be">, updateCompanionExp, SentBy::SimulatorOrHost},
    {record<trainer, "8f7987be7ff44b2881d9dbedeb4a6c1b">, assignCompanion, SentBy::SimulatorOrHost, assignsMaster},
    {record<trainer, "99479270946349a3928fd07e9f79e251">, sendBattleMoveNotification, SentBy::SimulatorOrHost},
    {record<trainer, "ab471e574aa14c7e975ffe8ffe613d8f">, setBattleUI, SentBy::SimulatorOrHost},
    {record<trainer, "c0a209d2cc104281a9e656da7c77b94b">, newDamageEvent, SentBy::SimulatorOrHost},
    {record<trainer, "c5d4bfe4551f41a187137af8a51fa30d">, sendFloatingSpheresToCompanionExpUI, SentBy::SimulatorOrHost},
    {record<trainer, "c61f768c758947d285400e295800df4c">, setQuestVariable, SentBy::SimulatorOrHost},
    {record<trainer, "fc3711c91beb4852a4e3b3925d4bfeee">, takeItemSuccess, SentBy::SimulatorOrHost},
    {record<russet, "0648d39e33674fd8a91f4d1b85d4d809">, attackNow, SentBy::Master},
    {record<russet, "54159ae69600459db336aa68097f5cd4">, setPlayerTargetAndFollow, SentBy::Master},
    {record<russet, "5c4f72b55e134a758f12fc9c3651244a">, attackNowWithMode, SentBy::Master},
    {record<russet, "5f1ac23bb95640cb9fe0a0e240fa33cb">, destroyGrovlin, SentBy::SimulatorOrHost},
    {record<russet, "601d6c70b5a34938bcb908e49b19e5e7">, setPlayerTarget, SentBy::Master},
    {record<spareTrainer, "33d5b58c5b9e46f1917fba8e3ecafd8c">, companionDied, SentBy::SimulatorOrHost},
    {record<spareTrainer, "3cc278e59cb54946b3b2aa9819257710">, loginError, SentBy::SimulatorOrHost},
    {record<spareTrainer, "51e7584301b54ed4b67875a9063fa279">, setBattleUI, SentBy::SimulatorOrHost},
    {record<spareTrainer, "5b5bd015971d4807ad85fb6213ce2b3d">, assignCompanion, SentBy::SimulatorOrHost, assignsMaster},
    {record<spareTrainer, "7e1f37593a884fc3af37f699faf64a6a">, notify, SentBy::SimulatorOrHost},
    {record<spareTrainer, "c1c2dac45083468fa2bb538420cce9bb">, newDamageEvent, SentBy::SimulatorOrHost},
});

/// Commands that were added later. Their type ids begin at 100, so that 65 to 99 stay free.
inline constexpr auto laterCommands = std::to_array<CommandType>({
    {record<sprig, "AddExp">, addExp, SentBy::SimulatorOrHost},
    {record<mossback, "AddExp">, addExp, SentBy::SimulatorOrHost},
    {record<burdock, "AddExp">, addExp, SentBy::SimulatorOrHost},
    {record<cairn, "AddExp">, addExp, SentBy::SimulatorOrHost},
    {record<russet, "AddExp">, addExp, SentBy::SimulatorOrHost},
});

// Joins 58 sorted rows with 5 later ones. The later rows get 100 to 104 in the order of their
// table, which need not be sorted, so a new row belongs at its end and would get 105. These ids
// lie beyond CommandRoutingByType, whose last index is 64.
inline constexpr auto commands = Joined(GameTypes(sortedCommands), Numbered(laterCommands, 100));

}  // namespace tessary::game_schema
