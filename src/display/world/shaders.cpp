/*
 * Compiles shader programs from text files and keeps them, including the failed ones. Use looks
 * for a cached program and otherwise calls Make, which puts the shared and the own source together
 * for each stage and links the result. Errors travel as exceptions from CheckStatus to Make, which
 * logs them and returns 0, so callers have to skip their work on 0.
 */
#include "display/world/shaders.h"

#include <algorithm>

#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/log/console.h"

namespace tessary::engine {
namespace {

constexpr std::pair<std::string_view, GLenum> shaderStages[] = {
    {"VERTEX", GL_VERTEX_SHADER}, {"FRAGMENT", GL_FRAGMENT_SHADER}, {"KERNEL", GL_COMPUTE_SHADER}};

/// Throws the first line of the driver's error message if a shader or program is invalid.
template <class GetStatus, class GetLog>
void CheckStatus(GLuint id, GLenum status, GetStatus getStatus, GetLog getLog) {
    GLint isGood = 0;
    getStatus(id, status, &isGood);
    if (isGood) return;
    char log[400] = "";
    getLog(id, sizeof log, nullptr, log);
    const std::string_view text = log;
    throw InvalidOperationException(std::string(text.substr(0, text.find('\n'))));
}

void AddStage(GLuint program, GLenum stage, const std::string& source) {
    const GLuint shader = glCreateShader(stage);
    const char* const text = source.c_str();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    glAttachShader(program, shader);
    glDeleteShader(shader);  // deleted together with the program
    // The check comes last, because it may throw. By then the shader belongs to the program, so
    // deleting the program in Make also frees the shader.
    CheckStatus(shader, GL_COMPILE_STATUS, glGetShaderiv, glGetShaderInfoLog);
}

}  // namespace

GLuint Shaders::Use(std::string_view name, std::string_view variant) {
    // An entry with id 0 matches every variant of its name, so a broken file is not compiled and
    // reported again for another variant.
    auto found = std::ranges::find_if(programs_, [&](const Program& program) {
        return program.name == name && (program.variant == variant || program.id == 0);
    });
    if (found == programs_.end())
        found = programs_.insert(found, {std::string(name), std::string(variant), Make(name, variant)});
    glUseProgram(found->id);
    return found->id;
}

GLuint Shaders::Make(std::string_view name, std::string_view variant) const {
    const GLuint program = glCreateProgram();
    try {
        const std::string common = ReadFile(folder_ / "common.glsl"),
                          own = ReadFile(folder_ / Format("{0}.glsl", name));
        for (const auto& [macro, stage] : shaderStages) {
            // A file has a stage if it contains this exact text, and it is compiled once for each
            // such stage.
            if (own.find(Format("#ifdef {0}", macro)) == own.npos) continue;
            // GLSL wants the version before everything else. The #line directives restart the
            // count, so that line numbers in error messages fit the files.
            const std::string head = Format("#version 430 core\n#define {0}\n#define {1}\n#line 1\n", macro, variant);
            AddStage(program, stage, head + common + "\n#line 1\n" + own);
        }
        glLinkProgram(program);
        CheckStatus(program, GL_LINK_STATUS, glGetProgramiv, glGetProgramInfoLog);
        return program;
    } catch (...) {
        glDeleteProgram(program);
        EngineConsole::Error(Format("The shader {0}.glsl cannot be used, so what it draws is left out: {1}", name,
                                    CurrentException()->Message()));
        return 0;
    }
}

}  // namespace tessary::engine
