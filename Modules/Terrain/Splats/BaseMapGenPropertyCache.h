#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/FastPropertyName.h"

class Shader;

/// The shader properties that a terrain layer has, under names of its own: "_Splat0", "_Splat1" and so on.
struct TerrainLayerProperties
{
    explicit TerrainLayerProperties(uint32_t layer);

    FastPropertyName splat, normal, mask;
    FastPropertyName specular, metallic, smoothness, normalScale;
    FastPropertyName diffuseRemapOffset, diffuseRemapScale;
    FastPropertyName maskMapRemapOffset, maskMapRemapScale;
    FastPropertyName diffuseHasAlpha, layerHasMask;
};

/// The names of terrain shaders' properties and tags, looked up once. Main thread only.
class BaseMapGenPropertyCache
{
public:
    BaseMapGenPropertyCache();

    /// Returns how many layers a shader takes at once, by its tag "SplatCount", and makes sure that there are names for
    /// as many. It is a multiple of 4, and 4 without a shader or a tag.
    uint32_t EnsureLayerCount(const Shader* shader);

    const FastPropertyName control{"_Control"};
    const FastPropertyName numLayersCount{"_NumLayersCount"};
    const FastPropertyName dstBlend{"_DstBlend"};
    const FastPropertyName mainTex{"_MainTex"};
    dynamic_array<TerrainLayerProperties> layers{kMemTerrain};
    dynamic_array<FastPropertyName> controls{kMemTerrain}; ///< "_Control0" and so on, for four layers each

    const int32_t splatCountTag;
    const int32_t nameTag;
    const int32_t formatTag;
    const int32_t sizeTag;
};
BaseMapGenPropertyCache& GetBaseMapGenPropertyCache();
