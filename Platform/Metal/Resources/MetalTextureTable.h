#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/MetalFrames.h"
#include "Runtime/GfxDevice/NativeResourceVersions.h"

#include <memory>
#include <vector>

struct SparseTextureMetal;
struct TextureSamplerDesc;

/// Identifies a sampler. Caches compare its bytes.
struct MetalSamplerKey
{
    uint8_t filter = 0;
    uint8_t wrapU = 0;
    uint8_t wrapV = 0;
    uint8_t wrapW = 0;
    uint8_t anisotropy = 0;
    uint8_t flags = 0;

    bool operator==(const MetalSamplerKey&) const = default;
};
static_assert(sizeof(MetalSamplerKey) == 6);

/// The device's texture for a TextureID, from one step of its commands on.
struct MetalTextureRecord : NativeResourceVersion
{
    TextureID id = kNoTextureID; ///< older versions in its place may be those of textures that had it before
    Gpu::Ref<Gpu::Texture> texture;
    Gpu::Ref<Gpu::Texture> secondaryTexture; ///< what the samples of the first are resolved into
    struct MipView
    {
        uint32_t level;
        Gpu::Ref<Gpu::Texture> view;
    };
    std::vector<MipView> mipViews; ///< for shaders that write single levels
    bool isDeleted = false;        ///< the GPU may still need it
    MetalSamplerKey samplerKey;
    std::shared_ptr<SparseTextureMetal> sparse; ///< of textures whose memory comes tile by tile

    void SetTextures(Gpu::Texture* newTexture, Gpu::Texture* newSecondaryTexture);
    /// The texture to copy from: it has one sample for each pixel.
    Gpu::Texture* GetPixels() const { return secondaryTexture ? secondaryTexture : texture; }
};

// The device's textures by their TextureID. Only the thread that drives the real device uses them.
//
// Whoever changes a texture makes a new version of it in each step of the commands, so that earlier commands still see
// the old one.

/// The version for the current step, or null.
MetalTextureRecord* GetTextureRecord(TextureID id);
/// Returns a new record for a change of the texture. It takes over the textures of the one before, or none. Returns
/// null, with an error in the log, for numbers that no texture has.
MetalTextureRecord* AcquireTextureRecord(TextureID id, bool keepsTextures);

void SetTexture(TextureID id, Gpu::Texture* texture);
// These change the last version of the texture, if there is one.
void SetSecondaryTexture(TextureID id, Gpu::Texture* texture);
void SetTexturePair(TextureID id, Gpu::Texture* texture, Gpu::Texture* secondaryTexture);
/// Sets a texture that others have made.
void ReplaceTexture(TextureID id, Gpu::Texture* texture, Gpu::Texture* secondaryTexture = nullptr);
/// Replaces the old texture by another one, if it is still there.
void SwapTextureObject(TextureID id, Gpu::Texture* oldTexture, Gpu::Texture* newTexture);
void SetTextureSamplerState(TextureID id, const TextureSamplerDesc& description);
void DeleteTextureRecord(TextureID id);
/// Moves the records from one number to another.
void MoveTextureRecords(TextureID from, TextureID to);

/// Frees what nobody needs after this step of the commands.
void FreeStaleTextureRecords(CommandSequence completed);
/// Called when the device ends. Frees all records, also those of textures that nobody has deleted.
void FreeAllTextureRecords();
