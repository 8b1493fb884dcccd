#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"

#include <memory>

struct AsyncGPUReadbackRecord;

/// One read-back, as scripts hold it. It outlives its data, and then says that it has failed. Scripts know this layout.
struct AsyncGPUReadbackRequest
{
    AsyncGPUReadbackRecord* record = nullptr;
    int32_t version = 0;

    /// Returns null when the data are gone, or there were none.
    AsyncGPUReadbackRecord* Find() const;
};
static_assert(sizeof(AsyncGPUReadbackRequest) == 16);

/// Hears that a read-back is over: done or failed. It is destroyed after that call, or when its request is dropped.
class AsyncGPUReadbackCallback
{
public:
    virtual ~AsyncGPUReadbackCallback() = default;
    virtual void Invoke(const AsyncGPUReadbackRequest& request) = 0;
};

/// Where scripts want the data.
struct ReadbackNativeArrayData
{
    void* buffer;
    int64_t size; ///< in bytes
};

/// Reads back for scripts. A request is looked after once a frame; its data stay until the frame after the one that
/// found them there. Main thread only.
///
///     const AsyncGPUReadbackRequest request = manager.RequestTexture(texture, region, format);
///     manager.SetCallback(request, std::make_unique<SavePicture>());
class AsyncGPUReadbackManager
{
public:
    static AsyncGPUReadbackManager& Get();

    // Without an array, the data come into the engine's own memory. What is refused is logged, and gives an empty
    // request.
    AsyncGPUReadbackRequest RequestBuffer(GfxBufferID buffer, uint64_t bufferSize, uint64_t size, uint64_t offset,
                                          const ReadbackNativeArrayData* array = nullptr);
    AsyncGPUReadbackRequest RequestTexture(const Texture* texture, const TextureRegion& region, GraphicsFormat format,
                                           const ReadbackNativeArrayData* array = nullptr);

    /// Replaces the callback. When the request is over already, the new one hears so at once.
    void SetCallback(const AsyncGPUReadbackRequest& request, std::unique_ptr<AsyncGPUReadbackCallback> callback);

    /// Tells the callback when the request is over.
    void Update(const AsyncGPUReadbackRequest& request, bool wait);
    void WaitAllRequests();

    /// Called every frame.
    void UpdateFrame();

    /// Call it before the graphics device goes: it waits for all requests, and releases what it has of the device.
    void Shutdown();

private:
    using Records = dynamic_array<AsyncGPUReadbackRecord*>;

    AsyncGPUReadbackManager();
    ~AsyncGPUReadbackManager();

    AsyncGPUReadbackRecord& Acquire(uint64_t size, const ReadbackNativeArrayData* array);
    void Recycle(Records& records);

    Records m_Pending, m_Completed, m_Free;
};

struct AsyncGPUReadbackRecord
{
    AsyncGPUReadbackData data;
    std::unique_ptr<AsyncGPUReadbackCallback> callback;
    int32_t version = 0;               ///< changes when the data go
    bool forcePlayerLoopUpdate = true; ///< kept for scripts
};
