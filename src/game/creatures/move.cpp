/*
 * Describes the Move asset to the engine and registers it together with one subclass for each name
 * in moveKinds. The subclasses add no data or behaviour; they differ only in the name under which
 * they are described.
 */
#include "game/creatures/move.h"

#include "engine/describe.h"
#include "packages/animals/ai_brain.h"

namespace tessary::game {
namespace {

// A name added here gets its class and its registration without further code, because both follow
// from the size of the list.
constexpr std::string_view moveKinds[] = {"Bolt", "KeepDistance", "Scratch", "Tackle", "NatureBolt", "NatureSlash"};

// The index makes each kind a type of its own, so each has its own static info in Class. A single
// shared type could carry only one name.
template <size_t kind>
struct MoveKind : Move {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<MoveKind, Move>(moveKinds[kind]);
        return info;
    }
};

}  // namespace

// The strings are the names under which the fields are described, so they must be changed with
// care when a member is renamed.
const engine::ClassInfo& Move::Class() {
    static const engine::ClassInfo info = engine::Describe<Move, Asset>("Move")
                                              .Field<&Move::State>("State")
                                              .Field<&Move::Id>("Id")
                                              .Field<&Move::Name>("Name")
                                              .Field<&Move::Damage>("Damage")
                                              .Field<&Move::Type>("Type")
                                              .Field<&Move::Element>("Element")
                                              .Field<&Move::Energy>("Energy")
                                              .Field<&Move::offensive>("offensive")
                                              .Field<&Move::Cooldown>("Cooldown")
                                              .Field<&Move::SpeedModifier>("SpeedModifier")
                                              .Field<&Move::Poison>("Poison")
                                              .Field<&Move::Paralize>("Paralize")
                                              .Field<&Move::Confuse>("Confuse")
                                              .Field<&Move::Burn>("Burn")
                                              .Field<&Move::Heal>("Heal")
                                              .Field<&Move::ProjectilePower>("ProjectilePower")
                                              .Field<&Move::Projectile>("Projectile")
                                              .Field<&Move::AdjustProjectileRotation>("AdjustProjectileRotation");
    return info;
}

void RegisterMoveClasses() {
    // The lambda is called at once, only to turn the indices into a parameter pack. Six names give
    // the indices 0 to 5, from "Bolt" to "NatureSlash", and so seven classes including Move.
    []<size_t... kind>(std::index_sequence<kind...>) {
        engine::RegisterClasses({&Move::Class(), &MoveKind<kind>::Class()...});
    }
    (std::make_index_sequence<std::size(moveKinds)>());
}

}  // namespace tessary::game
