#pragma once

#include <gmock/gmock.h>

#include "local/harness/test_cloud.h"

namespace tessary {

class CloudFixture : public testing::Test, public TestCloud {};

}  // namespace tessary
