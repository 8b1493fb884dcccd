/*
 * Numbers the shader parameters that the engine sets and holds one block of current values for
 * them. Four X-macro lists are the single source: expanding a list with BUILTIN_PARAM_INDEX gives
 * an enum whose values count up from zero and whose last enumerator is the size of the list. Three
 * of those sizes then dimension the arrays of BuiltinShaderParams, so the enumerators serve
 * directly as array indices. Values go in through the setters or straight into the arrays, and the
 * one flag `changed` covers the whole block. The per-draw list has an enum but no storage here.
 */
#pragma once

#include "Runtime/GfxDevice/TexturePropertyBinding.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>

// The shader parameters that the engine itself sets, each with the name that shaders know it by. More names, and how to
// find one: BuiltinShaderParamNames.h.

#define BUILTIN_PARAM_INDEX(index, name) index,

// A row's position is its index, so the order matters as much as the contents. The first 32 rows
// are four runs of eight, one run per kind of light value: for light 3 the color is at 3, the
// position at 11, the spot direction at 19 and the attenuation at 27. Keep numbered rows adjacent
// and ascending, because code steps through them by adding to the first index. Mind the near
// twins: "quarn_LightColor0" is index 0, while "_LightColor0" is a separate parameter at index 35.
#define BUILTIN_SHADER_VECTORS(PARAM)                                                                                  \
    PARAM(kShaderVecVertexLightColor0, "quarn_LightColor0")                                                            \
    PARAM(kShaderVecVertexLightColor1, "quarn_LightColor1")                                                            \
    PARAM(kShaderVecVertexLightColor2, "quarn_LightColor2")                                                            \
    PARAM(kShaderVecVertexLightColor3, "quarn_LightColor3")                                                            \
    PARAM(kShaderVecVertexLightColor4, "quarn_LightColor4")                                                            \
    PARAM(kShaderVecVertexLightColor5, "quarn_LightColor5")                                                            \
    PARAM(kShaderVecVertexLightColor6, "quarn_LightColor6")                                                            \
    PARAM(kShaderVecVertexLightColor7, "quarn_LightColor7")                                                            \
    PARAM(kShaderVecLightPosition0, "quarn_LightPosition0")                                                            \
    PARAM(kShaderVecLightPosition1, "quarn_LightPosition1")                                                            \
    PARAM(kShaderVecLightPosition2, "quarn_LightPosition2")                                                            \
    PARAM(kShaderVecLightPosition3, "quarn_LightPosition3")                                                            \
    PARAM(kShaderVecLightPosition4, "quarn_LightPosition4")                                                            \
    PARAM(kShaderVecLightPosition5, "quarn_LightPosition5")                                                            \
    PARAM(kShaderVecLightPosition6, "quarn_LightPosition6")                                                            \
    PARAM(kShaderVecLightPosition7, "quarn_LightPosition7")                                                            \
    PARAM(kShaderVecSpotDirection0, "quarn_SpotDirection0")                                                            \
    PARAM(kShaderVecSpotDirection1, "quarn_SpotDirection1")                                                            \
    PARAM(kShaderVecSpotDirection2, "quarn_SpotDirection2")                                                            \
    PARAM(kShaderVecSpotDirection3, "quarn_SpotDirection3")                                                            \
    PARAM(kShaderVecSpotDirection4, "quarn_SpotDirection4")                                                            \
    PARAM(kShaderVecSpotDirection5, "quarn_SpotDirection5")                                                            \
    PARAM(kShaderVecSpotDirection6, "quarn_SpotDirection6")                                                            \
    PARAM(kShaderVecSpotDirection7, "quarn_SpotDirection7")                                                            \
    PARAM(kShaderVecLightAtten0, "quarn_LightAtten0")                                                                  \
    PARAM(kShaderVecLightAtten1, "quarn_LightAtten1")                                                                  \
    PARAM(kShaderVecLightAtten2, "quarn_LightAtten2")                                                                  \
    PARAM(kShaderVecLightAtten3, "quarn_LightAtten3")                                                                  \
    PARAM(kShaderVecLightAtten4, "quarn_LightAtten4")                                                                  \
    PARAM(kShaderVecLightAtten5, "quarn_LightAtten5")                                                                  \
    PARAM(kShaderVecLightAtten6, "quarn_LightAtten6")                                                                  \
    PARAM(kShaderVecLightAtten7, "quarn_LightAtten7")                                                                  \
    PARAM(kShaderVecVertexLightParams, "quarn_VertexLightParams")                                                      \
    PARAM(kShaderVecLightmodelAmbient, "glstate_lightmodel_ambient")                                                   \
    PARAM(kShaderVecWorldSpaceLightPos0, "_WorldSpaceLightPos0")                                                       \
    PARAM(kShaderVecLightColor0, "_LightColor0")                                                                       \
    PARAM(kShaderVecWorldSpaceCameraPos, "_WorldSpaceCameraPos")                                                       \
    PARAM(kShaderVecWorldTransformParams, "quarn_WorldTransformParams")                                                \
    PARAM(kShaderVecProjectionParams, "_ProjectionParams")                                                             \
    PARAM(kShaderVecScreenParams, "_ScreenParams")                                                                     \
    PARAM(kShaderVecZBufferParams, "_ZBufferParams")                                                                   \
    PARAM(kShaderVecOrthoParams, "quarn_OrthoParams")                                                                  \
    PARAM(kShaderVecLightPositionRange, "_LightPositionRange")                                                         \
    PARAM(kShaderVecLightProjectionParams, "_LightProjectionParams")                                                   \
    PARAM(kShaderVecAmbient, "quarn_Ambient")                                                                          \
    PARAM(kShaderVecLightmapFade, "quarn_LightmapFade")                                                                \
    PARAM(kShaderVecOcclusionMaskSelector, "quarn_OcclusionMaskSelector")                                              \
    PARAM(kShaderVecProbesOcclusion, "quarn_ProbesOcclusion")                                                          \
    PARAM(kShaderVecShadowOffsets0, "_ShadowOffsets0")                                                                 \
    PARAM(kShaderVecShadowOffsets1, "_ShadowOffsets1")                                                                 \
    PARAM(kShaderVecShadowOffsets2, "_ShadowOffsets2")                                                                 \
    PARAM(kShaderVecShadowOffsets3, "_ShadowOffsets3")                                                                 \
    PARAM(kShaderVecLightShadowData, "_LightShadowData")                                                               \
    PARAM(kShaderVecLightShadowBias, "quarn_LightShadowBias")                                                          \
    PARAM(kShaderVecLightSplitsNear, "_LightSplitsNear")                                                               \
    PARAM(kShaderVecLightSplitsFar, "_LightSplitsFar")                                                                 \
    PARAM(kShaderVecShadowSplitSpheres0, "quarn_ShadowSplitSpheres0")                                                  \
    PARAM(kShaderVecShadowSplitSpheres1, "quarn_ShadowSplitSpheres1")                                                  \
    PARAM(kShaderVecShadowSplitSpheres2, "quarn_ShadowSplitSpheres2")                                                  \
    PARAM(kShaderVecShadowSplitSpheres3, "quarn_ShadowSplitSpheres3")                                                  \
    PARAM(kShaderVecShadowSplitSqRadii, "quarn_ShadowSplitSqRadii")                                                    \
    PARAM(kShaderVecShadowCascadeScales, "quarn_ShadowCascadeScales")                                                  \
    PARAM(kShaderVecShadowFadeCenterAndType, "quarn_ShadowFadeCenterAndType")                                          \
    PARAM(kShaderVecShadowColor, "quarn_ShadowColor")                                                                  \
    PARAM(kShaderVecLODFade, "quarn_LODFade")                                                                          \
    PARAM(kShaderVecRenderingLayer, "quarn_RenderingLayer")                                                            \
    PARAM(kShaderVecLightmapST, "quarn_LightmapST")                                                                    \
    PARAM(kShaderVecDynamicLightmapST, "quarn_DynamicLightmapST")                                                      \
    PARAM(kShaderVecSHAr, "quarn_SHAr")                                                                                \
    PARAM(kShaderVecSHAg, "quarn_SHAg")                                                                                \
    PARAM(kShaderVecSHAb, "quarn_SHAb")                                                                                \
    PARAM(kShaderVecSHBr, "quarn_SHBr")                                                                                \
    PARAM(kShaderVecSHBg, "quarn_SHBg")                                                                                \
    PARAM(kShaderVecSHBb, "quarn_SHBb")                                                                                \
    PARAM(kShaderVecSHC, "quarn_SHC")                                                                                  \
    PARAM(kShaderVecTime, "_Time")                                                                                     \
    PARAM(kShaderVecLastTime, "_LastTime")                                                                             \
    PARAM(kShaderVecSinTime, "_SinTime")                                                                               \
    PARAM(kShaderVecCosTime, "_CosTime")                                                                               \
    PARAM(kShaderVecPiTime, "_PiTime")                                                                                 \
    PARAM(kShaderVecDeltaTime, "quarn_DeltaTime")                                                                      \
    PARAM(kShaderVec4LightPosX0, "quarn_4LightPosX0")                                                                  \
    PARAM(kShaderVec4LightPosY0, "quarn_4LightPosY0")                                                                  \
    PARAM(kShaderVec4LightPosZ0, "quarn_4LightPosZ0")                                                                  \
    PARAM(kShaderVec4LightAtten0, "quarn_4LightAtten0")                                                                \
    PARAM(kShaderVecFogStart, "quarn_FogStart")                                                                        \
    PARAM(kShaderVecFogEnd, "quarn_FogEnd")                                                                            \
    PARAM(kShaderVecFogDensity, "quarn_FogDensity")                                                                    \
    PARAM(kShaderVecFogColor, "quarn_FogColor")                                                                        \
    PARAM(kShaderVecFogParams, "quarn_FogParams")                                                                      \
    PARAM(kShaderVecCameraWorldClipPlanes0, "quarn_CameraWorldClipPlanes0")                                            \
    PARAM(kShaderVecCameraWorldClipPlanes1, "quarn_CameraWorldClipPlanes1")                                            \
    PARAM(kShaderVecCameraWorldClipPlanes2, "quarn_CameraWorldClipPlanes2")                                            \
    PARAM(kShaderVecCameraWorldClipPlanes3, "quarn_CameraWorldClipPlanes3")                                            \
    PARAM(kShaderVecCameraWorldClipPlanes4, "quarn_CameraWorldClipPlanes4")                                            \
    PARAM(kShaderVecCameraWorldClipPlanes5, "quarn_CameraWorldClipPlanes5")                                            \
    PARAM(kShaderVecAmbientSky, "quarn_AmbientSky")                                                                    \
    PARAM(kShaderVecAmbientEquator, "quarn_AmbientEquator")                                                            \
    PARAM(kShaderVecAmbientGround, "quarn_AmbientGround")                                                              \
    PARAM(kShaderVecIndirectSpecColor, "quarn_IndirectSpecColor")                                                      \
    PARAM(kShaderVecSpecCube0HDR, "quarn_SpecCube0_HDR")                                                               \
    PARAM(kShaderVecSpecCube0BoxMax, "quarn_SpecCube0_BoxMax")                                                         \
    PARAM(kShaderVecSpecCube0BoxMin, "quarn_SpecCube0_BoxMin")                                                         \
    PARAM(kShaderVecSpecCube0ProbePosition, "quarn_SpecCube0_ProbePosition")                                           \
    PARAM(kShaderVecSpecCube1HDR, "quarn_SpecCube1_HDR")                                                               \
    PARAM(kShaderVecSpecCube1BoxMax, "quarn_SpecCube1_BoxMax")                                                         \
    PARAM(kShaderVecSpecCube1BoxMin, "quarn_SpecCube1_BoxMin")                                                         \
    PARAM(kShaderVecSpecCube1ProbePosition, "quarn_SpecCube1_ProbePosition")                                           \
    PARAM(kShaderVecBillboardNormal, "quarn_BillboardNormal")                                                          \
    PARAM(kShaderVecBillboardTangent, "quarn_BillboardTangent")                                                        \
    PARAM(kShaderVecBillboardCameraParams, "quarn_BillboardCameraParams")                                              \
    PARAM(kShaderVecProbeVolumeMin, "quarn_ProbeVolumeMin")                                                            \
    PARAM(kShaderVecProbeVolumeSizeInv, "quarn_ProbeVolumeSizeInv")                                                    \
    PARAM(kShaderVecProbeVolumeParams, "quarn_ProbeVolumeParams")                                                      \
    PARAM(kShaderVecStereoEyeIndex, "quarn_StereoEyeIndex")                                                            \
    PARAM(kShaderVecLightData, "quarn_LightData")                                                                      \
    PARAM(kShaderVecLightIndices0, "quarn_LightIndices0")                                                              \
    PARAM(kShaderVecLightIndices1, "quarn_LightIndices1")                                                              \
    PARAM(kShaderVecReflectionProbeData, "quarn_ReflectionProbeData")                                                  \
    PARAM(kShaderVecMotionVectorsParams, "quarn_MotionVectorsParams")                                                  \
    PARAM(kShaderVecHalfStereoSeparation, "quarn_HalfStereoSeparation")                                                \
    PARAM(kShaderVecRendererBoundsMin, "quarn_RendererBounds_Min")                                                     \
    PARAM(kShaderVecRendererBoundsMax, "quarn_RendererBounds_Max")
// Unscoped with a fixed uint32_t base, so an enumerator converts to a plain number without a cast
// and can index an array or be compared with a loop counter. The way back, from a number to this
// type, needs an explicit cast. The enumerators land in the enclosing scope, which is why each
// carries a prefix that tells the lists apart.
enum BuiltinShaderVector : uint32_t
{
    // Each row becomes its first argument and a comma, and the name string is dropped. The list
    // therefore ends in a comma already, and the count follows without one of its own. As the last
    // row, kShaderVecRendererBoundsMax, has the value 122, kShaderVecCount becomes 123: a size,
    // not an index that may be used.
    BUILTIN_SHADER_VECTORS(BUILTIN_PARAM_INDEX) kShaderVecCount
};
// Stops the build when a row is added or removed without this number being changed too, as a
// prompt to look at whatever else depends on the list. It sees only the total: two rows that trade
// places, or a name that is altered, pass unnoticed although indices or lookups then differ.
static_assert(kShaderVecCount == 123);

// Related matrices have slots of their own, and nothing here derives one from another. Writing the
// projection at 0 or the view matrix at 1 leaves the combined kShaderMatMatrixVP at 3 as it was,
// so whoever changes one of them must also write those that follow from it. The same goes for
// pairs such as kShaderMatWorldToCamera and kShaderMatCameraToWorld at 4 and 5. The four shadow
// matrices take 6 to 9 in order, so that of cascade n is at kShaderMatWorldToShadow0 + n.
#define BUILTIN_SHADER_MATRICES(PARAM)                                                                                 \
    PARAM(kShaderMatMatrixProjection, "glstate_matrix_projection")                                                     \
    PARAM(kShaderMatMatrixV, "quarn_MatrixV")                                                                          \
    PARAM(kShaderMatMatrixInvV, "quarn_MatrixInvV")                                                                    \
    PARAM(kShaderMatMatrixVP, "quarn_MatrixVP")                                                                        \
    PARAM(kShaderMatWorldToCamera, "quarn_WorldToCamera")                                                              \
    PARAM(kShaderMatCameraToWorld, "quarn_CameraToWorld")                                                              \
    PARAM(kShaderMatWorldToShadow0, "quarn_WorldToShadow0")                                                            \
    PARAM(kShaderMatWorldToShadow1, "quarn_WorldToShadow1")                                                            \
    PARAM(kShaderMatWorldToShadow2, "quarn_WorldToShadow2")                                                            \
    PARAM(kShaderMatWorldToShadow3, "quarn_WorldToShadow3")                                                            \
    PARAM(kShaderMatLightmapMatrix, "quarn_LightmapMatrix")                                                            \
    PARAM(kShaderMatProjector, "quarn_Projector")                                                                      \
    PARAM(kShaderMatProjectorDistance, "quarn_ProjectorDistance")                                                      \
    PARAM(kShaderMatProjectorClip, "quarn_ProjectorClip")                                                              \
    PARAM(kShaderMatGUIClipTextureMatrix, "quarn_GUIClipTextureMatrix")                                                \
    PARAM(kShaderMatWorldToLight, "quarn_WorldToLight")                                                                \
    PARAM(kShaderMatCameraProjection, "quarn_CameraProjection")                                                        \
    PARAM(kShaderMatCameraInvProjection, "quarn_CameraInvProjection")                                                  \
    PARAM(kShaderMatProbeVolumeWorldToObject, "quarn_ProbeVolumeWorldToObject")                                        \
    PARAM(kShaderMatMatrixPreviousM, "quarn_MatrixPreviousM")                                                          \
    PARAM(kShaderMatMatrixPreviousMI, "quarn_MatrixPreviousMI")
// Counts from zero again, independently of the other lists, so a bare number says nothing without
// its list: 3 is kShaderVecVertexLightColor3, kShaderMatMatrixVP, kShaderTexEnvGray or
// kShaderPerDrawMatrixInvV. The separate types let the compiler reject a vector enumerator handed
// to SetMatrix. Direct indexing of the arrays has no such check, since any of these enums converts
// to an integer.
enum BuiltinShaderMatrix : uint32_t
{
    // The same expansion as for the vectors: the rows take 0 to 20, and the enumerator behind them
    // becomes 21, the length of the `matrices` array. New rows belong inside the list, never after
    // the count, or the array would be too short for them.
    BUILTIN_SHADER_MATRICES(BUILTIN_PARAM_INDEX) kShaderMatCount
};
// Has to be raised or lowered together with the list above. The array in BuiltinShaderParams
// follows the enum by itself, so this number guards the code that was written with a certain set
// of matrices in mind, not the array's size.
static_assert(kShaderMatCount == 21);

// Both spellings of a word are rows of their own, with their own bindings: "gray" is 3 and "grey"
// 4, "linearGray" 5 and "linearGrey" 6, "grayscaleRamp" 7 and "greyscaleRamp" 8. Code that sets
// one of a pair has to set the other as well if shaders are to get the same texture under either
// spelling. Likewise "lightmap" at 11 and "quarn_Lightmap" at 12 are different entries, as the
// names are told apart by their full text.
#define BUILTIN_SHADER_TEX_ENVS(PARAM)                                                                                 \
    PARAM(kShaderTexEnvWhite, "white")                                                                                 \
    PARAM(kShaderTexEnvBlack, "black")                                                                                 \
    PARAM(kShaderTexEnvRed, "red")                                                                                     \
    PARAM(kShaderTexEnvGray, "gray")                                                                                   \
    PARAM(kShaderTexEnvGrey, "grey")                                                                                   \
    PARAM(kShaderTexEnvLinearGray, "linearGray")                                                                       \
    PARAM(kShaderTexEnvLinearGrey, "linearGrey")                                                                       \
    PARAM(kShaderTexEnvGrayscaleRamp, "grayscaleRamp")                                                                 \
    PARAM(kShaderTexEnvGreyscaleRamp, "greyscaleRamp")                                                                 \
    PARAM(kShaderTexEnvBump, "bump")                                                                                   \
    PARAM(kShaderTexEnvBlackCube, "blackCube")                                                                         \
    PARAM(kShaderTexEnvDefaultLightmap, "lightmap")                                                                    \
    PARAM(kShaderTexEnvLightmap, "quarn_Lightmap")                                                                     \
    PARAM(kShaderTexEnvLightmapInd, "quarn_LightmapInd")                                                               \
    PARAM(kShaderTexEnvShadowMask, "quarn_ShadowMask")                                                                 \
    PARAM(kShaderTexEnvDynamicLightmap, "quarn_DynamicLightmap")                                                       \
    PARAM(kShaderTexEnvDynamicDirectionality, "quarn_DynamicDirectionality")                                           \
    PARAM(kShaderTexEnvDynamicNormal, "quarn_DynamicNormal")                                                           \
    PARAM(kShaderTexEnvDitherMask, "quarn_DitherMask")                                                                 \
    PARAM(kShaderTexEnvDitherMaskLOD, "_DitherMaskLOD")                                                                \
    PARAM(kShaderTexEnvDitherMaskLOD2D, "_DitherMaskLOD2D")                                                            \
    PARAM(kShaderTexEnvRandomRotation16, "quarn_RandomRotation16")                                                     \
    PARAM(kShaderTexEnvNHxRoughness, "quarn_NHxRoughness")                                                             \
    PARAM(kShaderTexEnvSpecCube0, "quarn_SpecCube0")                                                                   \
    PARAM(kShaderTexEnvSpecCube1, "quarn_SpecCube1")                                                                   \
    PARAM(kShaderTexEnvProbeVolumeSH, "quarn_ProbeVolumeSH")
// Indexes `texEnvs`. Unlike the vector and matrix enums it is not the parameter type of a setter
// here, so nothing but the index expression itself ties a value of this type to the right array.
enum BuiltinShaderTexEnv : uint32_t
{
    // The rows run from kShaderTexEnvWhite at 0 to kShaderTexEnvProbeVolumeSH at 25, which makes
    // the count 26.
    BUILTIN_SHADER_TEX_ENVS(BUILTIN_PARAM_INDEX) kShaderTexEnvCount
};
// A spelling variant counts as a full row, so adding a texture under two spellings moves this
// number by two.
static_assert(kShaderTexEnvCount == 26);

/// Matrices that the device works out for every draw.
#define BUILTIN_PER_DRAW_MATRICES(PARAM)                                                                               \
    PARAM(kShaderPerDrawObjectToWorld, "quarn_ObjectToWorld")                                                          \
    PARAM(kShaderPerDrawWorldToObject, "quarn_WorldToObject")                                                          \
    PARAM(kShaderPerDrawMatrixV, "quarn_MatrixV")                                                                      \
    PARAM(kShaderPerDrawMatrixInvV, "quarn_MatrixInvV")                                                                \
    PARAM(kShaderPerDrawMatrixProjection, "glstate_matrix_projection")                                                 \
    PARAM(kShaderPerDrawMatrixVP, "quarn_MatrixVP")
// Four of these names are also in BUILTIN_SHADER_MATRICES, at other indices: "quarn_MatrixV" is 2
// here and 1 there, "quarn_MatrixInvV" 3 and 2, "glstate_matrix_projection" 4 and 0,
// "quarn_MatrixVP" 5 and 3. A lookup by name must therefore settle which list it searches first,
// and the index it gets is good for that list alone. Never use one of these values on the
// `matrices` array: it would compile and pick a different matrix.
enum BuiltinPerDrawMatrix : uint32_t
{
    // The count is 6. No array in BuiltinShaderParams is sized by it, because these matrices are
    // not kept in the block; only the two object matrices at 0 and 1 have no namesake in the
    // stored list.
    BUILTIN_PER_DRAW_MATRICES(BUILTIN_PARAM_INDEX) kShaderPerDrawMatrixCount
};

/// The present values. Each device has a block of them. Set `changed` after writing one, and the next draw uses it.
struct BuiltinShaderParams
{
    // Sets every vector to zero and every matrix to identity, then puts 1 in the x of ten vectors:
    // the projection parameters, the occlusion mask selector and the eight light positions. The
    // light positions are reached by a loop from index 8 to 15, so a row inserted between them
    // would get a 1 as well. It writes to the arrays directly and leaves `changed` false, and the
    // texture bindings keep whatever their own type's default initialization gives them.
    BuiltinShaderParams();

    // Replaces all four components; to alter just one, write to `vectors` and raise the flag by
    // hand. The index is not checked, so it must be below kShaderVecCount. A number cast to the
    // enum needs that check before the call.
    void SetVector(BuiltinShaderVector index, const Vector4f& value)
    {
        // There is no comparison with the old value, so storing an equal one raises the flag too.
        // A caller that sets the same values over and over can save the work that the flag causes
        // by comparing first.
        vectors[index] = value;
        changed = true;
    }
    // The counterpart of SetVector for whole matrices, with the same flag. It touches a single
    // slot: a new view matrix, for instance, takes separate calls for kShaderMatMatrixV,
    // kShaderMatMatrixInvV and kShaderMatMatrixVP if all three are to agree. The index must be
    // below kShaderMatCount.
    void SetMatrix(BuiltinShaderMatrix index, const Matrix4x4f& value)
    {
        // The value and the flag are two plain writes without a lock or an atomic. If one thread
        // fills a block while another reads it, the two must be kept apart from outside.
        matrices[index] = value;
        changed = true;
    }

    // One flag for all three arrays: it tells that something was written, but not what, so a
    // reader has to treat the whole block as new. The setters only ever raise it, and nothing in
    // this struct lowers it again. Several writes before a draw thus merge into one change.
    bool changed = false;
    // Indexed by BuiltinShaderVector. It is public so that code can write single components or
    // runs, as the constructor does; such writes bypass the flag, which then has to be set
    // separately.
    Vector4f vectors[kShaderVecCount];
    // Indexed by BuiltinShaderMatrix, not by BuiltinPerDrawMatrix. The slots start as identity, so
    // one that was never set transforms nothing rather than collapsing everything to zero.
    Matrix4x4f matrices[kShaderMatCount];
    // Indexed by BuiltinShaderTexEnv. There is no setter for these, so whoever changes a binding
    // must also set `changed`, or the draw that follows has no sign of it.
    TexturePropertyBinding texEnvs[kShaderTexEnvCount];
};
