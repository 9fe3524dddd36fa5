/*
 * Narrows and normalizes double-precision vectors and writes vectors, colors and rotations as
 * text. Every text form goes through AppendTuple, which uses Join, so components follow the same
 * number rules as single values.
 */
#include "foundation/vectors.h"

#include <cmath>
#include <initializer_list>

#include "foundation/errors.h"

namespace tessary {
namespace {

template <class T>
void AppendTuple(std::string& out, std::initializer_list<T> components) {
    out += '(' + Join(components, ", ") + ')';
}

}  // namespace

Vector3 Vector3d::ToCoreVector3() const {
    constexpr double limit = 3.4028234663852886e38;
    const double components[] = {x, y, z};
    for (int i = 0; i < 3; ++i) {
        // Checked before the casts below, since converting a double beyond the float range is
        // undefined. Infinity throws, but not-a-number fails both comparisons and passes through.
        if (components[i] < -limit || components[i] > limit)
            throw OverflowException(
                Format("Cannot convert vector3d to vector3, component {1} is overflowing 32-bits ({0})", components[i],
                       "XYZ"[i]));
    }
    return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
}

double Vector4d::Magnitude(const Vector4d& v) { return std::sqrt(Dot(v, v)); }

Vector4d Vector4d::Normalize(const Vector4d& v) {
    const double magnitude = Magnitude(v);
    // A tiny magnitude would blow up rounding noise or divide by zero. Not-a-number also fails the
    // comparison and gives zero. (3, 0, 4, 0) has magnitude 5 and becomes (0.6, 0, 0.8, 0).
    return magnitude > double{1e-5f} ? v / magnitude : zero;
}

void AppendText(std::string& out, const Color& v) { AppendTuple(out, {v.r, v.g, v.b, v.a}); }
void AppendText(std::string& out, const Vector3d& v) { AppendTuple(out, {v.x, v.y, v.z}); }
void AppendText(std::string& out, const Vector4d& v) { AppendTuple(out, {v.x, v.y, v.z, v.w}); }

}  // namespace tessary

namespace glm {
void AppendText(std::string& out, const vec2& v) { tessary::AppendTuple(out, {v.x, v.y}); }
void AppendText(std::string& out, const vec3& v) { tessary::AppendTuple(out, {v.x, v.y, v.z}); }
void AppendText(std::string& out, const vec4& v) { tessary::AppendTuple(out, {v.x, v.y, v.z, v.w}); }
// Writes w last, although the constructor takes it first.
void AppendText(std::string& out, const quat& v) { tessary::AppendTuple(out, {v.x, v.y, v.z, v.w}); }
}  // namespace glm
