/*
 * Ties a function call to the lifetime of a queue's memory: the memory holds a reference to a
 * small object whose destructor makes the call.
 */
#include "Runtime/Camera/RenderNodes/RenderNodeCleanup.h"

#include "Runtime/Camera/RenderNodes/RenderNodeMemory.h"

namespace
{
/// Goes with the last reference, which is the queue's.
class RenderNodeCleanup final : public SharedObject
{
public:
    RenderNodeCleanup(void (*function)(void* data), void* data)
        : SharedObject(kMemTempJobAlloc), m_Function(function), m_Data(data)
    {
    }

private:
    ~RenderNodeCleanup() override { m_Function(m_Data); }

    void (*const m_Function)(void* data);
    void* const m_Data;
};
} // namespace

void CallWhenCleared(RenderNodeMemory& memory, void (*function)(void* data), void* data)
{
    const auto* const cleanup = NewWithLabel<RenderNodeCleanup>(kMemTempJobAlloc, function, data);
    memory.Hold(*cleanup);
    // Gives up the creator's reference, so that the memory's is the last one and its release
    // triggers the call.
    cleanup->Release();
}
