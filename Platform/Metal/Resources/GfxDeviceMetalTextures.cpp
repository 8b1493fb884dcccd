#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

void GfxDeviceMetalBase::RegisterNativeTexture(TextureID texture, void* native, uint32_t flags) {}

void GfxDeviceMetalBase::UpdateNativeTexture(TextureID texture, void* native, TextureDimension dimension,
                                             GraphicsFormat format, uint32_t mipCount, uint32_t width, uint32_t height,
                                             uint32_t depth, uint32_t faces, uint32_t flags)
{
}

void GfxDeviceMetalBase::ReleaseTextureResource(TextureID texture) {}

void* GfxDeviceMetalBase::GetNativeTexturePointer(TextureID texture)
{
    return {};
}

void GfxDeviceMetalBase::IssuePluginCustomTextureUpdate(PluginDataCallback callback, PluginTextureUpdate& record) {}

void GfxDeviceMetalBase::GrabIntoRenderTexture(RenderSurfaceHandle color, RenderSurfaceHandle depth, int x, int y,
                                               int width, int height)
{
}

void GfxDeviceMetal::SetTextureParams(TextureID texture, const TextureSamplerDesc& desc) {}

void GfxDeviceMetal::CopyTextureResource(uint64_t, TextureID newID, TextureID oldID) {}

uint8_t GfxDeviceMetal::GetTextureCreationFlag(TextureID texture, TextureDimension dimension, int width, int height,
                                               int mipCount, GraphicsFormat format, uint32_t colorSpace, void* result)
{
    return {};
}

void GfxDeviceMetal::UploadTexture2D(TextureID texture, TextureDimension dimension, const void* data, size_t size,
                                     int width, int height, GraphicsFormat format, int mipCount, uint32_t flags)
{
}

void GfxDeviceMetal::UploadTextureCube(TextureID texture, const void* data, size_t size, size_t faceSize, int edge,
                                       GraphicsFormat format, int mipCount, uint32_t flags)
{
}

void GfxDeviceMetal::UploadTexture3D(TextureID texture, const void* data, size_t size, int width, int height, int depth,
                                     GraphicsFormat format, int mipCount, uint32_t flags)
{
}

void GfxDeviceMetal::UploadTexture2DArray(TextureID texture, const void* data, size_t sliceSize, int width, int height,
                                          int slices, GraphicsFormat format, int mipCount, uint32_t flags)
{
}

void GfxDeviceMetal::UploadTextureCubeArray(TextureID texture, const void* data, size_t faceSize, int edge, int cubes,
                                            GraphicsFormat format, int mipCount, uint32_t flags)
{
}

void GfxDeviceMetal::DeleteTexture(TextureID texture) {}

uint64_t GfxDeviceMetal::CreateVirtualTexturingHandle(const void* description)
{
    return {};
}

void GfxDeviceMetal::ReleaseVirtualTexturingHandle(uint64_t handle) {}

void GfxDeviceMetal::GetVirtualTexturingHandleInfo(uint64_t handle, void* info, size_t infoSize) {}

void GfxDeviceMetal::VirtualTexturingHook(const void* arguments) {}

void GfxDeviceMetal::GenerateMips(RenderSurfaceBase* surface) {}

void GfxDeviceMetal::CopyTexture(TextureID source, TextureID destination) {}

void GfxDeviceMetal::CopyTextureSlice(TextureID source, int sourceElement, int sourceMip, int sourceMipCount,
                                      TextureID destination, int destinationElement, int destinationMip,
                                      int destinationMipCount)
{
}

void GfxDeviceMetal::CopyTextureRegion(TextureID source, int sourceElement, int sourceMip, int sourceMipCount,
                                       int sourceX, int sourceY, int sourceZ, int width, int height, int depth,
                                       TextureID destination, int destinationElement, int destinationMip,
                                       int destinationMipCount, int destinationX, int destinationY, int destinationZ)
{
}

void GfxDeviceMetal::GetSparseTextureTileSize(TextureID texture, int width, int height, GraphicsFormat format,
                                              int mipCount, uint32_t& outWidth, uint32_t& outHeight)
{
}

void GfxDeviceMetal::UploadSparseTextureTile(TextureID texture, int tileX, int tileY, int mip, const void* data,
                                             int32_t size, int rowPitch)
{
}

bool GfxDeviceMetal::ReadbackImage(int x0, int y0, int x1, int y1, ImageReference& destination)
{
    return {};
}

bool GfxDeviceMetal::ReadPixels(ImageReference& destination, int x, int y, int width, int height, int destinationX,
                                int destinationY)
{
    return {};
}

void GfxDeviceMetal::SetTextureName(TextureID texture, const char* name) {}

void GfxDeviceMetal::SetRenderSurfaceName(RenderSurfaceBase* surface, const char* name) {}

void GfxDeviceMetal::UploadTextureSubData2DImpl(TextureID texture, const void* data, size_t size, int mip, int x, int y,
                                                int width, int height, GraphicsFormat format, uint32_t flags)
{
}
