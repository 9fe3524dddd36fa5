#pragma once

namespace tessary {

/// An Epoch detects that a callback has reset or destroyed the object that called it. The object keeps an Epoch as a
/// member and ends it when it is reset; destroying it ends it too. Create a Watch before the call and check it
/// afterwards:
///
///     const Epoch::Watch watch(epoch_);
///     event.Raise(...);
///     if (watch.HasEnded()) return;
///
/// Keep a Watch on the stack of one thread, and never across a coroutine's wait. It allocates nothing.
class Epoch {
public:
    class Watch {
    public:
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdangling-pointer"  // the destructor takes the address back
        explicit Watch(const Epoch& epoch) : epoch_(&epoch), outer_(epoch.innermost_) { epoch.innermost_ = this; }
#pragma GCC diagnostic pop
        ~Watch() {
            if (epoch_) epoch_->innermost_ = outer_;
        }
        Watch(const Watch&) = delete;
        Watch& operator=(const Watch&) = delete;

        bool HasEnded() const { return !epoch_; }

    private:
        friend class Epoch;
        mutable const Epoch* epoch_;
        const Watch* outer_;
    };

    Epoch() = default;
    ~Epoch() { End(); }
    Epoch(const Epoch&) = delete;
    Epoch& operator=(const Epoch&) = delete;

    /// Ends the epoch for all current watches. The next epoch begins at once.
    void End() {
        for (; innermost_; innermost_ = innermost_->outer_) innermost_->epoch_ = nullptr;
    }

private:
    mutable const Watch* innermost_ = nullptr;
};

}  // namespace tessary
