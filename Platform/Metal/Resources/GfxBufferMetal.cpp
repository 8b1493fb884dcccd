#include "Platform/Metal/Resources/GfxBufferMetal.h"

#include "Runtime/GfxDevice/ResourceIDTable.h"

GfxBufferMetal* FindMetalBuffer(GfxBufferID id)
{
    return reinterpret_cast<GfxBufferMetal*>(s_BufferResources.GetResource(id));
}

Gpu::Ref<Gpu::Buffer> NewMetalBuffer(const void* bytes, uint64_t length, Gpu::ResourceOptions options)
{
    Gpu::Device* const device = GetMetalDevice();
    if (bytes && Gpu::GetStorageMode(options) != Gpu::StorageMode::Private)
        return device->NewBuffer(bytes, length, options);
    return device->NewBuffer(length, options);
}
