#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <stop_token>
#include <utility>
#include <vector>

#include "cloud/core/request_response.h"

namespace tessary {

/// Limits a fetch to one request at a time for each of its two forms. Callbacks that arrive in the meantime share the
/// first response; tasks take turns, each with its own request. Make it a member of the service.
///     flight_.Run(std::move(reply), [this, region](Reply<Worlds> shared) { caller_.Call<Worlds>(..., shared); });
/// The request in flight owns the waiting replies, so if it throws or is dropped, nothing blocks the next request.
template <class T>
class SingleFlight {
public:
    /// Sends the request. It may be called later, so it holds its arguments by value.
    using Start = std::function<void(Reply<T> reply)>;

    SingleFlight() = default;
    SingleFlight(const SingleFlight&) = delete;
    ~SingleFlight() { gone_.request_stop(); }

    void Run(Reply<T> reply, Start start) {
        if (reply.isTask) {
            TakeTurn(std::move(reply), std::move(start));
        } else {
            Share(std::move(reply), start);
        }
    }

private:
    using Sharers = std::vector<Reply<T>>;
    struct Turns {
        std::deque<std::pair<Reply<T>, Start>> queue;  ///< the first is under way
        bool isStarting = false;                       ///< its Start is running, and has not answered yet
    };

    void Share(Reply<T> reply, const Start& start) {
        if (const auto waiting = sharers_.lock(); waiting && !waiting->empty())
            return waiting->push_back(std::move(reply));
        const auto sharers = std::make_shared<Sharers>(1, std::move(reply));
        sharers_ = sharers;
        // The list is taken out first, because a callback may fetch again.
        start(Reply<T>([sharers](const RequestResponse<T>& response) {
            for (const Reply<T>& sharer : std::exchange(*sharers, {})) sharer(response);
        }));
    }

    void TakeTurn(Reply<T> reply, Start start) {
        auto turns = turns_.lock();
        if (!turns) turns_ = turns = std::make_shared<Turns>();
        turns->queue.emplace_back(std::move(reply), std::move(start));
        if (turns->queue.size() == 1) RunTurns(turns, gone_.get_token());
    }

    /// A throttled request is answered inside its Start. The loop then starts the next turn, so that a long queue
    /// does not nest as many calls.
    static void RunTurns(const std::shared_ptr<Turns>& turns, const std::stop_token& gone) {
        const auto onAnswer = [turns, gone](const RequestResponse<T>& response) {
            turns->queue.front().first(response);  // only ends a task
            turns->queue.pop_front();
            if (!std::exchange(turns->isStarting, false)) RunTurns(turns, gone);
        };
        while (!turns->queue.empty() && !gone.stop_requested()) {
            const Start start = std::move(turns->queue.front().second);
            turns->isStarting = true;
            start(Reply<T>(onAnswer, /*forTask*/ true));
            if (std::exchange(turns->isStarting, false)) return;  // the answer comes later
        }
    }

    std::weak_ptr<Sharers> sharers_;
    std::weak_ptr<Turns> turns_;
    std::stop_source gone_;
};

}  // namespace tessary
