#pragma once

#include <cstdint>
#include <memory>
#include <vector>

struct SDL_Window;

namespace Host
{
/// Pixels as screens have them: blue, green, red and a byte that nobody looks at. Rows go from the top down.
struct Picture
{
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint32_t> pixels;
};

/// Fills a window with pictures. Any thread may show them, also after the window has gone.
class PictureSurface
{
public:
    virtual ~PictureSurface() = default;

    /// Stretched to the window's size, pixel by pixel.
    virtual void Show(const Picture& picture) = 0;
    virtual void WindowWillGo() = 0;
};

/// Null when the window is not one of X11's.
std::shared_ptr<PictureSurface> MakePictureSurface(SDL_Window* window);
} // namespace Host
