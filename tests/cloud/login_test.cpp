#include "cloud/services/cloud_call.h"
#include "cloud/services/single_flight.h"
#include "tests/cloud/cloud_fixture.h"

namespace tessary {
namespace {

using LoginTest = CloudFixture;

TEST_F(LoginTest, GuestsKeepTheirAccounts) {
    const auto anna = NewPlayer(), ben = NewPlayer();
    const std::string annasId = anna->AuthClient().UserId();
    EXPECT_NE(annasId, ben->AuthClient().UserId());
    anna->Dispose();
    EXPECT_EQ(NewPlayer()->AuthClient().UserId(), annasId);
    EXPECT_EQ(server->Accounts().Count(), 2u);
    EXPECT_EQ(CountInLog("Warning") + CountInLog("Error"), 0u) << LogText();
}

}  // namespace
}  // namespace tessary
