// Solid things and glass, alone, in batches or as instances, in the light of what is around.
#pragma shader Seen
#pragma property _Color color 1 1 1 1
#pragma property _MainTex texture white
#pragma property _DestBlend float 0
#pragma property _ZWrite float 1
#pragma property _ZTest float 4
#pragma property _Culling float 2
#pragma state srcBlend One destBlend [_DestBlend] srcBlendAlpha One destBlendAlpha [_DestBlend]
#pragma state zWrite [_ZWrite] zTest [_ZTest] culling [_Culling]
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2 // until the engine knows how many there are
#endif
struct Instance
{
    mat4 quarn_ObjectToWorldArray, quarn_WorldToObjectArray;
    vec4 quarn_SHArArray, quarn_SHAgArray, quarn_SHAbArray, _Color;
};
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
#define INSTANCE instances[gl_InstanceID + quarn_BaseInstanceID]
#define TO_WORLD INSTANCE.quarn_ObjectToWorldArray
#define TO_OBJECT INSTANCE.quarn_WorldToObjectArray
#define RED_AROUND INSTANCE.quarn_SHArArray
#define GREEN_AROUND INSTANCE.quarn_SHAgArray
#define BLUE_AROUND INSTANCE.quarn_SHAbArray
#define COLOR INSTANCE._Color
#else
layout(std140) uniform QuarnPerDraw
{
    mat4 quarn_ObjectToWorld, quarn_WorldToObject;
    vec4 quarn_LODFade, quarn_WorldTransformParams;
    vec4 quarn_SHAr, quarn_SHAg, quarn_SHAb, quarn_SHBr, quarn_SHBg, quarn_SHBb, quarn_SHC;
};
layout(std140) uniform QuarnPerMaterial
{
    vec4 _Color;
};
#define TO_WORLD quarn_ObjectToWorld
#define TO_OBJECT quarn_WorldToObject
#define RED_AROUND quarn_SHAr
#define GREEN_AROUND quarn_SHAg
#define BLUE_AROUND quarn_SHAb
#define COLOR _Color
#endif
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma keywords _ INSTANCING_ON
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
out vec4 tint;
void main()
{
    gl_Position = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0, 1));
    vec4 n = vec4(normalize(in_NORMAL0 * mat3(TO_OBJECT)), 1);
    vec3 light = vec3(dot(RED_AROUND, n), dot(GREEN_AROUND, n), dot(BLUE_AROUND, n)) + 0.5 + 0.4 * n.y - 0.2 * n.x;
    tint = vec4(COLOR.rgb * light * COLOR.a, COLOR.a);
}
#pragma fragment
uniform sampler2D _MainTex;
in vec4 tint;
out vec4 color;
void main() { color = tint * texture(_MainTex, vec2(0.5)); }
#pragma pass
#pragma tag LIGHTMODE SHADOWCASTER
#pragma keywords _ INSTANCING_ON
#pragma state srcBlend One destBlend Zero srcBlendAlpha One destBlendAlpha Zero zWrite On
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0, 1)); }
#pragma fragment
out vec4 color;
void main() { color = vec4(gl_FragCoord.z); }
