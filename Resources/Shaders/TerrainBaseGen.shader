// Draws what the ground of a terrain looks like from far away, four layers at a time.
#pragma shader Hidden/TerrainEngine/Splatmap/Standard-BaseGen
#pragma property _DstBlend float 0
#define TERRAIN_LAYERS
#pragma pass
#pragma tag Name _MainTex
#pragma tag Format RGBA32
#pragma tag Size 1
#pragma state zTest Always zWrite Off culling Off srcBlend One destBlend [_DstBlend]
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0;
}
#pragma fragment
#pragma include TerrainSurface.glsl
in vec2 uv;
out vec4 color;
void main()
{
    color = vec4(getSurface(uv), 1);
}
