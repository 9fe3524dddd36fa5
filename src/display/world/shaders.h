#pragma once

#include <epoxy/gl.h>

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace tessary::engine {

/// Loads the shader programs of a folder, each from NAME.glsl and common.glsl. A program is compiled on first use and
/// then cached.
class Shaders {
public:
    explicit Shaders(std::filesystem::path folder) : folder_(std::move(folder)) {}

    /// Activates a program, which is compiled with the variant's name defined. If the file is missing or invalid, logs
    /// an error once and returns 0.
    GLuint Use(std::string_view name, std::string_view variant = "PLAIN");

private:
    struct Program {
        std::string name, variant;
        GLuint id;
    };
    GLuint Make(std::string_view name, std::string_view variant) const;

    std::filesystem::path folder_;
    std::vector<Program> programs_;
};

}  // namespace tessary::engine
