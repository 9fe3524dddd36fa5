#pragma once

#include <memory>
#include <vector>

namespace tessary {
struct LoginResponse;
}

namespace tessary::local {

struct Account;
class CloudServer;

/// One group of operations of the cloud server, with what it has to remember. Its constructor adds its routes. The
/// server owns it, and outlives it.
class CloudFeature {
public:
    virtual ~CloudFeature() = default;
    virtual void Update() {}
    /// Adds what a player learns when he logs in.
    virtual void CompleteLogin(const Account&, LoginResponse&) {}
};

/// All that a cloud server offers.
std::vector<std::unique_ptr<CloudFeature>> MakeCloudFeatures(CloudServer& server);

}  // namespace tessary::local
