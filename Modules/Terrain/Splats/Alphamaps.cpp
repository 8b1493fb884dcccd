/*
 * Keeps the textures that hold the layer weights of a terrain in step with its layers, four layers
 * to an RGBA texture. Loading clones, repairs and adds textures until there is one for every four
 * layers; changes to the layer list go through the same count. Weights can change in memory,
 * through SetAlphamaps, or on the GPU, where painted texels are only marked until
 * ReadPaintedTexels copies them back. Both ways end in OnAlphamapsPainted, which makes the base
 * maps due for drawing and tells the terrain's listeners. Marked texels have to be read back
 * before an upload from memory, which would overwrite them.
 */
#include "Modules/Terrain/KeepActiveRenderTexture.h"
#include "Modules/Terrain/Splats/TerrainLayer.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>

// Both ends are allowed. ValidateAlphamaps also goes by them to decide whether the size of a
// loaded texture may become the resolution.
static constexpr int32_t kSmallestAlphamap = 16, kLargestAlphamap = 4096;

// --- Making them ---

/// The first texture gives everything to the first layer, the others nothing to theirs.
static void FillAlphamap(Texture2D& texture, uint32_t index)
{
    ImageReference image;
    if (!texture.GetWritableImageReference(image, 0, 0))
    {
        LogError("Unable to retrieve image reference");
        return;
    }
    // Layer 0 is the red channel of texture 0, so the weights of every texel add up to 1 over all
    // the textures.
    const ColorRGBA32 color(index == 0 ? 255 : 0, 0, 0, 0);
    for (int32_t row = 0; row < image.GetHeight(); ++row)
        std::fill_n(reinterpret_cast<ColorRGBA32*>(image.GetRowPtr(row)), image.GetWidth(), color);
    texture.Apply();
}

// Makes a texture at the current resolution but doesn't add it to the list: the caller has to
// store it at the index given here, which decides its name and its first pixels.
Texture2D* SplatDatabase::CreateAlphamapTexture(uint32_t index) const
{
    auto* const texture = CreateEngineObject<Texture2D>();
    texture->SetIgnoreMipmapLimit(true);
    texture->InitTextureFromGraphicsFormat(m_AlphamapResolution, m_AlphamapResolution, kFormatRGBA8_UNorm,
                                           {.flags = kTextureCreateMipChain});
    texture->SetWrapMode(kTexWrapClamp);
    texture->SetName(core::Format("SplatAlpha %u", index).c_str());
    FillAlphamap(*texture, index);
    return texture;
}

/// Whether there are other textures now.
bool SplatDatabase::SyncAlphamapTextureCount()
{
    // Rounds up: 4 layers need one texture, 5 need two, and no layers need none.
    const size_t count = DivideUp(m_TerrainLayers.size(), 4);
    if (m_AlphaTextures.size() == count)
        return false;
    // The size before the push is the index of the new texture, so only one made for an empty list
    // starts out red.
    while (m_AlphaTextures.size() < count)
        m_AlphaTextures.push_back(CreateAlphamapTexture(uint32_t(m_AlphaTextures.size())));
    while (m_AlphaTextures.size() > count)
    {
        // The object goes first, as the list holds the reference by which it is found.
        DeleteObjectInternal(static_cast<Texture2D*>(m_AlphaTextures.back()));
        m_AlphaTextures.pop_back();
    }
    // UpdateSplatMaterials hashes this number, so a new one makes it rebuild the passes with the
    // new textures.
    ++m_AlphamapsVersion;
    return true;
}

static void ResizeAlphamap(Texture2D& texture, int32_t size, GraphicsFormat format)
{
    texture.Reinitialize(size, size, format, texture.GetStoredColorSpace(), kTexturePlain,
                         texture.GetMipmapCount() > 1 ? uint32_t(kTextureCreateMipChain) : 0);
}

void SplatDatabase::SetAlphamapResolution(int32_t resolution)
{
    m_AlphamapResolution = std::clamp(resolution, kSmallestAlphamap, kLargestAlphamap);
    // Painting isn't scaled to the new size: each texture is filled anew, which gives the whole
    // ground back to the first layer.
    for (uint32_t i = 0; i < m_AlphaTextures.size(); ++i)
        if (Texture2D* const texture = m_AlphaTextures[i])
        {
            // FillAlphamap writes rows of ColorRGBA32, so the texture needs four channels of 8
            // bits here, whatever format it had before.
            ResizeAlphamap(*texture, m_AlphamapResolution, kFormatRGBA8_UNorm);
            FillAlphamap(*texture, i);
        }
    // Besides reporting all texels, this drops a marked region that was still measured in texels
    // of the old size.
    OnAlphamapsPainted({0, 0, m_AlphamapResolution, m_AlphamapResolution});
}

// The order matters. Cloning comes first, because validating may resize textures and would
// otherwise change those of the other terrain. Missing layers go before validating, which makes
// textures by the number of layers.
void SplatDatabase::AwakeFromLoad()
{
    m_Splats.clear_dealloc();
    // Clearing the flag at once keeps a second awakening from cloning textures that are already
    // this terrain's own.
    if (std::exchange(m_IsClone, false))
    {
        for (PPtr<Texture2D>& reference : m_AlphaTextures)
            if (Texture2D* const original = reference)
                reference = CloneObject(*original);
        ++m_AlphamapsVersion;
    }
    ForgetMissingLayers();
    ValidateAlphamaps();
    MarkAllSplatMaterialsDirty();
}

/// Drops layers at the end of the list that don't exist and have no alphamap. Damaged files may list thousands, and
/// every four of them would get an alphamap of up to 64 MB.
void SplatDatabase::ForgetMissingLayers()
{
    const auto isPainted = [&](size_t layer)
    { return layer / 4 < m_AlphaTextures.size() && static_cast<Texture2D*>(m_AlphaTextures[layer / 4]); };
    // Only the end of the list is cut, since removing a layer in the middle would move the later
    // ones to other channels. Say 10 layers are listed, only the first 2 exist and there is one
    // alphamap: layers 9 to 4 go, then layer 3 stays because texture 0 holds its channel, which
    // leaves 4.
    while (!m_TerrainLayers.empty() && !static_cast<TerrainLayer*>(m_TerrainLayers.back()) &&
           !isPainted(m_TerrainLayers.size() - 1))
        m_TerrainLayers.pop_back();
}

// Brings all textures to one size and fills the gaps. A square texture of an allowed size other
// than the resolution overrules it, and the largest such size wins: with a resolution of 512 and
// textures of 512 and 1024, the resolution becomes 1024 and the first texture is resized.
void SplatDatabase::ValidateAlphamaps()
{
    m_AlphamapResolution = std::clamp(m_AlphamapResolution, kSmallestAlphamap, kLargestAlphamap);
    dynamic_array<Texture2D*> textures(kMemTempAlloc);
    textures.assign(m_AlphaTextures.begin(), m_AlphaTextures.end());
    int32_t largestOther = 0;
    for (const Texture2D* texture : textures)
        if (const int32_t size = texture ? texture->GetDataWidth() : 0;
            size >= kSmallestAlphamap && size <= kLargestAlphamap && size == texture->GetDataHeight() &&
            size != m_AlphamapResolution)
            largestOther = std::max(largestOther, size);
    if (largestOther > 0)
    {
        LogWarning("Terrain Control Texture Resolution does not match assigned alpha splatmap textures, setting "
                   "resolution to %d.",
                   largestOther);
        m_AlphamapResolution = largestOther;
    }

    int32_t resizedCount = 0;
    for (Texture2D* texture : textures)
        if (texture &&
            (texture->GetDataWidth() != m_AlphamapResolution || texture->GetDataHeight() != m_AlphamapResolution))
        {
            // Unlike SetAlphamapResolution, this keeps the format that the texture was stored
            // with.
            ResizeAlphamap(*texture, m_AlphamapResolution, texture->GetStoredGraphicsFormat());
            ++resizedCount;
        }
    if (resizedCount > 0)
        LogWarning("Resized %d alpha splatmap textures to match Terrain Control Texture Resolution (%d x %d)",
                   resizedCount, m_AlphamapResolution, m_AlphamapResolution);

    // Comes after the resolution is settled, because new textures are made at that size.
    SyncAlphamapTextureCount();
    // The count alone doesn't show entries whose texture is gone. They are replaced in place, so
    // that the textures after them keep their layers.
    for (uint32_t i = 0; i < m_AlphaTextures.size(); ++i)
        if (!static_cast<Texture2D*>(m_AlphaTextures[i]))
        {
            m_AlphaTextures[i] = CreateAlphamapTexture(i);
            ++m_AlphamapsVersion;
        }
}

Texture2D* SplatDatabase::GetAlphamapTexture(uint32_t index) const
{
    if (index < m_AlphaTextures.size())
        return m_AlphaTextures[index];
    // Beyond the list, the builtin textures stand for what FillAlphamap would have written:
    // everything to the first layer, nothing to the others.
    return index == 0 ? GetBuiltinRedTexture() : GetBuiltinBlackTexture();
}

// --- Weights: a texture at a time ---

void SplatDatabase::GetAlphamaps(const RectInt& texels, float* weights) const
{
    // The weights of a texel lie together, one float per layer, so the caller's array needs
    // texelCount * layerCount floats. Texels painted on the GPU show up here only once they have
    // been read back.
    const size_t layerCount = m_TerrainLayers.size(), texelCount = size_t(texels.width) * size_t(texels.height);
    for (size_t first = 0; first < layerCount; first += 4)
    {
        // Starts at zero, so layers whose texture is missing get a weight of 0 rather than
        // leftovers.
        dynamic_array<ColorRGBAf> colors(texelCount, ColorRGBAf(0, 0, 0, 0), kMemTempAlloc);
        if (const Texture2D* const texture = m_AlphaTextures[first / 4])
            texture->GetPixels(texels, 0, colors.data());
        else
            LogErrorObject(m_Owner.GetInstanceID(), "splatdatabase alphamap %d is null", int32_t(first / 4));
        // The last texture may be used in part: with 6 layers, the second one gives only red and
        // green. Its weights for texel 2 then start at 2 * 6 + 4 = 16.
        const size_t channelCount = std::min<size_t>(layerCount - first, 4);
        for (size_t i = 0; i < texelCount; ++i)
            std::copy_n(&colors[i].r, channelCount, weights + i * layerCount + first);
    }
}

void SplatDatabase::SetAlphamaps(const RectInt& texels, const float* weights)
{
    const size_t layerCount = m_TerrainLayers.size(), texelCount = size_t(texels.width) * size_t(texels.height);
    if (m_AlphaTextures.empty())
        return;
    ReadPaintedTexels(); // or they would go as the textures are uploaded
    for (size_t first = 0; first < layerCount; first += 4)
    {
        Texture2D* const texture = m_AlphaTextures[first / 4];
        if (!texture)
        {
            LogErrorObject(m_Owner.GetInstanceID(), "splatdatabase alphamap %d is null", int32_t(first / 4));
            continue;
        }
        // Channels that no layer uses are written as 0.
        dynamic_array<ColorRGBAf> colors(texelCount, ColorRGBAf(0, 0, 0, 0), kMemTempAlloc);
        const size_t channelCount = std::min<size_t>(layerCount - first, 4);
        for (size_t i = 0; i < texelCount; ++i)
            std::copy_n(weights + i * layerCount + first, channelCount, &colors[i].r);
        texture->SetPixels(texels, texelCount, colors.data(), 0);
        texture->Apply();
    }
    OnAlphamapsPainted(texels);
}

/// Called when somebody has painted. From now on, the pixels in memory count.
void SplatDatabase::OnAlphamapsPainted(const RectInt& texels)
{
    MarkAllSplatMaterialsDirty();
    ClearAlphamapDirtyRegion(kAllTextures);
    ReportObjectChanged(&m_Owner);
    if (!m_AlphaTextures.empty())
        m_Owner.InvokeTextureChangedCallback("alphamap", texels, true);
}

// --- Painting on the textures themselves ---

static bool IsEmpty(const RectInt& rect)
{
    return rect.width < 1 || rect.height < 1;
}

// All textures share one region, which grows to enclose everything marked: x 10 with width 20 and
// x 50 with width 10 become x 10 with width 50. A negative texture marks all of them.
void SplatDatabase::MarkAlphamapDirtyRegion(int32_t texture, const RectInt& texels)
{
    RectInt& region = m_DirtyRegion;
    if (IsEmpty(region))
        region = texels;
    else if (!IsEmpty(texels))
    {
        // The far edges are taken before x and y change, because they are computed from these.
        const int32_t right = std::max(region.GetRight(), texels.GetRight());
        const int32_t top = std::max(region.GetBottom(), texels.GetBottom());
        region.x = std::min(region.x, texels.x);
        region.y = std::min(region.y, texels.y);
        region.width = right - region.x;
        region.height = top - region.y;
    }
    // Textures 32 apart share a bit, so marking texture 33 also marks texture 1. ReadPaintedTexels
    // tests the same bit and reads both, which costs time but loses nothing.
    m_DirtyTextures |= texture < 0 ? ~0U : 1U << (texture % 32);
}

void SplatDatabase::ClearAlphamapDirtyRegion(int32_t texture)
{
    // The region stays, as other textures may still be marked in it.
    if (texture >= 0)
        m_DirtyTextures &= ~(1U << (texture % 32));
    else
    {
        m_DirtyTextures = 0;
        m_DirtyRegion = {0, 0, 0, 0};
    }
}

/// Reads a region back into the pixels that the texture has in memory.
static void ReadBack(Texture2D& texture, const RectInt& region)
{
    // ReadPixels takes its pixels from the active render target, so the region is first drawn into
    // a temporary one of just its size.
    Material* const copy = GetBlitMaterial(kBlitMaterialCopy);
    RenderTexture* const target =
        copy ? RenderBufferManager::Get()->GetTempBuffer(region.width, region.height, kFormatNone, kFormatRGBA8_UNorm)
             : nullptr;
    if (!target)
        return;
    // Turns texels into parts of the texture; the width serves for both axes because alphamaps are
    // square. In a texture of 512, a region at x 128 with width 256 gives offset 0.25 and scale
    // 0.5.
    const float toPart = 1.0F / float(texture.GetDataWidth());
    Graphics::Blit(&texture, target, *copy,
                   {.scale = {float(region.width) * toPart, float(region.height) * toPart},
                    .offset = {float(region.x) * toPart, float(region.y) * toPart}});
    texture.ReadPixels(0, 0, 0, region.width, region.height, region.x, region.y,
                       GetGfxDevice()->GetInvertProjectionMatrix(), false);
    texture.Apply();
    RenderBufferManager::Get()->ReleaseTempBuffer(target);
}

/// Returns the region of the alphamaps that was painted.
RectInt SplatDatabase::ReadPaintedTexels()
{
    const int32_t size = m_AlphamapResolution;
    // Cuts the region to the texture: x -8 with width 24 becomes x 0 with width 16. The far edge
    // is clamped to no less than x, so the width can't be negative even if the region lies
    // outside.
    const int32_t x = std::clamp(m_DirtyRegion.x, 0, size), y = std::clamp(m_DirtyRegion.y, 0, size);
    const RectInt region(x, y, std::clamp(m_DirtyRegion.GetRight(), x, size) - x,
                         std::clamp(m_DirtyRegion.GetBottom(), y, size) - y);
    // Taken before clearing, which resets both the mask and the region.
    const uint32_t textures = m_DirtyTextures;
    ClearAlphamapDirtyRegion(kAllTextures);
    if (textures == 0 || IsEmpty(region) || m_AlphaTextures.empty())
        return {0, 0, 0, 0};
    if (GetGfxDeviceRendererType() != kGfxDeviceNull) // which has nothing to be read
    {
        const KeepActiveRenderTexture keep;
        for (uint32_t i = 0; i < m_AlphaTextures.size(); ++i)
            if (Texture2D* const texture = m_AlphaTextures[i]; texture && textures & 1U << (i % 32))
                ReadBack(*texture, region);
    }
    // Without a graphics device the region is returned all the same, so SyncAlphamaps still
    // reports the painting.
    return region;
}

void SplatDatabase::SyncAlphamaps()
{
    if (const RectInt region = ReadPaintedTexels(); !IsEmpty(region))
        OnAlphamapsPainted(region);
}
