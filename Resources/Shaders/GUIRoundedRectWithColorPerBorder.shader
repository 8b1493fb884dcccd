// Frames of the immediate-mode GUI with round corners and a color for each side, within its clip.
#pragma shader Hidden/Internal-GUIRoundedRectWithColorPerBorder
#pragma property _MainTex texture white
#pragma property _ManualTex2SRGB float 0
#pragma tag QUEUE Overlay
#pragma pass
#pragma state zTest Always zWrite Off culling Off srcBlend SrcAlpha destBlend OneMinusSrcAlpha srcBlendAlpha One destBlendAlpha OneMinusSrcAlpha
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
uniform vec4 _BorderColors[4];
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
// The color of the side that the place is nearest to, measured by the widths of the borders.
vec4 GetBorderColor(vec2 place)
{
    vec4 edges = vec4(place - _Rect.xy, _Rect.xy + _Rect.zw - place) / max(_BorderWidths, vec4(0.0001));
    vec2 nearest = min(edges.xy, edges.zw);
    if (nearest.x < nearest.y)
        return edges.x < edges.z ? _BorderColors[0] : _BorderColors[2];
    return edges.y < edges.w ? _BorderColors[1] : _BorderColors[3];
}
void main()
{
    vec4 picture = texture(_MainTex, uv);
    if (_ManualTex2SRGB > 0)
        picture.rgb = LinearToGamma(picture.rgb);
    color = picture * vertexColor * GetBorderColor(place);
    color.a *= CoverFrame(place) * texture(_GUIClipTexture, clipUV).a;
}
