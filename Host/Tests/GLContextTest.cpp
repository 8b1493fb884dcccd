/*
 * Draws through GL and through plain pictures into borderless windows, then reads the screen back
 * from the X server to see what a user would see. Windows are made and resized on the main thread,
 * while the drawing happens on threads that are joined before a pixel is read. Coordinates change
 * on the way: Host places windows from the bottom of the screen, X counts from the top.
 */
#include "Host/GLContext.h"

#include "Host/PictureSurface.h"
#include "Host/Window.h"
#include "Tests/Support/DisplayServer.h"

#include <GL/glcorearb.h>
#include <gtest/gtest.h>
#include <thread>

// Last, as they define common words.
#include <X11/Xlib.h>
#include <X11/Xutil.h>

using namespace Host;

namespace
{
template <class Function>
Function Find(const char* name)
{
    return reinterpret_cast<Function>(GetGLProcAddress(name));
}

/// The colour that the user sees there, as 0xRRGGBB.
unsigned long GetScreenPixel(int x, int y)
{
    // Uses a connection of its own and the root window, so the answer is what the server shows
    // there and not what the tested code believes.
    Display* const display = XOpenDisplay(nullptr);
    XImage* const image = XGetImage(display, DefaultRootWindow(display), x, y, 1, 1, AllPlanes, ZPixmap);
    const unsigned long pixel = XGetPixel(image, 0, 0) & 0xFFFFFF;
    XDestroyImage(image);
    XCloseDisplay(display);
    return pixel;
}
} // namespace

TEST(GLContext, DrawsIntoWindowsOnAnyThreadAndFollowsTheirSize)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    ASSERT_TRUE(Desktop::Connect());
    // A list of attributes, each followed by its value where it takes one, ended by 0.
    constexpr uint32_t kAttributes[] = {kGLProfile, kGLProfileCore32, kGLDoubleBuffer, 0};
    std::string error;
    const auto master = GLContext::Create(kAttributes, nullptr, error);
    ASSERT_TRUE(master) << error;

    Host::Window window({100, 200, 300, 200}, kBorderless);
    window.Show();
    ASSERT_TRUE(window.GetGLSurface());
    const double screenHeight = Desktop::Get().GetScreens()[0].frame.height;
    for (const Size size : {Size{300, 200}, Size{420, 260}})
    {
        // Each size has a context of its own, on a thread that draws. The surface stays the window's.
        window.SetContentRect({100, 200, size.width, size.height});
        // Delivers what the resize has caused before another thread starts to draw.
        Desktop::Get().DispatchEvents();
        const auto context = GLContext::Create(kAttributes, master.get(), error);
        ASSERT_TRUE(context) << error;
        context->SetSurface(window.GetGLSurface());
        std::thread(
            [&]
            {
                ASSERT_TRUE(context->MakeCurrent(error)) << error;
                // Several frames, so that the colour doesn't depend on which of the buffers is
                // being shown.
                for (int frame = 0; frame < 3; ++frame)
                {
                    // The components times 255 give the expected colours: 0.2 is 0x33, 0.4 is
                    // 0x66, 0.6 is 0x99 and 1 is 0xFF.
                    Find<PFNGLCLEARCOLORPROC>("glClearColor")(0.2F, 0.4F, size.width > 400 ? 1.0F : 0.6F, 1);
                    Find<PFNGLCLEARPROC>("glClear")(GL_COLOR_BUFFER_BIT);
                    context->Present();
                }
                // Waits until the drawing is done, as the pixels are read over another connection.
                Find<PFNGLFINISHPROC>("glFinish")();
                EXPECT_EQ(window.GetGLSurface()->GetSize(), size);
                // The context is destroyed on the main thread at the end of this pass, so it must
                // not stay current here.
                GLContext::ReleaseCurrent();
            })
            .join();
        // With 1024 lines the first window begins at 1024 - 200 - 200 = 624 and the larger one at
        // 564. Checking two opposite corners shows that the picture covers the new size as well.
        const int left = 100, top = int(screenHeight - 200 - size.height);
        const unsigned long color = size.width > 400 ? 0x3366FF : 0x336699;
        EXPECT_EQ(GetScreenPixel(left + 1, top + 1), color);
        EXPECT_EQ(GetScreenPixel(left + int(size.width) - 2, top + int(size.height) - 2), color);
    }
}

TEST(PictureSurface, StretchesPicturesOverItsWindow)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    ASSERT_TRUE(Desktop::Connect());
    const double screenHeight = Desktop::Get().GetScreens()[0].frame.height;
    std::shared_ptr<PictureSurface> surface;
    {
        Host::Window window({50, 60, 200, 100}, kBorderless);
        window.Show();
        Desktop::Get().DispatchEvents();
        surface = window.GetPictureSurface();
        ASSERT_TRUE(surface);
        // Two pixels stretched over 200 columns take 100 each: the first covers x from 50 to 149,
        // the second begins at 150.
        std::thread([&] { surface->Show({2, 1, {0xff336699, 0xffcc0011}}); }).join();
        const int top = int(screenHeight) - 160;
        EXPECT_EQ(GetScreenPixel(50, top), 0x336699);
        EXPECT_EQ(GetScreenPixel(149, top + 99), 0x336699);
        EXPECT_EQ(GetScreenPixel(150, top), 0xcc0011);
    }
    // The shared pointer has kept the surface beyond its window, and showing a picture must still
    // be possible then.
    surface->Show({1, 1, {0}}); // nobody sees it
}
