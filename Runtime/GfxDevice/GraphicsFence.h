#pragma once

#include "Runtime/Threads/AtomicNode.h"

#include <atomic>
#include <cstdint>

class AtomicStack;

/// A place in the GPU's work: it has passed once all that was asked for before is done.
///
///     if (GraphicsFence* fence = GPUFencePool::CreateFence())
///         device.CreateGPUFence(fence, type, stage);
///
/// Records are used again. If you keep one without a reference, as scripts do, keep its version as well: once the
/// version differs, your fence has passed. On any thread.
class GraphicsFence : public AtomicNode
{
public:
    GraphicsFence() = default; ///< by the pool
    GraphicsFence(const GraphicsFence&) = delete;

    void AddRef() { m_RefCount.fetch_add(1, std::memory_order_relaxed); }
    /// The last release gives the fence back to the pool.
    void Release();

    uint32_t GetVersion() const { return m_Version.load(std::memory_order_acquire); }
    bool HasPassed() const;
    /// Called by the device as its work reaches the fence. HasGPUFencePassed will be asked about this frame.
    void SetFrame(uint32_t frame) { m_Frame.store(frame, std::memory_order_release); }

private:
    friend class GPUFencePool;

    static constexpr int64_t kNoFrame = -1;

    std::atomic<int64_t> m_Frame{kNoFrame};
    std::atomic<int32_t> m_RefCount{0};
    std::atomic<uint32_t> m_Version{1};
};

/// Keeps the fences until the GPU has passed them.
class GPUFencePool
{
public:
    // The pool lives as long as a graphics device that has fences
    static void Create();
    static void Destroy();

    /// The pool holds its reference until the fence has passed. Null without a pool.
    static GraphicsFence* CreateFence();
    /// Called at least once a frame. Does nothing without a pool.
    static void ProcessPending();

private:
    friend class GraphicsFence;

    static inline AtomicStack* s_Free = nullptr;
    static inline AtomicStack* s_Pending = nullptr;
};
