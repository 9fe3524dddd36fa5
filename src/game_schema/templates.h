#pragma once

#include <algorithm>
#include <array>
#include <string_view>

/// The ids of the game's object templates, under the names of their configs. An id identifies the template's config,
/// its script and its records. game/templates.cpp defines the contents of the records.
namespace tessary::templates {

inline constexpr std::string_view playerService = "675f19afb6c974753a2d3d75e76acb79";

/// Trainers sync two labels and an animator. The spare one has no scale and only six commands: it cannot sign in.
inline constexpr std::string_view trainer = "861edf5d44f9b4a779d51509bfb5992e";
inline constexpr std::string_view spareTrainer = "f64e4f0ce9d8847819b7a0ab515f7ac2";

/// Creatures sync a label and an animator, and all but Blowball their stats. Sprig, Mossback and Burdock have the same
/// records. Cairn also syncs the position of a child, Russet more animator parameters.
inline constexpr std::string_view sprig = "1c748e0c82f5f4534988a68ab5798403";
inline constexpr std::string_view mossback = "21656eb7f8431443082de9d2546c9462";
inline constexpr std::string_view burdock = "4c71288b1a094465da0da783c22167d3";
inline constexpr std::string_view cairn = "63d485369273244a6a17d658e624e22f";
inline constexpr std::string_view russet = "abfaeaca6daf742508708606ea05ad7e";
inline constexpr std::string_view blowball = "dbf309a195f4e4805959bfb2fbbc2554";

/// Effects of moves sync the creature that owns them.
inline constexpr std::string_view spark = "24c837469f9924b0d946fb1b7463bdbf";
inline constexpr std::string_view seed = "834b9664e93e64f1c9b36506b9c35287";
inline constexpr std::string_view burr = "a994fbf16052849bcabf0d82820a5787";
inline constexpr std::string_view stonefall = "d5e6408e9aa43364da79a0e6a8445a51";
inline constexpr std::string_view dust = "d88a1cf31dba14f239934085291b3bc8";

/// Items sync a label, or whether they are taken, or both.
inline constexpr std::string_view coins = "055a9a95d494b4bf89a181a942186ce3";
inline constexpr std::string_view apple = "ec9b33c0cb6da8242bb032f27940c592";
inline constexpr std::string_view gem = "0b69496e571324d1c8574a1c87d18947";
inline constexpr std::string_view greenLeaf = "8584f6a3e31cc4196966d5fe89ec8e43";
inline constexpr std::string_view shinyLeaf = "99a5f43290f4445fc92822bed6d254f1";
inline constexpr std::string_view brokenArmor = "c3e623ce245404a988a22fc4fcf9f119";
inline constexpr std::string_view blueprint = "cd387af7fe5a240edb171401985d878e";
inline constexpr std::string_view booster = "e6a58886e9ffd4f7785942bbe0fc132e";

/// These sync only their position. The spare ones are free for new templates.
inline constexpr std::string_view food = "06d6ef4e3229c41ceb6131ce883a3cde";
inline constexpr std::string_view spare1 = "442c05b67b67d472a8020538170c797d";
inline constexpr std::string_view spare2 = "4f3944a834e5e4c1c83cd2e7e55b961c";
inline constexpr std::string_view spare3 = "c7f2b9bd318897c4eb633fd376b165c2";
inline constexpr std::string_view spare4 = "ef757717e26ff414f8a94321442b157d";

namespace detail {

template <size_t Size>
struct Suffix {
    consteval Suffix(const char (&literal)[Size]) { std::copy_n(literal, Size - 1, text.begin()); }  // NOLINT
    std::array<char, Size - 1> text{};
};

template <const std::string_view& templateId, Suffix suffix>
inline constexpr auto joined = [] {
    std::array<char, templateId.size() + suffix.text.size() + 2> name{};
    name.fill('_');
    std::copy(templateId.begin(), templateId.end(), name.begin() + 1);
    std::copy(suffix.text.begin(), suffix.text.end(), name.end() - suffix.text.size());
    return name;
}();

}  // namespace detail

/// The name of a record type: "_<template id>_<suffix>", where the suffix is the number of a group or the id of a
/// command.
template <const std::string_view& templateId, detail::Suffix suffix>
inline constexpr std::string_view record{detail::joined<templateId, suffix>.data(),
                                         detail::joined<templateId, suffix>.size()};

}  // namespace tessary::templates
