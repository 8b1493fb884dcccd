#pragma property _MainTex texture white
#pragma property _Color color 1 1 1 1
#pragma property _Gray color 0.5 0.5 0.5 1
#pragma property _StencilComp float 8
#pragma property _StencilOp float 0
#pragma property _Stencil float 0
#pragma property _StencilReadMask float 255
#pragma property _StencilWriteMask float 255
#pragma property _ColorMask float 15
#pragma tag QUEUE Transparent
#pragma tag IGNOREPROJECTOR True
#pragma tag RenderType Transparent
#pragma tag PreviewType Plane
#pragma tag CanUseSpriteAtlas True
#pragma pass
#pragma state zTest [quarn_GUIZTestMode] culling Off zWrite Off colMask [_ColorMask]
#pragma state srcBlend SrcAlpha destBlend OneMinusSrcAlpha srcBlendAlpha One destBlendAlpha OneMinusSrcAlpha
#pragma state comp [_StencilComp] pass [_StencilOp] stencilRef [_Stencil]
#pragma state stencilReadMask [_StencilReadMask] stencilWriteMask [_StencilWriteMask]
#pragma keywords _ QUARN_UI_CLIP_RECT
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include StereoVertex.glsl
#pragma include ColorSpace.glsl
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _Color;
uniform int _UIVertexColorAlwaysGammaSpace;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 vertexColor;
out vec2 uv;
out vec2 place;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    vertexColor = in_COLOR0;
    if (_UIVertexColorAlwaysGammaSpace != 0)
        vertexColor.rgb = fromScreen(in_COLOR0.rgb);
    vertexColor *= _Color;
    uv = in_TEXCOORD0;
    place = in_POSITION0.xy;
}
#pragma fragment
uniform sampler2D _MainTex;
#ifdef HAS_ALPHA_TEXTURE
uniform sampler2D _AlphaTex;
#endif
uniform vec4 _TextureSampleAdd;
uniform vec4 _ClipRect;
uniform float _UIMaskSoftnessX;
uniform float _UIMaskSoftnessY;
in vec4 vertexColor;
in vec2 uv;
in vec2 place;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv) + _TextureSampleAdd;
#ifdef HAS_ALPHA_TEXTURE
    color.a = texture(_AlphaTex, uv).r;
#endif
    color *= vertexColor;
#ifdef QUARN_UI_CLIP_RECT
    vec2 hair = fwidth(place) / 256; // edges often lie in the middle of pixels, where rounding shall not decide
    vec2 inside = min(place + hair - _ClipRect.xy, _ClipRect.zw - place - hair);
    inside /= max(vec2(_UIMaskSoftnessX, _UIMaskSoftnessY), 0.0001);
    color.a *= clamp(inside.x, 0, 1) * clamp(inside.y, 0, 1);
#endif
    if (color.a < 0.001)
        discard; // masks have the shape of what is seen
}
