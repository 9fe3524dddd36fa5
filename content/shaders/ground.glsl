// Square patches of the terrain, lifted onto the hills here. Variants: SHADOWED, PLAIN.
PASSED vec2 place;
PASSED vec3 meadow, shaded, shadowPlace;
PASSED float sunward;
PASSED vec4 fog;

#ifdef VERTEX
layout(location = 0) in vec3 inPatch;  // x and z from 0 to 1; y is -1 on the skirt that hides cracks between patches
layout(location = 1) in vec3 cornerAndSize;

void main() {
    place = cornerAndSize.xy + inPatch.xz * cornerAndSize.z;
    vec3 ground = GroundAt(place);
    vec3 p = vec3(place.x, ground.y + inPatch.y * cornerAndSize.z * .02, place.y);
    vec3 n = normalize(vec3(-ground.x, 1, -ground.z));
    meadow = mix(MeadowColor(place), fern, smoothstep(.97, .8, n.y) * .6);
    shaded = Ambient(n) + LampLight(p, n);
    sunward = Sunward(n);
    fog = Fog(p);
    shadowPlace = ShadowPlace(p + n * .06);
    gl_Position = worldToClip * vec4(p, 1);
}
#endif

#ifdef FRAGMENT
// From -1 to 1, smooth, and cheaper than a sine.
vec2 Wave(vec2 x) {
    x = abs(fract(x) * 2. - 1.);
    return x * x * (6. - 4. * x) - 1.;
}

void main() {
    vec4 paint = PaintAt(place);
    vec2 broad = Wave(place * .23 + place.yx * vec2(.11, -.13));
    vec2 fine = Wave(place * .71 + broad.yx * .3);
    float toPath = paint.x + .1 * broad.x * broad.y + .035 * (fine.x + fine.y);
    vec3 path = sand * mix(vec3(.975), vec3(.93, .91, .87), smoothstep(.55, 1.2, toPath + .12 * fine.x * fine.y));
    path *= 1. + .012 * fine.x * broad.y;
    vec3 color = mix(path * (1. - .3 * paint.y), Darkened(meadow, paint.y), smoothstep(1.05, 1.35, toPath));
    color *= color * (shaded + sunLight.rgb * (sunward * SoftlySunlit(shadowPlace)));
    pixel = vec4(sqrt(mix(color, fog.rgb, fog.a)), 1);
}
#endif
