#pragma once

#include <span>

#include "interop/interop_records.h"
#include "schema/definition.h"

namespace tessary {

// The interfaces through which a native core receives records. A packed record holds its fields in order, little-endian
// and without padding, at the offsets given by FieldSpec::position. Its strings and byte arrays are ByteArrays. It is
// valid only during the call.

class INativeCoreComponentUpdater {
public:
    virtual ~INativeCoreComponentUpdater() = default;
    /// `frames` is empty unless frames are sent with components of this type.
    virtual void UpdateComponent(InteropEntity entity, uint32_t componentId, Octets component, uint32_t fieldMask,
                                 uint32_t stoppedMask, std::span<const AbsoluteSimulationFrame> frames) = 0;
};

class INativeCoreCommandSender {
public:
    virtual ~INativeCoreCommandSender() = default;
    virtual bool SendCommand(InteropEntity id, MessageTarget target, uint32_t commandType, Octets message) = 0;
};

class INativeCoreInputSender {
public:
    virtual ~INativeCoreInputSender() = default;
    virtual void SendInput(InteropEntity id, int64_t frame, uint32_t inputType, Octets message) = 0;
};

/// Converts records to and from the packed form that a native core uses. It has no state, so any thread may use it.
struct DataInteropHandler {
    /// Creates a record with both masks 0. Throws if the type is unknown, or if the size or the number of frames does
    /// not match it.
    static ComponentRecord GetComponent(const Definition& definition, uint32_t type, const uint8_t* data,
                                        int32_t dataSize, const InteropAbsoluteSimulationFrame* simFrames,
                                        int32_t simFramesCount);
    /// Throws if the type is unknown, and so does SendCommand.
    static void UpdateComponent(const Definition& definition, INativeCoreComponentUpdater& updater,
                                InteropEntity entity, const ComponentRecord& component);
    /// Creates a command without a target entity, routed to AuthorityOnly.
    static CommandRecord GetCommand(const Definition& definition, uint32_t type, const uint8_t* data, int32_t dataSize);
    static bool SendCommand(const Definition& definition, INativeCoreCommandSender& sender, InteropEntity entity,
                            MessageTarget target, const CommandRecord& command);
    // There are no input types, so both always throw.
    [[noreturn]] static InputData GetInput(uint32_t type, const uint8_t* data, int32_t dataSize);
    [[noreturn]] static void SendInput(INativeCoreInputSender& sender, InteropEntity entity, int64_t frame,
                                       const InputData& input);
};

}  // namespace tessary
