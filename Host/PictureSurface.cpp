/*
 * Shows pictures in an X11 window by scaling them on the processor and sending the pixels to the
 * server. MakePictureSurface takes the window's ID from SDL and wraps it in a surface, or returns
 * null under another window system. Show and WindowWillGo share a mutex, so WindowWillGo waits for
 * a running Show, and later ones do nothing: call it before the window is destroyed.
 */
#include "Host/PictureSurface.h"

#include <SDL2/SDL_syswm.h>
#include <X11/Xutil.h>
#include <mutex>

namespace
{
/// Has a connection of its own, since SDL's is the main thread's.
class X11Surface final : public Host::PictureSurface
{
public:
    // m_Display is declared before m_Window and so is set first. Without a connection the window
    // stays 0, which makes Show return early.
    explicit X11Surface(Window window) : m_Display(XOpenDisplay(nullptr)), m_Window(m_Display ? window : 0) {}
    ~X11Surface() override
    {
        if (m_Display)
            XCloseDisplay(m_Display);
    }

    void WindowWillGo() override
    {
        const std::lock_guard lock(m_Mutex);
        m_Window = 0;
    }

    void Show(const Host::Picture& picture) override
    {
        const std::lock_guard lock(m_Mutex);
        XWindowAttributes window;
        if (!m_Window || picture.pixels.empty() || !XGetWindowAttributes(m_Display, m_Window, &window))
            return;
        const uint32_t width = window.width;
        const uint32_t height = window.height;
        m_Pixels.resize(size_t(width) * height);
        for (uint32_t y = 0; y < height; ++y)
        {
            // Rounds down to a source row: for a picture 100 high in a window 250 high, row 249
            // reads 24900 / 250 = 99, the last one.
            const uint32_t* row = &picture.pixels[size_t(uint64_t(y) * picture.height / height) * picture.width];
            for (uint32_t x = 0; x < width; ++x)
                m_Pixels[size_t(y) * width + x] = row[uint64_t(x) * picture.width / width];
        }
        XImage* image = XCreateImage(m_Display, window.visual, window.depth, ZPixmap, 0,
                                     reinterpret_cast<char*>(m_Pixels.data()), width, height, 32, 0);
        if (!image)
            return;
        const GC context = XCreateGC(m_Display, m_Window, 0, nullptr);
        XPutImage(m_Display, m_Window, context, image, 0, 0, 0, 0, width, height);
        XFreeGC(m_Display, context);
        XSync(m_Display, false);
        // XDestroyImage would free the pixels, which m_Pixels owns and reuses.
        image->data = nullptr; // ours
        XDestroyImage(image);
    }

private:
    std::mutex m_Mutex; // guards the rest
    Display* const m_Display;
    Window m_Window; // 0: there is none
    std::vector<uint32_t> m_Pixels;
};
} // namespace

std::shared_ptr<Host::PictureSurface> Host::MakePictureSurface(SDL_Window* window)
{
    SDL_SysWMinfo system;
    SDL_VERSION(&system.version);
    if (!SDL_GetWindowWMInfo(window, &system) || system.subsystem != SDL_SYSWM_X11)
        return nullptr;
    return std::make_shared<X11Surface>(system.info.x11.window);
}
