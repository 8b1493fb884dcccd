#include "Runtime/Export/InternalCalls.h"

namespace
{
constinit const CoreInternalCalls* s_First = nullptr;
}

CoreInternalCalls::CoreInternalCalls(void (*bind)()) : m_Bind(bind), m_Next(std::exchange(s_First, this)) {}

void CoreInternalCalls::BindAll()
{
    for (const CoreInternalCalls* calls = s_First; calls; calls = calls->m_Next)
        calls->m_Bind();
}
