#pragma once

#include "Runtime/Allocator/PageAllocator.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/SharedObject.h"

class RenderNodeQueue;

/// Keeps what render nodes point to until their queue is cleared: data of their own, and what they share with others.
///
///     RenderNodeMemory memory(queue);
///     void* const block = memory.Allocate(sizeof(StripDraw));
///     memory.Hold(*buffers);
///     node.drawData = new (block) StripDraw{buffers};
///
/// Each job has its own. It ends on the thread that owns the queue, before the queue is cleared.
class RenderNodeMemory : public PageAllocatorBlock
{
public:
    explicit RenderNodeMemory(RenderNodeQueue& queue);
    RenderNodeMemory(const RenderNodeMemory&) = delete;
    ~RenderNodeMemory();

    /// Takes a reference. Many nodes have the same meshes and materials, and mostly share one reference, since jobs
    /// would compete for the counts.
    void Hold(const SharedObject& object)
    {
        const SharedObject*& known = m_Known[reinterpret_cast<uintptr_t>(&object) / kCacheLine % kKnownCount];
        if (known == &object)
            return;
        known = &object;
        object.AddRef();
        m_References.push_back(&object);
    }

private:
    static constexpr size_t kCacheLine = 64, kKnownCount = 32;

    RenderNodeQueue& m_Queue;
    dynamic_array<const SharedObject*> m_References{kMemTempJobAlloc};
    const SharedObject* m_Known[kKnownCount] = {}; // some of them
};
