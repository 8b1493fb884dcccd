// A mesh for each spark, which adds its light: for those in a list, or in the row above for all that are alive.
#pragma shader SparkMeshes
#pragma property isDirect float 0
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma state culling Off srcBlend One destBlend One
#pragma vertex
#pragma include ../../../../Resources/Shaders/StereoVertex.glsl
layout(std430, binding = 0) readonly buffer attributeBuffer { vec4 sparks[]; };
layout(std430, binding = 1) readonly buffer indirectBuffer { uint drawn[]; };
uniform mat4 quarn_ObjectToWorld;
uniform float isDirect;
in vec3 in_POSITION0;
out vec4 light;
void main()
{
    SELECT_EYE
    vec4 spark = sparks[isDirect != 0.0 ? uint(INSTANCE_ID) : drawn[1 + INSTANCE_ID]];
    vec3 place = vec3(spark.x, isDirect * 1.5, 0) + in_POSITION0 * (spark.w > 0.0 ? 0.75 : 0.0);
    light = vec4(0.4, 0.4 * in_POSITION0.x, 0.4 * isDirect, 1);
    gl_Position = quarn_MatrixVP * quarn_ObjectToWorld * vec4(place, 1);
}
#pragma fragment
in vec4 light;
out vec4 color;
void main()
{
    color = light;
}
