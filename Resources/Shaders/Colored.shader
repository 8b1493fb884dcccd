// Lines and shapes that scripts draw point by point.
#pragma shader Hidden/Internal-Colored
#pragma property _Color color 1 1 1 1
#pragma property _SrcBlend int 5
#pragma property _DstBlend int 10
#pragma property _ZWrite int 1
#pragma property _ZTest int 4
#pragma property _Cull int 2
#pragma property _ZBias float 0
#pragma tag QUEUE Transparent
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma state srcBlend [_SrcBlend] destBlend [_DstBlend] srcBlendAlpha [_SrcBlend] destBlendAlpha [_DstBlend]
#pragma state zWrite [_ZWrite] zTest [_ZTest] culling [_Cull] offsetUnits [_ZBias]
#pragma vertex
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _Color;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
out vec4 vertexColor;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    vertexColor = in_COLOR0 * _Color;
}
#pragma fragment
in vec4 vertexColor;
out vec4 color;
void main()
{
    color = vertexColor;
}
