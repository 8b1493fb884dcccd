/*
 * Keeps a record for each context and switches the engine to the one that became current; records
 * stay at their address in the map, so m_Current remains valid while others come and go.
 */
#include "Platform/OpenGL/Targets/GLContextRecords.h"

#include "Platform/OpenGL/State/RenderStateCacheGLES.h"

GLContextRecord& GLContextRecords::Activate(uint64_t context)
{
    GLApi& api = m_State.GetApi();
    api.SetContextTag(context);
    m_Current = &m_Contexts.try_emplace(context, *this, m_State).first->second;
    m_State.ResetTextureUnitCache(*m_Current);
    return *m_Current;
}

void GLContextRecords::Remove(uint64_t context)
{
    const auto found = m_Contexts.find(context);
    // An unknown context is ignored, and the current one is kept because m_Current points to it.
    if (found != m_Contexts.end() && &found->second != m_Current)
        m_Contexts.erase(found);
}

void GLContextRecords::ResetAll()
{
    // The records themselves stay, and with them m_Current. Only their handles are forgotten.
    for (auto& [number, context] : m_Contexts)
    {
        context.framebuffers.DestroyAll();
        context.vertexArray = {};
    }
}
