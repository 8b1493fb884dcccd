// Squares whose places and sizes lie in a buffer. No mesh has their corners.
#pragma shader Sparks
#pragma pass
#pragma state culling Off
#pragma vertex
layout(std430, binding = 0) readonly buffer _Sparks { vec4 sparks[]; };
uniform mat4 quarn_MatrixVP;
out vec2 corner;
void main()
{
    vec4 spark = sparks[gl_VertexID / 6];
    int i = gl_VertexID % 6;
    corner = vec2(i == 1 || i == 2 || i == 4 ? 1.0 : 0.0, i == 2 || i == 4 || i == 5 ? 1.0 : 0.0);
    gl_Position = quarn_MatrixVP * vec4(spark.xyz + vec3(corner, 0) * spark.w, 1);
}
#pragma fragment
in vec2 corner;
out vec4 color;
void main()
{
    color = vec4(1, corner, 1);
}
