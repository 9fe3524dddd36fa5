// The clumps that the culling kernel has left. Roots have the colour of the ground, so that they grow out of it.
PASSED vec3 color;

#ifdef VERTEX
layout(location = 0) in vec3 inClump;
layout(std430) readonly buffer _AllInstancesTransformBuffer { float roots[]; };
layout(std430) readonly buffer _VisibleInstanceOnlyTransformIDBuffer { uint visible[]; };
uniform float _MaxDrawDistance;

void main() {
    uint i = visible[gl_InstanceID];
    vec3 root = vec3(roots[3 * i], roots[3 * i + 1], roots[3 * i + 2]), view = root - eye.xyz;
    vec4 paint = PaintAt(root.xz);
    float turn = Chance(root * 73.1) * 6.2832, vigour = fract(turn * 17.3), tip = inClump.y / .6;
    float away = length(view), reach = GrassReach(root, _MaxDrawDistance);
    float size = smoothstep(reach, reach * .82, away) * smoothstep(1.5, 3.5, away);

    float wind = Wind(root.xz);
    vec2 along = vec2(cos(turn), sin(turn));
    vec2 aside = along * (inClump.x - .3) * (.24 + .1 * tip) + vec2(-along.y, along.x) * tip * tip * (.06 + .14 * vigour);
    aside += vec2(.8, .5) * ((wind * .6 + sin(time * 2.7 + turn) * .25) * .09 * tip * tip);
    vec3 p = root + vec3(aside.x, inClump.y * (.3 + .34 * vigour) - .02, aside.y) * size;
#ifdef CASTER
    gl_Position = worldToShadow * vec4(p, 1);
#else
    vec3 n = normalize(vec3(paint.z, 1, paint.w)), ground = Darkened(MeadowColor(root.xz), paint.y);
    ground *= ground;
    vec3 own = mix(ground * .92, ground * (1.1 + .14 * vigour + .04 * wind) + vec3(.04, .03, 0) * vigour, tip);
    vec3 shadowPlace = ShadowPlace(root + up * .12);
    float sunlit = WithinShadowMap(textureLod(shadowMap, shadowPlace, 0.), shadowPlace);
    float through = max(dot(view, towardsLight.xyz) / away, 0.);
    float sun = Sunward(normalize(n + vec3(along.x, 0, along.y) * .2)) + tip * .25 * through * through * through;
    vec4 fog = Fog(root);
    color = sqrt(mix(own * (Ambient(n) + LampLight(p, n) + sunLight.rgb * (sun * sunlit)), fog.rgb, fog.a));
    gl_Position = worldToClip * vec4(p, 1);
#endif
}
#endif

#ifdef FRAGMENT
void main() { pixel = vec4(color, 1); }
#endif
