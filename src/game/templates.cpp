/*
 * Supplies the constant tables that tie each object template to its placement ids, its synced
 * members and its commands, and hands them out together through TemplateRows. The group and
 * command tables mirror lists in game_schema, and the compiler walks each table and its list in
 * step. A row that is missing, surplus, misnamed or out of order therefore stops the build.
 * Placement rows and the class and method names in the other tables take no part in that
 * comparison, so a mistake there still compiles.
 */
#include "game/templates.h"

#include "game_schema/definition.h"

// A binding id is any text without spaces that is unique within its template. It is never sent.
namespace tessary::templates {
namespace {

// Many rows share these class names, so a change of one text here changes each row that uses the
// constant. For example, the player class serves both trainer and spareTrainer. Names with fewer
// uses, such as "Owner", stand directly in their rows. The compile-time checks below never compare
// a class name.
constexpr std::string_view animator = "OrvelEngine.Animator", animal = "OrvelEngine.AnimalController",
                           label = "OrvelEngine.TextLabel", brain = "Harvell.Controller.AI.GrovlinController",
                           player = "Harvell.Controller.AI.MPlayerController", service = "PlayerHandler";

// Each row pairs a template with one to three ids, separated by single spaces. Sprig, mossback and
// burdock repeat the same three ids, which is allowed because an id must be unique only within its
// template. No static_assert covers this table, so neither its order nor its number of ids is
// compared with the schema.
constexpr BakedPlacement placementRows[] = {
    {playerService,
     "33eeb34c334e45b19d2dabb5ba90ee04 fb424037e6174c35ad03d6bf91141d4c 5c43ea9c0de64f72bd69a0432e065eeb"},
    {trainer, "9f25ebad4f364a9f8383cdfd4fc1cfe9 7edee3fb2fd74108a9d5cd06844fdd63 4777274d7f8c48d89b791f7d1a9b5b8b"},
    {spareTrainer, "a2297caaab884f979dce27e285e19281 8a02519d063749d7bc7a1153d3a16590"},
    {sprig, "afae5bc833fa4d5a8dca554555896536 c0e1dece06ae4bbe956a8c246fc9ad23 b182acb14d314bf6a2e8ea7a60c487a7"},
    {mossback, "afae5bc833fa4d5a8dca554555896536 c0e1dece06ae4bbe956a8c246fc9ad23 b182acb14d314bf6a2e8ea7a60c487a7"},
    {burdock, "afae5bc833fa4d5a8dca554555896536 c0e1dece06ae4bbe956a8c246fc9ad23 b182acb14d314bf6a2e8ea7a60c487a7"},
    {cairn, "f5f8fc0cbf7744619c08e028811df53b f4868a8801dd4843a25957eb38396e6a 44a86f3b52704eafb92fe85ae4b3a71c"},
    {russet, "8e8d86ac891449e0bfaa4d0013869106 ab32429326d8485e9841f676667f8760 070050bb356d4891894397f22ce93f4c"},
    {blowball, "8e8d86ac891449e0bfaa4d0013869106 ab32429326d8485e9841f676667f8760 070050bb356d4891894397f22ce93f4c"},
    {food, "a7c349f5f79d4a699575db301c19f867"},
    {spare1, "6aa0d4a03bce4ca087bc67db5811e4b1"},
    {spare2, "19815f43f66f499b90d34c457a1c096c"},
    {spare3, "19815f43f66f499b90d34c457a1c096c"},
    {spare4, "533f8c08df174b9283cf6ac261706e8f"},
    {gem, "ed41c211b52f43c69e426630ad1a6b4d"},
    {greenLeaf, "ed41c211b52f43c69e426630ad1a6b4d"},
    {shinyLeaf, "ed41c211b52f43c69e426630ad1a6b4d"},
    {brokenArmor, "ed41c211b52f43c69e426630ad1a6b4d"},
    {blueprint, "ed41c211b52f43c69e426630ad1a6b4d"},
    {booster, "ed41c211b52f43c69e426630ad1a6b4d"},
    {spark, "6f50f73fc72741ecb146072bdddea2bf 4a1617f602254aa2ad8963c5b2bc3b71 3224d57a5aeb43c297ec16a817ca66dc"},
    {seed, "9f69811248ed41cb9054ab8d65a04a15 d44486f842d44d96a0d15d3e8bb55387 9ee581517ffb44639b6fc9a0f547c622"},
    {burr, "44424d1f56374dfd994b8a54d4c9e394 675531ec3548424b939363de9ca4d798 cc05f90800a6474b8396180964f51913"},
    {stonefall, "d66fb47a4f6a4e96a3bc2c186f0ffe51 96263f3e88f244bc94f8802771ac50bf 3e9604cb22654c4eb82f440d4960ccbe"},
    {dust, "1e6d8e92f1d24d19b9aa91c32e035a2d 0f03a50163614627b4009b4f4ffda526 861bcbf3ce5547728157c1e8a5c5f241"},
    {coins, "ed41c211b52f43c69e426630ad1a6b4d"},
    {apple, "546b58cdd3d54005b61c931f817690c4 58a2481fa64c41759b2446c2da4a870b"},
};

// Ids that several templates share.
constexpr std::string_view brainOfSprig =
    "4223e64ab7f64fe9a959ba9e8ab02a05 00f81703c8984161854c6930be680a67 1e42ada5541c44ae956f17ee429ca765 "
    "3941e033bf584c9691026af2e77369cc 385212daa0c64430b10f7c7a82e7060b ea107ed25a534a51b97c114f4d462deb";
// Twelve ids, used by sprig, mossback and burdock. The compiler joins adjacent literals without a
// separator, so each line but the last must end with a space. Without one, two ids would fuse into
// a single word, CountOfIds would return 11 instead of 12, and the check of groupRows would fail.
constexpr std::string_view animatorOfSprig =
    "56d6ef059891487ebb773014d564b75a 9225076f2d3a4de498249338d9eac68a ad4e107f23c04ab69007c43a80ddb536 "
    "641762e9644a462fb62e34e508623945 5a2ca75079b14bed98618ece63b6e59c 4f483717f2f04d1fa789178f56071c33 "
    "8a077b12cf9541a0ab44c77971dcae89 c546794288a54fa5846398b394737e55 8a61d932b6af469e9a20502dd0046087 "
    "ee5efea362c442a9a9adbe2aa1fa2f35 0dc5d393677242719adc3ec4c123cf8f 5c9c675ec6614e259de4db04db40e931";
// Eighteen ids, used by russet and blowball. Sharing works only while the animator records of both
// templates have the same number of fields. If one of them gains a field, that template needs a
// list of its own, because one text cannot satisfy two different counts.
constexpr std::string_view animatorOfRusset =
    "79f808877af7474bb726508cb51827f5 4e15dfc2dc784b00a6d989df46002a43 f73faf775b9d4178b878cb587e430996 "
    "43cb814471904af797ce0b2e8bd7fa3a 6e115e3e727e4388b6106009c76a0203 258b921fd7984983a0a11a5d9983e55d "
    "8c834e737e4a40709982ce07ccaa7ebc 2ac161c0014b47b2a0b5c96d0c48ab9e 2de0c5f9fc6b4eb889e675a4bf9ae270 "
    "1ad73d54a9d84a66b9dc564ca3e7d179 0ca97ceba7c74d3abc9d5eaa637076a7 7a7c9b275f3a40a594e0f54b84388fe2 "
    "d042dbe4de9e40188c0b4a54c1ce39b4 f88256b5a1f6425e9f62f1de3235b866 d0d1730d77224e27bf422e33090713db "
    "f482739057904531bf41332417a1bb97 655f79a4806845dc97d1275781b73644 7e793dae4bd344a69d9c324b971b933c";

/// One for each row of game_schema::components that belongs to a template, in that order.
constexpr BakedGroup groupRows[] = {
    {coins, "5436907370134493751", label, 0, "23d51b8fba0d4a1d84b2259e4931ffa2"},
    {coins, "6645645470559427323", "GrovlinItem", 0, "522cd27673634f31831070839734a299"},
    {gem, "3999183342895342672", label, 0, "23d51b8fba0d4a1d84b2259e4931ffa2"},
    {sprig, "1099637715173578639", brain, 0, brainOfSprig},
    {sprig, "3939961061812503585", label, 0, "8c884dc3eeff4d1e984bb1121353e76d"},
    {sprig, "5090888786036234576", label, 1, "0adf691290234cae82f0abc4fbc9a412"},
    {sprig, "921000499918785438", animator, 0, animatorOfSprig},
    {mossback, "1064427792095375604", label, 0, "8c884dc3eeff4d1e984bb1121353e76d"},
    {mossback, "3792061437309665099", animator, 0, animatorOfSprig},
    {mossback, "3975170452256088922", brain, 0, brainOfSprig},
    {mossback, "9137362442754780549", label, 1, "0adf691290234cae82f0abc4fbc9a412"},
    {spark, "3450586740075510589", "Owner", 0, "03b42864aee1425495020ff32e358412"},
    {burdock, "5043439715318644186", brain, 0, brainOfSprig},
    {burdock, "5077626117112521163", animator, 0, animatorOfSprig},
    {burdock, "871780225205449477", label, 1, "0adf691290234cae82f0abc4fbc9a412"},
    {burdock, "8940448641900195444", label, 0, "8c884dc3eeff4d1e984bb1121353e76d"},
    {cairn, "3285220176726877850", animator, 0,
     "d5e0c66b875a49539928c108862f3915 df2607d43e1a48fc9f404f84cd07251d 5cc9969693d34e89a32003922d26aab8 "
     "99e04ae7d008471cbb5bd22c8b395c98 460d39c5cc6143fc9b8b424a08169702 e64c645bbbe3497f9c5d1bfc160a4837 "
     "39fe904134a24df592deb315ffb445fc 04d78a6e2827477e9832fd8fa745d546 69ed4ccde3e64b48bac370ced4d65127 "
     "5d42061ed7aa4ded9129664c3d2b9390 25e6c41bd0d9430e84859ea4b0081b60"},
    {cairn, "3285220176726877863", brain, 0,
     "657d55aad19441329d8e6ec191aff473 d0eab302c6544f6a86915b8b92c5b671 82b453b7301d423b909704c0d3c7ed46 "
     "2dbeb17fdb57460c8f7aa78ebab28534 bbaa315a4145472c9e417c5909132f36 536dd8b78ec445e8bf0cdf074cac0a59"},
    {cairn, "8311962811321988042", "OrvelEngine.Transform", 1, "503353873d804b4c8b5dc6d13a240fd0"},
    {cairn, "8993151890478084198", label, 1, "f3eb3828ffa243e299832fa3d77a5886"},
    {cairn, "8993151891140194226", label, 0, "39de8819d1634b3783d1766903d5b4bd"},
    {playerService, "7142751869104881600", service, 0,
     "b7cdc13e2d804096afd2bd61cd1cc6a4 239b9e5afb1044458bc928ee0f2e8bf6"},
    {seed, "17051762973750607365", "Owner", 0, "6e8251d1592a46cea84b93a5706bf8af"},
    {greenLeaf, "4107365956735644337", label, 0, "23d51b8fba0d4a1d84b2259e4931ffa2"},
    {trainer, "2228985114283205249", animator, 0,
     "59713b1762014a4db301625f0ba91d6e 39747f0da9544cceabfaca524d88f07f 8887d287ea2448538b1b19c1a631a9b1 "
     "9cf042060d60446b83ced3bba2e920f8 a9377dcb721a4cb591221012c43fa51c 1c43693efacd44ebb5a85b5d1ee42bfa "
     "6b52f50a52bc41c7bbc3d8b352542129 1c8796528b61488889f5333b7fe01901 e447b40f9d714988a7db5a78d765035c "
     "8e777f981a69419db15bea4c31672827 82b80481a9a943389464dde3fd3be572 9199e9f922fa42eb957f52ef09c1cade "
     "613bf7d9a0e945eb8661d56405c64cab 06db525806cc43449286f447ad26253a f032b97aa2c14d329cf666ed65d7f33e "
     "8e22118bc3c84ce29b90885e5cec0347 921ed7469a2b4b2e931a86716aa79603 0c15fed61fc347c3ae9b8de87efdf6c6 "
     "e97e9804854b4f4c91989fbdb27057f8 ebc40d4484824f93a791e722d762aa39 36f9eabb5b894b8d8106c57dfd584281"},
    {trainer, "2228985114283205253", animal, 0, "5ccd39d999d14fe89383da51120198f2"},
    {trainer, "3185240743507740899", label, 0, "8c5515d726554c738d6715544113f71c"},
    {trainer, "3430755648232149777", label, 1, "185c80dcaee54c18bad04549463d57e7"},
    {shinyLeaf, "3999183342895342672", label, 0, "23d51b8fba0d4a1d84b2259e4931ffa2"},
    {burr, "8376693450926794642", "Owner", 0, "56cb293114a7493c9b7391009ac54520"},
    {russet, "2226792469792186984", animator, 0, animatorOfRusset},
    {russet, "5275588819625057803", animal, 0, "dbb6e61f41d64de2a755e3713f76849d"},
    {russet, "580821695641624333", brain, 0,
     "0608c694d07b4df09d2026aa519f06eb 26b554d2f00b4731bbe0cc8fabdc9b77 e627f1b8b66d499882ab52593009ba43 "
     "b5bcbc4c448c4110a2d2e24cec359c94 827b640a9c0d432bb079fe7b86c428c1 f06e0b53e3e446c784e323dbfe95f97e"},
    {russet, "7451332008320915406", label, 0, "8b0d7e83e77c439e88f484e8e701d18c"},
    {brokenArmor, "3999183342895342672", label, 0, "23d51b8fba0d4a1d84b2259e4931ffa2"},
    {blueprint, "3999183342895342672", label, 0, "23d51b8fba0d4a1d84b2259e4931ffa2"},
    {stonefall, "1803047035707532747", "Owner", 0, "8f38fccddb68463f923f5d1f448bc0a9"},
    {dust, "7511002666584960512", "Owner", 0, "0a0280a8e00f4ddbbfafffcb34451c46"},
    {blowball, "6564672214962580647", animal, 0, "dbb6e61f41d64de2a755e3713f76849d"},
    {blowball, "8450086016819783010", label, 0, "8b0d7e83e77c439e88f484e8e701d18c"},
    {blowball, "922087257564041412", animator, 0, animatorOfRusset},
    {booster, "3999183342895342672", label, 0, "23d51b8fba0d4a1d84b2259e4931ffa2"},
    {apple, "4274161872565888529", "GrovlinItem", 0,
     "e07b494c55324e3f9c7fe1de7d895d42 f8ee8e7666df4d4bbfde233ebad5e10a 1a96ce9bc5c54d4189d7f0fd6b6aa3ac "
     "4e89234615fb43bb99a5a7918607cff3"},
    {spareTrainer, "1455025922496447499", label, 1, "44982600c6f64a768a9d08010134d4ba"},
    {spareTrainer, "7572592981875579466", animal, 0, "f0ce7f46b69b430c8fed71622153cab4"},
    {spareTrainer, "787353497423378038", animator, 0,
     "b4f72141e62f48e5906b2d76b90e95c5 076bf63fc8614d0e975e3007716c453e d8d2aaba87514dddb4a99f89a8ca5c97 "
     "b0756af553834bdc84275ab78c97f5dd 028b7b2e627b4f5d91e22593f682b06f 704887f6d396415997ebcae1e8ba41de "
     "86a0b169b1024a15b6d180a2eb4518e6 3246b7824cd8456bb8f6ef4647a9bee3 b41baf0140ab4b73a6e3d0c0f373c3cb "
     "97cb89fab3ab4b94983e88289990180c b597883228784bd181ff8acc8430810d"},
    {spareTrainer, "9143690781457640161", label, 0, "683b89ddc2244c439237651f5e243723"},
};

/// One for each row of game_schema::commands that belongs to a template, in that order.
constexpr BakedCommand commandRows[] = {
    {sprig, "839f0eea044347dd800c4b2f324112c8", brain, "SetGrovlinTarget"},
    {sprig, "9b728f524cb9498ea70318db0344acca", brain, "DestroyGrovlin"},
    {sprig, "bf34679d90834d81b3301cd6c01ed539", brain, "AttackNow"},
    {sprig, "c5658cc3ed9b44589fb5a31a0d589703", brain, "AttackNow"},
    {sprig, "d9e0eb5fe00744139b017bb3a5b9e30c", brain, "SetPlayerTargetAndFollow"},
    {mossback, "839f0eea044347dd800c4b2f324112c8", brain, "SetGrovlinTarget"},
    {mossback, "9b728f524cb9498ea70318db0344acca", brain, "DestroyGrovlin"},
    {mossback, "bf34679d90834d81b3301cd6c01ed539", brain, "AttackNow"},
    {mossback, "c5658cc3ed9b44589fb5a31a0d589703", brain, "AttackNow"},
    {mossback, "d9e0eb5fe00744139b017bb3a5b9e30c", brain, "SetPlayerTargetAndFollow"},
    {burdock, "839f0eea044347dd800c4b2f324112c8", brain, "SetGrovlinTarget"},
    {burdock, "9b728f524cb9498ea70318db0344acca", brain, "DestroyGrovlin"},
    {burdock, "bf34679d90834d81b3301cd6c01ed539", brain, "AttackNow"},
    {burdock, "c5658cc3ed9b44589fb5a31a0d589703", brain, "AttackNow"},
    {burdock, "d9e0eb5fe00744139b017bb3a5b9e30c", brain, "SetPlayerTargetAndFollow"},
    {cairn, "0086deef0e83490197612c95e4b91d2c", brain, "SetGrovlinTarget"},
    {cairn, "35bb61edc65d44a591d8e9c800b7b996", brain, "AttackNow"},
    {cairn, "3aac644e219647a48ccf682d5c3bd26c", brain, "DestroyGrovlin"},
    {cairn, "e84f9d9b08574c29878c4ba254114505", brain, "AttackNow"},
    {cairn, "ea2035bc2550447f8cef2c7b24b8dc50", brain, "AttackNow"},
    {cairn, "f0000e8b6c1d43c285da42923f2e5c09", brain, "SetPlayerTargetAndFollow"},
    {playerService, "35ec2c24678843378760091367943282", service, "RelocateCompanion"},
    {playerService, "4d084e6be06d45f6a9b7e782d87d3390", service, "KillGrovlin"},
    {playerService, "58625ef8c40245c18f5e4a41a7d17a66", service, "DropItem"},
    {playerService, "603b1e42681f4951b3cdee03ab22bdae", service, "AddGvlExp"},
    {playerService, "6d6af3b7f6b74882942f8b28a4538409", service, "SpawnCompanion"},
    {playerService, "7f1dceb52d0a44479fe006fc7dfc1f1e", service, "PlayerLogin"},
    {playerService, "89c083b8eedd44d082ac551b2a5150bf", service, "PickItem"},
    {playerService, "ad0fd3f20dac4a9b9af3c9ef21c0a957", service, "UpdateGrovlinStats"},
    {playerService, "e13b069fc9f547e488ae85d48549f9f8", service, "BuyItem"},
    {playerService, "f5590d31f008462ea4399eb96a155f88", service, "AbandonCompanionAuthority"},
    {playerService, "fecbea35e3e34a94921a15b7f75ee7dc", service, "UpdateQuestVariable"},
    {trainer, "09c3e98422654a8883da6f58d9876c13", player, "Notify"},
    {trainer, "12cf987370ae45f3a77565d81b44dc14", player, "LoginError"},
    {trainer, "199e392a6fef4961ac03865d8f5ad6fd", player, "ClearBattleUI"},
    {trainer, "5ce23019594c41e297a0ede522a3b193", player, "CompanionDied"},
    {trainer, "5d5b4398ee5c4ebab8c63ae85e992373", player, "RemoveStat"},
    {trainer, "6e66fc436b8944318de8bb2e8c51eeb6", player, "LoginSuccess"},
    {trainer, "70edf364aa9846b8919ae9ea29b9f6c0", player, "AddStat"},
    {trainer, "7a04491a16b6453ea60076d345ba32be", player, "UpdateCompanionExp"},
    {trainer, "8f7987be7ff44b2881d9dbedeb4a6c1b", player, "AssignCompanion"},
    {trainer, "99479270946349a3928fd07e9f79e251", player, "SendBattleMoveNotification"},
    {trainer, "ab471e574aa14c7e975ffe8ffe613d8f", player, "SetBattleUI"},
    {trainer, "c0a209d2cc104281a9e656da7c77b94b", player, "NewDamageEvent"},
    {trainer, "c5d4bfe4551f41a187137af8a51fa30d", player, "SendFloatingSpheresToCompanionExpUI"},
    {trainer, "c61f768c758947d285400e295800df4c", player, "SetQuestVariable"},
    {trainer, "fc3711c91beb4852a4e3b3925d4bfeee", player, "TakeItemSuccess"},
    {russet, "0648d39e33674fd8a91f4d1b85d4d809", brain, "AttackNow"},
    {russet, "54159ae69600459db336aa68097f5cd4", brain, "SetPlayerTargetAndFollow"},
    {russet, "5c4f72b55e134a758f12fc9c3651244a", brain, "AttackNow"},
    {russet, "5f1ac23bb95640cb9fe0a0e240fa33cb", brain, "DestroyGrovlin"},
    {russet, "601d6c70b5a34938bcb908e49b19e5e7", brain, "SetPlayerTarget"},
    {spareTrainer, "33d5b58c5b9e46f1917fba8e3ecafd8c", player, "CompanionDied"},
    {spareTrainer, "3cc278e59cb54946b3b2aa9819257710", player, "LoginError"},
    {spareTrainer, "51e7584301b54ed4b67875a9063fa279", player, "SetBattleUI"},
    {spareTrainer, "5b5bd015971d4807ad85fb6213ce2b3d", player, "AssignCompanion"},
    {spareTrainer, "7e1f37593a884fc3af37f699faf64a6a", player, "Notify"},
    {spareTrainer, "c1c2dac45083468fa2bb538420cce9bb", player, "NewDamageEvent"},
    {sprig, "AddExp", brain, "AddExp"},
    {mossback, "AddExp", brain, "AddExp"},
    {burdock, "AddExp", brain, "AddExp"},
    {cairn, "AddExp", brain, "AddExp"},
    {russet, "AddExp", brain, "AddExp"},
};

// Counts separators instead of splitting the text: the five spaces in brainOfSprig give 6 ids.
// This relies on exactly one space between ids and none at either end, since a doubled or trailing
// space would count as one more id. An empty text gives 1, so a row cannot stand for a record
// without fields.
constexpr size_t CountOfIds(std::string_view ids) { return std::ranges::count(ids, ' ') + 1; }

// Compares the name piece by piece, so no combined string has to be built at compile time. For a
// template id of 32 characters, the id occupies indexes 1 to 32 and the suffix starts at index 34,
// which is templateId.size() + 2. The name must be at least that long, because substr throws if
// its start lies beyond the end, and a throw during constant evaluation is a compile error.
constexpr bool IsNamed(const RecordType& type, std::string_view templateId, std::string_view suffix) {
    // The underscores at indexes 0 and 33 are not compared here, because FirstWrong calls this
    // only for names that have passed BelongsToTemplate. The second substr runs to the end of the
    // name, so a record whose name merely begins with the suffix does not match.
    return type.name.substr(1, templateId.size()) == templateId && type.name.substr(templateId.size() + 2) == suffix;
}

/// Whether the name has the form "_<template id>_<suffix>". Other types have no row in this file.
constexpr bool BelongsToTemplate(const RecordType& type) {
    // The length of a template id without its underscores. It puts the second underscore at index
    // 33, so the shortest accepted name has 34 characters and an empty suffix. The characters of
    // the id itself are not examined: any type name with underscores in these two places counts as
    // a template's record and needs a row.
    constexpr size_t idLength = 32;
    // The length comes first because reading index 0 or 33 of a shorter name would be out of
    // range, which is not allowed in a constant expression.
    return type.name.size() > idLength + 1 && type.name[0] == '_' && type.name[idLength + 1] == '_';
}

/// Returns the index of the first row that does not match its record, or -1. The compiler prints it.
constexpr int FirstWrong(const auto& rows, const auto& types, auto fits) {
    // Signed, so that the count, the row index and the result -1 share one type.
    const int count = static_cast<int>(std::size(rows));
    int row = 0;
    // The schema's list drives the walk, and the row index follows it. Each record is compared
    // with just one row and no search takes place, which is why both must have the same order.
    for (const RecordType& type : types) {
        // Skipped types do not advance the row, so they may stand anywhere in the schema's list
        // without shifting the comparison.
        if (!BelongsToTemplate(type)) continue;
        // The test for the end must precede the access to rows[row]. If the table ends too early,
        // the result equals the number of rows, one past the last index. If a row is missing in
        // the middle, the result is the place to insert it: with rows A, C and records A, B, C,
        // row 1 holds C but meets B, so the result is 1.
        if (row == count || !fits(rows[row], type)) return row;
        ++row;
    }
    // The records have run out here, so a remaining row has no counterpart. With three rows and
    // two records, the result is 2, the index of the first surplus row. An empty table without
    // matching records gives -1.
    return row == count ? -1 : row;
}

// Indexes start at 0, so a result of 2 means the third row, the label of gem. The lambda looks at
// three of the five values in a row: the template, the record and the ids. The class name and the
// number after it are not compared, so they need care when a row is copied from another template.
constexpr int wrongGroup =
    FirstWrong(groupRows, game_schema::components, [](const BakedGroup& row, const RecordType& type) {
        // The count catches a record whose fields have changed while its name has not. The brain
        // row of cairn has six ids, so a seventh field in its record would make the comparison 6
        // == 7 and stop the build until the row has another id. Only the number is compared:
        // swapped or mistyped ids still compile.
        return IsNamed(type, row.templateId, row.record) && CountOfIds(row.ids) == type.fields.size();
    });
static_assert(
    wrongGroup == -1,
    "this row of groupRows needs the name of its record in game_schema/components.h, and one id for each field");

// Commands have no list of ids, so the name alone decides. Sprig, mossback and burdock can repeat
// the same command ids because the template id is part of the record's name. The method is not
// compared, and it does not identify a row either: sprig has two rows for AttackNow that differ
// only in their id.
constexpr int wrongCommand =
    FirstWrong(commandRows, game_schema::commands,
               [](const BakedCommand& row, const RecordType& type) { return IsNamed(type, row.templateId, row.id); });
// Order matters here as well. If two neighbouring rows are swapped, the check fails at the first
// of them, although both records exist.
static_assert(wrongCommand == -1, "this row of commandRows needs the name of its record in game_schema/commands.h");

}  // namespace
}  // namespace tessary::templates

namespace tessary::game {

// The tables fill the first members of BakedRows by position, so their order here must follow the
// declaration of that struct. Start assigns the interpolation settings to the result afterwards.
// The tables have static storage duration, so they outlive any result that refers to them.
BakedRows TemplateRows() { return {templates::placementRows, templates::groupRows, templates::commandRows}; }

}  // namespace tessary::game
