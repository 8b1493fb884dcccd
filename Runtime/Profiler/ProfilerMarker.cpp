#include "Runtime/Profiler/ProfilerMarker.h"

// Provisional: the manager is missing, which numbers markers and lets them be found by name.

namespace
{
ProfilerMarker* s_NewestMarker;
}

ProfilerMarker::ProfilerMarker(const char* name, uint16_t category, uint16_t flags)
    : m_Flags(flags), m_Category(category), m_Name(name), m_NextStatic(s_NewestMarker)
{
    s_NewestMarker = this;
}

void ProfilerMarker::Emit(uint16_t event, uint16_t count, const ProfilerMetadataValue* data)
{
    for (Listener* listener = m_Listeners.load(std::memory_order_acquire); listener;
         listener = listener->next.load(std::memory_order_acquire))
        listener->callback(*this, event, count, data, listener->userData);
}
