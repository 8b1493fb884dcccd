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
/// Draws without the help of a graphics card.
constexpr uint32_t kGLReferenceRenderer = 0x20400;

/// What OpenGL draws into unless the engine gives it something else: a window's back buffer, or a piece of memory.
class GLSurface
{
public:
    /// Null when there is no OpenGL.
    static std::unique_ptr<GLSurface> CreateOffscreen(int width, int height);
    virtual ~GLSurface() = default;

    /// The size in pixels. Any thread may ask. A surface of a window always has the window's size.
    virtual Size GetSize() const = 0;
    /// Whether OpenGL puts the curve of sRGB on colours here, when it is told to. Screens with 16 or 30 bits can't.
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
/// It is current on one thread at a time, which alone may use it. Without a surface there is nothing but what the
/// engine makes itself to draw into. Machines without a display have contexts, too.
class GLContext
{
public:
    /// Shares the objects of the other one. Null, with the reason, when the machine has no such context.
    static std::unique_ptr<GLContext> Create(const uint32_t* attributes, const GLContext* sharesWith,
                                             std::string& error);
    virtual ~GLContext() = default;

    /// Names it for good: no other context of this process ever gets the same.
    uint64_t GetNumber() const { return m_Number; }

    /// The surface must live until the context gets another one. It is drawn into from the next MakeCurrent on.
    virtual void SetSurface(GLSurface* surface) = 0;
    virtual GLSurface* GetSurface() const = 0;

    virtual bool MakeCurrent(std::string& error) = 0;
    static bool ReleaseCurrent();
    /// The calling thread's, or null.
    static GLContext* GetCurrent();

    /// Shows what was drawn. Waits for so many refreshes of the screen, as the last call of SetSwapInterval says.
    virtual void Present() = 0;
    virtual void SetSwapInterval(int32_t interval) = 0;

protected:
    GLContext();

private:
    uint64_t m_Number;
};

/// Finds a function of core OpenGL. Null when this machine's library does not have it.
void* GetGLProcAddress(const char* name);
/// Finds a function of an extension. Ask only when the context has the extension: there is an answer for any name.
void* GetGLExtensionProcAddress(const char* name);
} // namespace Host
