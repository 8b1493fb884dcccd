#include "Platform/Metal/Resources/MetalTextureTable.h"

// Provisional: no texture is kept yet.

MetalTextureRecord* GetTextureRecord(TextureID id)
{
    return nullptr;
}

void SetTexture(TextureID id, Gpu::Texture* texture) {}
void SetSecondaryTexture(TextureID id, Gpu::Texture* texture) {}
void SetTexturePair(TextureID id, Gpu::Texture* texture, Gpu::Texture* secondaryTexture) {}
void ReplaceTexture(TextureID id, Gpu::Texture* texture) {}
void SwapTextureObject(TextureID id, Gpu::Texture* oldTexture, Gpu::Texture* newTexture) {}
void SetTextureSamplerState(TextureID id, const TextureSamplerDesc& description) {}
void DeleteTextureRecord(TextureID id) {}
void FreeStaleTextureRecords(CommandSequence completed) {}
