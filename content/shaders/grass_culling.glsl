// Appends the clumps of one run of cells that are in view and near enough.
#ifdef KERNEL
layout(local_size_x = 64) in;
layout(std430) readonly buffer _AllInstancesPosWSBuffer { float roots[]; };
layout(std430) writeonly buffer _VisibleInstancesOnlyPosWSIDBuffer { uint visible[]; };
layout(std430) buffer _Count { uint count; };
uniform mat4 _VPMatrix;
uniform float _MaxDrawDistance, _StartOffset, _EndOffset;

void main() {
    uint i = uint(_StartOffset) + gl_GlobalInvocationID.x;
    if (i >= uint(_EndOffset)) return;
    vec3 root = vec3(roots[3 * i], roots[3 * i + 1], roots[3 * i + 2]);
    vec4 clip = _VPMatrix * vec4(root + up * .2, 1);
    if (clip.w > 0. && all(lessThan(abs(clip.xy), vec2(clip.w + .6))) &&
        distance(root, eye.xyz) < GrassReach(root, _MaxDrawDistance))
        visible[atomicAdd(count, 1u)] = i;
}
#endif
