// How far surfaces are from the camera, and how they are turned.
#pragma shader Hidden/Internal-DepthNormals
#pragma tag RENDERTYPE Opaque
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma vertex
#pragma include StereoVertex.glsl
#ifdef EYE
#define TO_VIEW quarn_StereoMatrixV[EYE]
#else
uniform mat4 quarn_MatrixV;
#define TO_VIEW quarn_MatrixV
#endif
uniform mat4 quarn_ObjectToWorld, quarn_WorldToObject;
uniform vec4 _ProjectionParams;
in vec3 in_POSITION0, in_NORMAL0;
out vec3 normal;
out float depth;
void main()
{
    SELECT_EYE
    vec3 place = (quarn_ObjectToWorld * vec4(in_POSITION0, 1)).xyz;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    normal = mat3(TO_VIEW) * (in_NORMAL0 * mat3(quarn_WorldToObject));
    depth = -(TO_VIEW * vec4(place, 1)).z / _ProjectionParams.z;
}
#pragma fragment
#pragma include DepthNormals.glsl
in vec3 normal;
in float depth;
out vec4 color;
void main()
{
    color = packDepthNormal(depth, normalize(normal));
}
