// Smooths the edges of a finished picture: it mixes two samples that lie along the edge.
layout(binding = 0) uniform sampler2D picture;

#ifdef VERTEX
void main() { gl_Position = vec4((gl_VertexID & 1) * 4 - 1, (gl_VertexID >> 1) * 4 - 1, 0, 1); }
#endif

#ifdef FRAGMENT
vec3 ColorAt(vec2 p) { return textureLod(picture, p / textureSize(picture, 0), 0.).rgb; }

void main() {
    vec2 p = gl_FragCoord.xy;
    // The four corners of the pixel. Green is most of the brightness.
    float a = ColorAt(p + vec2(-.5, -.5)).g, b = ColorAt(p + vec2(.5, -.5)).g;
    float c = ColorAt(p + vec2(-.5, .5)).g, d = ColorAt(p + vec2(.5, .5)).g;
    vec2 along = vec2(a + b - c - d, b + d - a - c);  // at right angles to the slope of the brightness
    along *= .6 / max(length(along), .25);            // shorter at low contrast, so that fine patterns stay sharp
    pixel = vec4(mix(ColorAt(p - along), ColorAt(p + along), .5), 1);
}
#endif
