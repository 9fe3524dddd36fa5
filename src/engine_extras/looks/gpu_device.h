#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "foundation/enums.h"

namespace tessary::engine {

class Engine;
struct Material;

TESSARY_ENUM(ShadowCastingMode, int32_t, Off, On, TwoSided, ShadowsOnly)

/// An interface to the GPU for components that cull and draw many instances themselves. Buffers and values are passed
/// to kernels and shaders by name, and stay set until they are replaced. Buffer 0 means no buffer.
struct GpuDevice {
    static constexpr uint32_t ThreadsPerGroup = 64;
    virtual ~GpuDevice() = default;

    /// Creates a buffer. Without data its content is undefined.
    virtual uint32_t MakeBuffer(size_t octets, const void* data) = 0;
    virtual void ReleaseBuffer(uint32_t buffer) = 0;
    virtual void Bind(std::string_view name, uint32_t buffer) = 0;
    virtual void SetValue(std::string_view name, std::span<const float> value) = 0;
    virtual void Dispatch(std::string_view kernel, uint32_t groups) = 0;
    /// Resets the counter of a buffer to which kernels append.
    virtual void ResetCount(uint32_t buffer) = 0;
    /// Copies the counter of a buffer into the second argument of an indirect draw. The five arguments are index count,
    /// instance count, first index, base vertex and first instance.
    virtual void CopyCount(uint32_t buffer, uint32_t arguments) = 0;
    /// Draws both sides of a mesh in this frame, and its shadow on the ground with the shader's variant CASTER. A
    /// vertex is a Vector3, an index a uint32_t.
    virtual void DrawIndirect(const Material& material, uint32_t vertices, uint32_t indices, uint32_t arguments,
                              ShadowCastingMode castShadows) = 0;
};

/// Holds the GPU device of an engine: engine.Get<Graphics>().device. The code that sets the device must keep it alive
/// for as long as the engine has objects.
struct Graphics {
    explicit Graphics(Engine&) {}
    GpuDevice* device = nullptr;  ///< null without a window
};

}  // namespace tessary::engine
