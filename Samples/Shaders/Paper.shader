// Paper with a light behind it: nothing else shines on it.
#pragma shader Lanterns/Paper
#pragma property _MainTex texture white
#pragma property _Color color 1 1 1 1
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma vertex
#pragma include ../../Resources/Shaders/StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _Color;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 tint;
out vec2 uv;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    tint = in_COLOR0 * _Color;
    uv = in_TEXCOORD0;
}
#pragma fragment
uniform sampler2D _MainTex;
in vec4 tint;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv) * tint;
}
