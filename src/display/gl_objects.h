#pragma once

#include <epoxy/gl.h>

#include <initializer_list>
#include <span>

#include "foundation/vectors.h"

/// Helpers that create the OpenGL objects used for drawing. The objects are freed when their context is destroyed.
namespace tessary::engine {

/// Makes a buffer and leaves it bound.
GLuint MakeGlBuffer(GLenum target, size_t octets, const void* data, GLenum usage = GL_STATIC_DRAW);
/// Makes a vertex array and leaves it bound.
GLuint MakeVertexArray();
/// Describes the bound array buffer: floats without gaps, so many for each attribute from the first on.
void SetAttributes(GLuint first, std::initializer_list<GLint> sizes, bool isPerInstance);
/// Makes a texture that blends between its texels and ends at its rim, and leaves it bound.
GLuint MakeTexture();

/// Fills a buffer for one frame, and leaves it bound.
template <class T>
void Stream(GLenum target, GLuint buffer, std::span<const T> items) {
    glBindBuffer(target, buffer);
    glBufferData(target, static_cast<GLsizeiptr>(items.size_bytes()), items.data(), GL_STREAM_DRAW);
}

/// An offscreen render target.
class Framebuffer {
public:
    /// With more than 0 samples, edges are smoothed when it is copied.
    explicit Framebuffer(int samples);

    /// Binds it with a viewport of that size, to which it grows or shrinks.
    void Bind(const glm::ivec2& size);
    /// Leaves the other one bound; 0 is the window.
    void CopyTo(GLuint other) const;
    GLuint Id() const { return id_; }

private:
    int samples_;
    GLuint id_ = 0, color_ = 0, depth_ = 0;
    glm::ivec2 size_{0, 0};
};

}  // namespace tessary::engine
