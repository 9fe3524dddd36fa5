#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "foundation/errors.h"

namespace tessary {

template <class T>
class Pool;

/// A handle to an object rented from a Pool. It returns the object exactly once, on Return or when it is destroyed. The
/// handle keeps its pool alive, so a stream may outlive the connection that created it.
template <class T>
class Pooled {
public:
    Pooled() = default;

    /// Returns the object now.
    void Return() { item_.reset(); }
    T* Get() const { return item_.get(); }
    T& operator*() const { return *item_; }
    T* operator->() const { return item_.get(); }
    explicit operator bool() const { return item_ != nullptr; }

private:
    friend class Pool<T>;
    struct ReturnToPool {
        Pool<T>* pool = nullptr;
        void operator()(T* item) const { pool->TakeBack(item); }
    };
    Pooled(T* item, Pool<T>* pool) : item_(item, {pool}) {}
    std::unique_ptr<T, ReturnToPool> item_;
};

/// An object pool, for objects that are needed often and can be reused. Rent gives out the most recently returned
/// object, or creates one if the pool is empty. Once the pool is warm, neither renting nor returning allocates.
///     auto pool = Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(1280); })
///                     .WithReturnAction([](OutOctetStream& s) { s.Reset(); }).Concurrent().Build();
template <class T>
class Pool {
public:
    static constexpr int DefaultPrefillSize = 32;
    using Generator = std::function<std::unique_ptr<T>()>;
    using Action = std::function<void(T&)>;

    class PoolBuilder {
    public:
        explicit PoolBuilder(Generator generator) : generator_(std::move(generator)) {}
        PoolBuilder& Prefill(int size) {
            prefillSize_ = size;
            return *this;
        }
        PoolBuilder& WithRentAction(Action action) {
            rentActions_.push_back(std::move(action));
            return *this;
        }
        /// The action runs in the destructors of handles, so it must not throw.
        PoolBuilder& WithReturnAction(Action action) {
            returnActions_.push_back(std::move(action));
            return *this;
        }
        /// Calls ResetState on each returned object.
        PoolBuilder& WithReusables() {
            returnActions_.insert(returnActions_.begin(), [](T& item) { item.ResetState(); });
            return *this;
        }
        /// Makes renting and returning thread-safe.
        PoolBuilder& Concurrent() {
            isConcurrent_ = true;
            return *this;
        }

        std::shared_ptr<Pool> Build() {
            if (std::exchange(isBuilt_, true)) throw InvalidOperationException("Pool has already been built.");
            if (!generator_) throw ArgumentNullException("objectGenerator");
            std::shared_ptr<Pool> pool(new Pool(generator_, rentActions_, returnActions_, isConcurrent_),
                                       [](Pool* released) { released->Release(); });
            for (int i = 0; i < prefillSize_; ++i) pool->storage_.push_back(pool->Generate());
            return pool;
        }

    private:
        Generator generator_;
        std::vector<Action> rentActions_, returnActions_;
        int prefillSize_ = DefaultPrefillSize;
        bool isConcurrent_ = false;
        bool isBuilt_ = false;
    };
    static PoolBuilder Builder(Generator generator) { return PoolBuilder(std::move(generator)); }

    Pooled<T> Rent() {
        std::unique_ptr<T> stored = Take();
        Pooled<T> item((stored ? std::move(stored) : Generate()).release(), this);
        for (const Action& action : rentActions_) action(*item);
        return item;
    }

private:
    friend class Pooled<T>;
    Pool(Generator generator, std::vector<Action> rentActions, std::vector<Action> returnActions, bool isConcurrent)
        : generator_(std::move(generator)),
          rentActions_(std::move(rentActions)),
          returnActions_(std::move(returnActions)),
          isConcurrent_(isConcurrent) {}

    std::unique_lock<std::mutex> Lock() {
        return isConcurrent_ ? std::unique_lock(lock_) : std::unique_lock<std::mutex>();
    }

    std::unique_ptr<T> Take() {
        const auto guard = Lock();
        if (storage_.empty()) return nullptr;
        std::unique_ptr<T> item = std::move(storage_.back());
        storage_.pop_back();
        return item;
    }

    /// Creates an object, and reserves the space for its return, so that returning never allocates.
    std::unique_ptr<T> Generate() {
        std::unique_ptr<T> item = generator_();
        const auto guard = Lock();
        if (++generatedCount_ > storage_.capacity()) storage_.reserve(generatedCount_ * 2);
        return item;
    }

    void TakeBack(T* item) {
        for (const Action& action : returnActions_) action(*item);
        auto guard = Lock();
        storage_.emplace_back(item);
        Unlock(std::move(guard));
    }

    /// Called when the last owner has released the pool.
    void Release() {
        auto guard = Lock();
        isReleased_ = true;
        Unlock(std::move(guard));
    }

    /// Unlocks the pool, and deletes it if it has no owners and every object has been returned.
    void Unlock(std::unique_lock<std::mutex> guard) {
        const bool isUnused = isReleased_ && storage_.size() == generatedCount_;
        if (guard) guard.unlock();
        if (isUnused) delete this;
    }

    const Generator generator_;
    const std::vector<Action> rentActions_, returnActions_;
    const bool isConcurrent_;
    std::mutex lock_;
    std::vector<std::unique_ptr<T>> storage_;
    size_t generatedCount_ = 0;
    bool isReleased_ = false;
};

}  // namespace tessary
