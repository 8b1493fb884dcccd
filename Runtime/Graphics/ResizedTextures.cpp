#include "Runtime/Graphics/ResizedTextures.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureBindingInfo.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/MaterialPropertyBlocks.h"
#include "Runtime/Shaders/SharedMaterialData.h"

static dynamic_array<TextureID> s_Resized(kMemTexture);

void AddResizedTexture(TextureID texture)
{
    if (!contains(s_Resized, texture))
        s_Resized.push_back(texture);
}

void ForgetResizedTexture(TextureID texture)
{
    erase(s_Resized, texture);
}

/// Calls function(name of the vector, its new value) for those of a sheet that are old.
template <class Function>
static void ForEachOldTexelSize(const ShaderPropertySheet& sheet, const Function& function)
{
    for (uint32_t i = 0; i < sheet.GetPropertyCount(kShaderPropTexture); ++i)
    {
        const auto* const value =
            static_cast<const TexturePropertyValue*>(sheet.GetProperty(i, kShaderPropTexture).data);
        if (!value || !contains(s_Resized, value->binding.textureID))
            continue;
        const Texture* const texture = Texture::FindTextureByID(value->binding.textureID);
        if (!texture || value->texelSize == FastPropertyName())
            continue;
        TextureBindingInfo info;
        FillTextureBindingInfo(info, texture);
        function(value->texelSize, info.texelSize);
    }
}

static void UpdateTexelSizes(ShaderPropertySheet& sheet)
{
    ForEachOldTexelSize(sheet, [&](FastPropertyName name, const Vector4f& size) { sheet.SetVector(name, size); });
    sheet.ComputeHashes();
}

/// The sheet may be null.
static bool HasOldTexelSizes(const ShaderPropertySheet* sheet)
{
    bool hasOld = false;
    if (sheet)
        ForEachOldTexelSize(*sheet, [&](FastPropertyName, const Vector4f&) { hasOld = true; });
    return hasOld;
}

/// Looks at what the renderer has for itself.
static void UpdateTexelSizesOf(Renderer& renderer)
{
    if (HasOldTexelSizes(renderer.GetCustomProperties()))
        UpdateTexelSizes(renderer.GetWritableCustomProperties());
    for (uint32_t i = 0; renderer.HasPropertyBlockPerMaterial() && i < uint32_t(renderer.GetMaterialCount()); ++i)
        if (HasOldTexelSizes(renderer.GetPropertyBlockForMaterial(i)))
            UpdateTexelSizes(renderer.GetWritablePropertiesForMaterial(i));
}

void UpdateTexelSizesInMaterials()
{
    if (s_Resized.empty())
        return;
    UpdateTexelSizes(GetGlobalShaderProperties().sheet);
    ForEachMaterialPropertyBlock(&UpdateTexelSizes); // scripts go on drawing with them

    for (Material* material : FindAllObjects<Material>())
    {
        dynamic_array<std::pair<FastPropertyName, Vector4f>> sizes(kMemTempAlloc);
        const auto addSize = [&](FastPropertyName name, const Vector4f& size) { sizes.emplace_back(name, size); };
        if (const SharedMaterialData* const data = material->GetSharedMaterialDataIfReady())
            ForEachOldTexelSize(*data->properties, addSize);
        else
            ForEachOldTexelSize(material->GetProperties(), addSize); // which may have to load its shader
        for (const auto& [name, size] : sizes)
            material->SetVector(name, size);
    }
    for (Renderer* renderer : FindAllObjects<Renderer>())
        UpdateTexelSizesOf(*renderer);
    s_Resized.clear_dealloc();
}
