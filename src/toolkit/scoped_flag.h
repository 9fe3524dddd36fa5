#pragma once

#include <utility>

namespace tessary {

/// Sets a flag for the length of a block, so that an exception cannot leave it set.
class ScopedFlag {
public:
    explicit ScopedFlag(bool& flag) : flag_(flag), before_(std::exchange(flag, true)) {}
    ~ScopedFlag() { flag_ = before_; }
    ScopedFlag(const ScopedFlag&) = delete;
    ScopedFlag& operator=(const ScopedFlag&) = delete;

private:
    bool& flag_;
    const bool before_;
};

}  // namespace tessary
