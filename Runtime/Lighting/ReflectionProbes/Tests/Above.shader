// A sky that is brighter towards one side.
#pragma shader Above
#pragma property _Above color 0 0 1 1
#pragma state culling Off zWrite Off
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
out vec3 direction;
void main()
{
    gl_Position = quarn_MatrixVP * quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    direction = in_POSITION0;
}
#pragma fragment
uniform vec4 _Above;
in vec3 direction;
out vec4 color;
void main()
{
    vec3 to = normalize(direction);
    color = vec4(mix(vec3(0.3, 0.2, 0.1), _Above.rgb, to.y * 0.5 + 0.5) * (1.0 + 0.5 * to.x), 1);
}
