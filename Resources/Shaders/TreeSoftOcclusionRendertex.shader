// Draws the trees of TreeSoftOcclusion.shader for their pictures, in the light of directional lights.
#pragma shader Hidden/Nature/Soft Occlusion Rendertex
#pragma property _MainTex texture white
#pragma property _Color color 1 1 1 1
#pragma property _HalfOverCutoff float 1
#pragma property _Gray color 0.5 0.5 0.5 1
#pragma pass
#pragma state culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec3 normal;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    normal = in_NORMAL0;
    uv = in_TEXCOORD0;
}
#pragma fragment
#pragma include TreeLight.glsl
uniform sampler2D _MainTex;
uniform vec4 _Color;
uniform float _HalfOverCutoff;
in vec3 normal;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv) * _Color;
    color.a *= _HalfOverCutoff;
    if (color.a < 0.5)
        discard;
    color = vec4(color.rgb * getTreeLight(normalize(normal)), 1);
}
