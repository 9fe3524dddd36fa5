// The parts of bodies and things. Variants: SHADOWED, PLAIN, YIELDING (dissolves near the eye), OUTLINE, CASTER (into
// the shadow map), WATER, CLOUD.
#ifndef CASTER
PASSED vec3 place, normal, shaded, sunny, shadowPlace;
PASSED vec4 fog;
#endif
#ifdef YIELDING
flat PASSED float drawnShare;
#endif
flat PASSED float leafDrift;

#ifdef VERTEX
layout(location = 0) in vec3 stretched;  // ShapeVertex
layout(location = 1) in vec3 rounded;
layout(location = 2) in vec3 vertexNormal;
layout(location = 3) in vec2 glintAndShade;
layout(location = 4) in mat3x4 rows;  // ShapePainter::Instance
layout(location = 7) in vec3 halfSize;
layout(location = 8) in float edgeRadius;
layout(location = 9) in vec4 colorAndGlow;
layout(location = 10) in vec3 feetGradientSway;
layout(location = 11) in vec2 presenceAndDrift;
layout(location = 12) in mat4x3 shades;  // what the two shades, the highlight and the outline add to the colour

void main() {
    vec3 middle = vec3(rows[0].w, rows[1].w, rows[2].w);
    vec3 p = vec4(stretched * halfSize + rounded * edgeRadius, 1) * rows;
    float aboveFeet = p.y - feetGradientSway.x;
    p.xz += vec2(.8, .5) * (Wind(middle.xz) * feetGradientSway.z * aboveFeet);
#ifdef CASTER
    gl_Position = worldToShadow * vec4(p, 1);
#else
    vec3 n = normalize(vec4(edgeRadius > 0. ? vertexNormal : vertexNormal / halfSize, 0) * rows);
#ifdef OUTLINE
    const vec4 shading = vec4(0, 0, 0, 1);
#else
    float lit = dot(n, towardsLight.xyz), second = smoothstep(-.3, -1., lit);
    // A narrow spot, because a wide one looks bald. With the normal, uneven hair would have several.
    float gloss = smoothstep(.97, 1., dot(normalize(p - middle), towardsLight.xyz));
    vec4 shading = vec4(smoothstep(.3, -.3, lit) - second, second, .5 * gloss, 0);
#endif
    vec3 color = mix((colorAndGlow.rgb + shades * shading) * glintAndShade.y, cream * cream, glintAndShade.x);
    color *= 1. + feetGradientSway.y * (p.y - middle.y) / length(halfSize);
    fog = Fog(p);
#ifdef CLOUD
    n = normalize(n + up * .9);
    fog.a *= .42;
#endif
    float open = mix(.62, 1., smoothstep(-.05, .55, aboveFeet));
    float glowing = colorAndGlow.a + .25 * glintAndShade.x;
    shaded = color * (Ambient(n) * open + LampLight(p, n) * max(1. - glowing, 0.) + glowing);
    sunny = color * sunLight.rgb;
#ifdef OUTLINE
    p += n * (distance(p, eye.xyz) * .0016);
    shaded = mix(color * color, vec3(.05, .03, .06), .35) * (skyLight.rgb + sunLight.rgb * .3) * .55;
#endif
#ifdef YIELDING
    drawnShare = presenceAndDrift.x;
#endif
    leafDrift = presenceAndDrift.y;
    place = p;
    normal = n;
    shadowPlace = ShadowPlace(p + n * .09);
    gl_Position = worldToClip * vec4(p, 1);
#endif
}
#endif

#ifdef FRAGMENT
#if defined(CASTER)
void main() {}

#elif defined(OUTLINE)
void main() { pixel = vec4(sqrt(mix(shaded, fog.rgb, fog.a)), 1); }

#elif defined(WATER)
void main() {
    float depth = place.y - GroundAt(place.xz).y;
    vec2 p = place.xz;
    float ripple = sin(p.x * 1.9 + time * 1.1 + 1.6 * sin(p.y * 1.3 + time * .6)) *
                   sin(p.y * 2.3 - time * .8 + 1.4 * sin(p.x * 1.1));
    vec3 mirrored = reflect(normalize(place - eye.xyz), normalize(up + vec3(.02, 0, .02) * ripple));
    vec3 sky = mix(FogColor(mirrored), zenith.rgb, 1. - exp(-3.6 * max(mirrored.y, 0.) - .7));
    vec3 lit = shaded + sunny * Sunward(up);
    vec3 color = mix(lit * mix(vec3(.9, 1, .9), vec3(.34, .62, .8), smoothstep(0., .7, depth)), sky, .3);
    float foam = smoothstep(.05, .03, depth + .015 * sin(time * 1.3 + p.x + p.y)) + .45 * smoothstep(.86, .93, ripple);
    color = mix(color, vec3(lit.b), min(foam, 1.) * .8);
    pixel = vec4(sqrt(mix(color, fog.rgb, fog.a)), 1);
}

#else
void main() {
#ifdef YIELDING
    // An even pattern of holes, which unlike blending needs no sorting.
    if (drawnShare <= fract(dot(floor(gl_FragCoord.xy), vec2(.754878, .56984)))) discard;
#endif
    vec3 n = normalize(normal), toEye = normalize(eye.xyz - place);
    float sun = Sunward(n) * SoftlySunlit(shadowPlace);
    vec3 color = shaded + sunny * sun;
#ifndef CLOUD
    // Leaves in a grid of three dimensions, which show where they meet the surface.
    vec3 leaves = (place + vec3(.8, 0, .5) * (leafDrift * 2.)) * mat3(2.8, 2.1, 0, -3.9, 5.2, 0, 0, 1.5, 6);
    leaves.x += .5 * (floor(leaves.y) + floor(leaves.z));
    color *= 1. + .14 * smoothstep(.5, .4, length(fract(leaves) - .5)) * min(leafDrift * 50., 1.);
    float rim = 1. - max(dot(n, toEye), 0.);
    color += 1.6 * rim * rim * rim * (skyLight.rgb * color + sunLight.rgb * (sun * .6 * max(-dot(toEye, towardsLight.xyz), 0.)));
#endif
    pixel = vec4(sqrt(mix(color, fog.rgb, fog.a)), 1);
}
#endif
#endif
