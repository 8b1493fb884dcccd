// Pictures of the immediate-mode GUI that cover what is behind them, within its clip.
#pragma shader Hidden/Internal-GUITextureBlit
#pragma property _MainTex texture white
#pragma property _ManualTex2SRGB float 0
#pragma tag QUEUE Overlay
#pragma pass
#pragma state zTest Always zWrite Off culling Off srcBlend One destBlend Zero
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixV;
uniform mat4 quarn_MatrixVP;
uniform mat4 quarn_GUIClipTextureMatrix;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 vertexColor;
out vec2 uv;
out vec2 clipUV;
void main()
{
    vec4 world = quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    gl_Position = quarn_MatrixVP * world;
    vertexColor = in_COLOR0;
    uv = in_TEXCOORD0;
    clipUV = (quarn_GUIClipTextureMatrix * (quarn_MatrixV * world)).xy;
}
#pragma fragment
uniform sampler2D _MainTex;
uniform sampler2D _GUIClipTexture;
uniform float _ManualTex2SRGB;
in vec4 vertexColor;
in vec2 uv;
in vec2 clipUV;
out vec4 color;
vec3 LinearToGamma(vec3 value)
{
    return max(1.055 * pow(max(value, vec3(0)), vec3(1 / 2.4)) - 0.055, vec3(0));
}
void main()
{
    if (texture(_GUIClipTexture, clipUV).a < 0.5)
        discard;
    vec4 picture = texture(_MainTex, uv);
    if (_ManualTex2SRGB > 0)
        picture.rgb = LinearToGamma(picture.rgb);
    color = picture * vertexColor;
}
