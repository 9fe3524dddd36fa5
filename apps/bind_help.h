#pragma once

namespace tessary {

// The help texts of options that all programs with a replication server have.

inline constexpr char bindHelp[] =
    "the address to listen on. Open it only to players you trust:\n"
    "anyone who has content/settings/development.json can sign a simulator's\n"
    "token, bypass all rules for players and receive their sign-ins. The limits\n"
    "apply per connection, so about 30 cheating connections delay responses.\n"
    "Accounts are free, so one person can fill a world. A world holds about 20\n"
    "walking players at the full update rate, about 100 at a lower rate, and\n"
    "about 1,100 accounts";

inline constexpr char extraFrequencyHelp[] =
    "packets per second that each client may get in addition to the regular\n"
    "20, while its changes do not fit into these. 0 saves uplink in a crowd";

}  // namespace tessary
