#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "cloud/core/request_response.h"
#include "cloud/core/updater.h"

namespace tessary {

/// Limits a fetch to one request at a time. Calls of one session for the same request share the response, and so do
/// callbacks for anything else, if a callback has begun the request. Other calls take turns. Make it a member of the
/// service.
///     flight_.Run(std::move(reply), caller_.SessionToken(), path,
///                 [this, path](Reply<Worlds> shared) { caller_.Call<Worlds>(..., shared); });
/// The request in flight owns the waiting replies, so if it throws or is dropped, nothing blocks the next request.
template <class T>
class SingleFlight {
public:
    /// Sends the request. It must not reply before it returns. It may be called later, so it must capture its arguments
    /// by value.
    using Start = std::function<void(Reply<T> reply)>;
    /// After this time the response is probably lost, and new calls no longer wait for it.
    static constexpr TimeSpan Patience = std::chrono::seconds(3);

    SingleFlight() = default;
    SingleFlight(const SingleFlight&) = delete;
    ~SingleFlight() { gone_.request_stop(); }

    void Run(Reply<T> reply, const std::string& session, std::string request, Start start) {
        auto turns = turns_.lock();
        const bool isLost = turns && !turns->empty() && turns->front().sentAt < Updater::UtcNow() - Patience;
        if (!turns || isLost || session_ != session) turns_ = turns = std::make_shared<Turns>();
        session_ = session;
        for (Turn& turn : *turns)
            if (turn.request == request || (!reply.isTask && !turn.replies.front().isTask))
                return turn.replies.push_back(std::move(reply));
        turns->push_back({std::move(request), std::move(start), {std::move(reply)}});
        if (turns->size() == 1) StartFirst(turns, gone_.get_token());
    }

private:
    struct Turn {
        std::string request;
        Start start;
        std::vector<Reply<T>> replies;
        DateTime sentAt = DateTime::max();
    };
    using Turns = std::deque<Turn>;  ///< the first is in flight

    static void StartFirst(const std::shared_ptr<Turns>& turns, const std::stop_token& gone) {
        const auto onAnswer = [turns, gone](const RequestResponse<T>& response) {
            const Turn ended = std::move(turns->front());
            turns->pop_front();
            const bool hasNext = !turns->empty();  // otherwise a callback that fetches again starts its own request
            for (const Reply<T>& reply : ended.replies) reply(response);
            if (hasNext && !gone.stop_requested()) StartFirst(turns, gone);
        };
        turns->front().sentAt = Updater::UtcNow();
        const Start start = turns->front().start;
        start({onAnswer, turns->front().replies.front().isTask});
    }

    std::weak_ptr<Turns> turns_;
    std::string session_;
    std::stop_source gone_;
};

}  // namespace tessary
