// Squares whose places lie in a buffer: of an effect in a batch, with four corners each.
#pragma shader Lanterns
#pragma property _InstanceIndex float 0
#pragma property _Culling float 0
#pragma property _Picture texture white
#pragma pass
#pragma state culling [_Culling]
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
uniform float quarn_BaseInstanceID; // of an effect that is drawn by itself
#define INSTANCE instances[int(quarn_BaseInstanceID) + gl_VertexID / 256]
#define TO_WORLD INSTANCE.quarn_ObjectToWorldArray
#define INDEX INSTANCE._InstanceIndex
#else
uniform mat4 quarn_ObjectToWorld;
uniform float _InstanceIndex;
#define TO_WORLD quarn_ObjectToWorld
#define INDEX _InstanceIndex
#endif
out vec4 light;
void main()
{
    vec4 lantern = lanterns[floatBitsToUint(INDEX) * 64u + uint(gl_VertexID) / 4u % 64u];
    int i = gl_VertexID % 4;
    vec2 corner = 0.75 * vec2(i & 1, i >> 1);
    light = vec4(lantern.w, lantern.x / 8.0, lantern.y / 8.0, 1);
    gl_Position = quarn_MatrixVP * TO_WORLD * vec4(lantern.xyz + vec3(corner, 0), 1);
}
#pragma fragment
uniform sampler2D _Picture;
in vec4 light;
out vec4 color;
void main()
{
    color = light * texture(_Picture, vec2(0));
}
