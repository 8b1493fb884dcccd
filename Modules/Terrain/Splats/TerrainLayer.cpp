/*
 * Stores a terrain layer and computes a hash of its contents. Transfer and ComputeContentHash go
 * through the same fields, so a new field belongs in both: missing from the first, it is not
 * stored; missing from the second, layers that differ in it have equal hashes.
 */
#include "Modules/Terrain/Splats/TerrainLayer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <xxhash.h>

REGISTER_NATIVE_CLASS(TerrainLayer, "Terrain")

template <class TransferFunction>
void TerrainLayer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_DiffuseTexture, "m_DiffuseTexture");
    transfer.Transfer(m_NormalMapTexture, "m_NormalMapTexture");
    transfer.Transfer(m_MaskMapTexture, "m_MaskMapTexture");
    transfer.Transfer(m_TileSize, "m_TileSize");
    transfer.Transfer(m_TileOffset, "m_TileOffset");
    transfer.Transfer(m_Specular, "m_Specular");
    transfer.Transfer(m_Metallic, "m_Metallic");
    transfer.Transfer(m_Smoothness, "m_Smoothness");
    transfer.Transfer(m_NormalScale, "m_NormalScale");
    transfer.Transfer(m_DiffuseRemapMin, "m_DiffuseRemapMin");
    transfer.Transfer(m_DiffuseRemapMax, "m_DiffuseRemapMax");
    transfer.Transfer(m_MaskMapRemapMin, "m_MaskMapRemapMin");
    transfer.Transfer(m_MaskMapRemapMax, "m_MaskMapRemapMax");
}
IMPLEMENT_OBJECT_TRANSFER(TerrainLayer)

uint32_t TerrainLayer::ComputeContentHash(bool includesTextureState) const
{
    uint32_t hash = 0x8F37154B;
    // Each hash seeds the next, so order counts: two textures that swap slots change the result.
    // It reads raw bytes, so a type with padding could make equal layers differ.
    const auto add = [&hash](const auto& value) { hash = XXH32(&value, sizeof(value), hash); };
    add(m_DiffuseTexture);
    add(m_NormalMapTexture);
    add(m_MaskMapTexture);
    add(m_TileSize);
    add(m_TileOffset);
    add(m_Specular);
    add(m_Metallic);
    add(m_Smoothness);
    add(m_NormalScale);
    add(m_DiffuseRemapMin);
    add(m_DiffuseRemapMax);
    add(m_MaskMapRemapMin);
    add(m_MaskMapRemapMax);
    // The references above don't show that a texture itself has changed. Hashes with and without
    // this part can't be compared.
    if (includesTextureState)
        for (const Texture2D* texture : {m_DiffuseTexture, m_NormalMapTexture, m_MaskMapTexture})
            add(ComputeTextureValueHash(texture));
    return hash;
}
