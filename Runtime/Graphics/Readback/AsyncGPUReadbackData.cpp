/*
 * Checks what a read-back asks for and carries out one at a time, from the device into memory.
 * Init chooses the memory and gets the device's bookkeeping, a request fills in the description
 * and starts the copy, and Update asks until the status is no longer pending. The memory is the
 * caller's, a block of its own, or the small array within the object. Since the device may write
 * there while a request is pending, the memory must stay until Update or Release has waited. The
 * checks can also be used alone, before any memory is taken.
 */
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Blitter/ImageBlitter.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

// --- What can be read ---

TextureRegion TextureRegion::OfLevel(const Texture& texture, uint32_t mip)
{
    // Each level halves the size, rounded down but never below 1: 300 pixels are 37 at mip 3, and
    // 5 pixels are 1. Shifting an int by 32 or more is undefined, and mip may be any number here,
    // so those levels get 1 directly.
    const auto getSize = [mip](int size) { return uint32_t(mip < 32 ? std::max(size >> mip, 1) : 1); };
    // Only a volume gets thinner with each level: 16 slices are 4 at mip 2. An array of 16 still
    // has 16.
    const bool isVolume = texture.GetDimension() == kTexDim3D;
    return {.mip = mip,
            .width = getSize(texture.GetDataWidth()),
            .height = getSize(texture.GetDataHeight()),
            .depth = isVolume ? getSize(texture.GetSliceCount()) : uint32_t(texture.GetSliceCount())};
}

namespace
{
bool IsSingleInteger(GraphicsFormat format)
{
    // The sRGB variants count as their linear ones, so that one comparison covers both.
    format = GetLinearFormat(format);
    return format == kFormatR32_UInt || format == kFormatR32_SInt;
}

bool CheckFormat(GraphicsFormat format, const char* role)
{
    if (IsCompressedFormat(format))
        LogError("AsyncGPUReadback - The %s format %s (%d) is a compressed format which is not supported by async read "
                 "back",
                 role, GetFormatString(format).c_str(), format);
    return !IsCompressedFormat(format);
}

bool CheckReadable(GraphicsFormat format, const char* role)
{
    // Single 32-bit integers are let through although the blitter may not take them.
    const bool isReadable = IsBlittableFormat(format) || IsSingleInteger(format);
    if (!isReadable)
        LogError("AsyncGPUReadback - %s (%d) graphics format is not supported as %s for async read back",
                 GetFormatString(format).c_str(), format, role);
    return isReadable;
}

bool CheckRegion(const Texture& texture, const TextureRegion& region)
{
    // This must come first, because the size of a level that doesn't exist means nothing.
    if (region.mip >= uint32_t(texture.GetMipmapCount()))
    {
        LogError("AsyncGPUReadback - Invalid mipIndex: %u", region.mip);
        return false;
    }
    if (region.width == 0 || region.height == 0 || region.depth == 0)
    {
        LogError("AsyncGPUReadback - width, height and depth cannot be 0");
        return false;
    }
    const TextureRegion level = TextureRegion::OfLevel(texture, region.mip);
    // Added in 64 bits, so that a large offset can't wrap around to a small end: 4294967295 + 2
    // stays too large instead of becoming 1.
    const auto isInside = [](uint64_t begin, uint64_t size, uint32_t end) { return begin + size <= end; };
    const bool isWholeInside = isInside(region.x, region.width, level.width) &&
                               isInside(region.y, region.height, level.height) &&
                               isInside(region.z, region.depth, level.depth);
    if (!isWholeInside)
        LogError("AsyncGPUReadback - Out of bounds arguments - src offset:(%u,%u,%u) dst dim:(%u,%u,%u) src "
                 "dim:(%u,%u,%u)",
                 region.x, region.y, region.z, region.width, region.height, region.depth, level.width, level.height,
                 level.depth);
    return isWholeInside;
}
} // namespace

uint64_t ValidateTextureReadback(const Texture* texture, const TextureRegion& region, GraphicsFormat format)
{
    if (!texture)
    {
        LogError("AsyncGPUReadback - Texture is NULL");
        return 0;
    }
    if (!texture->GetTextureID())
    {
        LogError("AsyncGPUReadback - TextureID is invalid");
        return 0;
    }
    const GraphicsFormat source = texture->GetGraphicsFormat();
    // Compressed formats are tested first, to name the real reason rather than a general lack of
    // support. The first check that fails ends the row, so there is one error for each refusal.
    if (!CheckFormat(source, "source") || !CheckFormat(format, "destination") || !CheckReadable(source, "source") ||
        !CheckReadable(format, "destination"))
        return 0;
    // Compared as linear formats, so a difference in sRGB alone doesn't count as a conversion.
    if (!CanConvertImage(GetLinearFormat(source), GetLinearFormat(format)))
    {
        LogError("AsyncGPUReadback - %s (%d) -> %s (%d) graphics formats conversion is not supported for async read "
                 "back",
                 GetFormatString(source).c_str(), source, GetFormatString(format).c_str(), format);
        return 0;
    }
    if (!CheckRegion(*texture, region))
        return 0;
    // Counted in the destination format, as the converted pixels are what arrives in memory.
    return ComputeTextureSize3D(int(region.width), int(region.height), int(region.depth), format);
}

// The size is compared with what lies behind the offset, which is known by then to be within the
// buffer, so nothing can wrap. With 1024 bytes and offset 1000, 24 are left and a size of 64
// fails. Reading nothing is refused too.
bool ValidateBufferReadback(GfxBufferID buffer, uint64_t bufferSize, uint64_t size, uint64_t offset)
{
    if (buffer == kNoGfxBufferID)
    {
        LogError("AsyncGPUReadback - GfxBufferID is invalid");
        return false;
    }
    // Devices are told sizes of 32 bits.
    const bool isInside =
        size != 0 && offset <= bufferSize && size <= bufferSize - offset && offset + size <= UINT32_MAX;
    if (!isInside)
        LogError("AsyncGPUReadback - Out of bounds arguments - src offset:%u dst size:%u src size:%u", uint32_t(offset),
                 uint32_t(size), uint32_t(bufferSize));
    return isInside;
}

// --- Reading it ---

void AsyncGPUReadbackData::Init(uint64_t size, MemLabelId label, void* destination)
{
    // An earlier request may still be writing into the old memory, so it is waited for before
    // anything is replaced.
    Release();
    m_Capacity = size;
    m_Label = label;
    // Up to 64 bytes fit into the object and need no allocation. Memory of the caller must hold at
    // least `size` bytes, which is not checked here.
    if (!destination && size > kInlineSize)
        destination = m_OwnMemory = AllocateWithLabel(size, alignof(std::max_align_t), label);
    m_Destination = static_cast<uint8_t*>(destination ? destination : m_InlineMemory);
    // Without a device or memory there is no device data. The status is then kAsyncReadbackFailed,
    // and Request refuses.
    if (GfxDevice* device = GetUncheckedGfxDevice(); device && (size <= kInlineSize || destination))
        m_DeviceData = device->CreateAsyncReadbackData();
}

void AsyncGPUReadbackData::Release()
{
    if (GfxDevice* device = GetUncheckedGfxDevice(); device && m_DeviceData)
    {
        // The device must have stopped writing before its data are destroyed and the memory below
        // is freed.
        Update(true);
        device->DestroyAsyncReadbackData(m_DeviceData);
    }
    m_DeviceData = nullptr;
    // Null when the data went into the object or to the caller, whose memory is left alone.
    FreeWithLabel(m_OwnMemory, m_Label);
    m_OwnMemory = nullptr;
    m_Destination = nullptr;
    m_Request = {};
    m_Capacity = 0;
    m_LayerSize = 0;
}

uint32_t AsyncGPUReadbackData::Request(uint64_t size)
{
    if (!m_DeviceData)
    {
        LogError("AsyncGPUReadback - Buffer has been disposed");
        return kAsyncReadbackFailed;
    }
    if (size > m_Capacity)
    {
        LogError("AsyncGPUReadback - Not enough space in the destination buffer: %u/%u", uint32_t(size),
                 uint32_t(m_Capacity));
        return kAsyncReadbackFailed;
    }
    // The callers fill in m_Request before this, with a depth of at least 1: the region check
    // refuses 0, and buffers use 1. Six cube faces in 6144 bytes give layers of 1024.
    m_LayerSize = size / m_Request.depth;
    m_Request.destination = m_Destination;
    GetUncheckedGfxDevice()->RequestAsyncReadback(m_DeviceData, m_Request);
    return m_DeviceData->status;
}

uint32_t AsyncGPUReadbackData::RequestBuffer(GfxBufferID buffer, uint64_t bufferSize, uint64_t size, uint64_t offset)
{
    if (!ValidateBufferReadback(buffer, bufferSize, size, offset))
        return kAsyncReadbackFailed;
    // A buffer is described as one row of bytes, with the offset as x. The casts lose nothing,
    // since the check above keeps offset + size within 32 bits.
    m_Request = {.resource = buffer, .x = uint32_t(offset), .width = uint32_t(size), .height = 1, .depth = 1};
    return Request(size);
}

uint32_t AsyncGPUReadbackData::RequestTexture(const Texture& texture, const TextureRegion& region,
                                              GraphicsFormat format)
{
    const uint64_t size = ValidateTextureReadback(&texture, region, format);
    if (size == 0)
        return kAsyncReadbackFailed;
    const TextureDimension dimension = texture.GetDimension();
    if (dimension < kTexDim2D || dimension > kTexDimCubeArray)
    {
        LogError("AsyncGPUReadback - Invalid texture dimension: %d", dimension);
        return kAsyncReadbackFailed;
    }
    // With streaming, the device may lack the largest levels, and it counts from the first that it
    // has. If that is level 2, level 3 is the device's level 1 and level 0 can't be read.
    const auto firstLevel = uint32_t(GetFirstLevelOnDevice(texture));
    if (region.mip < firstLevel)
    {
        LogErrorObject(texture.GetInstanceID(),
                       "AsyncGPUReadback - Mip level %u of texture '%s' is not on the graphics device, which has those "
                       "from %u on",
                       region.mip, texture.GetName(), firstLevel);
        return kAsyncReadbackFailed;
    }
    // Has to happen before the request, which reads the texture as it is on the device.
    if (texture.IsRenderTexture())
        static_cast<const RenderTexture&>(texture).ResolveAAIfActive();
    m_Request = {.resource = texture.GetTextureID(),
                 .format = format,
                 .kind = uint32_t(dimension) - 1,
                 .x = region.x,
                 .y = region.y,
                 .z = region.z,
                 .width = region.width,
                 .height = region.height,
                 .depth = region.depth,
                 .mip = region.mip - firstLevel};
    return Request(size);
}

uint32_t AsyncGPUReadbackData::Update(bool wait)
{
    // Only a pending request goes to the device. That also keeps out a null m_DeviceData, for
    // which GetStatus says failed.
    if (GetStatus() == kAsyncReadbackPending)
        GetUncheckedGfxDevice()->UpdateAsyncReadback(m_DeviceData, wait);
    return GetStatus();
}

void* AsyncGPUReadbackData::GetLayerData(uint32_t layer) const
{
    // Layers lie one after the other, so layer 2 of 1024 bytes each starts at byte 2048. The
    // pointer holds until Release or the next Init, or as long as the caller keeps its own memory.
    return GetStatus() == kAsyncReadbackDone && layer < m_Request.depth ? m_Destination + layer * m_LayerSize : nullptr;
}
