#pragma once

#include <epoxy/gl.h>

#include <initializer_list>
#include <span>

#include "foundation/vectors.h"

/// Helpers that create the OpenGL objects used for drawing. The objects are freed when their context is destroyed.
namespace tessary::engine {

/// Creates a buffer and leaves it bound.
GLuint MakeGlBuffer(GLenum target, size_t octets, const void* data, GLenum usage = GL_STATIC_DRAW);
/// Creates a vertex array and leaves it bound.
GLuint MakeVertexArray();
/// Sets the layout of the bound array buffer: consecutive attributes of the given numbers of floats, without gaps.
void SetAttributes(GLuint first, std::initializer_list<GLint> sizes, bool isPerInstance);
/// Creates a texture with linear filtering that is clamped to its edge, and leaves it bound.
GLuint MakeTexture();

/// Uploads data for one frame to a buffer, and leaves it bound.
template <class T>
void Stream(GLenum target, GLuint buffer, std::span<const T> items) {
    glBindBuffer(target, buffer);
    glBufferData(target, static_cast<GLsizeiptr>(items.size_bytes()), items.data(), GL_STREAM_DRAW);
}

/// An offscreen render target.
class Framebuffer {
public:
    /// With more than 0 samples, edges are anti-aliased when it is copied.
    explicit Framebuffer(int samples);

    /// Binds it with a viewport of this size, after resizing it if necessary.
    void Bind(const glm::ivec2& size);
    /// Copies it to another framebuffer, which stays bound; 0 is the window.
    void CopyTo(GLuint other) const;
    GLuint Id() const { return id_; }

private:
    int samples_;
    GLuint id_ = 0, color_ = 0, depth_ = 0;
    glm::ivec2 size_{0, 0};
};

/// Measures how long the graphics device draws each picture. It does not wait for the picture that was just drawn, so
/// that the next frame can begin meanwhile.
class PictureTimer {
public:
    PictureTimer() { glGenQueries(2, queries_); }

    void Start() { glBeginQuery(GL_TIME_ELAPSED, queries_[pictures_ % 2]); }
    /// Returns the seconds that the picture before this one took, or 0 for the first.
    double Stop();

private:
    GLuint queries_[2];
    unsigned pictures_ = 0;
};

}  // namespace tessary::engine
