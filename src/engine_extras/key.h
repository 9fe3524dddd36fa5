#pragma once

#include <cstdint>

#include "foundation/enums.h"

namespace tessary::engine {

// clang-format off
/// Identifies a letter's key by its label, because the screens name it, and any other key by its position on an American
/// keyboard. The values are SDL2's scan codes. EnumEntries returns the names in ascending order.
TESSARY_ENUM(Key, int32_t, None = 0,
    A = 4, B, C, D, E, F, G, H, I, J, K, L, M, N, O, P, Q, R, S, T, U, V, W, X, Y, Z,
    Digit1 = 30, Digit2, Digit3, Digit4, Digit5, Digit6, Digit7, Digit8, Digit9, Digit0,
    Return = 40, Escape, Backspace, Tab, Space, Minus, Equals, LeftBracket, RightBracket, Backslash,
    Semicolon = 51, Quote, BackQuote, Comma, Period, Slash, CapsLock,
    F1 = 58, F2, F3, F4, F5, F6, F7, F8, F9, F10, F11, F12,
    Print = 70, ScrollLock, Pause, Insert, Home, PageUp, Delete, End, PageDown,
    RightArrow = 79, LeftArrow, DownArrow, UpArrow,
    NumLock = 83, KeypadDivide, KeypadMultiply, KeypadMinus, KeypadPlus, KeypadEnter,
    Keypad1 = 89, Keypad2, Keypad3, Keypad4, Keypad5, Keypad6, Keypad7, Keypad8, Keypad9, Keypad0, KeypadPeriod,
    Menu = 101,
    LeftControl = 224, LeftShift, LeftAlt, LeftMeta, RightControl, RightShift, RightAlt, RightMeta)
// clang-format on

/// The size of a table that is indexed by Key.
inline constexpr int32_t keyCount = static_cast<int32_t>(EnumEntries(Key{}).back().value) + 1;

}  // namespace tessary::engine
