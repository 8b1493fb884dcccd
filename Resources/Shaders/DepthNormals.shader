// How far surfaces are from the camera, and how they are turned. Only those whose shader has one of these tags are in it.
// A "Cutout" has holes where the alpha of its _MainTex is below its _Cutoff.
#pragma shader Hidden/Internal-DepthNormals
#pragma tag RENDERTYPE Opaque
#pragma alternative RENDERTYPE Cutout culling Off
#pragma alternative RENDERTYPE Tree culling Off
#pragma alternative RENDERTYPE TerrainDetail
#pragma alternative RENDERTYPE Grass culling Off
#pragma alternative RENDERTYPE GrassBillboard culling Off
#pragma keywords _ _ALPHATEST_ON
#pragma keywords _ INSTANCING_ON
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#if defined(TerrainDetail) || defined(Grass) || defined(GrassBillboard)
#define TERRAIN_DETAILS
#endif
#ifdef GrassBillboard
#define DETAIL_BILLBOARDS
#endif
#pragma pass
#pragma vertex
#ifdef Tree
#pragma include TreeVertex.glsl
in vec3 in_NORMAL0;
in vec2 in_TEXCOORD0;
vec3 getNormal() { return getNormal(in_NORMAL0); }
vec2 getUV() { return in_TEXCOORD0; }
#elif defined(TERRAIN_DETAILS)
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
#pragma include DetailVertex.glsl
vec4 getPlace() { return quarn_ObjectToWorld * vec4(getPosition(), 1); }
#else
#pragma include StereoVertex.glsl
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2 // until the engine knows how many there are
#endif
struct Instance
{
    mat4 quarn_ObjectToWorldArray, quarn_WorldToObjectArray;
};
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
#define TO_WORLD instances[INSTANCE_ID + quarn_BaseInstanceID].quarn_ObjectToWorldArray
#define TO_OBJECT instances[INSTANCE_ID + quarn_BaseInstanceID].quarn_WorldToObjectArray
#else
uniform mat4 quarn_ObjectToWorld, quarn_WorldToObject;
#define TO_WORLD quarn_ObjectToWorld
#define TO_OBJECT quarn_WorldToObject
#endif
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0;
vec4 getPlace() { return TO_WORLD * vec4(in_POSITION0, 1); }
vec3 getNormal() { return in_NORMAL0 * mat3(TO_OBJECT); }
vec2 getUV() { return in_TEXCOORD0; }
#endif
#ifdef EYE
#define TO_VIEW quarn_StereoMatrixV[EYE]
#else
uniform mat4 quarn_MatrixV;
#define TO_VIEW quarn_MatrixV
#endif
uniform vec4 _ProjectionParams;
out vec3 normal;
out float depth;
out vec2 uv;
void main()
{
    SELECT_EYE
    vec4 place = getPlace();
    gl_Position = quarn_MatrixVP * place;
    normal = mat3(TO_VIEW) * getNormal();
    depth = -(TO_VIEW * place).z / _ProjectionParams.z;
    uv = getUV();
}
#pragma fragment
#pragma include DepthNormals.glsl
#if defined(TERRAIN_DETAILS) || defined(Cutout) || defined(Tree)
uniform sampler2D _MainTex;
uniform float _Cutoff;
#elif defined(_ALPHATEST_ON)
uniform sampler2D _TerrainHolesTexture;
#endif
#ifdef TERRAIN_DETAILS
in vec4 tint;
#endif
#ifdef Tree
#pragma include TreeDissolve.glsl
uniform vec4 _TreeInstanceColor;
#endif
in vec3 normal;
in float depth;
in vec2 uv;
out vec4 color;
void main()
{
#ifdef TERRAIN_DETAILS
    if (texture(_MainTex, uv).a * tint.a < _Cutoff) // those far away fade
        discard;
#elif defined(Cutout) || defined(Tree)
    if (texture(_MainTex, uv).a < _Cutoff)
        discard;
#elif defined(_ALPHATEST_ON)
    if (texture(_TerrainHolesTexture, uv).r < 0.5)
        discard;
#endif
#ifdef Tree
    dissolve(_TreeInstanceColor.a);
#endif
    color = packDepthNormal(depth, normalize(normal));
}
