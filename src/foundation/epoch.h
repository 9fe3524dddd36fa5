#pragma once

namespace tessary {

/// Answers "did this event end me?". Whoever calls out may be reset or destroyed before the call returns; he watches
/// his epoch, which his reset ends, and his destructor too:
///
///     const Epoch::Watch watch(epoch_);
///     event.Raise(...);
///     if (watch.HasEnded()) return;
///
/// Watches live on the stack of one thread, never across a wait. Nothing is allocated.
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

    /// Ends it for all who watch now. The next one begins at once.
    void End() {
        for (; innermost_; innermost_ = innermost_->outer_) innermost_->epoch_ = nullptr;
    }

private:
    mutable const Watch* innermost_ = nullptr;
};

}  // namespace tessary
