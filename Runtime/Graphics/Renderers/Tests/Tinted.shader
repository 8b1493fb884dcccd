// A colour and a texture, of the material or the renderer, times the colour of the vertices.
#pragma shader Tinted
#pragma property _Color color 1 1 1 1
#pragma property _MainTex texture white
#pragma state culling Off
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2 // until the engine knows how many there are
#endif
struct Instance
{
    mat4 quarn_ObjectToWorldArray;
    vec4 _Color;
};
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
#define TO_WORLD instances[gl_InstanceID + quarn_BaseInstanceID].quarn_ObjectToWorldArray
#define COLOR instances[gl_InstanceID + quarn_BaseInstanceID]._Color
#else
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _Color;
#define TO_WORLD quarn_ObjectToWorld
#define COLOR _Color
#endif
#pragma pass
#pragma keywords _ INSTANCING_ON
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
out vec4 tint;
void main()
{
    gl_Position = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0, 1));
    tint = in_COLOR0 * COLOR;
}
#pragma fragment
uniform sampler2D _MainTex;
in vec4 tint;
out vec4 color;
void main()
{
    color = vec4(tint.rgb * texture(_MainTex, vec2(0.5)).rgb, 1);
}
