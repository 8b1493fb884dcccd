// Takes pictures of the game's window while it is played: whenever the game says so in its log.
//
//     WatchWindow <log> <window title> <folder>
//
// A line "> A picture: the street." makes "the street.png". Before any script runs there is "the opening.png", a second
// after the window has opened. Whoever starts it ends it.

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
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
    Display* const display = argumentCount == 4 ? XOpenDisplay(nullptr) : nullptr;
    if (!display)
    {
        fprintf(stderr, "usage: WatchWindow <log> <window title> <folder>, on a display\n");
        return 2;
    }
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; }); // the window may close at any time
    const std::filesystem::path folder = arguments[3];
    std::filesystem::create_directories(folder);
    constexpr char kRequest[] = "> A picture: ";
    constexpr int kOpeningSteps = 100;
    const auto savePicture = [&](const std::string& name)
    { return SavePicture(display, arguments[2], folder / (name + ".png")); };
    int windowAge = 0;
    std::ifstream log;
    std::string line;
    for (;;)
    {
        if (!log.is_open())
            log.open(arguments[1]);
        for (char character; log.get(character);)
        {
            if (character != '\n')
            {
                line += character;
                continue;
            }
            if (line.starts_with(kRequest))
            {
                const std::string name = line.substr(strlen(kRequest), line.size() - strlen(kRequest) - 1);
                if (!savePicture(name))
                    fprintf(stderr, "no picture of %s\n", name.c_str());
            }
            line.clear();
        }
        log.clear(); // there may be more
        if (windowAge > 0 || FindWindow(display, DefaultRootWindow(display), arguments[2]) != 0)
            if (++windowAge == kOpeningSteps)
                savePicture("the opening");
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}
