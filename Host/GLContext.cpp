#include "Host/GLContext.h"

#include "Host/GLWindowSurface.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <X11/Xlib.h>
#include <algorithm>
#include <atomic>
#include <cstring>
#include <dlfcn.h>
#include <future>
#include <malloc.h>
#include <vector>

namespace
{
using namespace Host;

/// Returns the value behind an attribute, or 0 when the list lacks it.
uint32_t FindAttribute(const uint32_t* attributes, uint32_t wanted)
{
    for (; *attributes; ++attributes)
    {
        if (*attributes == wanted)
            return attributes[1];
        const bool hasValue = *attributes != kGLDoubleBuffer && *attributes != kGLNoRecovery;
        attributes += hasValue;
    }
    return 0;
}

bool HasWord(const char* list, std::string_view word)
{
    for (const char* found = list; (found = strstr(found, word.data())); found += word.size())
        if ((found == list || found[-1] == ' ') && (found[word.size()] == ' ' || !found[word.size()]))
            return true;
    return false;
}

std::string DescribeError()
{
    switch (const EGLint error = eglGetError())
    {
    case EGL_SUCCESS:
        return "no error";
    case EGL_NOT_INITIALIZED:
        return "invalid connection to the display";
    case EGL_BAD_ACCESS:
        return "in use by another thread";
    case EGL_BAD_ALLOC:
        return "out of memory";
    case EGL_BAD_ATTRIBUTE:
    case EGL_BAD_CONFIG:
        return "invalid pixel format";
    case EGL_BAD_CONTEXT:
        return "invalid context";
    case EGL_BAD_MATCH:
        return "context and drawable do not match";
    case EGL_BAD_SURFACE:
    case EGL_BAD_NATIVE_WINDOW:
        return "invalid drawable";
    default:
        return "error " + std::to_string(error);
    }
}

/// The way to the machine's OpenGL: through the display server that shows the player's windows, or else without any.
class Connection
{
public:
    static Connection& Get()
    {
        static Connection s_Connection;
        return s_Connection;
    }

    EGLDisplay display = EGL_NO_DISPLAY; // none when there is no OpenGL
    bool isX11 = false;
    bool hasSRGBSurfaces = false;

    /// Finds a configuration for surfaces of this type, with 8 bits a channel. `visual` is the window's. Without a
    /// visual, the configuration has an alpha channel.
    EGLConfig ChooseConfig(EGLint surfaceType, VisualID visual) const
    {
        const EGLint attributes[] = {
            EGL_SURFACE_TYPE, surfaceType, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_DEPTH_SIZE, 24,
            EGL_STENCIL_SIZE, 8,           EGL_ALPHA_SIZE,      visual ? 0 : 8, EGL_NONE};
        EGLint count = 0;
        eglChooseConfig(display, attributes, nullptr, 0, &count);
        std::vector<EGLConfig> configs(size_t(std::max(count, 0)));
        eglChooseConfig(display, attributes, configs.data(), count, &count);
        const auto get = [&](EGLConfig config, EGLint attribute)
        {
            EGLint value = 0;
            eglGetConfigAttrib(display, config, attribute, &value);
            return value;
        };
        const auto fits = [&](EGLConfig config)
        { return visual ? VisualID(get(config, EGL_NATIVE_VISUAL_ID)) == visual : get(config, EGL_RED_SIZE) == 8; };
        const auto found = std::find_if(configs.begin(), configs.end(), fits);
        return found != configs.end() ? *found : nullptr;
    }

private:
    Connection()
    {
        mallopt(M_TRIM_THRESHOLD, 64 << 20); // software drivers free and fetch many megabytes in each frame
        const char* const extensions = eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS);
        // Unless SDL shows windows, it would only leave an error message behind, for this thread.
        const char* const driver = SDL_WasInit(SDL_INIT_VIDEO) ? SDL_GetCurrentVideoDriver() : nullptr;
        if (extensions && driver && !strcmp(driver, "x11") && HasWord(extensions, "EGL_EXT_platform_x11"))
            isX11 = Open(EGL_PLATFORM_X11_EXT);
        if (!display && extensions && HasWord(extensions, "EGL_MESA_platform_surfaceless"))
            Open(EGL_PLATFORM_SURFACELESS_MESA);
        if (!display)
            Open(0);
    }

    bool Open(EGLenum platform)
    {
        const EGLDisplay opened = platform ? eglGetPlatformDisplay(platform, EGL_DEFAULT_DISPLAY, nullptr)
                                           : eglGetDisplay(EGL_DEFAULT_DISPLAY);
        if (!opened || !eglInitialize(opened, nullptr, nullptr))
            return false;
        const char* const extensions = eglQueryString(opened, EGL_EXTENSIONS);
        // Contexts draw into any surface, or into none.
        if (!HasWord(extensions, "EGL_KHR_surfaceless_context") || !HasWord(extensions, "EGL_KHR_no_config_context"))
        {
            eglTerminate(opened);
            return false;
        }
        display = opened;
        hasSRGBSurfaces = HasWord(extensions, "EGL_KHR_gl_colorspace");
        return true;
    }
};

class EglSurface final : public GLSurface
{
public:
    EglSurface(EGLSurface surface, bool hasSRGB) : surface(surface), m_HasSRGB(hasSRGB) {}
    ~EglSurface() override { eglDestroySurface(Connection::Get().display, surface); }

    Size GetSize() const override
    {
        EGLint width = 0, height = 0;
        eglQuerySurface(Connection::Get().display, surface, EGL_WIDTH, &width);
        eglQuerySurface(Connection::Get().display, surface, EGL_HEIGHT, &height);
        return {double(width), double(height)};
    }

    bool HasSRGB() const override { return m_HasSRGB; }

    const EGLSurface surface;

private:
    const bool m_HasSRGB;
};

class EglContext final : public GLContext
{
public:
    explicit EglContext(EGLContext context) : context(context) {}
    ~EglContext() override
    {
        if (s_Current == this)
            ReleaseCurrent();
        eglDestroyContext(Connection::Get().display, context);
    }

    void SetSurface(GLSurface* surface) override
    {
        m_Surface = static_cast<EglSurface*>(surface);
        m_AppliedSwapInterval = kUnknownInterval;
    }
    GLSurface* GetSurface() const override { return m_Surface; }

    bool MakeCurrent(std::string& error) override
    {
        eglBindAPI(EGL_OPENGL_API); // for this thread
        const EGLSurface surface = m_Surface ? m_Surface->surface : EGL_NO_SURFACE;
        if (!eglMakeCurrent(Connection::Get().display, surface, surface, context))
        {
            error = DescribeError();
            return false;
        }
        s_Current = this;
        return true;
    }

    void Present() override
    {
        if (!m_Surface)
            return;
        // It belongs to the surface that is drawn into.
        const int32_t interval = m_SwapInterval;
        if (interval != m_AppliedSwapInterval && s_Current == this)
        {
            eglSwapInterval(Connection::Get().display, interval);
            m_AppliedSwapInterval = interval;
        }
        eglSwapBuffers(Connection::Get().display, m_Surface->surface);
    }
    void SetSwapInterval(int32_t interval) override { m_SwapInterval = interval; }

    static thread_local EglContext* s_Current;
    const EGLContext context;

private:
    static constexpr int32_t kUnknownInterval = -1;

    EglSurface* m_Surface = nullptr;
    std::atomic<int32_t> m_SwapInterval{0};
    int32_t m_AppliedSwapInterval = kUnknownInterval;
};
thread_local EglContext* EglContext::s_Current = nullptr;
} // namespace

Host::GLContext::GLContext()
{
    static std::atomic<uint64_t> s_LastNumber{0};
    m_Number = ++s_LastNumber;
}

static std::future<void> s_Connecting;

void Host::GLContext::LoadDriverAhead()
{
    if (!s_Connecting.valid())
        s_Connecting = std::async(std::launch::async, [] { Connection::Get(); });
}

void Host::GLContext::FinishLoadingDriver()
{
    if (s_Connecting.valid())
        s_Connecting.wait();
}

std::unique_ptr<Host::GLContext> Host::GLContext::Create(const uint32_t* attributes, const GLContext* sharesWith,
                                                         std::string& error)
{
    if (FindAttribute(attributes, kGLRendererID) == kGLReferenceRenderer)
        setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1); // read when the first context is made
    const Connection& connection = Connection::Get();
    if (!connection.display)
    {
        error = "there is no OpenGL";
        return nullptr;
    }
    eglBindAPI(EGL_OPENGL_API);
    const EGLint version[] = {
        EGL_CONTEXT_MAJOR_VERSION,           3,       EGL_CONTEXT_MINOR_VERSION, 2, EGL_CONTEXT_OPENGL_PROFILE_MASK,
        EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT, EGL_NONE};
    const EGLContext shared = sharesWith ? static_cast<const EglContext*>(sharesWith)->context : EGL_NO_CONTEXT;
    const EGLContext context = eglCreateContext(connection.display, EGL_NO_CONFIG_KHR, shared, version);
    if (context)
        return std::make_unique<EglContext>(context);
    error = DescribeError();
    return nullptr;
}

bool Host::GLContext::ReleaseCurrent()
{
    if (!EglContext::s_Current)
        return true;
    EglContext::s_Current = nullptr;
    return eglMakeCurrent(Connection::Get().display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
}

Host::GLContext* Host::GLContext::GetCurrent()
{
    return EglContext::s_Current;
}

// --- Surfaces ---

std::unique_ptr<Host::GLSurface> Host::GLSurface::CreateOffscreen(int width, int height)
{
    const Connection& connection = Connection::Get();
    const EGLConfig config = connection.display ? connection.ChooseConfig(EGL_PBUFFER_BIT, 0) : nullptr;
    if (!config)
        return nullptr;
    EGLint attributes[] = {EGL_WIDTH, width, EGL_HEIGHT, height, EGL_GL_COLORSPACE_KHR, EGL_GL_COLORSPACE_SRGB_KHR,
                           EGL_NONE};
    if (!connection.hasSRGBSurfaces)
        attributes[4] = EGL_NONE;
    const EGLSurface surface = eglCreatePbufferSurface(connection.display, config, attributes);
    return surface ? std::make_unique<EglSurface>(surface, connection.hasSRGBSurfaces) : nullptr;
}

std::unique_ptr<Host::GLSurface> Host::MakeGLWindowSurface(SDL_Window* window)
{
    const Connection& connection = Connection::Get();
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!connection.isX11 || !SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11)
        return nullptr;
    // OpenGL has a connection of its own: the window must have arrived before it is spoken of there.
    XSync(info.info.x11.display, False);
    XWindowAttributes about;
    if (!XGetWindowAttributes(info.info.x11.display, info.info.x11.window, &about))
        return nullptr;
    const EGLConfig config = connection.ChooseConfig(EGL_WINDOW_BIT, XVisualIDFromVisual(about.visual));
    if (!config)
        return nullptr;
    const EGLAttrib sRGB[] = {EGL_GL_COLORSPACE_KHR, EGL_GL_COLORSPACE_SRGB_KHR, EGL_NONE};
    const auto create = [&](const EGLAttrib* attributes)
    { return eglCreatePlatformWindowSurface(connection.display, config, &info.info.x11.window, attributes); };
    if (const EGLSurface surface = connection.hasSRGBSurfaces ? create(sRGB) : EGL_NO_SURFACE)
        return std::make_unique<EglSurface>(surface, true);
    const EGLSurface surface = create(nullptr);
    return surface ? std::make_unique<EglSurface>(surface, false) : nullptr;
}

// --- Functions ---

void* Host::GetGLProcAddress(const char* name)
{
    static void* const s_Library = dlopen("libOpenGL.so.0", RTLD_LAZY | RTLD_LOCAL);
    return s_Library ? dlsym(s_Library, name) : nullptr;
}

void* Host::GetGLExtensionProcAddress(const char* name)
{
    return reinterpret_cast<void*>(eglGetProcAddress(name));
}
