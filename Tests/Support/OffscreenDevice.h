#pragma once

#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"
#include "Tests/Support/GpuMachine.h"
#include "Tests/Support/Picture.h"

#include <array>
#include <gtest/gtest.h>
#include <memory>
#include <source_location>

/// A graphics device without a display: what is drawn goes into an image, which the test looks at. While it lives, it
/// is the device of the whole engine, on this thread.
///
///     OffscreenDevice offscreen(64, 64);
///     offscreen.device.Clear(kGfxClearColor, {1, 0, 0, 1}, 1, 0);
///     ...                                                        // draw
///     EXPECT_EQ(offscreen.GetPixel(0, 0), (OffscreenDevice::Pixel{255, 0, 0, 255}));
///     EXPECT_TRUE(offscreen.Shows("LitCube"));                   // as "Pictures/LitCube.png" beside the test
///
/// In a fixture it comes behind the ObjectSystem, and so goes first.
class OffscreenDevice
{
public:
    using Pixel = std::array<int, 4>; ///< red, green, blue, alpha

    /// Makes a device with a black image and the farthest depth. It draws through OpenGL, unless there is an
    /// OffscreenMetal, and throws when the machine has no OpenGL.
    explicit OffscreenDevice(int width = 64, int height = 64, GraphicsFormat format = kFormatRGBA8_UNorm);
    OffscreenDevice(const OffscreenDevice&) = delete;
    ~OffscreenDevice();

    /// Draws into the image again, all of it, after something else was drawn into.
    void Activate();

    /// Everything that is drawn for the window goes into the image from now on.
    void StandForWindow();

    /// The pixel, counted from the lower left corner, as everything that OpenGL counts.
    Pixel GetPixel(int x, int y);
    Picture GetPicture();
    /// Whether the image looks like the picture that is kept beside the test. If not, it lies in the build folder: look
    /// at it, and keep it if it is right.
    testing::AssertionResult Shows(const char* picture,
                                   const std::source_location& test = std::source_location::current());

private:
    struct Connection
    {
        Connection();
        ~Connection();
        std::shared_ptr<void> metal; // an OffscreenMetal, when the environment asks for it
    };
    Connection m_Connection;

public:
    GfxThreadableDevice& device;
    const int width;
    const int height;

private:
    /// Rows from the top, 4 bytes a pixel.
    std::vector<uint8_t> ReadRows();

    RenderTargetSetup m_Target;
    // The device's own, while the image stands for them
    RenderSurfaceHandle m_WindowColor = nullptr;
    RenderSurfaceHandle m_WindowDepth = nullptr;
};

/// What is made after it has the first version of OpenGL that computes.
///
///     struct BlurTest : testing::Test, OffscreenCompute, RenderingSystem {};
struct OffscreenCompute
{
    OffscreenCompute() { g_ForcedOpenGLLevel = kGfxLevelCore43; }
    ~OffscreenCompute() { g_ForcedOpenGLLevel = 0; }
};

/// What is made after it draws through Metal, with a graphics card that the processor plays. Pictures look the same.
///
///     struct CubeOnMetalTest : testing::Test, OffscreenMetal, RenderingSystem {};
///
/// With OFFSCREEN_METAL in the environment, all tests of a program do that. Their shaders must come from files: see
/// ReadShaderFile in GameData/ShaderSource.h.
class OffscreenMetal
{
public:
    OffscreenMetal() { s_IsWanted = true; }
    ~OffscreenMetal() { s_IsWanted = false; }

private:
    friend class OffscreenDevice;
    static inline bool s_IsWanted = false;
    GpuMachine m_Machine;
};
