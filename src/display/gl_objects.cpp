/*
 * Creates OpenGL buffers, vertex arrays and textures, and wraps an offscreen framebuffer and a
 * timer for pictures. The functions work through OpenGL's bound state: SetAttributes records its
 * layout in the bound vertex array and refers to the bound array buffer, so both must be bound
 * first. A Framebuffer gets its storage from Bind, which must therefore come before drawing and
 * CopyTo.
 */
#include "display/gl_objects.h"

#include <numeric>

namespace tessary::engine {

GLuint MakeGlBuffer(GLenum target, size_t octets, const void* data, GLenum usage) {
    GLuint buffer = 0;
    glGenBuffers(1, &buffer);
    glBindBuffer(target, buffer);
    glBufferData(target, static_cast<GLsizeiptr>(octets), data, usage);
    return buffer;
}

GLuint MakeVertexArray() {
    GLuint array = 0;
    glGenVertexArrays(1, &array);
    glBindVertexArray(array);
    return array;
}

void SetAttributes(GLuint first, std::initializer_list<GLint> sizes, bool isPerInstance) {
    // Sizes {2, 4} give a stride of 24 bytes, with the attributes at offsets 0 and 8.
    const auto stride = static_cast<GLsizei>(std::accumulate(sizes.begin(), sizes.end(), 0) * sizeof(float));
    size_t offset = 0;
    for (const GLint size : sizes) {
        glEnableVertexAttribArray(first);
        glVertexAttribPointer(first, size, GL_FLOAT, GL_FALSE, stride, reinterpret_cast<const void*>(offset));
        glVertexAttribDivisor(first++, isPerInstance);
        offset += size * sizeof(float);
    }
}

GLuint MakeTexture() {
    GLuint texture = 0;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
        glTexParameteri(GL_TEXTURE_2D, filter, GL_LINEAR);
    for (const GLenum axis : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
        glTexParameteri(GL_TEXTURE_2D, axis, GL_CLAMP_TO_EDGE);
    return texture;
}

Framebuffer::Framebuffer(int samples) : samples_(samples) {
    glGenFramebuffers(1, &id_);
    glGenRenderbuffers(1, &color_);
    glGenRenderbuffers(1, &depth_);
}

void Framebuffer::Bind(const glm::ivec2& size) {
    glBindFramebuffer(GL_FRAMEBUFFER, id_);
    glViewport(0, 0, size.x, size.y);
    // The storage is kept while the size stays the same. The viewport is set even then, because it
    // belongs to the context and not to this framebuffer.
    if (size == size_) return;
    size_ = size;
    const auto attach = [&](GLuint buffer, GLenum format, GLenum place) {
        glBindRenderbuffer(GL_RENDERBUFFER, buffer);
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples_, format, size.x, size.y);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, place, GL_RENDERBUFFER, buffer);
    };
    attach(color_, GL_RGBA8, GL_COLOR_ATTACHMENT0);
    attach(depth_, GL_DEPTH_COMPONENT24, GL_DEPTH_ATTACHMENT);
}

void Framebuffer::CopyTo(GLuint other) const {
    // A blit obeys the scissor box, so one left over from drawing would crop the copy.
    glDisable(GL_SCISSOR_TEST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, id_);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, other);
    glBlitFramebuffer(0, 0, size_.x, size_.y, 0, 0, size_.x, size_.y, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_FRAMEBUFFER, other);
}

double PictureTimer::Stop() {
    glEndQuery(GL_TIME_ELAPSED);
    GLuint64 nanoseconds = 0;
    // After the increment, the index selects the query of the picture before. With pictures_ at 4,
    // Start used query 0 and this reads query 1, which picture 3 filled. The first picture has no
    // predecessor to read.
    if (pictures_++ > 0) glGetQueryObjectui64v(queries_[pictures_ % 2], GL_QUERY_RESULT, &nanoseconds);
    return static_cast<double>(nanoseconds) / 1e9;
}

}  // namespace tessary::engine
