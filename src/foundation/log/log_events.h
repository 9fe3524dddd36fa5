#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "foundation/enums.h"

/// The numbered warnings and errors that can be logged. They are listed only in log_events.inc.
namespace tessary {

enum class Error : int32_t {
#define TESSARY_ERROR(number, name, text) name = number,
#define TESSARY_WARNING(number, name, text)
#include "foundation/log/log_events.inc"
#undef TESSARY_ERROR
#undef TESSARY_WARNING
};

enum class Warning : int32_t {
#define TESSARY_ERROR(number, name, text)
#define TESSARY_WARNING(number, name, text) name = number,
#include "foundation/log/log_events.inc"
#undef TESSARY_ERROR
#undef TESSARY_WARNING
};

std::span<const EnumEntry> EnumEntries(Error);
std::span<const EnumEntry> EnumEntries(Warning);

/// Returns the default text of each event. Throws for an unknown number.
struct LogTextMap {
    static std::string_view GetText(Error id);
    static std::string_view GetText(Warning id);
};

/// The numbers of events in the replication server's own log.
TESSARY_ENUM(RSError, int32_t, HTTPAPIResponse = 6, HTTPAPIStatusError = 7, ErrorEntityManagerCreateEntityRequest = 37,
             EntityManagerDestroyEntityRequest = 38, ReplicationRunError = 122)
TESSARY_ENUM(RSWarning, int32_t, KestinFrequencyConnectionThrottled = 12)

}  // namespace tessary
