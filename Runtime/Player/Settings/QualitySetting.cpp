#include "Runtime/Player/Settings/QualitySetting.h"

#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <algorithm>
#include <iterator>

QualitySetting QualitySetting::MakeDefaultLevel(int32_t level)
{
    // The settings in which the levels differ.
    struct DefaultLevel
    {
        const char* name;
        int32_t pixelLightCount, shadows, shadowResolution, shadowCascades;
        float shadowDistance;
        int32_t shadowmaskMode, skinWeights, globalTextureMipmapLimit, anisotropicTextures, antiAliasing, vSyncCount;
        int32_t realtimeGICPUUsage;
        bool softParticles;
        bool isHigh; // soft vegetation, reflection probes in real time, billboards that face the camera
        float lodBias;
        int32_t particleRaycastBudget;
    };
    constexpr DefaultLevel kLevels[] = {
        {"Very Low", 0, 0, 0, 1, 15, 0, 1, 1, 0, 0, 0, 25, false, false, 0.3F, 4},
        {"Low", 0, 0, 0, 1, 20, 0, 2, 0, 0, 0, 0, 25, false, false, 0.4F, 16},
        {"Medium", 1, 1, 0, 1, 20, 0, 2, 0, 1, 0, 1, 25, false, false, 0.7F, 64},
        {"High", 2, 2, 1, 2, 40, 1, 2, 0, 1, 0, 1, 50, false, true, 1.0F, 256},
        {"Very High", 3, 2, 2, 2, 70, 1, 4, 0, 2, 2, 1, 50, true, true, 1.5F, 1024},
        {"Ultra", 4, 2, 2, 4, 150, 1, 255, 0, 2, 2, 1, 100, true, true, 2.0F, 4096},
    };
    static_assert(std::size(kLevels) == kDefaultLevelCount);

    const DefaultLevel& values = kLevels[level];
    QualitySetting setting;
    setting.name = values.name;
    setting.pixelLightCount = values.pixelLightCount;
    setting.shadows = values.shadows;
    setting.shadowResolution = values.shadowResolution;
    setting.shadowCascades = values.shadowCascades;
    setting.shadowDistance = values.shadowDistance;
    setting.shadowmaskMode = values.shadowmaskMode;
    setting.skinWeights = values.skinWeights;
    setting.globalTextureMipmapLimit = values.globalTextureMipmapLimit;
    setting.anisotropicTextures = values.anisotropicTextures;
    setting.antiAliasing = values.antiAliasing;
    setting.vSyncCount = values.vSyncCount;
    setting.realtimeGICPUUsage = values.realtimeGICPUUsage;
    setting.softParticles = values.softParticles;
    setting.softVegetation = values.isHigh;
    setting.realtimeReflectionProbes = values.isHigh;
    setting.billboardsFaceCameraPosition = values.isHigh;
    setting.lodBias = values.lodBias;
    setting.particleRaycastBudget = values.particleRaycastBudget;
    return setting;
}

template <class TransferFunction>
void QualitySetting::Transfer(TransferFunction& transfer)
{
#define TRANSFER(field) transfer.Transfer(field, #field)
    transfer.SetVersion(3);
    TRANSFER(name);
    TRANSFER(pixelLightCount);
    TRANSFER(shadows);
    TRANSFER(shadowResolution);
    TRANSFER(shadowProjection);
    TRANSFER(shadowCascades);
    TRANSFER(shadowDistance);
    TRANSFER(shadowNearPlaneOffset);
    TRANSFER(shadowCascade2Split);
    TRANSFER(shadowCascade4Split);
    TRANSFER(shadowmaskMode);
    TRANSFER(skinWeights);
    if (!transfer.DidReadLastField())
        transfer.Transfer(skinWeights, "blendWeights");
    TRANSFER(globalTextureMipmapLimit);
    TRANSFER(textureMipmapLimitSettings);
    TRANSFER(anisotropicTextures);
    TRANSFER(antiAliasing);
    TRANSFER(softParticles);
    transfer.Transfer(softVegetation, "softVegetation", kMetaHidden);
    TRANSFER(realtimeReflectionProbes);
    TRANSFER(billboardsFaceCameraPosition);
    TRANSFER(useLegacyDetailDistribution);
    if (transfer.IsVersionSmallerOrEqual(2))
        useLegacyDetailDistribution = true;
    transfer.Align();
    TRANSFER(vSyncCount);
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        bool syncToVBL = false;
        TRANSFER(syncToVBL);
        vSyncCount = syncToVBL;
    }
    TRANSFER(realtimeGICPUUsage);
    TRANSFER(lodBias);
    TRANSFER(maximumLODLevel);
    TRANSFER(enableLODCrossFade);
    TRANSFER(streamingMipmapsActive);
    TRANSFER(streamingMipmapsAddAllCameras);
    transfer.Align();
    TRANSFER(streamingMipmapsMemoryBudget);
    TRANSFER(streamingMipmapsRenderersPerFrame);
    TRANSFER(streamingMipmapsMaxLevelReduction);
    TRANSFER(streamingMipmapsMaxFileIORequests);
    TRANSFER(particleRaycastBudget);
    TRANSFER(asyncUploadTimeSlice);
    TRANSFER(asyncUploadBufferSize);
    TRANSFER(asyncUploadPersistentBuffer);
    transfer.Align();
    TRANSFER(resolutionScalingFixedDPIFactor);
    TRANSFER(customRenderPipeline);
    transfer.Align();
    TRANSFER(terrainQualityOverrides);
    TRANSFER(terrainPixelError);
    TRANSFER(terrainDetailDensityScale);
    TRANSFER(terrainBasemapDistance);
    TRANSFER(terrainDetailDistance);
    TRANSFER(terrainTreeDistance);
    TRANSFER(terrainBillboardStart);
    TRANSFER(terrainFadeLength);
    TRANSFER(terrainMaxTrees);
    transfer.Align();
#undef TRANSFER
}
template void QualitySetting::Transfer(StreamedBinaryWrite&);
template void QualitySetting::Transfer(StreamedBinaryRead&);
template void QualitySetting::Transfer(PPtrRemapTransfer&);
template void QualitySetting::Transfer(TypeTreeGenerator&);
template void QualitySetting::Transfer(SafeBinaryRead&);

int32_t QualitySetting::GetValidShadowCascades(int32_t count)
{
    return count < 2 ? 1 : count < 4 ? 2 : 4;
}

void QualitySetting::CheckConsistency()
{
    pixelLightCount = std::max(pixelLightCount, 0);
    shadows = std::clamp(shadows, 0, 2);
    shadowResolution = std::clamp(shadowResolution, 0, 3);
    shadowProjection = std::clamp(shadowProjection, 0, 1);
    shadowCascades = GetValidShadowCascades(shadowCascades);
    shadowDistance = std::max(shadowDistance, 0.0F);
    shadowNearPlaneOffset = std::max(shadowNearPlaneOffset, 0.0F);
    skinWeights = skinWeights < 1 ? 0 : skinWeights < 3 ? skinWeights : skinWeights < 5 ? 4 : 255;
    globalTextureMipmapLimit = std::clamp(globalTextureMipmapLimit, 0, 14);
    anisotropicTextures = std::clamp(anisotropicTextures, 0, 2);
    antiAliasing = antiAliasing < 2 ? 0 : antiAliasing < 4 ? 2 : antiAliasing < 8 ? 4 : 8;
    vSyncCount = std::clamp(vSyncCount, 0, 4);
    lodBias = std::max(lodBias, 0.01F);
    maximumLODLevel = std::clamp(maximumLODLevel, 0, 7);
    streamingMipmapsRenderersPerFrame = std::max(streamingMipmapsRenderersPerFrame, 1);
    streamingMipmapsMaxLevelReduction = std::clamp(streamingMipmapsMaxLevelReduction, 1, 7);
    streamingMipmapsMaxFileIORequests = std::max(streamingMipmapsMaxFileIORequests, 1);
}
