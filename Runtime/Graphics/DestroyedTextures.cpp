#include "Runtime/Graphics/DestroyedTextures.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Sprites/SpriteRenderer.h"

#include <algorithm>

static dynamic_array<TextureID> s_Destroyed(kMemTexture);
static uint32_t s_DestroyedCount;
static bool s_HasUnloadedAssets; ///< which things in the scene may still show

static void ForgetInMaterials()
{
    std::sort(s_Destroyed.begin(), s_Destroyed.end());
    Material::ForgetTextures(s_Destroyed);
    SpriteRenderer::ForgetTextures();
    s_Destroyed.clear_dealloc();
}

void AddDestroyedTexture(TextureID texture)
{
    constexpr size_t kMost = 4096; // where nothing is ever drawn
    if (texture == kNoTextureID)
        return;
    ++s_DestroyedCount;
    s_HasUnloadedAssets |= IsTextureAssetRemembered(texture);
    s_Destroyed.push_back(texture);
    if (s_Destroyed.size() == kMost)
        ForgetInMaterials();
}

void ForgetDestroyedTextures()
{
    if (!s_Destroyed.empty())
        ForgetInMaterials();
    if (std::exchange(s_HasUnloadedAssets, false))
        RestoreUnloadedTexturesInScene();
}

uint32_t GetDestroyedTextureCount()
{
    return s_DestroyedCount;
}

bool HasDestroyedTexture(const ShaderPropertySheet& properties)
{
    for (uint32_t i = 0; i < properties.GetPropertyCount(kShaderPropTexture); ++i)
    {
        const void* const binding = properties.GetProperty(i, kShaderPropTexture).data;
        if (binding && IsFreedTextureID(static_cast<const TexturePropertyBinding*>(binding)->textureID))
            return true;
    }
    return false;
}
