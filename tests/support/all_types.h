/*
 * Supplies sample data that shows whether values of many types survive being sent. Class describes
 * the members to the engine, Fill sets them from a number, and Values ties them together so that
 * two objects can be compared at once. A new member belongs in all three, or it goes unsynced,
 * unset or uncompared.
 */
#pragma once

#include <tuple>

#include "bindings/marks.h"
#include "engine/describe.h"

namespace tessary::sample {

/// A component with one synced member of each type, except references.
struct AllTypes : engine::Component {
    static const engine::ClassInfo& Class() {
        using T = AllTypes;
        const SyncAttribute sync;
        // clang-format off
        static const engine::ClassInfo info = engine::Describe<T, Component>("Test.AllTypes")
            .Field<&T::flag>("flag").Mark(sync).Field<&T::u8>("u8").Mark(sync).Field<&T::i8>("i8").Mark(sync)
            .Field<&T::i16>("i16").Mark(sync).Field<&T::u16>("u16").Mark(sync).Field<&T::letter>("letter").Mark(sync)
            .Field<&T::i32>("i32").Mark(sync).Field<&T::u32>("u32").Mark(sync).Field<&T::i64>("i64").Mark(sync)
            .Field<&T::u64>("u64").Mark(sync).Field<&T::f32>("f32").Mark(sync).Field<&T::f64>("f64").Mark(sync)
            .Field<&T::v2>("v2").Mark(sync).Field<&T::v3>("v3").Mark(sync).Field<&T::turn>("turn").Mark(sync)
            .Field<&T::color>("color").Mark(sync).Field<&T::text>("text").Mark(sync).Field<&T::bytes>("bytes").Mark(sync);
        // clang-format on
        return info;
    }

    /// Sets every member to a value that depends on n and can be sent without a loss of precision.
    void Fill(int n) {
        // A quarter is exact in binary, so for small n the sum is too: n = 3 gives 3.25.
        const float f = static_cast<float>(n) + 0.25f;
        flag = n % 2;
        // Keep n from 0 to 55: 200 + 55 is the largest uint8_t, 56 would wrap to 0, and a negative
        // n would overflow i32 and i64.
        u8 = 200 + n;
        i8 = -100 + n;
        i16 = -30000 + n;
        u16 = 60000 + n;
        letter = u'€' + n;
        i32 = INT32_MIN + n;
        u32 = UINT32_MAX - n;
        i64 = INT64_MIN + n;
        u64 = UINT64_MAX - n;
        f32 = -f;
        // Too large for a float, so a value narrowed on the way would not come back.
        f64 = 1e300 * f;
        v2 = {f, 2};
        v3 = {1, 2, f};
        turn = Quaternion(n % 2 ? -1 : 1, 0, 0, 0);
        color = {0, 1, 0.5f, 1 / (f + 1)};
        text = Format("a text too long to be kept inline, größe {0}", n);
        // Reads u8, so it must come after that assignment; n = 1 gives 0, 255, 201.
        bytes = {0, 255, u8};
    }
    // The tuple holds references, not copies, so it shows later changes and must not outlive the
    // component.
    auto Values() const {
        return std::tie(flag, u8, i8, i16, u16, letter, i32, u32, i64, u64, f32, f64, v2, v3, turn, color, text, bytes);
    }

    bool flag = false;
    uint8_t u8 = 0;
    int8_t i8 = 0;
    int16_t i16 = 0;
    uint16_t u16 = 0;
    char16_t letter = 0;
    int32_t i32 = 0;
    uint32_t u32 = 0;
    int64_t i64 = 0;
    uint64_t u64 = 0;
    float f32 = 0;
    double f64 = 0;
    Vector2 v2{};
    Vector3 v3{};
    Quaternion turn{1, 0, 0, 0};
    Color color;
    std::string text;
    std::vector<uint8_t> bytes;
};

}  // namespace tessary::sample
