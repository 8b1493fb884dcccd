#include "Modules/Terrain/CreateTerrainTexture.h"
#include "Modules/Terrain/Heightmap/Heightmap.h"
#include "Modules/Terrain/KeepActiveRenderTexture.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

namespace
{
ProfilerMarker s_UpdateHeightmapTexture("Terrain.UpdateHeightmapTexture", kProfilerOther);
ProfilerMarker s_ReadbackHeightmap("Terrain.ReadbackHeightmap", kProfilerOther);
ProfilerMarker s_UpdateHolesTexture("Terrain.UpdateHolesTexture", kProfilerOther);
ProfilerMarker s_UpdateCompressedHolesTexture("Terrain.UpdateCompressedHolesTexture", kProfilerOther);

/// `write` fills a row of texels.
template <class WriteRow>
Texture2D* CreateFilledTexture(const char* name, int32_t size, GraphicsFormat format, WriteRow write)
{
    auto* texture = CreateEngineObject<Texture2D>(kHiddenAndLasting);
    texture->SetName(name);
    texture->SetAnisoLevel(0);
    texture->SetIgnoreMipmapLimit(true);
    ImageReference image;
    if (texture->InitTextureFromGraphicsFormat(size, size, format) && texture->GetWritableImageReference(image, 0, 0))
        for (int32_t row = 0; row < size; ++row)
            write(image.GetRowPtr(row), row);
    return texture;
}

bool IsUsable(const RenderTexture* texture, int32_t size)
{
    return texture && texture->IsCreated() && texture->GetDataWidth() == size && texture->GetDataHeight() == size;
}

void Upload(Texture2D& source, RenderTexture& destination, Material& copy)
{
    KeepActiveRenderTexture keep;
    source.Apply(false);
    Graphics::Blit(&source, &destination, copy);
    DeleteObjectInternal(&source);
}

/// Copies a part of the active target into the same place of a square texture.
void CopyActiveTarget(const RectInt& from, RenderTexture& destination, int32_t x, int32_t y)
{
    RenderTexture* source = RenderTexture::GetActive();
    if (!source)
        return;
    if (GetGraphicsCaps().m_CopyTextureSupport & kCopiesTextures &&
        source->GetColorFormat() == destination.GetColorFormat())
    {
        Graphics::CopyTextureRegion({source}, from, {&destination}, x, y);
        return;
    }
    KeepActiveRenderTexture keep;
    const auto getPart = [](const RectInt& rect, const RenderTexture& texture)
    {
        const float toX = 1.0F / float(texture.GetDataWidth()), toY = 1.0F / float(texture.GetDataHeight());
        return Rectf(float(rect.x) * toX, float(rect.y) * toY, float(rect.width) * toX, float(rect.height) * toY);
    };
    Graphics::BlitRegion({.source = source,
                          .sourceRect = getPart(from, *source),
                          .destination = &destination,
                          .destinationRect = getPart({x, y, from.width, from.height}, destination)},
                         kBlitMaterialCopy);
}

/// `take` gets each row of texels.
template <class TakeRow>
void ReadBack(RenderTexture& texture, const RectInt& rect, GraphicsFormat format, TakeRow take)
{
    if (GetGfxDeviceRendererType() == kGfxDeviceNull || rect.width < 1 || rect.height < 1)
        return; // there is nothing to be read
    KeepActiveRenderTexture keep;
    KeepActiveRenderTexture::Activate(&texture);
    auto* pixels = CreateEngineObject<Texture2D>(kHiddenAndLasting);
    ImageReference image;
    if (pixels->InitTextureFromGraphicsFormat(rect.width, rect.height, format))
        pixels->ReadPixels(0, rect.x, rect.y, rect.width, rect.height, 0, 0,
                           GetGfxDevice()->GetInvertProjectionMatrix(), false);
    if (pixels->GetWritableImageReference(image, 0, 0))
        for (int32_t row = 0; row < rect.height; ++row)
            take(image.GetRowPtr(row), row);
    DeleteObjectInternal(pixels);
}

/// The part of the rectangle that lies inside a square of that size.
RectInt Clip(const RectInt& rect, int32_t size)
{
    const int32_t x = std::clamp(rect.x, 0, size), y = std::clamp(rect.y, 0, size);
    return {x, y, std::clamp(rect.GetRight(), x, size) - x, std::clamp(rect.GetBottom(), y, size) - y};
}
} // namespace

// --- Heights: the numbers as they are, 2 bytes a texel ---

GraphicsFormat Heightmap::GetHeightmapFormat()
{
    const GfxDeviceType device = GetGfxDeviceRendererType();
    if (device != kGfxDeviceOpenGLES2 && device != kGfxDeviceOpenGLES3 && device != kGfxDeviceVulkan)
        return kFormatR16_UNorm;
    if (GetGraphicsCaps().IsFormatSupported(kFormatRG8_UNorm, kUsageRender))
        return kFormatRG8_UNorm;
    LogError("Terrains require either R16_Unorm or R8G8_UNorm format support but these formats are not supported by "
             "the platform.\n");
    return kFormatNone;
}

RenderTexture* Heightmap::GetHeightmapTexture()
{
    RenderTexture* texture = m_HeightmapTexture;
    if (IsUsable(texture, m_Resolution))
        return texture;
    ProfilerMarker::AutoSample sample(s_UpdateHeightmapTexture);
    DestroyHeightmapTexture();
    if (m_Resolution == 0)
        return nullptr;
    const GraphicsFormat format = GetHeightmapFormat();
    texture = CreateTerrainTexture("TerrainHeightMap", m_Resolution, format);
    texture->SetAnisoLevel(0);
    m_HeightmapTexture = OwnedObject(texture);
    if (Material* copy = GetBlitMaterial(kBlitMaterialCopy))
        Upload(*CreateFilledTexture("TerrainHeightMap", m_Resolution, format,
                                    [&](uint8_t* texels, int32_t row) {
                                        __builtin_memcpy(texels, &m_Heights[GetSampleIndex(0, row)],
                                                         size_t(m_Resolution) * sizeof(int16_t));
                                    }),
               *texture, *copy);
    return texture;
}

void Heightmap::CopyActiveRenderTextureToHeightmap(const RectInt& source, int32_t x, int32_t y, SyncControl sync)
{
    KeepActiveRenderTexture keep;
    RenderTexture* texture = GetHeightmapTexture();
    if (!texture)
        return;
    CopyActiveTarget(source, *texture, x, y);
    DirtyHeightmapRegion({x, y, source.width, source.height}, sync);
}

void Heightmap::DirtyHeightmapRegion(const RectInt& samples, SyncControl sync)
{
    const bool reads = sync == kSyncHeightsOnly || sync == kSyncHeightsAndLOD;
    if (reads)
    {
        if (m_AreHeightsAwaitingReadback) // these patches can't wait any longer for what was painted before
            ReadPendingHeights(GetPatchesWithoutError().area);
        ReadbackHeightmapRegion(samples);
        UpdatePhysicsRegion(samples);
        UpdatePatchErrors(samples, sync == kSyncHeightsOnly);
    }
    else
    {
        ForgetPatchErrors(samples);
        m_AreHeightsAwaitingReadback = true;
    }
    ReportObjectChanged(&m_Owner);
    if (reads)
        m_Owner.NotifyUsers(sync == kSyncHeightsOnly ? kHeightsChangedLodDeferred : kHeightsChanged, &samples);
    else
        m_Owner.TellTerrains(kHeightsChangedLodDeferred);
}

void Heightmap::ReadbackHeightmapRegion(const RectInt& samples)
{
    RenderTexture* texture = m_HeightmapTexture;
    if (!texture)
        return;
    ProfilerMarker::AutoSample sample(s_ReadbackHeightmap);
    const RectInt rect = Clip(samples, m_Resolution);
    ReadBack(*texture, rect, GetHeightmapFormat(),
             [&](const uint8_t* texels, int32_t row) {
                 __builtin_memcpy(&m_Heights[GetSampleIndex(rect.x, rect.y + row)], texels,
                                  size_t(rect.width) * sizeof(int16_t));
             });
}

// --- Holes: the first byte of each texel ---

GraphicsFormat Heightmap::GetHolesFormat()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool hasOneByte = caps.IsFormatSupported(kFormatR8_UNorm, kUsageSample) &&
                            caps.IsFormatSupported(kFormatR8_UNorm, kUsageRender) &&
                            caps.IsFormatSupported(kFormatR8_UNorm, kUsageReadPixels);
    return hasOneByte ? kFormatR8_UNorm : kFormatRGBA8_UNorm;
}

Texture2D* Heightmap::CreateHolesImage(int32_t size, GraphicsFormat format) const
{
    constexpr uint8_t kSolid = 255;
    const size_t texelSize = GetBlockSize(format);
    const auto fillRow = [&](uint8_t* texels, int32_t row)
    {
        for (int32_t x = 0; x < size; ++x, texels += texelSize)
            *texels = m_Holes.empty() ? kSolid : m_Holes[GetCellIndex(x, row)];
    };
    return CreateFilledTexture("TerrainHolesMap", size, format, fillRow);
}

RenderTexture* Heightmap::GetHolesTexture()
{
    const int32_t size = m_Resolution - 1;
    RenderTexture* texture = m_HolesTexture;
    if (IsUsable(texture, size))
        return texture;
    ProfilerMarker::AutoSample sample(s_UpdateHolesTexture);
    m_HolesTexture.Reset();
    Material* copy = nullptr;
    if (size < 1 || (!m_Holes.empty() && !(copy = GetBlitMaterial(kBlitMaterialCopy))))
        return nullptr;
    const GraphicsFormat format = GetHolesFormat();
    texture = CreateTerrainTexture("TerrainHolesMap", size, format);
    texture->SetAnisoLevel(0);
    texture->SetFilterMode(kTexFilterPoint);
    m_HolesTexture = OwnedObject(texture);
    if (copy)
    {
        Upload(*CreateHolesImage(size, format), *texture, *copy);
    }
    else
    {
        KeepActiveRenderTexture keep;
        KeepActiveRenderTexture::Activate(texture);
        GetGfxDevice()->Clear(kGfxClearColor, {1, 1, 1, 1}, 1, 0);
    }
    m_CompressedHolesTexture.Reset();
    m_IsHolesTextureCompressed = false;
    return texture;
}

Texture2D* Heightmap::GetCompressedHolesTexture()
{
    if (!GetGraphicsCaps().IsFormatSupported(GetCompressedHolesFormat(), kUsageSample))
        return nullptr;
    const int32_t size = m_Resolution - 1;
    Texture2D* texture = m_CompressedHolesTexture;
    if (size < 1 || (texture && texture->GetDataWidth() == size && texture->GetDataHeight() == size))
        return texture;
    ProfilerMarker::AutoSample sample(s_UpdateCompressedHolesTexture);
    m_CompressedHolesTexture.Reset();
    if (m_AreHolesAwaitingReadback) // what was painted into the other texture would go with it
        ReadPendingHoles(GetPatchesWithDirtyHoles().area);
    texture = CreateHolesImage(size, GetHolesFormat());
    texture->SetFilterMode(kTexFilterPoint);
    texture->Apply(false);
    texture->Compress(true);
    m_CompressedHolesTexture = OwnedObject(texture);
    m_HolesTexture.Reset();
    m_IsHolesTextureCompressed = true;
    return texture;
}

void Heightmap::SetHolesTextureCompression(bool enable)
{
    m_EnableHolesTextureCompression = enable;
    ReportObjectChanged(&m_Owner);
    if (enable)
    {
        RequestCompressedHoles(true);
        return;
    }
    m_IsHolesTextureCompressed = false;
    m_CompressedHolesTexture.Reset();
}

void Heightmap::RequestCompressedHoles(bool report)
{
    if (GetGraphicsCaps().IsFormatSupported(GetCompressedHolesFormat(), kUsageSample))
    {
        if (m_AreHolesAwaitingReadback) // what was painted into the texture would go with it
            ReadPendingHoles(GetPatchesWithDirtyHoles().area);
        m_IsHolesTextureCompressed = true;
        m_HolesTexture.Reset();
    }
    else if (report)
    {
        LogErrorObject(m_Owner.GetInstanceID(), "Holes texture compression is not supported on this platform.");
    }
}

void Heightmap::CopyActiveRenderTextureToHoles(const RectInt& source, int32_t x, int32_t z, bool delayed)
{
    KeepActiveRenderTexture keep;
    RenderTexture* texture = GetHolesTexture();
    if (!texture)
        return;
    CopyActiveTarget(source, *texture, x, z);
    DirtyHolesRegion({x, z, source.width, source.height}, delayed);
}

void Heightmap::ReadbackHolesRegion(const RectInt& cells)
{
    RenderTexture* texture = m_HolesTexture;
    if (!texture)
        return;
    const RectInt rect = Clip(cells, m_Resolution - 1);
    const GraphicsFormat format = GetHolesFormat();
    const size_t texelSize = GetBlockSize(format);
    ReadBack(*texture, rect, format,
             [&](const uint8_t* texels, int32_t row)
             {
                 for (int32_t x = 0; x < rect.width; ++x, texels += texelSize)
                     m_Holes[GetCellIndex(rect.x + x, rect.y + row)] = *texels;
             });
}

// --- Both ---

void Heightmap::DestroyHeightmapTexture()
{
    m_HeightmapTexture.Reset();
    m_AreHeightsAwaitingReadback = false;
}

void Heightmap::DestroyHolesTextures()
{
    m_HolesTexture.Reset();
    m_CompressedHolesTexture.Reset();
    m_AreHolesAwaitingReadback = false;
}

void Heightmap::DestroyTextures()
{
    DestroyHeightmapTexture();
    DestroyHolesTextures();
}
