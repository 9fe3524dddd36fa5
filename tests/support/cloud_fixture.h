#pragma once

#include <gmock/gmock.h>

#include "local/harness/test_cloud.h"

namespace tessary {

/// A GoogleTest fixture with a TestCloud.
class CloudFixture : public testing::Test, public TestCloud {};

}  // namespace tessary
