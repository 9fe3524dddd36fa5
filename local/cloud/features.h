#pragma once

#include <memory>
#include <vector>

namespace tessary {
struct LoginResponse;
}

namespace tessary::local {

struct Account;
class CloudServer;

/// The base class for a group of cloud server operations and their state. A feature adds its routes in its constructor.
/// The server owns it and outlives it.
class CloudFeature {
public:
    virtual ~CloudFeature() = default;
    virtual void Update() {}
    /// Adds this feature's data to the response to a login.
    virtual void CompleteLogin(const Account&, LoginResponse&) {}
};

/// Creates all features of a cloud server.
std::vector<std::unique_ptr<CloudFeature>> MakeCloudFeatures(CloudServer& server);

}  // namespace tessary::local
