#pragma once

#include <span>
#include <vector>

#include "schema/record/component_record.h"

namespace tessary {

/// Collects the outgoing records of one object for the client, which takes their contents. All objects share one list,
/// and its records are reused.
class RecordList {
public:
    /// Adds an empty record. The reference is valid until the next Add.
    ComponentRecord& Add(const ComponentType& type) {
        if (count_ == records_.size()) records_.emplace_back(type);
        ComponentRecord& record = records_[count_++];
        record.Reset(type);
        return record;
    }
    std::span<ComponentRecord> Records() { return {records_.data(), count_}; }
    void RemoveLast() { --count_; }
    void Clear() { count_ = 0; }

private:
    std::vector<ComponentRecord> records_;
    size_t count_ = 0;
};

}  // namespace tessary
