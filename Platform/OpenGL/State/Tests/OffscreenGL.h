/*
 * Opens an OpenGL context on a small surface in memory, makes it current, loads the functions
 * through it and activates a record for it. Tests then set states through the cache and read them
 * back from OpenGL with the getters. A context or a switch that fails throws with the text of the
 * error.
 */
#pragma once

#include "Host/GLContext.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"

#include <memory>
#include <string>

/// OpenGL without a display, and what the device keeps of it. Nothing else is on the machine.
class OffscreenGL
{
public:
    static constexpr int kWidth = 32;
    static constexpr int kHeight = 16;

    explicit OffscreenGL(uint32_t level = kGfxLevelCore41)
        : m_Surface(Host::GLSurface::CreateOffscreen(kWidth, kHeight)), m_Context(CreateContext(nullptr))
    {
        MakeCurrent(*m_Context);
        api.Initialize(level);
        contexts.Activate(m_Context->GetNumber());
    }

    static std::unique_ptr<Host::GLContext> CreateContext(const Host::GLContext* sharesWith)
    {
        static constexpr uint32_t kAttributes[] = {Host::kGLProfile, Host::kGLProfileCore32, 0};
        std::string error;
        std::unique_ptr<Host::GLContext> context = Host::GLContext::Create(kAttributes, sharesWith, error);
        if (!context)
            throw std::runtime_error(error);
        return context;
    }
    // The surface is bound to the context first, so a second context from CreateContext can take
    // over the same one.
    void MakeCurrent(Host::GLContext& context)
    {
        std::string error;
        context.SetSurface(m_Surface.get());
        if (!context.MakeCurrent(error))
            throw std::runtime_error(error);
    }
    Host::GLContext& GetContext() { return *m_Context; }

    GLint Get(GLenum name) const { return api.GetIntegerValue(name); }
    GLint Get(GLenum name, GLuint index) const
    {
        GLint value = 0;
        api.glGetIntegeri_v(name, index, &value);
        return value;
    }

private:
    std::unique_ptr<Host::GLSurface> m_Surface;
    std::unique_ptr<Host::GLContext> m_Context;

public:
    // Members are built in this order and destroyed in reverse: the cache refers to the functions,
    // the records refer to the cache, and the context above outlives all three.
    GLApi api;
    RenderStateCacheGLES state{api};
    GLContextRecords contexts{state};
};
