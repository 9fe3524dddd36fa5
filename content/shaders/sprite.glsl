// Particles, the glow of lamps and the dark discs under bodies, with their alpha multiplied in.
PASSED vec2 within;
PASSED vec4 color;
flat PASSED int shape;
const int Star = 0, Glow = 1, Dot = 2, Ring = 3, GroundDisc = 4;  // ParticleShape, and one more

#ifdef VERTEX
layout(location = 0) in vec4 placeAndRadius;
layout(location = 1) in vec4 spriteColor;
layout(location = 2) in vec2 shapeAndTurn;

void main() {
    within = vec2(gl_VertexID & 1, gl_VertexID >> 1) * 2. - 1.;
    shape = int(shapeAndTurn.x);
    float c = cos(shapeAndTurn.y), s = sin(shapeAndTurn.y);
    vec2 q = mat2(c, s, -s, c) * within * placeAndRadius.w;
    vec3 p = placeAndRadius.xyz;
    if (shape >= Ring) {
        vec3 ground = GroundAt(p.xz);
        p += vec3(q.x, abs(p.y - ground.y) < 1. ? dot(ground.xz, q) : 0., q.y);
    } else {
        p += eyeRight.xyz * q.x + eyeUp.xyz * q.y;
    }
    color = vec4(spriteColor.rgb, spriteColor.a * (1. - .8 * Fog(p).a));
    if (shape == Dot) color.rgb *= sqrt(min(Ambient(up) + LampLight(p, up) + sunLight.rgb, 1.));
    if (shape == Glow) color.a *= smoothstep(1., 5., distance(eye.xyz, p));  // a near one would blind the player
    // Towards the eye, so that neither the ground nor the lamp itself cuts into it.
    p += normalize(eye.xyz - p) * min(placeAndRadius.w * (shape >= Ring ? .15 : .5), .6);
    gl_Position = worldToClip * vec4(p, 1);
}
#endif

#ifdef FRAGMENT
void main() {
    float r = length(within), soft = smoothstep(1., 0., r), alpha = soft;
    vec3 tint = color.rgb;
    if (shape == Star) {
        float edge = (abs(within.x * within.y) * 14. + r * r) * 1.1 + .25 * r;
        alpha = smoothstep(1., .82, edge);
        tint = mix(cream, tint, smoothstep(.2, .45, edge));
    } else if (shape == Glow) {
        alpha = .7 * soft * soft + .3 * smoothstep(.3, .1, r);
    } else if (shape == Dot) {
        alpha = smoothstep(1., .9, r);
    } else if (shape == Ring) {
        alpha = smoothstep(.05, .02, abs(r - .9)) + .35 * smoothstep(.5, .9, r) * step(r, .86);
    }
    alpha = min(alpha, 1.) * color.a;
    pixel = vec4(tint * alpha, shape == Glow ? alpha * .2 : alpha);  // a glow mostly adds its light
}
#endif
