#pragma once

namespace tessary {

// The help texts of options that all programs with a replication server have.

inline constexpr char bindHelp[] =
    "the IP address to listen on. Open it only to players you trust:\n"
    "anyone who has content/settings/development.json can sign a simulator's\n"
    "token, bypass all rules for players and receive their sign-ins. The limits\n"
    "apply per connection, so about 30 cheating connections delay responses.\n"
    "Accounts are free, so one person can fill a world. A world holds about 100\n"
    "walking players and about 750 accounts";

inline constexpr char extraFrequencyHelp[] =
    "how many more packets per second a client may get in a crowd. 100 walking\n"
    "players need an uplink of 100 Mbit/s, or of 20 Mbit/s with 0";

}  // namespace tessary
