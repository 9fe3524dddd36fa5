// Stands in front of every shader. A file holds all stages of one program, between #ifdef VERTEX, FRAGMENT or KERNEL.
// Colours are squared, light is added up, and the root is taken at the very end.

// The same as FrameValues in src/display/world/frame.h.
layout(std140, binding = 0) uniform Frame {
    mat4 worldToClip, clipToWorld, worldToShadow;
    vec4 eye, eyeRight, eyeUp;
    vec4 towardsLight, towardsDisc;  // the disc is the sun, or with w = 1 the moon
    vec4 sunLight, skyLight, groundLight, horizon, zenith, glow;
    float time, fogPerMetre, stars;
    vec4 lampPlaces[8], lampLights[8];  // w of a place: one over the squared range; an unused light is black
};
// The same as GroundValues in src/display/world/ground_painter.cpp.
layout(std140, binding = 1) uniform Ground {
    vec4 paintedArea;  // the corner, and one over the size
    float groundLevel, hillCount;
    vec4 hills[64];
};
layout(binding = 0) uniform sampler2DShadow shadowMap;
layout(binding = 1) uniform sampler2D groundPaint;

#ifdef VERTEX
#define PASSED out
#else
#define PASSED in
#endif
#ifdef FRAGMENT
out vec4 pixel;
#endif

const vec3 leaf = vec3(.588, .780, .400), fern = vec3(.298, .561, .420), sand = vec3(.937, .812, .639);
const vec3 honey = vec3(.973, .769, .325), night = vec3(.184, .227, .400), cream = vec3(1, .953, .871);
const vec3 up = vec3(0, 1, 0);

// From 0 to 1, without a sine, which differs between drivers for large numbers.
float Chance(vec3 p) {
    p = fract(p * .1031);
    p += dot(p, p.zyx + 31.32);
    return fract((p.x + p.y) * p.z);
}

vec3 FogColor(vec3 view) {
    float g = max(dot(normalize(view.xz + 1e-5), normalize(towardsDisc.xz + 1e-5)), 0.);
    g *= g;
    return horizon.rgb + glow.rgb * (g * g);
}

vec4 Fog(vec3 p) {
    vec3 view = p - eye.xyz;
    return vec4(FogColor(view), 1. - exp(-dot(view, view) * fogPerMetre * fogPerMetre));
}

vec3 Ambient(vec3 n) { return mix(groundLight.rgb, skyLight.rgb, n.y * .5 + .5); }

vec3 LampLight(vec3 p, vec3 n) {
    vec3 sum = vec3(0);
    for (int i = 0; i < lampLights.length(); ++i) {
        vec3 way = lampPlaces[i].xyz - p;
        float reach = max(0., 1. - dot(way, way) * lampPlaces[i].w);
        sum += lampLights[i].rgb * (reach * reach * (.55 + .45 * dot(n, normalize(way + 1e-4))));
    }
    return sum / (1. + .15 * sum.r);  // two lamps side by side do not burn the colours out
}

// The light wraps around a little, which makes shapes soft.
float Sunward(vec3 n) { return clamp((dot(n, towardsLight.xyz) + .4) / 1.4, 0., 1.); }

vec3 ShadowPlace(vec3 p) { return (worldToShadow * vec4(p, 1)).xyz * .5 + .5; }

// Shadows fade out towards the rim of their map.
float WithinShadowMap(float sunlit, vec3 place) {
    vec3 fromMiddle = abs(place - .5) * 2.;
    return mix(sunlit, 1., smoothstep(.85, 1., max(fromMiddle.x, max(fromMiddle.y, fromMiddle.z))));
}

float SoftlySunlit(vec3 place) {
#if defined(SHADOWED) || defined(YIELDING)
    const vec3 a = vec3(1., .4, 0) / 1024., b = vec3(-.4, 1., 0) / 1024.;
    float sum = textureLod(shadowMap, place + a, 0.) + textureLod(shadowMap, place - a, 0.) +
                textureLod(shadowMap, place + b, 0.) + textureLod(shadowMap, place - b, 0.);
    return WithinShadowMap(sum * .25, place);
#else
    return 1.;
#endif
}

float Patches(vec2 p) {
    return .5 + .25 * sin(p.x * .13 + 1.7 * sin(p.y * .09)) + .25 * sin(p.y * .17 + 1.3 * sin(p.x * .11 + 2.));
}

// Not yet squared.
vec3 MeadowColor(vec2 p) {
    float k = Patches(p);
    return mix(mix(leaf, fern, .04 + .5 * k * k), honey, .05 + .16 * (1. - k));
}
vec3 Darkened(vec3 meadow, float darkness) { return mix(meadow, mix(fern, night, .42), darkness); }

// The distance to the middle of a path in metres, the darkness, and x and z of the normal.
vec4 PaintAt(vec2 p) {
    return textureLod(groundPaint, (p - paintedArea.xy) * paintedArea.zw, 0.) * vec4(4, 1, 2, 2) - vec4(0, 0, 1, 1);
}

// The slope along x, the height, the slope along z.
vec3 GroundAt(vec2 p) {
    vec3 sum = vec3(0, groundLevel, 0);
    for (int i = 0; i < int(hillCount); ++i) {
        vec2 way = (p - hills[i].xy) / hills[i].z;
        float inside = max(1. - dot(way, way), 0.);
        sum += hills[i].w * inside * vec3(-4. * way.x / hills[i].z, inside, -4. * way.y / hills[i].z);
    }
    return sum;
}

// From -1 to 1: gusts that run over the land.
float Wind(vec2 p) { return sin(time * 1.6 + p.x * .35 + p.y * .22) * (.65 + .35 * sin(time * .5 + p.y * .13)); }

// Each clump of grass vanishes at a distance of its own, so that a meadow thins out without an edge.
float GrassReach(vec3 root, float drawDistance) { return drawDistance * mix(.55, 1., Chance(root.zyx * 91.7)); }
