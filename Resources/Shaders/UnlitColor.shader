// Surfaces of one colour, whatever shines on them.
#pragma shader Unlit/Color
#pragma property _Color color 1 1 1 1
#pragma tag RENDERTYPE Opaque
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma vertex
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
uniform vec4 _Color;
out vec4 color;
void main()
{
    color = vec4(_Color.rgb, 1);
}
