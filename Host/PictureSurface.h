#pragma once

#include <cstdint>
#include <memory>
#include <vector>

struct SDL_Window;

namespace Host
{
/// Pixels in the layout of screens: blue, green, red and an unused byte. The top row comes first.
struct Picture
{
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint32_t> pixels;
};

/// Fills a window with pictures. Any thread may show them, even after the window has gone: nothing happens then.
class PictureSurface
{
public:
    virtual ~PictureSurface() = default;

    /// Stretches the picture to the window's size without smoothing it.
    virtual void Show(const Picture& picture) = 0;
    virtual void WindowWillGo() = 0;
};

/// Returns null when the window doesn't belong to an X server.
std::shared_ptr<PictureSurface> MakePictureSurface(SDL_Window* window);
} // namespace Host
