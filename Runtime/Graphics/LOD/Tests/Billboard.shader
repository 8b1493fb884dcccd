// A billboard, as the last level of detail.
#pragma shader Billboard
#pragma property _Color color 1 1 1 1
#pragma state culling Off
#pragma pass
#pragma keywords _ LOD_FADE_CROSSFADE
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include ../../../../Resources/Shaders/StereoVertex.glsl
uniform vec4 quarn_BillboardTangent;
uniform vec4 quarn_BillboardSize;
uniform vec4 quarn_BillboardInfo;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
in vec4 in_TEXCOORD1;
out float shade;
void main()
{
    SELECT_EYE
    vec2 place = (in_TEXCOORD0 - vec2(0.5, 0)) * quarn_BillboardSize.xy + vec2(0, quarn_BillboardSize.z);
    place *= in_TEXCOORD1.xy;
    gl_Position = quarn_MatrixVP * vec4(in_POSITION0 + quarn_BillboardTangent.xyz * place.x + vec3(0, place.y, 0), 1);
    shade = 1 - floor(in_TEXCOORD1.z * quarn_BillboardInfo.y) * 0.2;
}
#pragma fragment
#pragma include Fade.glsl
uniform vec4 _Color, quarn_LODFade;
in float shade;
out vec4 color;
void main()
{
    leaveOutFaded(quarn_LODFade.x);
    color = vec4(_Color.rgb * shade, 1);
}
