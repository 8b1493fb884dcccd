// A tint that everybody shares, and a picture. The second pass adds light.
#pragma shader Commands
#pragma property _Color color 1 1 1 1
#extension GL_ARB_explicit_attrib_location : require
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
out vec4 tint;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0, 1));
    tint = COLOR;
    uv = in_POSITION0.xy + 0.5;
}
#pragma fragment
uniform sampler2D _Seen;
uniform vec4 _Tint;
in vec4 tint;
in vec2 uv;
layout(location = 0) out vec4 color;
layout(location = 1) out vec4 second; // of two targets
void main() { second = color = tint * _Tint * texture(_Seen, uv); }
#pragma pass
#pragma keywords _ INSTANCING_ON
#pragma state srcBlend One destBlend One zWrite Off
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0, 1)); }
#pragma fragment
layout(location = 0) out vec4 color;
layout(location = 1) out vec4 second;
void main() { second = color = vec4(0, 0.25, 0, 0.25); }
