// An eye's picture on a mesh that bends it as the lenses of a head-mounted display want it.
#pragma shader Hidden/VR/Internal-VRDistortion
#pragma property _MainTex texture white
#pragma pass
#pragma state zTest Always zWrite Off culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
}
#pragma fragment
uniform sampler2D _MainTex;
in vec2 uv;
out vec4 color;
void main()
{
    vec2 inside = step(vec2(0), uv) * step(uv, vec2(1));
    color = vec4(texture(_MainTex, uv).rgb * inside.x * inside.y, 1);
}
