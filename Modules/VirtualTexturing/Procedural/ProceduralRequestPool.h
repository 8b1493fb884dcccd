#pragma once

#include "Modules/VirtualTexturing/Kit/TileKit.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <memory>

class ProceduralRequestPool;
class TextureStackCompletions;

// Scripts know these structs and numbers.

enum ProceduralTextureStackRequestStatus : uint32_t
{
    kRequestRequested = 0x10000, ///< the request waits for a script
    kRequestProcessing,          ///< a script has the request
    kRequestComplete,
    kRequestDropped ///< there won't be a tile
};

/// A request as scripts know it. It expires when they complete or drop it.
struct RequestHandlePayload
{
    int32_t slot;
    uint32_t generation;
    ProceduralRequestPool* pool;
};
static_assert(sizeof(RequestHandlePayload) == 16);

struct TextureStackRequestParameters
{
    int32_t level;
    int32_t x;
    int32_t y;
    int32_t width;
    int32_t height;
    int32_t layerCount;
};
struct CPUTextureStackRequestParameters : TextureStackRequestParameters
{
    struct Buffer
    {
        uint32_t rowBytes;
        uint32_t size;
        void* data;
    };
    struct Layer
    {
        Buffer tile;
        Buffer nextMip;
    };
    Layer layers[TileKit::kMaxLayers];
};
static_assert(sizeof(CPUTextureStackRequestParameters) == 152);
struct GPUTextureStackRequestParameters : TextureStackRequestParameters
{
    struct Layer
    {
        int32_t x;
        int32_t y;
        // A render target identifier
        int32_t type;
        int32_t nameID;
        int32_t instanceID;
        uint32_t padding;
        uint64_t buffer;
        int32_t mip;
        int32_t face;
        int32_t slice;
        uint32_t padding2;
    };
    Layer layers[TileKit::kMaxLayers];
};
static_assert(sizeof(GPUTextureStackRequestParameters) == 216);

/// The tiles of a procedural stack that the kit asks for, until scripts have made them. The stack holds one reference,
/// each request that a script has another, and so does each that waits for a command buffer to run.
///
/// Make it with NewWithLabel under kMemVirtualTexturing. The kit and the render thread call it as well as scripts.
class ProceduralRequestPool final : public TileKit::RequestCallbacks
{
public:
    ProceduralRequestPool(uint32_t slotCount, bool isMadeOnGpu);
    ProceduralRequestPool(const ProceduralRequestPool&) = delete;

    // --- The stack ---

    /// Marks a stack as deleted. Nobody needs to wait for its tiles any more, and scripts can do nothing with them.
    void MarkDeleted();
    /// Frees the pool, unless scripts still have requests. In that case, it stays for ever.
    void Release();
    /// Call this before the render thread hears of the invalidation.
    void CountInvalidation() { ++m_IssuedInvalidations; }
    /// Called on the render thread, before the tiles become invalid.
    void RetireInvalidation() { ++m_RetiredInvalidations; }

    // --- Scripts. Errors go into the exception, and change nothing. ---

    int32_t PopRequests(RequestHandlePayload* handles, int32_t maxCount, ScriptingExceptionPtr* exception);

    // These take a handle, whose pool may have been gone for long.

    /// An element of an array of CPU... or GPUTextureStackRequestParameters, as the stack was created.
    static void GetRequestParameters(const RequestHandlePayload& handle, void* parameters, int32_t index,
                                     ScriptingExceptionPtr* exception);
    /// The tiles of the graphics device are complete when the command buffer has run that has the list.
    static void UpdateRequestState(const RequestHandlePayload& handle, uint32_t status,
                                   std::shared_ptr<TextureStackCompletions>* completions,
                                   ScriptingExceptionPtr* exception);

    // --- The kit ---

    TileKit::Result QueueRequest(const TileKit::TileRequest& request, void*& slot) override;
    bool AcceptsRequests() override { return true; }
    bool ReleaseRequest(void* slot, bool& isValid) override;
    bool CanAbandonRequest(void* slot) override;
    void AbandonRequest(void*) override {}

private:
    friend class TextureStackCompletions;

    struct Slot
    {
        uint32_t state; ///< in a free slot, the next free one
        uint32_t generation;
        uint32_t invalidations; ///< how many had been issued when a script took the request
        TileKit::TileRequest request;
    };
    ~ProceduralRequestPool();

    Slot* FindProcessing(int32_t slot, uint32_t generation, const char*& error, const char* expired);
    void Fill(const TileKit::TileRequest& request, CPUTextureStackRequestParameters& parameters) const;
    void Fill(const TileKit::TileRequest& request, GPUTextureStackRequestParameters& parameters) const;

    Mutex m_Mutex; // guards everything but the two counts
    dynamic_array<Slot> m_Slots{kMemVirtualTexturing};
    uint32_t m_FreeHead = 0;
    uint64_t m_References = 1;
    bool m_IsDeleted = false;
    const bool m_IsMadeOnGpu;
    std::atomic<int32_t> m_IssuedInvalidations{0};
    std::atomic<int32_t> m_RetiredInvalidations{0};
};

/// Requests whose tiles a command buffer draws. Each holds its pool.
class TextureStackCompletions
{
public:
    TextureStackCompletions() = default;
    TextureStackCompletions(const TextureStackCompletions& other);
    ~TextureStackCompletions() { Clear(); }

    void Add(const RequestHandlePayload& request);
    void Clear();
    /// Called on the render thread, when the commands have run.
    void Complete();

private:
    dynamic_array<RequestHandlePayload> m_Requests{kMemVirtualTexturing};
};
