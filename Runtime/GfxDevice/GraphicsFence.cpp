/*
 * Hands out reference-counted GPU fences and takes them back once the GPU has passed them. Unused
 * records wait on s_Free. CreateFence takes one, or makes one if none is left, and puts it on
 * s_Pending with a reference for the pool; ProcessPending drops that reference once HasPassed is
 * true. The last Release returns the record to s_Free, or deletes it if Destroy has already
 * cleared that pointer.
 */
#include "Runtime/GfxDevice/GraphicsFence.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Threads/AtomicStack.h"

#include <utility>

bool GraphicsFence::HasPassed() const
{
    const int64_t frame = m_Frame.load(std::memory_order_acquire);
    return frame != kNoFrame && GetRealGfxDevice()->HasGPUFencePassed(uint32_t(frame));
}

void GraphicsFence::Release()
{
    if (m_RefCount.fetch_sub(1, std::memory_order_acq_rel) != 1)
        return;
    m_Frame.store(kNoFrame, std::memory_order_relaxed);
    if (GPUFencePool::s_Free)
        GPUFencePool::s_Free->Push(this);
    else
        DeleteWithLabel(this, kMemGfxDevice);
}

void GPUFencePool::Create()
{
    constexpr int kFirstFences = 64;
    s_Pending = CreateAtomicStack();
    s_Free = CreateAtomicStack();
    for (int i = 0; i < kFirstFences; ++i)
        s_Free->Push(NewWithLabel<GraphicsFence>(kMemGfxDevice));
}

void GPUFencePool::Destroy()
{
    if (!s_Free)
        return;
    AtomicStack* free = std::exchange(s_Free, nullptr); // what is released from now on frees itself
    const auto emptyAndDestroy = [](AtomicStack* stack, auto drop)
    {
        // The next node is read before drop runs, since drop may delete the current one.
        for (AtomicNode* node = stack->PopAll(); node;)
            drop(static_cast<GraphicsFence*>(std::exchange(node, node->GetNext())));
        DestroyAtomicStack(stack);
    };
    emptyAndDestroy(std::exchange(s_Pending, nullptr), [](GraphicsFence* fence) { fence->Release(); });
    emptyAndDestroy(free, [](GraphicsFence* fence) { DeleteWithLabel(fence, kMemGfxDevice); });
}

GraphicsFence* GPUFencePool::CreateFence()
{
    if (!s_Free)
        return nullptr;
    auto* fence = static_cast<GraphicsFence*>(s_Free->Pop());
    if (!fence)
        fence = NewWithLabel<GraphicsFence>(kMemGfxDevice);
    fence->AddRef();
    s_Pending->Push(fence);
    return fence;
}

void GPUFencePool::ProcessPending()
{
    if (!s_Pending)
        return;
    for (AtomicNode* node = s_Pending->PopAll(); node;)
    {
        auto* fence = static_cast<GraphicsFence*>(std::exchange(node, node->GetNext()));
        if (fence->HasPassed())
        {
            // The version rises before the release, because Release may put the record on s_Free,
            // where another thread can take it at once.
            fence->m_Version.fetch_add(1, std::memory_order_release);
            fence->Release();
        }
        else
            s_Pending->Push(fence);
    }
}
