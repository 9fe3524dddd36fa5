#include "local/cloud/routes.h"

#include <algorithm>

#include "web/url.h"

namespace tessary::local {

ApiError::ApiError(int32_t status, ErrorCode code, std::string userMessage, bool retry)
    : Exception(Format("Status {0}, {1}", status, code)),
      answer{status, TessaryJson::SerializeObject(ErrorResponse{code, std::move(userMessage), retry})} {}

std::string ApiCall::Query(std::string_view name) const { return QueryValue(target, name); }

void RouteTable::Add(std::string_view method, std::string_view path, Operation operation, Access access) {
    const std::vector<std::string_view> pieces = Split(path, '/');
    const auto starsOf = [](const Route& route) { return std::ranges::count(route.pieces, "*"); };
    Route route{std::string(method), {pieces.begin(), pieces.end()}, access, std::move(operation)};
    const auto place = std::ranges::upper_bound(routes_, starsOf(route), {}, starsOf);
    routes_.insert(place, std::move(route));
}

std::string RouteTable::Run(ApiCall& call) const {
    const std::vector<std::string_view> pieces = Split(PathOf(call.target), '/');
    const auto fits = [](const std::string& wanted, std::string_view piece) {
        return wanted == "*" || wanted == piece;
    };
    const auto route = std::ranges::find_if(routes_, [&](const Route& row) {
        return row.method == call.method && std::ranges::equal(row.pieces, pieces, fits);
    });
    if (route == routes_.end()) throw ApiError(StatusCodes::NotFound, "There is no such operation.");
    if (route->access == Access::Session && !call.account)
        throw ApiError(StatusCodes::Unauthorized, ErrorCode::InvalidCredentials);
    for (size_t i = 0; i < pieces.size(); ++i)
        if (route->pieces[i] == "*") call.params.push_back(UnescapeUriData(pieces[i]));
    return route->operation(call);
}

}  // namespace tessary::local
