/*
 * Lets holders that know a texture only by its TextureID get the asset back after it was unloaded.
 * A map leads from the TextureID to the instance ID, which outlives the loaded object. An ID that
 * is freed but still in the map counts as unloaded; looking it up loads the asset, and the
 * restoring functions then put the texture into the sheet in place of the old ID.
 */
#include "Runtime/Graphics/TextureAssets.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

static core::hash_map<uint32_t, int32_t> s_InstanceIDs(kMemTexture); // by TextureID

void RememberTextureAsset(const Texture* texture)
{
    // Only a texture from a file can be loaded again by its instance ID.
    if (texture && texture->IsPersistent())
        s_InstanceIDs[texture->GetTextureID()] = texture->GetInstanceID();
}

void ForgetTextureAssets()
{
    s_InstanceIDs.clear_dealloc();
}

bool IsTextureAssetRemembered(TextureID texture)
{
    return s_InstanceIDs.find(texture) != s_InstanceIDs.end();
}

static bool IsUnloaded(TextureID texture)
{
    // Both tests are needed: a freed ID may have belonged to a texture without a file, and the map
    // also has textures that are still loaded.
    return IsFreedTextureID(texture) && IsTextureAssetRemembered(texture);
}

Texture* FindUnloadedTexture(TextureID texture)
{
    if (!IsUnloaded(texture))
        return nullptr;
    // Turning the PPtr into a pointer is what loads the asset.
    Texture* const loaded = PPtr<Texture>(s_InstanceIDs[texture]);
    // Without its entry the ID no longer counts as unloaded, so later calls do not try to load it
    // again.
    if (!loaded)
        s_InstanceIDs.erase(texture); // it was destroyed for good
    // Enters the texture under its present ID, so that it can be unloaded and found once more. The
    // old entry stays for other sheets that still hold the old ID.
    RememberTextureAsset(loaded);
    return loaded;
}

static TextureID GetTextureID(const ShaderPropertySheet& sheet, uint32_t index)
{
    const void* const value = sheet.GetProperty(index, kShaderPropTexture).data;
    return value ? static_cast<const TexturePropertyBinding*>(value)->textureID : kNoTextureID;
}

bool HasUnloadedTexture(const ShaderPropertySheet& sheet)
{
    for (uint32_t i = 0; i < sheet.GetPropertyCount(kShaderPropTexture); ++i)
        if (IsUnloaded(GetTextureID(sheet, i)))
            return true;
    return false;
}

void RestoreUnloadedTextures(ShaderPropertySheet& sheet)
{
    bool hasChanged = false;
    for (uint32_t i = 0; i < sheet.GetPropertyCount(kShaderPropTexture); ++i)
    {
        if (const Texture* const texture = FindUnloadedTexture(GetTextureID(sheet, i)))
        {
            sheet.SetTextureObject(sheet.GetProperty(i, kShaderPropTexture).name, texture);
            hasChanged = true;
        }
    }
    // Once after the loop is enough, however many textures were replaced.
    if (hasChanged)
        sheet.ComputeHashes();
}

/// Leaves out textures that come from the type of the renderer, such as a sprite's: the renderer binds these by itself.
static bool BlockHasUnloadedTexture(const Renderer& renderer, const ShaderPropertySheet* block)
{
    if (!block || !HasUnloadedTexture(*block))
        return false;
    ShaderPropertySheet ofType(kMemTempAlloc);
    if (const auto writeProperties = GetRendererTypeRecord(renderer.GetRendererType()).writeProperties)
        writeProperties(renderer, ofType);
    // One texture that the type does not supply is enough; the caller then restores the whole
    // block.
    for (uint32_t i = 0; i < block->GetPropertyCount(kShaderPropTexture); ++i)
        if (IsUnloaded(GetTextureID(*block, i)) &&
            !ofType.FindProperty(block->GetProperty(i, kShaderPropTexture).name, kShaderPropTexture))
            return true;
    return false;
}

void RestoreUnloadedTextures(Renderer& renderer)
{
    if (s_InstanceIDs.empty())
        return;
    // The writable sheet is asked for only when something in it will change.
    if (BlockHasUnloadedTexture(renderer, renderer.GetCustomProperties()))
        RestoreUnloadedTextures(renderer.GetWritableCustomProperties());
    for (uint32_t i = 0; renderer.HasPropertyBlockPerMaterial() && i < uint32_t(renderer.GetMaterialCount()); ++i)
        if (BlockHasUnloadedTexture(renderer, renderer.GetPropertyBlockForMaterial(i)))
            RestoreUnloadedTextures(renderer.GetWritablePropertiesForMaterial(i));
}

void RestoreUnloadedTexturesInScene()
{
    RestoreUnloadedTextures(GetGlobalShaderProperties().sheet);
    for (Renderer* object : FindAllObjects<Renderer>())
        if (auto& renderer = *object; renderer.IsInScene())
            RestoreUnloadedTextures(renderer);
}
