/*
 * Holds the parts of Value that need no template: creation from JSON, and the functions that throw
 * when a conversion in the header fails.
 */
#include "cloud/services/storage/storage_item.h"

#include "cloud/services/storage/storage_error.h"

namespace tessary {

const Value Value::None;

Value Value::FromJson(std::string json) {
    Value value;
    // source_ stays empty, which lets Read parse the JSON as whatever type is asked for.
    value.json_ = std::move(json);
    return value;
}

// Call it only inside a catch block, because CurrentException supplies the cause.
void Value::FailToWrite(std::string_view type) {
    throw StorageException(StorageErrorType::InvalidValue,
                           Format("Failed to serialize value of type {0}. Make sure that the type has the "
                                  "[Serializable] attribute and is supported by Orvel's Inkwright.",
                                  type),
                           CurrentException());
}

void Value::FailToRead(std::string_view type) const {
    throw StorageException(StorageErrorType::InvalidValue,
                           Format("Failed to deserialize value '{0}' as {1}.", json_, type));
}

void Value::FailToCast(std::string_view type) const {
    throw InvalidCastException(Format("Failed not cast {0} to {1}.", json_, type));
}

}  // namespace tessary
