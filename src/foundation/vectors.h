#pragma once

#include <cstdint>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>
#include <string>

#ifdef GLM_FORCE_CTOR_INIT
#error "GLM_FORCE_CTOR_INIT makes the default rotation the identity; a default record value is all zero"
#endif

/// The math types that the engine and the wire format share. Quaternion{} is all zeros, and the quaternion constructor
/// takes w first.
namespace tessary {

using Vector2 = glm::vec2;
using Vector3 = glm::vec3;
using Vector4 = glm::vec4;
using Quaternion = glm::quat;

/// Red, green, blue and alpha, each from 0 to 1.
struct Color {
    float r = 0, g = 0, b = 0, a = 0;
    friend constexpr bool operator==(const Color&, const Color&) = default;
};
/// Like Color, with one octet for each component.
struct Color32 {
    uint8_t r = 0, g = 0, b = 0, a = 0;
    friend constexpr bool operator==(const Color32&, const Color32&) = default;
};

/// A position that exceeds single precision, such as the floating origin.
struct Vector3d {
    double x = 0, y = 0, z = 0;
    static const Vector3d zero;

    constexpr Vector3d() = default;
    constexpr Vector3d(double x, double y, double z) : x(x), y(y), z(z) {}
    constexpr explicit Vector3d(const Vector3& v) : x(v.x), y(v.y), z(v.z) {}
    friend constexpr Vector3d operator+(const Vector3d& a, const Vector3d& b) {
        return {a.x + b.x, a.y + b.y, a.z + b.z};
    }
    friend constexpr Vector3d operator-(const Vector3d& a, const Vector3d& b) {
        return {a.x - b.x, a.y - b.y, a.z - b.z};
    }
    friend constexpr bool operator==(const Vector3d&, const Vector3d&) = default;
    /// Whether every component is within [-range, range]. False for not-a-number.
    constexpr bool IsWithinRange(double range) const {
        return -range <= x && x <= range && -range <= y && y <= range && -range <= z && z <= range;
    }
    /// Converts to single precision. Throws if a component is out of range.
    Vector3 ToCoreVector3() const;
};
inline constexpr Vector3d Vector3d::zero{};

/// A four-dimensional vector, used to smooth rotations.
struct Vector4d {
    double x = 0, y = 0, z = 0, w = 0;
    static const Vector4d zero;

    constexpr Vector4d() = default;
    constexpr Vector4d(double x, double y, double z, double w) : x(x), y(y), z(z), w(w) {}
    friend constexpr Vector4d operator*(const Vector4d& v, double f) { return {v.x * f, v.y * f, v.z * f, v.w * f}; }
    friend constexpr Vector4d operator/(const Vector4d& v, double f) { return {v.x / f, v.y / f, v.z / f, v.w / f}; }
    friend constexpr bool operator==(const Vector4d&, const Vector4d&) = default;

    static double Magnitude(const Vector4d& v);
    static Vector4d Normalize(const Vector4d& v);  ///< returns zero for a magnitude up to 1e-5
    static constexpr double Dot(const Vector4d& a, const Vector4d& b) {
        return ((a.x * b.x + a.y * b.y) + a.z * b.z) + a.w * b.w;
    }
    static constexpr Vector4d Project(const Vector4d& a, const Vector4d& b) { return b * (Dot(a, b) / Dot(b, b)); }
    Vector4d normalized() const { return Normalize(*this); }
};
inline constexpr Vector4d Vector4d::zero{};

// Conversion to text: "(1, 2.5, 3)". These are in the math library's namespace, so that ToText finds them.
}  // namespace tessary
namespace glm {
void AppendText(std::string& out, const vec2& value);
void AppendText(std::string& out, const vec3& value);
void AppendText(std::string& out, const vec4& value);
void AppendText(std::string& out, const quat& value);
}  // namespace glm
namespace tessary {
void AppendText(std::string& out, const Color& value);
void AppendText(std::string& out, const Vector3d& value);
void AppendText(std::string& out, const Vector4d& value);
}  // namespace tessary
