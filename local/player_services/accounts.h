#pragma once

#include "foundation/json.h"

/// The players' accounts, as Cognito has them. An address has one account in all worlds.
namespace tessary::local {

class Database;
struct Deployment;

/// Creates an account. A repeated request, whose answer may have been lost, succeeds too.
Json CreateAccount(Database& database, const Json& request);
/// Checks a password, and returns a token for GetUser. Stores nothing, so it also works on a full disk.
Json InitiateAuth(Database& database, const Deployment& deployment, const Json& request);
Json GetUser(const Deployment& deployment, const Json& request);

}  // namespace tessary::local
