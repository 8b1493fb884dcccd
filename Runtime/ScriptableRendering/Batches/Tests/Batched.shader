// All that batches know of objects and materials.
#pragma shader Batched
#pragma property _Color color 1 1 1 1
#pragma property _MainTex texture white
#pragma property _Strength float 1
layout(std140) uniform QuarnPerDraw
{
    mat4 quarn_ObjectToWorld, quarn_WorldToObject;
    vec4 quarn_LODFade, quarn_WorldTransformParams;
    vec4 quarn_RenderingLayer;
    vec4 quarn_LightmapST, quarn_DynamicLightmapST;
    vec4 quarn_SHAr, quarn_SHAg, quarn_SHAb, quarn_SHBr, quarn_SHBg, quarn_SHBb, quarn_SHC;
    vec4 quarn_LightData;
    vec4 quarn_LightIndices0[2];
    vec4 quarn_RendererBounds_Min, quarn_RendererBounds_Max;
};
layout(std140) uniform QuarnPerMaterial
{
    vec4 _Color;
    float _Strength;
    vec4 _MainTex_ST;
};
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma keywords _ LIGHTMAP_ON
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec3 normal;
out vec2 uv, lightmapUV;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    normal = normalize(in_NORMAL0 * mat3(quarn_WorldToObject));
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
    lightmapUV = in_TEXCOORD0 * quarn_LightmapST.xy + quarn_LightmapST.zw;
}
#pragma fragment
uniform sampler2D _MainTex, quarn_Lightmap;
in vec3 normal;
in vec2 uv, lightmapUV;
out vec4 color;
void main()
{
#ifdef LIGHTMAP_ON
    vec3 light = texture(quarn_Lightmap, lightmapUV).rgb;
#else
    vec4 n = vec4(normalize(normal), 1);
    vec3 light = vec3(dot(quarn_SHAr, n), dot(quarn_SHAg, n), dot(quarn_SHAb, n)) + 0.5 + 0.4 * n.y;
#endif
    light += vec3(0.2, 0.2, 0) * quarn_LightData.y * (1 + quarn_LightIndices0[0].x);
    color = vec4(_Color.rgb * _Strength * light, 1) * texture(_MainTex, uv);
    if (quarn_WorldTransformParams.w < 0)
        color.b = 1;
}
#pragma pass
#pragma tag LIGHTMODE SHADOWCASTER
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
out vec4 color;
void main() { color = vec4(gl_FragCoord.z); }
