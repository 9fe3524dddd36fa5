#pragma once

#include <functional>

#include "foundation/event.h"

namespace tessary {

/// An event whose handlers return true or false. All handlers are called, and the last result is used.
template <class... Args>
class Question {
public:
    Subscription Subscribe(std::function<bool(Args...)> handler) {
        return event_.Subscribe([handler](bool& answer, Args... args) { answer = handler(args...); });
    }
    bool Ask(bool answerOfNobody, Args... args) const {
        bool answer = answerOfNobody;
        event_.Raise(answer, args...);
        return answer;
    }

private:
    Event<bool&, Args...> event_;
};

}  // namespace tessary
