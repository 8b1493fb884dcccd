#pragma once

#include "Runtime/GfxDevice/TexturePropertyBinding.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>

// The shader parameters that the engine itself sets: see BuiltinShaderParamNames.h for their names.

enum BuiltinShaderVector : uint32_t
{
    kShaderVecVertexLightColor0,
    kShaderVecVertexLightColor1,
    kShaderVecVertexLightColor2,
    kShaderVecVertexLightColor3,
    kShaderVecVertexLightColor4,
    kShaderVecVertexLightColor5,
    kShaderVecVertexLightColor6,
    kShaderVecVertexLightColor7,
    kShaderVecLightPosition0,
    kShaderVecLightPosition1,
    kShaderVecLightPosition2,
    kShaderVecLightPosition3,
    kShaderVecLightPosition4,
    kShaderVecLightPosition5,
    kShaderVecLightPosition6,
    kShaderVecLightPosition7,
    kShaderVecSpotDirection0,
    kShaderVecSpotDirection1,
    kShaderVecSpotDirection2,
    kShaderVecSpotDirection3,
    kShaderVecSpotDirection4,
    kShaderVecSpotDirection5,
    kShaderVecSpotDirection6,
    kShaderVecSpotDirection7,
    kShaderVecLightAtten0,
    kShaderVecLightAtten1,
    kShaderVecLightAtten2,
    kShaderVecLightAtten3,
    kShaderVecLightAtten4,
    kShaderVecLightAtten5,
    kShaderVecLightAtten6,
    kShaderVecLightAtten7,
    kShaderVecVertexLightParams,
    kShaderVecLightmodelAmbient,
    kShaderVecWorldSpaceLightPos0,
    kShaderVecLightColor0,
    kShaderVecWorldSpaceCameraPos,
    kShaderVecWorldTransformParams,
    kShaderVecProjectionParams,
    kShaderVecScreenParams,
    kShaderVecZBufferParams,
    kShaderVecOrthoParams,
    kShaderVecLightPositionRange,
    kShaderVecLightProjectionParams,
    kShaderVecAmbient,
    kShaderVecLightmapFade,
    kShaderVecOcclusionMaskSelector,
    kShaderVecProbesOcclusion,
    kShaderVecShadowOffsets0,
    kShaderVecShadowOffsets1,
    kShaderVecShadowOffsets2,
    kShaderVecShadowOffsets3,
    kShaderVecLightShadowData,
    kShaderVecLightShadowBias,
    kShaderVecLightSplitsNear,
    kShaderVecLightSplitsFar,
    kShaderVecShadowSplitSpheres0,
    kShaderVecShadowSplitSpheres1,
    kShaderVecShadowSplitSpheres2,
    kShaderVecShadowSplitSpheres3,
    kShaderVecShadowSplitSqRadii,
    kShaderVecShadowCascadeScales,
    kShaderVecShadowFadeCenterAndType,
    kShaderVecShadowColor,
    kShaderVecLODFade,
    kShaderVecRenderingLayer,
    kShaderVecLightmapST,
    kShaderVecDynamicLightmapST,
    kShaderVecSHAr,
    kShaderVecSHAg,
    kShaderVecSHAb,
    kShaderVecSHBr,
    kShaderVecSHBg,
    kShaderVecSHBb,
    kShaderVecSHC,
    kShaderVecTime,
    kShaderVecLastTime,
    kShaderVecSinTime,
    kShaderVecCosTime,
    kShaderVecPiTime,
    kShaderVecDeltaTime,
    kShaderVec4LightPosX0,
    kShaderVec4LightPosY0,
    kShaderVec4LightPosZ0,
    kShaderVec4LightAtten0,
    kShaderVecFogStart,
    kShaderVecFogEnd,
    kShaderVecFogDensity,
    kShaderVecFogColor,
    kShaderVecFogParams,
    kShaderVecCameraWorldClipPlanes0,
    kShaderVecCameraWorldClipPlanes1,
    kShaderVecCameraWorldClipPlanes2,
    kShaderVecCameraWorldClipPlanes3,
    kShaderVecCameraWorldClipPlanes4,
    kShaderVecCameraWorldClipPlanes5,
    kShaderVecAmbientSky,
    kShaderVecAmbientEquator,
    kShaderVecAmbientGround,
    kShaderVecIndirectSpecColor,
    kShaderVecSpecCube0HDR,
    kShaderVecSpecCube0BoxMax,
    kShaderVecSpecCube0BoxMin,
    kShaderVecSpecCube0ProbePosition,
    kShaderVecSpecCube1HDR,
    kShaderVecSpecCube1BoxMax,
    kShaderVecSpecCube1BoxMin,
    kShaderVecSpecCube1ProbePosition,
    kShaderVecBillboardNormal,
    kShaderVecBillboardTangent,
    kShaderVecBillboardCameraParams,
    kShaderVecProbeVolumeMin,
    kShaderVecProbeVolumeSizeInv,
    kShaderVecProbeVolumeParams,
    kShaderVecStereoEyeIndex,
    kShaderVecLightData,
    kShaderVecLightIndices0,
    kShaderVecLightIndices1,
    kShaderVecReflectionProbeData,
    kShaderVecMotionVectorsParams,
    kShaderVecHalfStereoSeparation,
    kShaderVecRendererBoundsMin,
    kShaderVecRendererBoundsMax,
    kShaderVecCount
};
static_assert(kShaderVecCount == 123);

enum BuiltinShaderMatrix : uint32_t
{
    kShaderMatMatrixProjection,
    kShaderMatMatrixV,
    kShaderMatMatrixInvV,
    kShaderMatMatrixVP,
    kShaderMatWorldToCamera,
    kShaderMatCameraToWorld,
    kShaderMatWorldToShadow0,
    kShaderMatWorldToShadow1,
    kShaderMatWorldToShadow2,
    kShaderMatWorldToShadow3,
    kShaderMatLightmapMatrix,
    kShaderMatProjector,
    kShaderMatProjectorDistance,
    kShaderMatProjectorClip,
    kShaderMatGUIClipTextureMatrix,
    kShaderMatWorldToLight,
    kShaderMatCameraProjection,
    kShaderMatCameraInvProjection,
    kShaderMatProbeVolumeWorldToObject,
    kShaderMatMatrixPreviousM,
    kShaderMatMatrixPreviousMI,
    kShaderMatCount
};
static_assert(kShaderMatCount == 21);

enum BuiltinShaderTexEnv : uint32_t
{
    kShaderTexEnvWhite,
    kShaderTexEnvBlack,
    kShaderTexEnvRed,
    kShaderTexEnvGray,
    kShaderTexEnvGrey,
    kShaderTexEnvLinearGray,
    kShaderTexEnvLinearGrey,
    kShaderTexEnvGrayscaleRamp,
    kShaderTexEnvGreyscaleRamp,
    kShaderTexEnvBump,
    kShaderTexEnvBlackCube,
    kShaderTexEnvDefaultLightmap,
    kShaderTexEnvLightmap,
    kShaderTexEnvLightmapInd,
    kShaderTexEnvShadowMask,
    kShaderTexEnvDynamicLightmap,
    kShaderTexEnvDynamicDirectionality,
    kShaderTexEnvDynamicNormal,
    kShaderTexEnvDitherMask,
    kShaderTexEnvDitherMaskLOD,
    kShaderTexEnvDitherMaskLOD2D,
    kShaderTexEnvRandomRotation16,
    kShaderTexEnvNHxRoughness,
    kShaderTexEnvSpecCube0,
    kShaderTexEnvSpecCube1,
    kShaderTexEnvProbeVolumeSH,
    kShaderTexEnvCount
};
static_assert(kShaderTexEnvCount == 26);

/// Matrices that the device works out for every draw.
enum BuiltinPerDrawMatrix : uint32_t
{
    kShaderPerDrawObjectToWorld,
    kShaderPerDrawWorldToObject,
    kShaderPerDrawMatrixV,
    kShaderPerDrawMatrixInvV,
    kShaderPerDrawMatrixProjection,
    kShaderPerDrawMatrixVP,
    kShaderPerDrawMatrixCount
};

/// The present values. Each device has a block of them; whoever writes one sets `changed`, and the next draw takes it
/// up.
struct BuiltinShaderParams
{
    BuiltinShaderParams();

    void SetVector(BuiltinShaderVector index, const Vector4f& value)
    {
        vectors[index] = value;
        changed = true;
    }
    void SetMatrix(BuiltinShaderMatrix index, const Matrix4x4f& value)
    {
        matrices[index] = value;
        changed = true;
    }

    bool changed = false;
    Vector4f vectors[kShaderVecCount];
    Matrix4x4f matrices[kShaderMatCount];
    TexturePropertyBinding texEnvs[kShaderTexEnvCount];
};
