// Instances that have nothing of their own but their place, and the light there. Their texture is the material's.
#pragma shader Cone
#pragma property _MainTex texture black
#pragma keywords _ INSTANCING_ON
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
out vec3 tint;
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2
#endif
struct Instance
{
    mat4 quarn_ObjectToWorldArray;
    vec4 quarn_SHArArray, quarn_SHAgArray, quarn_SHAbArray;
};
layout(std140) uniform QuarnInstancing_PerDraw0
{
    Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE];
};
uniform int quarn_BaseInstanceID;
#define INSTANCE instances[gl_InstanceID + quarn_BaseInstanceID]
void main()
{
    gl_Position = quarn_MatrixVP * (INSTANCE.quarn_ObjectToWorldArray * vec4(in_POSITION0, 1));
    vec3 light = vec3(INSTANCE.quarn_SHArArray.w, INSTANCE.quarn_SHAgArray.w, INSTANCE.quarn_SHAbArray.w);
    tint = vec3(in_POSITION0.y, 0.5, 1.0 - in_POSITION0.y) * light * 6.0;
}
#else
uniform mat4 quarn_ObjectToWorld;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    tint = vec3(1, 0, 0);
}
#endif
#pragma fragment
uniform sampler2D _MainTex;
in vec3 tint;
out vec4 color;
void main() { color = vec4(tint + texture(_MainTex, vec2(0.5)).rgb, 1); }
