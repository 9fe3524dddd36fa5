// One triangle behind everything. Variants: PLAIN, STARRY.
PASSED vec3 view;

#ifdef VERTEX
void main() {
    gl_Position = vec4((gl_VertexID & 1) * 4 - 1, (gl_VertexID >> 1) * 4 - 1, 1, 1);
    view = (clipToWorld * vec4(gl_Position.xy, 0, 1)).xyz;
}
#endif

#ifdef FRAGMENT
#ifdef STARRY
float Star(vec3 d) {
    vec3 within = fract(d * 110.) - .5;
    float k = Chance(floor(d * 110.));
    float twinkle = .6 + .4 * abs(fract(time * .3 + k * 977.) * 2. - 1.);
    return step(.965, k) * smoothstep(.07, 0., dot(within, within)) * smoothstep(.03, .3, d.y) * twinkle;
}

float Crater(vec3 fromMoon, vec3 middle, float radius) {
    return smoothstep(radius, radius * .8, distance(fromMoon.xy, middle.xy));
}
#endif

void main() {
    vec3 d = normalize(view), fromDisc = d - towardsDisc.xyz;
    vec3 color = mix(FogColor(d), zenith.rgb, 1. - exp(-3.6 * max(d.y, 0.)));
    float apart = dot(fromDisc, fromDisc);
    vec3 disc = vec3(1, .93, .78);
#ifdef STARRY
    color += vec3(.9, .9, 1) * (stars * Star(d));
    disc *= 1. - .13 * towardsDisc.w * (Crater(fromDisc, vec3(.014, .013, 0), .011) +
        Crater(fromDisc, vec3(-.017, -.004, 0), .008) + Crater(fromDisc, vec3(.005, -.021, 0), .006));
#endif
    float isShown = min(length(sunLight.rgb) * 5., 1.);  // the two change places while neither shines
    color += (glow.rgb * .6 / (1. + apart * 30.) + disc * .12 / (1. + apart * apart * 6e4)) * isShown * smoothstep(0., .1, d.y);
    pixel = vec4(sqrt(mix(color, disc, isShown * smoothstep(.00196, .00184, apart))), 1);
}
#endif
