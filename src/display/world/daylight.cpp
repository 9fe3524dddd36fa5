/*
 * Turns an hour of the day into light colours and into the directions of the light and of the
 * visible disc. Daylight::At blends two neighbouring rows of a table, while SunPlace::At uses
 * fixed directions for the moon or derives them from the caller's sun direction. Both depend on
 * the same moonrise and moonset, so the light has faded to zero at exactly the hours at which its
 * direction switches.
 */
#include "display/world/daylight.h"

#include <algorithm>

namespace tessary::engine {
namespace {

constexpr float moonrise = 19.3f, moonset = 5;

struct Tint {
    uint32_t rgb;
    float factor = 1;

    // The factor scales the squared colour and is not squared itself, so a factor of 0.5 halves
    // the light.
    Vector3 Squared() const {
        const Vector3 color = Vector3(rgb >> 16, rgb >> 8 & 255, rgb & 255) / 255.0f;
        return color * color * factor;
    }
};

struct HourRow {
    float hour;
    Tint sun, sky, ground, horizon, zenith;
    Vector3 glow;
    float fogPerMetre, stars;
};

// clang-format off
const HourRow hourRows[] = {
    // hour  sun               sky               ground            horizon          zenith      glow                fog     stars
    {5,     {0x6C7EC4, 1.05f}, {0x4A5A9C, 1.2f}, {0x2F3A66, 1.1f},  {0x46559A, .8f}, {0x1B2350}, {.07f, .07f, .13f}, .0062f, 1},
    {6.5f,  {0xFFC9A0, .7f},  {0xB7A6D8, .6f},  {0x8F7A80, .5f},  {0xF7D3C0},      {0x8FB4DC}, {.25f, .10f, .02f}, .006f,  0},
    {9,     {0xFFEFCF, .86f}, {0xC6D8F4, .56f}, {0xD0C8A0, .5f},  {0xDDF0F2},      {0x74BDE4}, {.10f, .07f, .02f}, .0042f, 0},
    {12,    {0xFFEFCF, .74f}, {0xC6D8F4, .56f}, {0xD0C8A0, .5f},  {0xDDF0F2},      {0x74BDE4}, {.10f, .07f, .02f}, .0042f, 0},
    {16,    {0xFFEFCF, .86f}, {0xC6D8F4, .56f}, {0xD0C8A0, .5f},  {0xDDF0F2},      {0x74BDE4}, {.10f, .07f, .02f}, .0042f, 0},
    {18.2f, {0xFFA878, .8f},  {0xA99CDC, .62f}, {0x8A7490, .56f}, {0xDDAAC0},      {0x6C78BE}, {.40f, .20f, .03f}, .0052f, .06f},
    {20,    {0x6C7EC4, 1.05f}, {0x4A5A9C, 1.2f}, {0x2F3A66, 1.1f},  {0x46559A, .8f}, {0x1B2350}, {.07f, .07f, .13f}, .0062f, 1}};
// clang-format on

}  // namespace

Daylight Daylight::At(float hour) {
    // Leaving out the first row guarantees a row before the result, and a search without a match
    // yields the last row. Hour 7.75 finds the row of 9, so t is 0.5 from the row of 6.5. Before 5
    // and after 20, t is clamped; as the first and last rows are equal, the light stays the same
    // across midnight.
    const HourRow* const after =
        std::find_if(hourRows + 1, std::end(hourRows) - 1, [&](auto& row) { return row.hour >= hour; });
    const HourRow &a = after[-1], &b = *after;
    const float t = std::clamp((hour - a.hour) / (b.hour - a.hour), 0.0f, 1.0f);
    const auto mix = [&](Tint HourRow::*tint) { return glm::mix((a.*tint).Squared(), (b.*tint).Squared(), t); };
    // The light changes between sun and moon while it is dark, so that no shadow jumps.
    const float shining = std::min({2 * std::abs(hour - moonrise), 2 * std::abs(hour - moonset), 1.0f});
    // Only the sun and the glow fade at the switch: at 19.1 they have 0.4 of their strength, at
    // 19.3 none.
    return {.sun = mix(&HourRow::sun) * shining,
            .sky = mix(&HourRow::sky),
            .ground = mix(&HourRow::ground),
            .horizon = mix(&HourRow::horizon),
            .zenith = mix(&HourRow::zenith),
            .glow = glm::mix(a.glow, b.glow, t) * shining,
            .fogPerMetre = glm::mix(a.fogPerMetre, b.fogPerMetre, t),
            .stars = glm::mix(a.stars, b.stars, t)};
}

SunPlace SunPlace::At(float hour, const Vector3& towardsSun, const Vector3& axis) {
    if (hour > moonrise || hour < moonset)
        return {glm::normalize(Vector3(-0.55f, 0.75f, 0.2f)), glm::normalize(Vector3(0.1f, 0.215f, 0.95f)), true};
    const auto atLeast = [&](float y) { return Vector3(towardsSun.x, std::max(towardsSun.y, y), towardsSun.z); };
    // With the sun below the horizon, the disc still keeps a height of 0.045 before normalisation,
    // and the light 0.43 plus the share of the axis.
    return {glm::normalize(atLeast(0.18f) + Vector3(0, 0.25f, 0) + 0.55f * axis), glm::normalize(atLeast(0.045f)),
            false};
}

}  // namespace tessary::engine
