// Takes a picture of the game's window, a second after it has opened: before any script runs.
//
//     WatchWindow <window title> <picture>
//
// Whoever starts it must end it, too, if there is no window.

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <png.h>
#include <string>
#include <thread>
#include <vector>

namespace
{
/// The window itself, or the one that a window manager has put it into.
Window FindWindow(Display* display, Window parent, const std::string& title)
{
    char* name = nullptr;
    const bool isFound = XFetchName(display, parent, &name) != 0 && title == name;
    if (name)
        XFree(name);
    if (isFound)
        return parent;
    Window root, itsParent, found = 0;
    Window* children = nullptr;
    unsigned int count = 0;
    if (XQueryTree(display, parent, &root, &itsParent, &children, &count) == 0)
        return 0;
    for (unsigned int i = 0; i < count && found == 0; ++i)
        found = FindWindow(display, children[i], title);
    if (children)
        XFree(children);
    return found;
}

bool SavePicture(Display* display, const std::string& title, const std::string& path)
{
    const Window window = FindWindow(display, DefaultRootWindow(display), title);
    XWindowAttributes attributes;
    if (window == 0 || XGetWindowAttributes(display, window, &attributes) == 0 || attributes.map_state != IsViewable)
        return false;
    XImage* const image = XGetImage(display, window, 0, 0, attributes.width, attributes.height, AllPlanes, ZPixmap);
    if (!image)
        return false;
    std::vector<uint8_t> pixels;
    for (int y = 0; y < image->height; ++y)
        for (int x = 0; x < image->width; ++x)
        {
            const unsigned long pixel = XGetPixel(image, x, y);
            for (int shift : {16, 8, 0})
                pixels.push_back(uint8_t(pixel >> shift));
        }
    png_image header = {};
    header.version = PNG_IMAGE_VERSION;
    header.width = image->width;
    header.height = image->height;
    header.format = PNG_FORMAT_RGB;
    XDestroyImage(image);
    return png_image_write_to_file(&header, path.c_str(), 0, pixels.data(), 0, nullptr) != 0;
}
} // namespace

int main(int argumentCount, char** arguments)
{
    Display* const display = argumentCount == 3 ? XOpenDisplay(nullptr) : nullptr;
    if (!display)
    {
        fprintf(stderr, "usage: WatchWindow <window title> <picture>, on a display\n");
        return 2;
    }
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; }); // the window may close at any time
    const std::string title = arguments[1];
    while (FindWindow(display, DefaultRootWindow(display), title) == 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    std::this_thread::sleep_for(std::chrono::seconds(1));
    return SavePicture(display, title, arguments[2]) ? 0 : 1;
}
