/*
 * Runs the example trace on the content folder and compares its whole text, callback by callback
 * and phase by phase, with a fixed listing.
 */
#include <gtest/gtest.h>

#include "examples/engine_trace.h"
#include "foundation/platform.h"

namespace {

// The order on which the network layer and the game rely.
constexpr std::string_view expected = R"(load     Gate.Bridge wake
         Pen.Group wake, enable
         Pen.Sync wake, enable
         Lamb.Sync wake
         Lamb.Script wake, enable
         Twin.Script wake
         Keeper.Script wake, enable
fixed    Gate.Bridge start
         Lamb.Script start
         Keeper.Script start
         Lamb.Script fixed
         Keeper.Script fixed
fixed    Lamb.Script fixed
         Keeper.Script fixed
update   Lamb.Script update
         Keeper.Script update
         Chick.Sync wake, enable
         Chick.Script wake, enable
tasks    Lamb.Sync enable
late     Lamb.Script late
         Keeper.Script late
end      Twin.Script destroy
update   Chick.Script start
         Lamb.Script update
         Keeper.Script update
         Chick.Script update
late     Lamb.Script late
         Keeper.Script late
         Chick.Script late
quit     Gate.Bridge quit
         Lamb.Script quit
         Keeper.Script quit
         Chick.Script quit
         Pen.Sync disable
         Lamb.Sync disable
         Lamb.Script disable
         Pen.Sync destroy
         Lamb.Sync destroy
         Lamb.Script destroy
         Gate.Bridge destroy
         Keeper.Script disable, destroy
         Chick.Sync disable
         Chick.Script disable
         Chick.Sync destroy
         Chick.Script destroy
)";

// The comparison covers the full string, so spaces and line breaks count too. In the listing
// Chick.Script wakes during an update but gets its start and first update in the next one, and
// Twin.Script, which is not enabled there, receives just wake and destroy.
TEST(Trace, ComponentsAreCalledInTheirOrder) {
    EXPECT_EQ(trace::Run(tessary::Platform::Current().contentPath), expected);
}

}  // namespace
