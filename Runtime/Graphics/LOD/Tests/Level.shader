// A level of detail, alone or among instances.
#pragma shader Level
#pragma property _Color color 1 1 1 1
#pragma state culling Off
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2 // until the engine knows how many there are
#endif
struct Instance
{
    mat4 quarn_ObjectToWorldArray;
    vec4 _Color;
    vec2 quarn_LODFadeArray;
};
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
#define INSTANCE instances[gl_InstanceID + quarn_BaseInstanceID]
#define TO_WORLD INSTANCE.quarn_ObjectToWorldArray
#define COLOR INSTANCE._Color
#define FADE INSTANCE.quarn_LODFadeArray.x
#else
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _Color, quarn_LODFade;
#define TO_WORLD quarn_ObjectToWorld
#define COLOR _Color
#define FADE quarn_LODFade.x
#endif
#pragma pass
#pragma keywords _ LOD_FADE_CROSSFADE
#pragma keywords _ INSTANCING_ON
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
out vec4 tint;
flat out float fade;
void main()
{
    gl_Position = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0, 1));
    tint = COLOR;
    fade = FADE;
}
#pragma fragment
#pragma include Fade.glsl
in vec4 tint;
flat in float fade;
out vec4 color;
void main()
{
    leaveOutFaded(fade);
    color = tint;
}
