// Squares whose places lie in a buffer: of an effect in a batch, with four corners each.
#pragma shader Lanterns
#pragma property _InstanceIndex float 0
#pragma pass
#pragma state culling 0
#pragma vertex
layout(std430, binding = 0) readonly buffer attributeBuffer { vec4 lanterns[]; };
uniform mat4 quarn_MatrixVP;
uniform mat4 quarn_ObjectToWorld;
uniform float _InstanceIndex;
out vec4 light;
void main()
{
    vec4 lantern = lanterns[floatBitsToUint(_InstanceIndex) * 64u + uint(gl_VertexID) / 4u];
    int i = gl_VertexID % 4;
    vec2 corner = 0.75 * vec2(i & 1, i >> 1);
    light = vec4(lantern.w, lantern.x / 8.0, lantern.y / 8.0, 1);
    gl_Position = quarn_MatrixVP * quarn_ObjectToWorld * vec4(lantern.xyz + vec3(corner, 0), 1);
}
#pragma fragment
in vec4 light;
out vec4 color;
void main()
{
    color = light;
}
