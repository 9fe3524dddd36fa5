#pragma once

#include "toolkit/sync/baked_script.h"

namespace tessary::game {

/// Which members and methods travel in which record, for all object templates of schema/project/templates.h. The rows
/// name classes by text; Start hands them to the toolkit, with the interpolation settings.
BakedRows TemplateRows();

}  // namespace tessary::game
