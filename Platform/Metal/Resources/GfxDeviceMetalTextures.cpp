#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Platform/Metal/Resources/MetalTextureUpload.h"
#include "Platform/Metal/Resources/SparseTextureMetal.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/PluginTextures.h"
#include "Runtime/GfxDevice/TextureCreateRequest.h"
#include "Runtime/Graphics/TextureImages.h"

#include <algorithm>

// --- Uploads ---

void GfxDeviceMetal::UploadTexture2D(TextureID texture, TextureDimension, const void* data, size_t size, int width,
                                     int height, GraphicsFormat format, int mipCount, uint32_t flags)
{
    UploadTexture(*this, texture, kTexDim2D, {format, width, height, 1, 1, mipCount, data, size}, flags);
}

void GfxDeviceMetal::UploadTextureCube(TextureID texture, const void* data, size_t size, size_t faceSize, int edge,
                                       GraphicsFormat format, int mipCount, uint32_t flags)
{
    UploadTexture(*this, texture, kTexDimCube, {format, edge, edge, 1, 6, mipCount, data, std::min(faceSize, size / 6)},
                  flags);
}

void GfxDeviceMetal::UploadTexture3D(TextureID texture, const void* data, size_t size, int width, int height, int depth,
                                     GraphicsFormat format, int mipCount, uint32_t flags)
{
    UploadTexture(*this, texture, kTexDim3D, {format, width, height, depth, 1, mipCount, data, size}, flags);
}

void GfxDeviceMetal::UploadTexture2DArray(TextureID texture, const void* data, size_t sliceSize, int width, int height,
                                          int slices, GraphicsFormat format, int mipCount, uint32_t flags)
{
    UploadTexture(*this, texture, kTexDim2DArray, {format, width, height, 1, slices, mipCount, data, sliceSize}, flags);
}

void GfxDeviceMetal::UploadTextureCubeArray(TextureID texture, const void* data, size_t faceSize, int edge, int cubes,
                                            GraphicsFormat format, int mipCount, uint32_t flags)
{
    UploadTexture(*this, texture, kTexDimCubeArray, {format, edge, edge, 1, 6 * cubes, mipCount, data, faceSize},
                  flags);
}

void GfxDeviceMetal::UploadTextureSubData2DImpl(TextureID id, const void* data, size_t size, int mip, int x, int y,
                                                int width, int height, GraphicsFormat format, uint32_t)
{
    const MetalTextureRecord* const texture = GetTextureRecord(id);
    if (!texture || !texture->texture || !data || width < 1 || height < 1)
        return;
    EndRenderEncoding(); // what was drawn so far sees the old pixels
    UploadTextureRegion(*m_Context.GetBlitEncoder(), texture->texture, uint32_t(mip),
                        {{uint32_t(x), uint32_t(y)}, {uint32_t(width), uint32_t(height)}},
                        {data, size, size_t(ComputeBlockRowBytes(width, format)), format});
}

// --- Uploads that jobs prepare ---

bool GfxDeviceMetal::CanCreateTextureEarly(TextureDimension dimension, GraphicsFormat format)
{
    return (dimension == kTexDim2D || dimension == kTexDimCube) &&
           GetGraphicsCaps().IsFormatSupported(format, kUsageSample);
}

uint64_t GfxDeviceMetal::UploadTextureWithDescImpl(TextureID, const TextureUploadDesc& desc, uint32_t)
{
    const int layerCount = desc.dimension == kTexDimCube ? 6 : 1;
    TextureUpload upload;
    if (!PrepareTextureUpload(desc.dimension,
                              {desc.format, desc.width, desc.height, 1, layerCount, desc.mipCount, desc.data,
                               size_t(desc.dataSize) / size_t(layerCount)},
                              desc.flags, upload))
        return 0;
    const void* const texture = upload.texture;
    Mutex::AutoLock lock(m_EarlyTextureMutex);
    m_EarlyTextures[texture] = std::move(upload);
    return reinterpret_cast<uintptr_t>(texture);
}

void GfxDeviceMetal::RegisterNativeTexture(TextureID texture, void* native, uint32_t flags)
{
    TextureUpload upload;
    {
        Mutex::AutoLock lock(m_EarlyTextureMutex);
        if (auto early = m_EarlyTextures.extract(native))
            upload = std::move(early.mapped());
    }
    if (upload.texture)
        FinishTextureUpload(m_Context, upload);
    GfxDeviceMetalBase::RegisterNativeTexture(texture, native, flags);
}

// --- What the numbers stand for ---

void GfxDeviceMetal::SetTextureParams(TextureID texture, const TextureSamplerDesc& desc)
{
    SetTextureSamplerState(texture, desc);
}

void GfxDeviceMetal::DeleteTexture(TextureID texture)
{
    DeleteTextureRecord(texture);
}

void GfxDeviceMetal::CopyTextureResource(uint64_t, TextureID newID, TextureID oldID)
{
    MoveTextureRecords(oldID, newID);
    FreeTextureID(oldID);
}

void GfxDeviceMetalBase::RegisterNativeTexture(TextureID texture, void* native, uint32_t)
{
    ReplaceTexture(texture, static_cast<Gpu::Texture*>(native));
}

void GfxDeviceMetalBase::UpdateNativeTexture(TextureID texture, void* native, TextureDimension, GraphicsFormat,
                                             uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t)
{
    ReplaceTexture(texture, static_cast<Gpu::Texture*>(native));
}

void GfxDeviceMetalBase::ReleaseTextureResource(TextureID texture)
{
    DeleteTextureRecord(texture);
}

bool GfxDeviceMetalBase::HasTexture(TextureID texture) const
{
    return GetTextureRecord(texture) != nullptr;
}

void* GfxDeviceMetalBase::GetNativeTexturePointer(TextureID id)
{
    const MetalTextureRecord* const texture = GetTextureRecord(id);
    return texture ? texture->texture.Get() : nullptr;
}

void GfxDeviceMetalBase::IssuePluginCustomTextureUpdate(PluginDataCallback callback, PluginTextureUpdate& record)
{
    const auto find = [](TextureID id, PluginTextureInfo& info)
    {
        const MetalTextureRecord* const texture = GetTextureRecord(id);
        if (!texture || !texture->texture)
            return false;
        info = {GetGraphicsFormatFromMetal(texture->texture->GetPixelFormat()), texture->texture->GetWidth(),
                texture->texture->GetHeight()};
        return info.format != kFormatNone;
    };
    const auto upload = [this](TextureID id, const PluginTextureInfo& info, const void* pixels)
    {
        const int width = int(info.width), height = int(info.height);
        UploadTextureSubData2DImpl(id, pixels, ComputeTextureSize(width, height, info.format), 0, 0, 0, width, height,
                                   info.format, 0);
    };
    UpdateTextureByPlugin(callback, record, {find, upload});
}

static void SetLabels(Gpu::Texture* texture, Gpu::Texture* resolveTexture, const char* name)
{
    if (!texture)
        return;
    texture->label = name;
    if (texture->GetSampleCount() > 1)
        texture->label += " MSAA";
    if (resolveTexture)
        resolveTexture->label = texture->label + " resolved";
}

void GfxDeviceMetal::SetTextureName(TextureID id, const char* name)
{
    if (const MetalTextureRecord* const texture = GetTextureRecord(id))
        SetLabels(texture->texture, texture->secondaryTexture, name);
}

void GfxDeviceMetal::SetRenderSurfaceName(RenderSurfaceBase* surface, const char* name)
{
    const auto& metal = *GetMetal(surface);
    if (metal.HasTextures())
        SetLabels(metal.texture, metal.resolveTexture, name);
}

// --- Copies from texture to texture ---

namespace
{
struct CopyTextures
{
    Gpu::Texture* source = nullptr;
    Gpu::Texture* destination = nullptr;

    bool HasLevels(int sourceMip, int destinationMip) const
    {
        return source && destination && uint32_t(sourceMip) < source->GetMipmapLevelCount() &&
               uint32_t(destinationMip) < destination->GetMipmapLevelCount();
    }
};

CopyTextures FindCopyTextures(TextureID sourceID, TextureID destinationID)
{
    const MetalTextureRecord* const source = GetTextureRecord(sourceID);
    const MetalTextureRecord* const destination = GetTextureRecord(destinationID);
    if (!source || !destination)
        return {};
    return {source->GetPixels(), destination->texture};
}
} // namespace

void GfxDeviceMetal::CopyTexture(TextureID sourceID, TextureID destinationID)
{
    const auto [source, destination] = FindCopyTextures(sourceID, destinationID);
    if (!source || !destination)
        return;
    EndRenderEncoding();
    CopyTextureConverting(*m_Context.GetBlitEncoder(), source, destinationID, destination,
                          {.sliceCount = std::min(GetSliceCount(*source), GetSliceCount(*destination)),
                           .levelCount = std::min(source->GetMipmapLevelCount(), destination->GetMipmapLevelCount()),
                           .size = GetLevelSize(*source, 0)});
}

void GfxDeviceMetal::CopyTextureSlice(const TextureSlice& source, const TextureSlice& destination)
{
    const CopyTextures textures = FindCopyTextures(source.texture, destination.texture);
    if (!textures.HasLevels(source.mip, destination.mip))
        return;
    EndRenderEncoding();
    CopyTextureConverting(*m_Context.GetBlitEncoder(), textures.source, destination.texture, textures.destination,
                          {.source = {uint32_t(source.element), uint32_t(source.mip)},
                           .destination = {uint32_t(destination.element), uint32_t(destination.mip)},
                           .size = GetLevelSize(*textures.source, uint32_t(source.mip))});
}

void GfxDeviceMetal::CopyTextureRegion(const TexturePart& source, const TexturePlace& destination)
{
    const CopyTextures textures = FindCopyTextures(source.texture, destination.texture);
    if (!textures.HasLevels(source.mip, destination.mip))
        return;
    EndRenderEncoding();
    const auto getPlace = [](const TexturePlace& place) -> TextureCopyRegion::Place {
        return {
            uint32_t(place.element), uint32_t(place.mip), {uint32_t(place.x), uint32_t(place.y), uint32_t(place.z)}};
    };
    CopyTextureConverting(*m_Context.GetBlitEncoder(), textures.source, destination.texture, textures.destination,
                          {.source = getPlace(source),
                           .destination = getPlace(destination),
                           .size = {uint32_t(source.width), uint32_t(source.height), uint32_t(source.depth)}});
}

void GfxDeviceMetal::GenerateMips(RenderSurfaceBase* surface)
{
    EndRenderEncoding();
    GenerateSurfaceMipmaps(m_Context, *GetMetal(surface));
}

// --- Upload surfaces ---

uint32_t GfxDeviceMetal::CreateUploadSurface(int width, int height, GraphicsFormat format)
{
    format = GetGraphicsCaps().GetCompatibleFormat(format, kUsageSample);
    if (width < 1 || height < 1 || format == kFormatNone)
        return 0;
    const auto rowBytes = uint32_t(ComputeBlockRowBytes(width, format));
    const Gpu::Ref<Gpu::Buffer> buffer =
        NewMetalBuffer(nullptr, ComputeTextureSize(width, height, format), Gpu::kStorageModeShared);
    if (!buffer)
        return 0;
    const auto id = uint32_t(NextGfxCounter());
    m_UploadSurfaces[id] = {buffer, rowBytes, format};
    return id;
}

void GfxDeviceMetal::DestroyUploadSurface(uint32_t surface)
{
    m_UploadSurfaces.erase(surface);
}

UploadSurfaceMapping GfxDeviceMetal::MapUploadSurface(uint32_t id)
{
    const auto found = m_UploadSurfaces.find(id);
    if (found == m_UploadSurfaces.end())
        return {};
    UploadSurface& surface = found->second;
    if (GetCompletedFrame() <= surface.lastUse) // the GPU may still have to read what is in there
    {
        const Gpu::Ref<Gpu::Buffer> buffer =
            NewMetalBuffer(nullptr, surface.buffer->GetLength(), Gpu::kStorageModeShared);
        if (!buffer)
            return {};
        surface.buffer = buffer;
    }
    return {surface.buffer->GetContents(), surface.rowBytes, surface.format};
}

void GfxDeviceMetal::UploadFromSurface(uint32_t id, const UploadSurfaceRegion* regions, int32_t count)
{
    const auto found = m_UploadSurfaces.find(id);
    if (found == m_UploadSurfaces.end() || count < 1)
        return;
    UploadSurface& surface = found->second;
    surface.lastUse = GetCurrentFrame();
    const auto blockWidth = uint32_t(GetBlockWidth(surface.format));
    const auto blockHeight = uint32_t(GetBlockHeight(surface.format));
    EndRenderEncoding();
    Gpu::BlitCommandEncoder* const encoder = m_Context.GetBlitEncoder();
    for (const UploadSurfaceRegion* region = regions; region != regions + count; ++region)
    {
        const MetalTextureRecord* const texture = GetTextureRecord(region->texture);
        if (!texture || !texture->texture)
            continue;
        const uint64_t offset = uint64_t(region->sourceY / blockHeight) * surface.rowBytes +
                                uint64_t(region->sourceX / blockWidth) * uint32_t(GetBlockSize(surface.format));
        encoder->Copy(surface.buffer, offset, surface.rowBytes, 0, {region->width, region->height}, texture->texture,
                      region->element, region->mip, {region->x, region->y});
    }
    m_Context.EndBlitEncoder();
}

// --- Textures whose memory comes tile by tile ---

void GfxDeviceMetal::GetSparseTextureTileSize(TextureID texture, int width, int height, GraphicsFormat format,
                                              int mipCount, uint32_t& outWidth, uint32_t& outHeight)
{
    const Gpu::Extent size =
        CreateSparseTexture(*this, texture, uint32_t(width), uint32_t(height), format, uint32_t(mipCount));
    outWidth = size.width;
    outHeight = size.height;
}

void GfxDeviceMetal::UploadSparseTextureTile(TextureID texture, int tileX, int tileY, int mip, const void* data,
                                             int32_t size, int rowPitch)
{
    UpdateSparseTextureTile(*this, texture, {uint32_t(mip), uint32_t(tileX), uint32_t(tileY)}, data,
                            size_t(std::max(size, 0)), size_t(std::max(rowPitch, 0)));
}
