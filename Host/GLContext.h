#pragma once

#include "Host/Geometry.h"

#include <cstdint>
#include <memory>
#include <string>

namespace Host
{
/// The attributes that a context may be asked for. A list of them ends with 0; those with a value have it behind them.
enum GLPixelFormatAttribute : uint32_t
{
    kGLDoubleBuffer = 5,
    kGLColorSize = 8,
    kGLDepthSize = 12,
    kGLStencilSize = 13,
    kGLRendererID = 70,
    kGLNoRecovery = 72, ///< no slower renderer when this one fails
    kGLDisplayMask = 84,
    kGLProfile = 99
};
constexpr uint32_t kGLProfileCore32 = 0x3200;
/// Asks for a context that draws without the help of a graphics card.
constexpr uint32_t kGLReferenceRenderer = 0x20400;

/// Where OpenGL draws unless the engine binds a framebuffer of its own: a window's back buffer, or a piece of memory.
class GLSurface
{
public:
    /// Makes a surface in memory. Returns null when there is no OpenGL.
    static std::unique_ptr<GLSurface> CreateOffscreen(int width, int height);
    virtual ~GLSurface() = default;

    /// The size in pixels. Any thread may ask. A surface of a window always has the window's size.
    virtual Size GetSize() const = 0;
    /// Whether OpenGL can convert colours to sRGB as it writes them here. Screens with 16 or 30 bits can't.
    virtual bool HasSRGB() const = 0;
};

/// An OpenGL context, core profile.
///
///     auto master = Host::GLContext::Create(attributes, nullptr, error);
///     auto context = Host::GLContext::Create(attributes, master.get(), error);
///     context->SetSurface(window.GetGLSurface());
///     context->MakeCurrent(error);
///     ...                                  // draw
///     context->Present();
///
/// A context is current on one thread at a time, and only that thread may use it. Without a surface, it can draw only
/// into framebuffers that the engine has made. Machines without a display have contexts, too.
class GLContext
{
public:
    /// Begins to load the machine's driver, on a thread of its own. Otherwise the first context waits for all of that.
    static void LoadDriverAhead();
    static void FinishLoadingDriver(); ///< at once, if nobody has begun

    /// Makes a context that shares the objects of the other one. Returns null, with the reason, when the machine has no
    /// such context.
    static std::unique_ptr<GLContext> Create(const uint32_t* attributes, const GLContext* sharesWith,
                                             std::string& error);
    virtual ~GLContext() = default;

    /// A number that no other context of this process ever gets.
    uint64_t GetNumber() const { return m_Number; }

    /// The surface must live until the context gets another one. It is drawn into from the next MakeCurrent on.
    virtual void SetSurface(GLSurface* surface) = 0;
    virtual GLSurface* GetSurface() const = 0;

    virtual bool MakeCurrent(std::string& error) = 0;
    static bool ReleaseCurrent();
    /// The calling thread's context, or null.
    static GLContext* GetCurrent();

    /// Shows what was drawn, after waiting for as many refreshes of the screen as SetSwapInterval last asked for.
    virtual void Present() = 0;
    virtual void SetSwapInterval(int32_t interval) = 0;

protected:
    GLContext();

private:
    uint64_t m_Number;
};

/// Finds a function of core OpenGL. Returns null when this machine's library does not have it.
void* GetGLProcAddress(const char* name);
/// Finds a function of an extension. Ask only when the context has the extension: the result is never null, even for a
/// name that doesn't exist.
void* GetGLExtensionProcAddress(const char* name);
} // namespace Host
