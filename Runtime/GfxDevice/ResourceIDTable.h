#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>

/// A table with a value of the device for each resource number: a pointer, most often. Numbers without an entry give 0.
///
///     s_TextureResources.SetResource(id, reinterpret_cast<uintptr_t>(texture));
///     auto* texture = reinterpret_cast<Texture*>(s_TextureResources.GetResource(id));
///
/// Any thread may read and write. Callers who need an order between the two must make it.
class ResourceIDTable
{
public:
    constexpr ResourceIDTable() = default;
    ResourceIDTable(const ResourceIDTable&) = delete;

    /// Does nothing for 0, nor for numbers above kMaxGfxResourceID, which are an error.
    void SetResource(uint32_t id, uint64_t value);
    uint64_t GetResource(uint32_t id) const;
    /// Does nothing if the number has another value by now.
    void ForgetResource(uint32_t id, uint64_t value);

    /// Frees all pages. Nobody else may use the table meanwhile.
    void Clear();

private:
    static constexpr uint32_t kPageSize = 1024;
    static bool CheckRange(const char* operation, uint32_t id);
    std::atomic<uint64_t>* GetOrCreatePage(uint32_t index);

    std::atomic<std::atomic<uint64_t>*> m_Pages[(kMaxGfxResourceID + 1) / kPageSize] = {};
};

/// The devices' textures by TextureID.
extern ResourceIDTable s_TextureResources;
/// The devices' buffers by GfxBufferID, for devices that don't hand out pointers.
extern ResourceIDTable s_BufferResources;

/// Exchanges two entries.
void SwapTextureResources(TextureID a, TextureID b);

// A TextureID or GfxBufferID is a place in the devices' tables, and above it a count of those that had the place
// before. So the number of a destroyed one leads to nothing, and not to the one that came next.

/// Invalid numbers stay as they are, so that the tables report them.
constexpr uint32_t GetResourcePlace(uint32_t id)
{
    const uint32_t place = id & kMaxGfxResourceID;
    return place != 0 ? place : id;
}
// Whether the texture with this number has been destroyed. Code that calls devices asks this, since its earlier calls
// may still need the texture. Any thread may ask.
bool IsFreedTextureID(TextureID id);
bool IsFreedGfxResourceID(GfxBufferID id);
