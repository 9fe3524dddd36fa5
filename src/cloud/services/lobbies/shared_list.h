#pragma once

#include <memory>
#include <vector>

#include "foundation/json.h"

namespace tessary {

/// A list that the copies of a record share: a change through one copy is visible in all. It is never null, so a move
/// also copies. In JSON it is a plain array.
template <class T>
class SharedList {
public:
    SharedList() : SharedList(std::vector<T>()) {}
    SharedList(std::vector<T> entries) : entries_(std::make_shared<std::vector<T>>(std::move(entries))) {}
    SharedList(const SharedList&) = default;
    SharedList& operator=(const SharedList&) = default;

    std::vector<T>& operator*() const { return *entries_; }
    std::vector<T>* operator->() const { return entries_.get(); }
    bool empty() const { return entries_->empty(); }

private:
    std::shared_ptr<std::vector<T>> entries_;
};

template <class T>
void WriteJson(std::string& out, const SharedList<T>& list) {
    WriteJson(out, *list);
}
template <class T>
void ReadJson(const Json& json, SharedList<T>& list) {
    ReadJson(json, *list);
}

}  // namespace tessary
