// Where the triangles of a surface lie in its lightmap.
#pragma shader Hidden/GIDebug/UV1sAsPositions
#pragma property _Color color 1 1 1 1
#pragma property _StaticUV1 float 0
#pragma pass
#pragma state zTest Always zWrite Off culling Off srcBlend SrcAlpha destBlend OneMinusSrcAlpha
#pragma vertex
uniform mat4 quarn_MatrixVP;
uniform vec4 quarn_LightmapST, quarn_DynamicLightmapST;
uniform float _StaticUV1;
in vec2 in_TEXCOORD1, in_TEXCOORD2;
void main()
{
    vec2 place = _StaticUV1 > 0 ? in_TEXCOORD1 * quarn_LightmapST.xy + quarn_LightmapST.zw
                                : in_TEXCOORD2 * quarn_DynamicLightmapST.xy + quarn_DynamicLightmapST.zw;
    gl_Position = quarn_MatrixVP * vec4(place, 0, 1);
}
#pragma fragment
uniform vec4 _Color;
out vec4 color;
void main()
{
    color = _Color;
}
