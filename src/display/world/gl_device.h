#pragma once

#include <array>
#include <string>
#include <vector>

#include "display/world/shaders.h"
#include "engine_extras/looks/gpu_device.h"

namespace tessary::engine {

/// Implements GpuDevice with OpenGL. Except for buffer creation, it records each call and executes it when the frame is
/// drawn, so a frame that is not drawn costs almost nothing. A kernel or material names a shader file, in which buffers
/// are storage blocks and values are uniforms. Kernels count in the block "_Count", which belongs to the buffer that
/// was reset last.
class GlDevice final : public GpuDevice {
public:
    GlDevice();

    /// Drops the recorded calls of the last frame. Buffers and values stay set.
    void BeginFrame();
    void RunKernels(Shaders& shaders) { Replay(Kind::Dispatch, shaders); }
    void Draw(Shaders& shaders) { Replay(Kind::Draw, shaders); }
    void DrawShadows(Shaders& shaders) { Replay(Kind::DrawShadow, shaders); }
    /// Call it when the context has been destroyed. All later calls do nothing.
    void Abandon() { isAbandoned_ = true; }

    uint32_t MakeBuffer(size_t octets, const void* data) override;
    void ReleaseBuffer(uint32_t buffer) override;
    void Bind(std::string_view name, uint32_t buffer) override;
    void SetValue(std::string_view name, std::span<const float> value) override;
    void Dispatch(std::string_view kernel, uint32_t groups) override;
    void ResetCount(uint32_t buffer) override;
    void CopyCount(uint32_t buffer, uint32_t arguments) override;
    void DrawIndirect(const Material& material, uint32_t vertices, uint32_t indices, uint32_t arguments,
                      ShadowCastingMode castShadows) override;

private:
    enum class Kind { None, Bind, Value, Dispatch, ResetCount, CopyCount, Draw, DrawShadow };
    struct Command {
        Kind kind = Kind::None;
        size_t name = 0;
        std::array<uint32_t, 3> numbers{};  ///< the arguments in their order; for a value, its length
        std::array<float, 16> value{};
    };

    void Note(Kind kind, std::string_view name, std::array<uint32_t, 3> numbers);
    void Replay(Kind work, Shaders& shaders);
    bool Use(const Command& command, Shaders& shaders) const;
    void RunOnCount(const Command& command) const;
    void DrawNow(const Command& command) const;

    std::vector<std::string> names_;
    std::vector<Command> commands_;
    std::vector<Command> settingsAtStart_, settings_;  ///< the last Bind or Value for each name
    std::vector<GLuint> released_;  ///< kept until the next frame, because recorded commands may still use them
    GLuint vertexArray_ = 0, count_ = 0;
    bool isAbandoned_ = false;
};

}  // namespace tessary::engine
