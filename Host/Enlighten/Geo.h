#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <new>
#include <source_location>
#include <utility>

// What the global-illumination kit shares with its user: names, memory, messages, files and pictures.

namespace Geo
{
/// Names a system, a probe set, a light or a surface.
struct GeoGuid
{
    uint64_t words[2] = {};

    auto operator<=>(const GeoGuid&) const = default;
};

// --- Memory ---

/// The source of all memory that the kit and its user hand to each other. Any thread may call it.
class IAllocator
{
public:
    virtual ~IAllocator() = default;
    /// Returns null when there is none. The tag says what the memory is for.
    virtual void* Allocate(size_t size, size_t alignment, const char* file, int line, const char* tag) = 0;
    /// Ignores null.
    virtual void Free(void* memory, const char* file, int line, const char* tag) = 0;
};

/// Takes memory from the C library.
class AnsiAllocator final : public IAllocator
{
public:
    void* Allocate(size_t size, size_t alignment, const char* file, int line, const char* tag) override;
    void Free(void* memory, const char* file, int line, const char* tag) override;
};

/// Sets the source of all memory, which the caller owns. There is no memory without one. It must stay until the last of
/// its memory has been freed.
void SetAllocator(IAllocator* allocator);

void* Allocate(size_t size, size_t alignment, const char* tag,
               std::source_location place = std::source_location::current());
void Free(void* memory, const char* tag, std::source_location place = std::source_location::current());

/// Makes an object. Returns null when there is no memory.
template <class T, class... Arguments>
T* New(const char* tag, Arguments&&... arguments)
{
    void* memory = Allocate(sizeof(T), alignof(T), tag);
    return memory ? new (memory) T(std::forward<Arguments>(arguments)...) : nullptr;
}

/// Destroys an object. Ignores null.
template <class T>
void Delete(T* object, const char* tag)
{
    if (object)
        object->~T();
    Free(object, tag);
}

// --- Messages ---

constexpr int kSeverityError = 16;
using LogHandler = void (*)(int severity, const char* message);

/// Sets who hears the kit's messages. Null stands for nobody.
void SetLogHandler(LogHandler handler);
void ReportError(const char* message);

// --- Files ---

class IGeoInputStream
{
public:
    virtual ~IGeoInputStream() = default;
    /// Returns how many elements were read whole.
    virtual uint64_t Read(void* destination, uint64_t elementSize, uint64_t count) = 0;
    virtual uint64_t Tell() const = 0;
    virtual bool Seek(uint64_t position) = 0;
    /// How many bytes lie between here and the end.
    virtual uint64_t GetLeft() = 0;
    virtual bool IsEof() const = 0;
    /// Stays false after a failure.
    virtual bool IsOk() const = 0;
};

class IGeoStream : public IGeoInputStream
{
public:
    virtual uint64_t Write(const void* source, uint64_t elementSize, uint64_t count) = 0;
};

// --- Pictures ---

/// Red, green, blue and a spare byte for each texel, row by row.
class GeoRGBXTexture
{
public:
    /// Makes an empty texture. Returns null when there is no memory.
    static GeoRGBXTexture* Create();
    void Release();

    /// Reads a stored texture: the numbers 0xAD105174 and 1, width and height, each of 32 bits, then the texels.
    /// Returns false when it is anything else, or cut off.
    bool Load(IGeoInputStream& stream);

    uint32_t GetWidth() const { return m_Width; }
    uint32_t GetHeight() const { return m_Height; }
    const uint8_t* GetTexels() const { return m_Texels; }

private:
    template <class T, class... Arguments>
    friend T* New(const char*, Arguments&&...);
    template <class T>
    friend void Delete(T*, const char*);

    GeoRGBXTexture() = default;
    ~GeoRGBXTexture();

    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
    uint8_t* m_Texels = nullptr;
};
} // namespace Geo
