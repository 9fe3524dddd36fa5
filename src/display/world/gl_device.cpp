/*
 * Records GPU work as a list of commands and replays that list on OpenGL, once each for kernels,
 * draws and shadows. Note turns names into indices and appends the commands; Replay walks through
 * them, keeps the current buffer or value of each name in settings_, and has Use hand these to the
 * program of each dispatch or draw. BeginFrame starts a frame: it saves the last settings, empties
 * the list and deletes the released buffers.
 */
#include "display/world/gl_device.h"

#include <algorithm>

#include "display/gl_objects.h"
#include "engine_extras/looks/material.h"

namespace tessary::engine {

GlDevice::GlDevice()
    : vertexArray_(MakeVertexArray()),
      count_(MakeGlBuffer(GL_COPY_WRITE_BUFFER, sizeof(uint32_t), nullptr, GL_DYNAMIC_COPY)) {
    // Bind only records a command, so the counter reaches settingsAtStart_ in the first BeginFrame
    // and is carried over from there.
    Bind("_Count", count_);
}

void GlDevice::BeginFrame() {
    for (const Command& command : commands_)
        if (command.kind == Kind::Bind || command.kind == Kind::Value) settingsAtStart_[command.name] = command;
    commands_.clear();
    // The binding of a released buffer has to go, because OpenGL may give the same number to a new
    // buffer, which the old name would then bind.
    for (Command& setting : settingsAtStart_)
        if (setting.kind == Kind::Bind && std::ranges::count(released_, setting.numbers[0])) setting = {};
    glDeleteBuffers(static_cast<GLsizei>(released_.size()), released_.data());
    released_.clear();
}

uint32_t GlDevice::MakeBuffer(size_t octets, const void* data) {
    return isAbandoned_ ? 0 : MakeGlBuffer(GL_COPY_WRITE_BUFFER, octets, data, data ? GL_STATIC_DRAW : GL_DYNAMIC_COPY);
}

void GlDevice::ReleaseBuffer(uint32_t buffer) {
    if (!isAbandoned_) released_.push_back(buffer);
}

void GlDevice::Bind(std::string_view name, uint32_t buffer) { Note(Kind::Bind, name, {buffer}); }

void GlDevice::SetValue(std::string_view name, std::span<const float> value) {
    // Longer values are cut to 16 floats. Use passes on lengths of 1, 4 and 16 only, as a float, a
    // vector and a matrix.
    const auto length = static_cast<uint32_t>(std::min(value.size(), Command().value.size()));
    Note(Kind::Value, name, {length});
    // The last command is the one that Note has just added. After Abandon, Note adds none, so
    // there is nothing to fill.
    if (!isAbandoned_) std::ranges::copy(value.first(length), commands_.back().value.begin());
}

void GlDevice::Dispatch(std::string_view kernel, uint32_t groups) { Note(Kind::Dispatch, kernel, {groups}); }

void GlDevice::ResetCount(uint32_t buffer) { Note(Kind::ResetCount, "", {buffer}); }

void GlDevice::CopyCount(uint32_t buffer, uint32_t arguments) { Note(Kind::CopyCount, "", {buffer, arguments}); }

void GlDevice::DrawIndirect(const Material& material, uint32_t vertices, uint32_t indices, uint32_t arguments,
                            ShadowCastingMode castShadows) {
    if (castShadows != ShadowCastingMode::ShadowsOnly)
        Note(Kind::Draw, material.shader, {vertices, indices, arguments});
    if (castShadows != ShadowCastingMode::Off) Note(Kind::DrawShadow, material.shader, {vertices, indices, arguments});
}

void GlDevice::Note(Kind kind, std::string_view name, std::array<uint32_t, 3> numbers) {
    if (isAbandoned_) return;
    const size_t index = std::ranges::find(names_, name) - names_.begin();
    // Both lists grow together, so one index serves for names_, settingsAtStart_ and its copy
    // settings_.
    if (index == names_.size()) {
        names_.emplace_back(name);
        settingsAtStart_.emplace_back();
    }
    commands_.push_back({kind, index, numbers});
}

/// Replays the recorded calls of one kind. All kernels run before anything is drawn, because a kernel between two draws
/// makes the driver wait for the first.
void GlDevice::Replay(Kind work, Shaders& shaders) {
    // Each pass starts again from the settings at the start of the frame. With the calls Bind A,
    // draw, Bind B, draw, the first draw therefore gets A in every pass, although B was bound
    // last.
    settings_ = settingsAtStart_;
    for (const Command& command : commands_) {
        if (command.kind == Kind::Bind || command.kind == Kind::Value) {
            settings_[command.name] = command;
        } else if (command.kind == Kind::ResetCount || command.kind == Kind::CopyCount) {
            // Counts change in the kernel pass only. Another pass would reset and copy them again,
            // after the kernels have finished.
            if (work == Kind::Dispatch) RunOnCount(command);
        } else if (command.kind == work && Use(command, shaders)) {
            if (work == Kind::Dispatch) {
                glDispatchCompute(command.numbers[0], 1, 1);
            } else {
                DrawNow(command);
            }
        }
    }
}

/// Activates a program and passes it the buffers and values that it declares.
bool GlDevice::Use(const Command& command, Shaders& shaders) const {
    const GLuint program = shaders.Use(names_[command.name], command.kind == Kind::DrawShadow ? "CASTER" : "PLAIN");
    if (!program) return false;
    for (const Command& setting : settings_) {
        const char* const name = names_[setting.name].c_str();
        if (setting.kind == Kind::Bind) {
            const GLuint block = glGetProgramResourceIndex(program, GL_SHADER_STORAGE_BLOCK, name);
            if (block == GL_INVALID_INDEX) continue;
            // The index of a block doubles as its binding point, so two blocks of a program never
            // share one.
            glShaderStorageBlockBinding(program, block, block);
            glBindBufferBase(GL_SHADER_STORAGE_BUFFER, block, setting.numbers[0]);
        } else if (setting.kind == Kind::Value) {
            // A name that the program does not declare has the place -1, which glUniform ignores.
            const GLint place = glGetUniformLocation(program, name);
            if (setting.numbers[0] == 1) glUniform1fv(place, 1, setting.value.data());
            if (setting.numbers[0] == 4) glUniform4fv(place, 1, setting.value.data());
            if (setting.numbers[0] == 16) glUniformMatrix4fv(place, 1, GL_FALSE, setting.value.data());
        }
    }
    return true;
}

void GlDevice::RunOnCount(const Command& command) const {
    // Kernels write to storage blocks without any order towards later commands. The barrier makes
    // their counts visible to the clear and the copy below.
    glMemoryBarrier(GL_BUFFER_UPDATE_BARRIER_BIT | GL_SHADER_STORAGE_BARRIER_BIT);
    glBindBuffer(GL_COPY_READ_BUFFER, count_);
    // One counter serves all buffers and numbers[0] is not read here, so a count must be copied
    // before the next reset. Null data clears it to zero.
    if (command.kind == Kind::ResetCount)
        return glClearBufferData(GL_COPY_READ_BUFFER, GL_R32UI, GL_RED_INTEGER, GL_UNSIGNED_INT, nullptr);
    glBindBuffer(GL_COPY_WRITE_BUFFER, command.numbers[1]);
    // The offset of one uint32_t skips the index count in the indirect arguments and overwrites
    // the instance count.
    glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, sizeof(uint32_t), sizeof(uint32_t));
}

void GlDevice::DrawNow(const Command& command) const {
    const auto [vertices, indices, arguments] = command.numbers;
    // The vertex array stores the index buffer binding, so it must be bound before the buffers.
    glBindVertexArray(vertexArray_);
    glBindBuffer(GL_ARRAY_BUFFER, vertices);
    SetAttributes(0, {3}, false);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
    glBindBuffer(GL_DRAW_INDIRECT_BUFFER, arguments);
    glDrawElementsIndirect(GL_TRIANGLES, GL_UNSIGNED_INT, nullptr);
}

}  // namespace tessary::engine
