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

    /// Makes a program the current one, compiled with the variant's name defined. Gives 0 for a file that is missing or
    /// faulty, which the console is told once.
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
