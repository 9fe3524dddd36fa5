#pragma once

namespace tessary {

/// The help of --bind, for the programs that hold a replication server.
inline constexpr char bindHelp[] =
    "where it listens. Open it only to players you trust:\n"
    "anybody who has content/settings/development.json can sign a simulator's\n"
    "token, pass all rules for players and receive their sign-ins. The limits\n"
    "hold for one connection, so about 30 cheating connections delay answers.\n"
    "Accounts are free, so one person can fill a world. A world holds about 20\n"
    "walking players at the full update rate, about 100 at a lower rate, and\n"
    "about 1,100 accounts";

}  // namespace tessary
