// Draws trees without light, for the pictures that stand for them from afar.
#pragma property _MainTex texture white
#pragma property _Color color 1 1 1 1
#pragma property _Cutoff float 0.5
#pragma pass
#pragma state culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixV, quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec3 normal;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    normal = mat3(quarn_MatrixV) * in_NORMAL0;
    uv = in_TEXCOORD0;
}
#pragma fragment
uniform sampler2D _MainTex;
uniform vec4 _Color;
uniform float _Cutoff;
in vec3 normal;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv) * _Color;
    if (color.a < _Cutoff)
        discard;
#ifdef TREE_NORMALS
    color.rgb = normalize(normal) * 0.5 + 0.5;
#endif
    color.a = 1.0;
}
