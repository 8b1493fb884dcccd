#include "Host/Enlighten/Geo.h"

#include <algorithm>
#include <cstdlib>

namespace Geo
{
static IAllocator* s_Allocator;
static LogHandler s_LogHandler;

void* AnsiAllocator::Allocate(size_t size, size_t alignment, const char*, int, const char*)
{
    void* memory = nullptr;
    return posix_memalign(&memory, std::max(alignment, sizeof(void*)), size) == 0 ? memory : nullptr;
}

void AnsiAllocator::Free(void* memory, const char*, int, const char*)
{
    std::free(memory);
}

void SetAllocator(IAllocator* allocator)
{
    s_Allocator = allocator;
}

void* Allocate(size_t size, size_t alignment, const char* tag, std::source_location place)
{
    return s_Allocator ? s_Allocator->Allocate(size, alignment, place.file_name(), int(place.line()), tag) : nullptr;
}

void Free(void* memory, const char* tag, std::source_location place)
{
    if (memory)
        s_Allocator->Free(memory, place.file_name(), int(place.line()), tag);
}

void SetLogHandler(LogHandler handler)
{
    s_LogHandler = handler;
}

void ReportError(const char* message)
{
    if (s_LogHandler)
        s_LogHandler(kSeverityError, message);
}

GeoRGBXTexture::~GeoRGBXTexture()
{
    Free(m_Texels, "GeoRGBXTexture texels");
}

GeoRGBXTexture* GeoRGBXTexture::Create()
{
    return New<GeoRGBXTexture>("GeoRGBXTexture");
}

void GeoRGBXTexture::Release()
{
    Delete(this, "GeoRGBXTexture this");
}

bool GeoRGBXTexture::Load(IGeoInputStream& stream)
{
    constexpr uint32_t kMagic = 0xAD105174;
    constexpr uint32_t kVersion = 1;
    struct
    {
        uint32_t magic, version, width, height;
    } header;
    if (stream.Read(&header, sizeof(header), 1) != 1 || header.magic != kMagic || header.version != kVersion ||
        uint64_t(header.width) * header.height > stream.GetLeft() / 4)
        return false;
    const size_t texelCount = size_t(header.width) * header.height;
    void* texels = Allocate(texelCount * 4, 16, "GeoRGBXTexture texels");
    if (!texels || stream.Read(texels, 4, texelCount) != texelCount)
    {
        Free(texels, "GeoRGBXTexture texels");
        return false;
    }
    Free(m_Texels, "GeoRGBXTexture texels");
    m_Texels = static_cast<uint8_t*>(texels);
    m_Width = header.width;
    m_Height = header.height;
    return true;
}
} // namespace Geo
