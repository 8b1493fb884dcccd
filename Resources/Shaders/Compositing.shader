// Lays a picture over another one, and both over black.
#pragma shader Hidden/Compositing
#pragma property _MainTex texture black
#pragma property _SecondTex texture black
#pragma property _AlphaParam float 1
#pragma property _SecondAlphaParam float 1
#pragma pass
#pragma state zTest Always zWrite Off culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0;
}
#pragma fragment
uniform sampler2D _MainTex;
uniform sampler2D _SecondTex;
uniform float _AlphaParam;
uniform float _SecondAlphaParam;
in vec2 uv;
out vec4 color;
void main()
{
    vec4 first = texture(_MainTex, uv);
    vec4 second = texture(_SecondTex, uv);
    // Weights that add up to 1 fade from one to the other, which mustn't get darker half-way.
    float above = clamp(second.a, 0, 1), weight = clamp(_SecondAlphaParam, 0, 1);
    float below = clamp(_AlphaParam, 0, 1);
    below = first.a * mix(below, min(below, 1 - weight), above);
    color = vec4(first.rgb * clamp(below, 0, 1) + second.rgb * above * weight, 1);
}
