#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/Vector3f.h"

class MonoBehaviour;

enum MipmapLimitBiasMode : int32_t
{
    kMipmapLimitOffset = 0,   ///< the bias is added to the global limit
    kMipmapLimitOverride = 1, ///< the bias is the group's own limit
};

/// How many mipmaps a group of textures leaves out.
struct MipmapLimitSettings
{
    int32_t limitBiasMode = kMipmapLimitOffset;
    int32_t limitBias = 0;

    bool operator==(const MipmapLimitSettings&) const = default;

    static const char* GetTypeString() { return "MipmapLimitSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(0);
        transfer.Transfer(limitBiasMode, "limitBiasMode");
        transfer.Transfer(limitBias, "limitBias");
    }
};

/// One quality level. A new one has the values of the lowest.
struct QualitySetting
{
    static constexpr int32_t kDefaultLevelCount = 6;

    /// Levels go from "Very Low" to "Ultra".
    static QualitySetting MakeDefaultLevel(int32_t level);

    void CheckConsistency();
    static int32_t GetValidShadowCascades(int32_t count); ///< 1, 2 or 4
    /// Whether baked shadows hold everywhere. Otherwise they begin where shadows are no longer drawn.
    bool HasPlainShadowMasks() const { return shadowmaskMode == 0; }

    static const char* GetTypeString() { return "QualitySetting"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    core::string name = "Very Low";
    int32_t pixelLightCount = 0;
    int32_t shadows = 0;
    int32_t shadowResolution = 0;
    int32_t shadowProjection = 1;
    int32_t shadowCascades = 1;
    float shadowDistance = 15;
    float shadowNearPlaneOffset = 3;
    float shadowCascade2Split = 1 / 3.0F;
    Vector3f shadowCascade4Split = {1 / 15.0F, 0.2F, 7 / 15.0F};
    int32_t shadowmaskMode = 0;
    int32_t skinWeights = 1; ///< bones for each vertex; 255: any number
    int32_t globalTextureMipmapLimit = 1;
    dynamic_array<MipmapLimitSettings> textureMipmapLimitSettings; ///< one for each group
    int32_t anisotropicTextures = 0;
    int32_t antiAliasing = 0; ///< samples for each pixel
    int32_t vSyncCount = 0;
    int32_t realtimeGICPUUsage = 25;
    bool softParticles = false;
    bool softVegetation = false;
    bool realtimeReflectionProbes = false;
    bool billboardsFaceCameraPosition = false;
    bool useLegacyDetailDistribution = false;
    float lodBias = 0.3F;
    int32_t maximumLODLevel = 0;
    bool enableLODCrossFade = true;
    int32_t particleRaycastBudget = 4;
    bool streamingMipmapsActive = false;
    bool streamingMipmapsAddAllCameras = true;
    float streamingMipmapsMemoryBudget = 512; ///< in megabytes
    int32_t streamingMipmapsRenderersPerFrame = 512;
    int32_t streamingMipmapsMaxLevelReduction = 2;
    int32_t streamingMipmapsMaxFileIORequests = 1024;
    int32_t asyncUploadTimeSlice = 2;   ///< in milliseconds
    int32_t asyncUploadBufferSize = 16; ///< in megabytes
    bool asyncUploadPersistentBuffer = true;
    float resolutionScalingFixedDPIFactor = 1;
    int32_t terrainQualityOverrides = 0;
    float terrainDetailDensityScale = 1;
    float terrainPixelError = 1;
    float terrainDetailDistance = 80;
    float terrainTreeDistance = 5000;
    float terrainBasemapDistance = 1000;
    float terrainBillboardStart = 50;
    float terrainFadeLength = 5;
    int32_t terrainMaxTrees = 50;
    PPtr<MonoBehaviour> customRenderPipeline;
};
