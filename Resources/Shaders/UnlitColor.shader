// Surfaces of one colour, whatever shines on them. Each instance may have its own.
#pragma shader Unlit/Color
#pragma property _Color color 1 1 1 1
#pragma tag RENDERTYPE Opaque
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma keywords _ INSTANCING_ON
#pragma pass
#pragma vertex
#pragma include StereoVertex.glsl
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
#define INSTANCE instances[INSTANCE_ID + quarn_BaseInstanceID]
#define TO_WORLD INSTANCE.quarn_ObjectToWorldArray
#define COLOR INSTANCE._Color
#else
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _Color;
#define TO_WORLD quarn_ObjectToWorld
#define COLOR _Color
#endif
in vec3 in_POSITION0;
flat out vec3 tint;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0, 1));
    tint = COLOR.rgb;
}
#pragma fragment
#pragma include Fog.glsl
flat in vec3 tint;
out vec4 color;
void main()
{
    color = vec4(inFog(tint), 1);
}
