#pragma once

#include <span>
#include <vector>

#include "engine/class_info.h"

namespace tessary {

/// Storage for the arguments of a method, zero-initialised. A received command fills it and then calls the method.
class ArgumentValues {
public:
    /// Creates a value for each parameter. Their types must be constructible, as all types that can be sent are.
    explicit ArgumentValues(const engine::Method& method) {
        arguments_.reserve(method.parameters.size());
        for (const auto& parameter : method.parameters)
            arguments_.emplace_back(*parameter.type, parameter.type->create());
    }
    ArgumentValues(ArgumentValues&&) = default;
    ~ArgumentValues() {
        for (size_t i = 0; i < arguments_.size(); ++i) arguments_[i].type->release(ValueAt(i));
    }

    void* ValueAt(size_t index) { return const_cast<void*>(arguments_[index].value); }
    std::span<const engine::Argument> Arguments() const { return arguments_; }

private:
    std::vector<engine::Argument> arguments_;
};

}  // namespace tessary
