// A mesh for each lantern, of several effects at once.
#pragma shader LanternMeshes
#pragma property _InstanceIndex float 0
#pragma pass
#pragma state culling Off
#pragma keywords _ INSTANCING_ON
#pragma vertex
layout(std430, binding = 0) readonly buffer attributeBuffer { vec4 lanterns[]; };
uniform mat4 quarn_MatrixVP;
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2 // until the engine knows how many there are
#endif
struct Instance
{
    mat4 quarn_ObjectToWorldArray;
    float _InstanceIndex;
};
layout(std140) uniform QuarnInstancing_PerDraw0
{
    Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE];
};
uniform vec4 instancingConstants;
#define INSTANCE instances[floatBitsToInt(instancingConstants.w) + gl_InstanceID / 64]
#define TO_WORLD INSTANCE.quarn_ObjectToWorldArray
#define INDEX INSTANCE._InstanceIndex
#else
uniform mat4 quarn_ObjectToWorld;
uniform float _InstanceIndex;
#define TO_WORLD quarn_ObjectToWorld
#define INDEX _InstanceIndex
#endif
in vec3 in_POSITION0;
void main()
{
    vec4 lantern = lanterns[floatBitsToUint(INDEX) * 64u + uint(gl_InstanceID) % 64u];
    gl_Position = quarn_MatrixVP * TO_WORLD * vec4(lantern.xyz + in_POSITION0, 1);
}
#pragma fragment
out vec4 color;
void main()
{
    color = vec4(1);
}
