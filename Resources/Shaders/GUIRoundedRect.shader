// Pictures of the immediate-mode GUI with round corners, or only a frame of them, within its clip.
#pragma shader Hidden/Internal-GUIRoundedRect
#pragma property _MainTex texture white
#pragma property _ManualTex2SRGB float 0
#pragma property _SrcBlend float 5
#pragma property _DstBlend float 10
#pragma tag QUEUE Overlay
#pragma pass
#pragma state zTest Always zWrite Off culling Off srcBlend [_SrcBlend] destBlend [_DstBlend] srcBlendAlpha One destBlendAlpha OneMinusSrcAlpha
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
out vec2 place;
void main()
{
    vec4 world = quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    gl_Position = quarn_MatrixVP * world;
    vertexColor = in_COLOR0;
    uv = in_TEXCOORD0;
    place = (quarn_MatrixV * world).xy;
    clipUV = (quarn_GUIClipTextureMatrix * vec4(place, 0, 1)).xy;
}
#pragma fragment
uniform sampler2D _MainTex;
uniform sampler2D _GUIClipTexture;
uniform float _ManualTex2SRGB;
uniform float _SmoothCorners;
uniform vec4 _Rect;
uniform vec4 _CornerRadiuses;
uniform vec4 _BorderWidths;
uniform float _SrcBlend;
in vec4 vertexColor;
in vec2 uv;
in vec2 clipUV;
in vec2 place;
out vec4 color;
vec3 LinearToGamma(vec3 value)
{
    return max(1.055 * pow(max(value, vec3(0)), vec3(1 / 2.4)) - 0.055, vec3(0));
}
// How much of a pixel lies in a corner of these radii. The offset goes outwards from the corner's middle.
float CoverCorner(vec2 offset, vec2 radii, float pixel)
{
    if (offset.x <= 0 || offset.y <= 0)
        return 1.0;
    if (radii.x <= 0 || radii.y <= 0)
        return 0.0;
    float beyond = (length(offset / radii) - 1) * min(radii.x, radii.y);
    return _SmoothCorners > 0 ? clamp(0.5 - beyond / pixel, 0, 1) : float(beyond <= 0);
}
// Between the outline of the rectangle and the inner edge of its borders, which go from the left, clockwise.
float CoverFrame(vec2 place)
{
    bool isRight = place.x > _Rect.x + _Rect.z / 2;
    bool isLow = place.y > _Rect.y + _Rect.w / 2;
    float radius = isRight ? (isLow ? _CornerRadiuses.z : _CornerRadiuses.y) : (isLow ? _CornerRadiuses.w : _CornerRadiuses.x);
    vec2 border = vec2(isRight ? _BorderWidths.z : _BorderWidths.x, isLow ? _BorderWidths.w : _BorderWidths.y);
    vec2 edge = vec2(isRight ? _Rect.x + _Rect.z - place.x : place.x - _Rect.x, isLow ? _Rect.y + _Rect.w - place.y : place.y - _Rect.y);
    float pixel = max(length(fwidth(place)) * 0.7071, 0.0001);
    float outer = CoverCorner(vec2(radius) - edge, vec2(radius), pixel);
    bool isInside = edge.x > border.x && edge.y > border.y;
    float inner = isInside ? CoverCorner(vec2(radius) - edge, vec2(radius) - border, pixel) : 0;
    return max(outer - inner, 0);
}
void main()
{
    vec4 picture = texture(_MainTex, uv);
    if (_ManualTex2SRGB > 0)
        picture.rgb = LinearToGamma(picture.rgb);
    float cover = CoverFrame(place) * texture(_GUIClipTexture, clipUV).a;
    color = picture * vertexColor;
    color.a *= cover;
    if (_SrcBlend == 1) // the colors are multiplied by their alpha already
        color.rgb *= cover;
}
