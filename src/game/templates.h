#pragma once

#include "toolkit/sync/baked_script.h"

namespace tessary::game {

/// Returns the mapping from synced members and methods to records, for all object templates in
/// game_schema/templates.h. The rows refer to classes by name. Start passes them to the toolkit, together with the
/// interpolation settings.
BakedRows TemplateRows();

}  // namespace tessary::game
