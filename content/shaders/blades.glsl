// Single blades of grass, each with a matrix of its own.
PASSED vec3 color;

#ifdef VERTEX
layout(location = 0) in vec3 inBlade;
layout(std430) readonly buffer _PerInstanceData { mat4 bladeToWorld[]; };
uniform float receiveShadows;

void main() {
    // The matrix names the middle of the blade.
    vec3 p = (bladeToWorld[gl_InstanceID] * vec4(inBlade.x * .24, inBlade.y - .5, 0, 1)).xyz;
    p.xz += vec2(.8, .5) * (Wind(p.xz) * .06 * inBlade.y);
#ifdef CASTER
    gl_Position = worldToShadow * vec4(p, 1);
#else
    vec3 own = MeadowColor(p.xz), shadowPlace = ShadowPlace(p + up * .12);
    float sunlit = mix(1., WithinShadowMap(textureLod(shadowMap, shadowPlace, 0.), shadowPlace), receiveShadows);
    own *= own * (1. + .15 * inBlade.y) * (Ambient(up) + LampLight(p, up) + sunLight.rgb * (Sunward(up) * sunlit));
    vec4 fog = Fog(p);
    color = sqrt(mix(own, fog.rgb, fog.a));
    gl_Position = worldToClip * vec4(p, 1);
#endif
}
#endif

#ifdef FRAGMENT
void main() { pixel = vec4(color, 1); }
#endif
