// For vertices of what is drawn for both eyes at once: into a slice for each eye, or side by side. SELECT_EYE comes
// first in main(). Eyes take turns in instances: INSTANCE_ID is the same for both.
#ifdef STEREO_INSTANCING_ON
#ifdef GL_AMD_vertex_shader_layer
#extension GL_AMD_vertex_shader_layer : require
#else
#extension GL_ARB_shader_viewport_layer_array : require
#endif
flat out int slice;
#define EYE (gl_InstanceID & 1)
#define SELECT_EYE gl_Layer = slice = EYE;
#define INSTANCE_ID (gl_InstanceID >> 1)
#else
#define SELECT_EYE
#define INSTANCE_ID gl_InstanceID
#endif
#ifdef QUARN_SINGLE_PASS_STEREO
layout(std140) uniform QuarnStereoEyeIndex
{
    int quarn_StereoEyeIndex;
};
#define EYE quarn_StereoEyeIndex
#endif
#ifdef EYE
layout(std140) uniform QuarnStereoGlobals
{
    mat4 quarn_StereoMatrixP[2];
    mat4 quarn_StereoMatrixV[2];
    mat4 quarn_StereoMatrixInvV[2];
    mat4 quarn_StereoMatrixVP[2];
    mat4 quarn_StereoCameraProjection[2];
    mat4 quarn_StereoCameraInvProjection[2];
    mat4 quarn_StereoWorldToCamera[2];
    mat4 quarn_StereoCameraToWorld[2];
    vec4 quarn_StereoWorldSpaceCameraPos[2];
    vec4 quarn_StereoScaleOffset[2];
};
#define quarn_MatrixVP quarn_StereoMatrixVP[EYE]
#else
uniform mat4 quarn_MatrixVP;
#endif
