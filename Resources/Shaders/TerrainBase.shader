// The ground of a terrain far away: one texture stands for all layers.
#pragma shader Hidden/TerrainEngine/Splatmap/Standard-Base
#pragma property _MainTex texture white
#pragma tag QUEUE Geometry-100
#pragma tag RENDERTYPE Opaque
#pragma include TerrainPasses.glsl
// Its colours, flat: light that goes from surface to surface takes them along
#pragma pass Meta
#pragma tag LIGHTMODE Meta
#pragma state culling Off
#pragma vertex
uniform mat4 quarn_MatrixVP;
uniform vec4 _MainTex_ST, quarn_DynamicLightmapST;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
    gl_Position = quarn_MatrixVP * vec4(in_TEXCOORD0 * quarn_DynamicLightmapST.xy + quarn_DynamicLightmapST.zw, 0, 1);
}
#pragma fragment
uniform sampler2D _MainTex;
uniform vec4 quarn_MetaFragmentControl;
in vec2 uv;
out vec4 color;
void main()
{
    color = vec4(texture(_MainTex, uv).rgb * quarn_MetaFragmentControl.x, 1);
}
