// Pictures on the screen. Their colors come at half strength, so that they can brighten a picture, too.
#pragma shader Hidden/Internal-GUITexture
#pragma property _MainTex texture white
#pragma property _ManualTex2SRGB float 0
#pragma tag QUEUE Overlay
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma state zTest Always zWrite Off culling Off srcBlend SrcAlpha destBlend OneMinusSrcAlpha srcBlendAlpha One destBlendAlpha One
#pragma vertex
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 vertexColor;
out vec2 uv;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    vertexColor = in_COLOR0;
    uv = in_TEXCOORD0;
}
#pragma fragment
uniform sampler2D _MainTex;
uniform float _ManualTex2SRGB;
in vec4 vertexColor;
in vec2 uv;
out vec4 color;
vec3 LinearToGamma(vec3 value)
{
    return max(1.055 * pow(max(value, vec3(0)), vec3(1 / 2.4)) - 0.055, vec3(0));
}
void main()
{
    vec4 picture = texture(_MainTex, uv);
    if (_ManualTex2SRGB > 0)
        picture.rgb = LinearToGamma(picture.rgb);
    color = 2 * picture * vertexColor;
}
