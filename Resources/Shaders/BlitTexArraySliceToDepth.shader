// Writes the red channel of an array's slice as depth.
#pragma shader Hidden/VR/BlitTexArraySliceToDepth
#pragma property _MainTex array white
#pragma property _ArraySliceIndex float 0
#pragma pass
#pragma state zTest Always zWrite On culling Off colMask None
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
uniform sampler2DArray _MainTex;
uniform float _ArraySliceIndex;
in vec2 uv;
out vec4 color;
void main()
{
    color = vec4(0);
    gl_FragDepth = texture(_MainTex, vec3(uv, _ArraySliceIndex)).r;
}
