// Letters, which are the alpha of their font's texture. They are seen from both sides.
#pragma shader Text/Font
#pragma property _MainTex texture white
#pragma property _Color color 1 1 1 1
#pragma property _Gray color 0.5 0.5 0.5 1
#pragma tag QUEUE Transparent
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma state zTest LessEqual zWrite Off culling Off srcBlend SrcAlpha destBlend OneMinusSrcAlpha srcBlendAlpha One destBlendAlpha OneMinusSrcAlpha
#pragma vertex
#pragma include StereoVertex.glsl
#pragma include ColorSpace.glsl
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _Color;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 vertexColor;
centroid out vec2 uv; // within the letter: others lie beside it in the texture
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    vertexColor = vec4(fromScreen(in_COLOR0.rgb), in_COLOR0.a) * _Color;
    uv = in_TEXCOORD0;
}
#pragma fragment
uniform sampler2D _MainTex;
in vec4 vertexColor;
centroid in vec2 uv;
out vec4 color;
void main()
{
    color = vec4(vertexColor.rgb, vertexColor.a * texture(_MainTex, uv).a);
}
