/*
 * Builds the numbered property names of terrain shaders and reads how many layers a base map
 * shader takes in a pass. EnsureLayerCount extends the shared lists of names to what a shader asks
 * for, so it has to run before names are taken from them by index.
 */
#include "Modules/Terrain/Splats/BaseMapGenPropertyCache.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"

#include <algorithm>
#include <cstdlib>

static FastPropertyName GetNumberedName(const char* format, uint32_t number)
{
    // The longest format here has 19 characters before the number, which has at most 10 digits, so
    // no name is cut off.
    char name[64];
    snprintf(name, sizeof(name), format, number);
    return FastPropertyName(name);
}

TerrainLayerProperties::TerrainLayerProperties(uint32_t layer)
    : splat(GetNumberedName("_Splat%u", layer))
    , normal(GetNumberedName("_Normal%u", layer))
    , mask(GetNumberedName("_Mask%u", layer))
    , specular(GetNumberedName("_Specular%u", layer))
    , metallic(GetNumberedName("_Metallic%u", layer))
    , smoothness(GetNumberedName("_Smoothness%u", layer))
    , normalScale(GetNumberedName("_NormalScale%u", layer))
    , diffuseRemapOffset(GetNumberedName("_DiffuseRemapOffset%u", layer))
    , diffuseRemapScale(GetNumberedName("_DiffuseRemapScale%u", layer))
    , maskMapRemapOffset(GetNumberedName("_MaskMapRemapOffset%u", layer))
    , maskMapRemapScale(GetNumberedName("_MaskMapRemapScale%u", layer))
    , diffuseHasAlpha(GetNumberedName("_DiffuseHasAlpha%u", layer))
    , layerHasMask(GetNumberedName("_LayerHasMask%u", layer))
{
}

BaseMapGenPropertyCache::BaseMapGenPropertyCache()
    : splatCountTag(GetShaderTagID("SplatCount"))
    , nameTag(GetShaderTagID("Name"))
    , formatTag(GetShaderTagID("Format"))
    , sizeTag(GetShaderTagID("Size"))
{
}

static LazyStaticObject<BaseMapGenPropertyCache> s_Cache(kMemTerrain, "Terrain", "BaseMapGenPropertyCache");

BaseMapGenPropertyCache& GetBaseMapGenPropertyCache()
{
    return *s_Cache;
}

uint32_t BaseMapGenPropertyCache::EnsureLayerCount(const Shader* shader)
{
    constexpr uint32_t kLeast = 4, kMost = 256;
    uint32_t count = kLeast;
    const RuntimeShader* runtime = shader ? shader->GetRuntimeShader() : nullptr;
    if (const int32_t value = runtime ? runtime->GetTagValue(splatCountTag, true) : 0; value > 0)
    {
        const core::string text = GetShaderTagName(value);
        // Text that isn't a number counts as 0. Limiting the value before rounding keeps the
        // result within 256, which is itself a multiple of 4. A tag of "6" gives 8 with a warning,
        // "8" gives 8 without one, and "0" gives 4 with one.
        const auto wanted = uint32_t(std::clamp<long>(strtol(text.c_str(), nullptr, 10), 0, kMost));
        count = std::max(RoundUp(wanted, 4), kLeast);
        if (count != wanted)
            LogStringOnce(core::Format("BaseMapGen shader '%s': Invalid SplatCount value '%s'. Use '%d' instead.",
                                       shader->GetName(), text.c_str(), int32_t(count)),
                          kWarning, shader->GetInstanceID());
    }
    // The lists only grow. After a shader with 8 layers, one with 4 still finds 8 entries, so
    // callers have to go by the returned count and not by the size. Growing may move the entries,
    // so don't keep references to them across calls.
    while (layers.size() < count)
        layers.emplace_back(uint32_t(layers.size()));
    while (controls.size() < count / 4)
        controls.push_back(GetNumberedName("_Control%u", uint32_t(controls.size())));
    return count;
}
