/*
 * Makes, stores and repairs the values of one quality level. The six built-in levels come from a
 * table, and a single transfer function serves both reading and writing, so the upgrade of older
 * data sits among the ordinary fields. Transferring does not check ranges; CheckConsistency does
 * that as a separate step and has to run after values were loaded or set from outside. It leaves
 * the list of mipmap limits alone, because its right length depends on group names that a level
 * does not know.
 */
#include "Runtime/Player/Settings/QualitySetting.h"

#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <algorithm>

// The level indexes each row directly, so it must be from 0 to 5. Level 3, for example, becomes
// "High", with two shadow cascades and a shadow distance of 40.
QualitySetting QualitySetting::MakeDefaultLevel(int32_t level)
{
    const auto choose = [level]<class T, size_t kCount>(const T(&byLevel)[kCount])
    {
        // A row with too few or too many values does not compile, so a change of the level count
        // forces every row to be updated.
        static_assert(kCount == kDefaultLevelCount);
        return byLevel[level];
    };
    // Fields without a row keep their member initializers, so all six levels share, for example, a
    // streaming budget of 512 megabytes.
    QualitySetting setting;
    // clang-format off
    setting.name =                     choose({"Very Low", "Low", "Medium", "High", "Very High", "Ultra"});
    setting.pixelLightCount =          choose({0, 0, 1, 2, 3, 4});
    setting.shadows =                  choose({0, 0, 1, 2, 2, 2});
    setting.shadowResolution =         choose({0, 0, 0, 1, 2, 2});
    setting.shadowCascades =           choose({1, 1, 1, 2, 2, 4});
    setting.shadowDistance =           choose({15.0F, 20.0F, 20.0F, 40.0F, 70.0F, 150.0F});
    setting.shadowmaskMode =           choose({0, 0, 0, 1, 1, 1});
    setting.skinWeights =              choose({1, 2, 2, 2, 4, 255});
    setting.globalTextureMipmapLimit = choose({1, 0, 0, 0, 0, 0});
    setting.anisotropicTextures =      choose({0, 0, 1, 1, 2, 2});
    setting.antiAliasing =             choose({0, 0, 0, 0, 2, 2});
    setting.vSyncCount =               choose({0, 0, 1, 1, 1, 1});
    setting.realtimeGICPUUsage =       choose({25, 25, 25, 50, 50, 100});
    setting.softParticles =            choose({false, false, false, false, true, true});
    setting.lodBias =                  choose({0.3F, 0.4F, 0.7F, 1.0F, 1.5F, 2.0F});
    setting.particleRaycastBudget =    choose({4, 16, 64, 256, 1024, 4096});
    // clang-format on
    setting.softVegetation = setting.realtimeReflectionProbes = setting.billboardsFaceCameraPosition =
        choose({false, false, false, true, true, true});
    return setting;
}

template <class TransferFunction>
void QualitySetting::Transfer(TransferFunction& transfer)
{
// The member's name doubles as the stored name. Renaming a member therefore changes the format,
// and data with the earlier name needs a fallback such as the one for skinWeights.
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
    // Older data has this value under another name, which is tried only if the current name was
    // not found.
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
    // Data up to version 2 gets the legacy distribution whatever was read above, so the override
    // has to follow the transfer.
    if (transfer.IsVersionSmallerOrEqual(2))
        useLegacyDetailDistribution = true;
    // The bools take one byte each; padding after them puts the next number on an aligned offset.
    // Moving or adding a bool must keep this step behind the run.
    transfer.Align();
    TRANSFER(vSyncCount);
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        // The local variable has the old field's name because the macro stores by name. True
        // becomes a count of 1, false a count of 0.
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
// The template's body is visible only here, so each kind of transfer that is used elsewhere needs
// its instantiation in this list to link.
template void QualitySetting::Transfer(StreamedBinaryWrite&);
template void QualitySetting::Transfer(StreamedBinaryRead&);
template void QualitySetting::Transfer(PPtrRemapTransfer&);
template void QualitySetting::Transfer(TypeTreeGenerator&);
template void QualitySetting::Transfer(SafeBinaryRead&);

// Rounds down to a supported count: 3 gives 2, 7 gives 4, and zero or a negative number gives 1.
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
    // Values of 1 and 2 stay, 3 and 4 become 4, and anything from 5 up becomes 255. Below 1 the
    // result is 0.
    skinWeights = skinWeights < 1 ? 0 : skinWeights < 3 ? skinWeights : skinWeights < 5 ? 4 : 255;
    globalTextureMipmapLimit = std::clamp(globalTextureMipmapLimit, 0, 14);
    anisotropicTextures = std::clamp(anisotropicTextures, 0, 2);
    // Rounds down to 0, 2, 4 or 8 samples: 1 gives 0, 3 gives 2, 6 gives 4 and 16 gives 8.
    antiAliasing = antiAliasing < 2 ? 0 : antiAliasing < 4 ? 2 : antiAliasing < 8 ? 4 : 8;
    vSyncCount = std::clamp(vSyncCount, 0, 4);
    // The lower bound keeps the bias above zero.
    lodBias = std::max(lodBias, 0.01F);
    maximumLODLevel = std::clamp(maximumLODLevel, 0, 7);
    streamingMipmapsRenderersPerFrame = std::max(streamingMipmapsRenderersPerFrame, 1);
    streamingMipmapsMaxLevelReduction = std::clamp(streamingMipmapsMaxLevelReduction, 1, 7);
    streamingMipmapsMaxFileIORequests = std::max(streamingMipmapsMaxFileIORequests, 1);
}
