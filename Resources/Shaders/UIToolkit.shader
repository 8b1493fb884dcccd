// Elements of the UI toolkit: rectangles, borders, vector images and strokes, with smooth edges.
#pragma shader Hidden/Internal-UIRDefault
#pragma property _MainTex texture white
#pragma property _Gray color 0.5 0.5 0.5 1
#pragma tag QUEUE Transparent
#pragma tag IGNOREPROJECTOR True
#pragma tag RenderType Transparent
#pragma pass
#pragma state zTest [quarn_GUIZTestMode] zWrite Off culling Off srcBlend SrcAlpha destBlend OneMinusSrcAlpha srcBlendAlpha One destBlendAlpha OneMinusSrcAlpha
#pragma vertex
#pragma include ColorSpace.glsl
uniform mat4 quarn_MatrixVP;
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
in vec4 in_TEXCOORD3; // flags
in vec4 in_TEXCOORD6; // where the place is from the middle of the outer arc, and from that of the inner one
out vec4 tint;
out vec2 uv;
out vec4 arcs;
out float hasArcs;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    tint = vec4(fromScreen(in_COLOR0.rgb), in_COLOR0.a);
    uv = in_TEXCOORD0;
    arcs = in_TEXCOORD6;
    hasArcs = in_TEXCOORD3.z > 0 ? 1 : 0;
}
#pragma fragment
uniform sampler2D _MainTex;
in vec4 tint;
in vec2 uv;
in vec4 arcs;
in float hasArcs;
out vec4 color;
// How much of a pixel lies within the arc, whose edge has the length 1.
float Cover(vec2 place)
{
    float distance = length(place);
    return clamp(0.5 + (1 - distance) / max(fwidth(distance), 0.00001), 0, 1);
}
void main()
{
    color = texture(_MainTex, uv) * tint;
    float outer = arcs.x > -9999 ? Cover(arcs.xy) : 1;
    float inner = arcs.z > -9999 ? Cover(arcs.zw) : 0;
    if (hasArcs > 0.5)
        color.a *= outer * (1 - inner);
    if (color.a < 0.001)
        discard; // masks have the shape of what is seen
}
