#pragma once

#include "Platform/OpenGL/Targets/FramebufferGLES.h"

#include <map>

/// The objects that a context does not share with others.
class GLContextRecord
{
public:
    GLContextRecord(GLContextRecords& contexts, RenderStateCacheGLES& state) : framebuffers(contexts, state) {}

    FramebufferGLES framebuffers;
    GLVertexArrayHandle vertexArray; ///< GLApi makes and binds it
};

/// The contexts that the device has drawn with, by their numbers:
///
///     GLContextRecord& context = contexts.Activate(GetCurrentCGLContextOrInvalid());
///     contexts.GetCurrentFramebuffers().SetRenderTargets(setup);
///
/// The device owns it; only the device's thread uses it.
class GLContextRecords
{
public:
    explicit GLContextRecords(RenderStateCacheGLES& state) : m_State(state) {}
    GLContextRecords(const GLContextRecords&) = delete;

    /// Call it once the context is current on this thread. Its record is made on first use. Afterwards all of OpenGL's
    /// state is the engine's own.
    GLContextRecord& Activate(uint64_t context);
    bool Has(uint64_t context) const { return m_Contexts.contains(context); }
    /// Call it before the context goes. It must not be the one that was activated last.
    void Remove(uint64_t context);
    /// Empties the records after all contexts are lost.
    void ResetAll();

    GLContextRecord& GetCurrent() { return *m_Current; }
    FramebufferGLES& GetCurrentFramebuffers() { return m_Current->framebuffers; }

    template <class Function>
    void ForEachOther(const Function& function)
    {
        for (auto& [number, context] : m_Contexts)
        {
            if (&context != m_Current)
                function(context);
        }
    }

    MipGenerationQueue mipQueue; ///< textures are everybody's

private:
    RenderStateCacheGLES& m_State;
    std::map<uint64_t, GLContextRecord> m_Contexts;
    GLContextRecord* m_Current = nullptr;
};
