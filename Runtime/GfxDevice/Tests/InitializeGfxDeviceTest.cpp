/*
 * Options are run through the command-line and boot-config parsers, and the tests check the
 * threading mode, device type and level they lead to, then start and destroy a null device in
 * several modes. What was parsed is global, so SetOptions comes before each start and is called
 * with an empty list at the end of each test. A device must be destroyed before the next one is
 * made.
 */
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <vector>

namespace
{
void SetOptions(std::vector<const char*> options)
{
    // Static, so that the array given to InitCommandLineFlags stays valid after this function
    // returns; the next call replaces it. The boot config gets the options without the program
    // name.
    static std::vector<const char*> s_Arguments;
    s_Arguments = {"QuarnPlayer"};
    s_Arguments.insert(s_Arguments.end(), options.begin(), options.end());
    InitCommandLineFlags(int32_t(s_Arguments.size()), s_Arguments.data());
    BootConfig::GetGlobalData()->Parse(options.data(), options.size(), "");
    // Parsing leaves these alone when no option forces a device, so without the reset a case would
    // inherit the previous one's choice.
    g_ForcedGfxDeviceType = kGfxDeviceNone;
    g_ForcedOpenGLLevel = 0;
    ParseGraphicsCommandLine();
}
} // namespace

TEST(InitializeGfxDeviceTest, ReadsTheOptions)
{
    const struct
    {
        std::vector<const char*> options;
        // Direct wins over the multithreaded option given after it. Values of the jobs option
        // ignore case, "off" leaves plain threading, and an unknown word means legacy jobs.
        GfxThreadingMode mode;
    } modes[] = {{{"-force-gfx-direct", "-force-gfx-mt"}, kGfxThreadingModeDirect},
                 {{"-force-gfx-st"}, kGfxThreadingModeNonThreaded},
                 {{"-batchmode"}, kGfxThreadingModeNonThreaded},
                 {{"-force-gfx-jobs", "NATIVE"}, kGfxThreadingModeNativeJobs},
                 {{"-force-gfx-jobs", "off"}, kGfxThreadingModeThreaded},
                 {{"-force-gfx-jobs", "unheard-of"}, kGfxThreadingModeLegacyJobs}};
    for (const auto& [options, mode] : modes)
    {
        SetOptions(options);
        EXPECT_EQ(GetGfxThreadingMode(), mode) << options[0];
    }

    const struct
    {
        std::vector<const char*> options;
        GfxDeviceType type;
        uint32_t level;
    } types[] = {{{}, kGfxDeviceNone, 0},
                 {{"-force-metal"}, kGfxDeviceMetal, 0},
                 {{"-force-metal", "-force-glcore41"}, kGfxDeviceOpenGLCore, 9},
                 {{"--FORCE-GLCORE"}, kGfxDeviceOpenGLCore, 13}};
    for (const auto& [options, type, level] : types)
    {
        SetOptions(options);
        EXPECT_EQ(g_ForcedGfxDeviceType, type);
        EXPECT_EQ(g_ForcedOpenGLLevel, level);
    }
    SetOptions({});
}

TEST(InitializeGfxDeviceTest, StartsAndEndsTheNullDevice)
{
    SetOptions({"-force-gfx-direct", "-gfx-jobs-sync", "WAIT-for-present"});
    CapturedLog log;
    EXPECT_EQ(GetGfxDevice(), nullptr);
    // Taking the text also empties the log, which the check for silence at the end of each pass
    // relies on.
    EXPECT_EQ(log.TakeText(), "Graphics device is null.\n");
    EXPECT_EQ(InitializeGfxDevice()->GetGraphicsJobsSyncPoint(), kGraphicsJobsSyncWaitForPresent);
    EXPECT_EQ(GetRealGfxDevice(), GetGfxDevice());
    DestroyGfxDevice();

    InitializeAsyncUploadManager();
    const struct
    {
        std::vector<const char*> options;
        GfxThreadingMode mode;
    } cases[] = {{{"-force-gfx-direct"}, kGfxThreadingModeDirect},
                 {{"-force-gfx-st"}, kGfxThreadingModeNonThreaded},
                 {{"-force-gfx-mt"}, kGfxThreadingModeThreaded},
                 {{"-force-gfx-jobs", "native"}, kGfxThreadingModeLegacyJobs}}; // which the device has not
    for (const auto& [options, mode] : cases)
    {
        SCOPED_TRACE(options[0]);
        SetOptions(options);
        GfxDevice* device = InitializeGfxDevice();
        ASSERT_NE(device, nullptr);
        EXPECT_EQ(g_GfxThreadingMode, mode);
        EXPECT_EQ(GetGfxDevice(), device);
        // Relies on the order of the enum: in the modes before the threaded one, the calling
        // thread is also the one that runs the real device.
        EXPECT_EQ(IsRealGfxDeviceThread(), mode < kGfxThreadingModeThreaded);
        EXPECT_EQ(GetGfxDeviceRendererType(), kGfxDeviceNull);
        EXPECT_EQ(GetGraphicsCaps().m_RendererString, "Null Device");
        EXPECT_TRUE(CheckGraphicsRequirements(GetGraphicsCaps()).empty());

        GfxBufferDesc desc;
        desc.size = 100;
        GfxBuffer* buffer = device->CreateAndInitBuffer(desc, nullptr);
        // With threading, the real device may lag behind the caller. Finishing makes sure it has
        // created the buffer before its memory is read, and deleted it before the count is.
        device->FinishRendering();
        EXPECT_EQ(GetRealGfxDevice()->GetBufferMemory(), 100u);
        device->DeleteBuffer(buffer);
        device->FinishRendering();
        EXPECT_EQ(GetRealGfxDevice()->GetBufferCount(), 0u);
        EXPECT_TRUE(device->IsRenderingToBackBuffer());
        EXPECT_EQ(device->GetActiveRenderColorSurface(0), device->GetBackBufferColorSurface());

        DestroyGfxDevice();
        // Asks IsGfxDevice because GetGfxDevice would log a line when there is no device, and the
        // log must stay empty.
        EXPECT_FALSE(IsGfxDevice());
        EXPECT_EQ(GetRealGfxDevice(), nullptr);
        EXPECT_EQ(log.TakeText(), "");
    }
    CleanupAsyncUploadManager();
    SetOptions({});
}
