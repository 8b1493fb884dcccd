/*
 * Picks one graphics card and keeps it in a static, along with one command queue made from it. The
 * first GetMetalDevice sorts and logs the cards, then takes a forced card, else the VR device's,
 * else the display's if that is removable, else the system default. Callers get pointers borrowed
 * from the statics, good until ReleaseMetalDevice. The statics have no lock, so the first calls
 * must not race.
 */
#include "Platform/Metal/MetalDeviceSelection.h"

#include "Platform/macOS/GraphicsDeviceSelector.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/System/SystemInfo.h"

#include <algorithm>
#include <cstdlib>
#include <tuple>

// Holds this default until the first GetMetalDevice has read the environment.
bool s_DisplayLinkBlit = true;

static Gpu::Ref<Gpu::Device> s_ChosenDevice;
static Gpu::Ref<Gpu::CommandQueue> s_GlobalCommandQueue;

dynamic_array<Gpu::Ref<Gpu::Device>> CopySortedMetalDevices()
{
    // Low power is tested first, so a removable low-power card still ranks 0. The registry ID
    // breaks ties: ranks (2, 5), (1, 9) and (1, 4) sort in just that order, since the comparison
    // below is descending.
    const auto getRank = [](const Gpu::Device& device)
    {
        const Gpu::DeviceDescriptor& card = device.GetDescriptor();
        return std::tuple(card.isLowPower ? 0 : card.isRemovable ? 2 : 1, card.registryID);
    };
    dynamic_array<Gpu::Ref<Gpu::Device>> devices;
    for (const Gpu::Ref<Gpu::Device>& device : Gpu::CopyAllDevices())
        devices.push_back(device);
    std::stable_sort(devices.begin(), devices.end(),
                     [&](const auto& a, const auto& b) { return getRank(*a) > getRank(*b); });
    return devices;
}

core::string DescribeMetalDevice(const Gpu::Device* device)
{
    if (!device)
        return "(null)";
    const Gpu::DeviceDescriptor& card = device->GetDescriptor();
    return core::Format("%s (%s power%s)", card.name.c_str(), card.isLowPower ? "low" : "high",
                        card.isRemovable ? ", removable" : "");
}

/// The card that the user or the command line wants. Null when there is no such card.
static Gpu::Device* FindForcedDevice(const dynamic_array<Gpu::Ref<Gpu::Device>>& devices)
{
    // A negative index means that nothing was selected, and only then does the command line count.
    // Indices refer to the sorted array, as the log lists it.
    int32_t index = GetGraphicsDeviceSelector().GetSelectedDeviceIndex();
    if (index < 0 && HasCommandLineArgument("force-device-index"))
        index = core::StringToInt(GetCommandLineArgumentValue("force-device-index"));
    // With two cards, index 2 fails here and falls through to the low-power switch instead of
    // ending the search.
    if (index >= 0 && size_t(index) < devices.size())
    {
        PrintfConsole("Forcing user selected device: %s\n", DescribeMetalDevice(devices[index]).c_str());
        return devices[index];
    }
    if (!HasCommandLineArgument("force-low-power-device"))
        return nullptr;
    const auto* lowPower = std::find_if(devices.begin(), devices.end(),
                                        [](const auto& device) { return device->GetDescriptor().isLowPower; });
    if (lowPower == devices.end())
        return nullptr;
    PrintfConsole("Forcing low power device %s\n", DescribeMetalDevice(*lowPower).c_str());
    return *lowPower;
}

static Gpu::Ref<Gpu::Device> SelectMetalDevice()
{
    const dynamic_array<Gpu::Ref<Gpu::Device>> devices = CopySortedMetalDevices();
    if (devices.empty())
    {
        PrintfConsole("Metal: no devices available\n");
        return {};
    }
    const auto* screenManager = ScreenManagerOSXStandalone::Get();
    const uint32_t display = screenManager ? screenManager->GetDisplayID() : GetDisplayIDForScreenIndex(0);
    const Host::Screen* screen = display != 0 ? ScreenByDisplayID(display) : nullptr;
    const Gpu::Ref<Gpu::Device> ofDisplay = Gpu::CopyDeviceOfDisplay(display);
    VRDeviceInterface* const vr = GetVRDeviceInterface();
    auto* const ofVR = static_cast<Gpu::Device*>(vr ? vr->GetPreferredGraphicsDevice(kGfxDeviceMetal) : nullptr);

    PrintfConsole("%s preferred device: %s\n", screen ? screen->name.c_str() : "",
                  DescribeMetalDevice(ofDisplay).c_str());
    if (ofVR)
        PrintfConsole("VR preferred device: %s\n", DescribeMetalDevice(ofVR).c_str());
    PrintfConsole("Metal devices available: %d\n", int(devices.size()));
    for (size_t i = 0; i < devices.size(); ++i)
        PrintfConsole("%d: %s\n", int(i), DescribeMetalDevice(devices[i]).c_str());

    // The result points into the local array, so it has to become a reference before that goes.
    if (Gpu::Device* forced = FindForcedDevice(devices))
        return forced;
    // A built-in card that drives the display gets no preference: the system default decides then.
    const bool isDisplayExternal = ofDisplay && ofDisplay->GetDescriptor().isRemovable;
    const Gpu::Ref<Gpu::Device> chosen = ofVR                ? Gpu::Ref<Gpu::Device>(ofVR)
                                         : isDisplayExternal ? ofDisplay
                                                             : Gpu::CreateSystemDefaultDevice();
    PrintfConsole("Using device %s\n", DescribeMetalDevice(chosen).c_str());
    return chosen;
}

Gpu::Device* GetMetalDevice()
{
    // Only a card that was found is remembered. After a null result the next call searches and
    // logs again.
    if (s_ChosenDevice)
        return s_ChosenDevice;
    // Without the variable the default stays. "0" turns it off, and so does text that isn't a
    // number, as atoi gives 0 for it.
    if (const char* blit = getenv("QUARN_DISPLAYLINK_BLIT"))
        s_DisplayLinkBlit = atoi(blit) != 0;
    s_ChosenDevice = SelectMetalDevice();
    return s_ChosenDevice;
}

Gpu::CommandQueue* GetGlobalCommandQueue()
{
    constexpr uint32_t kMaxCommandBufferCount = 256;
    if (!s_GlobalCommandQueue)
    {
        s_GlobalCommandQueue = GetMetalDevice()->NewCommandQueue(kMaxCommandBufferCount);
        s_GlobalCommandQueue->label = "GlobalCommandQueue";
    }
    return s_GlobalCommandQueue;
}

void ReleaseMetalDevice()
{
    // Both go together: a queue left behind would still belong to the old card when the next one
    // is chosen.
    s_GlobalCommandQueue = {};
    s_ChosenDevice = {};
}

bool IsMetalSupported()
{
    const int32_t version = GetOperatingSystemVersionNumber();
    const BuildSettings* const build = GetBuildSettingsPtr();
    // A build that lists Metal as its sole graphics API counts as forced, like the command line
    // switch, and skips the version check below.
    const bool isForced = HasCommandLineArgument("force-metal") ||
                          (build && build->m_GraphicsAPIs.size() == 1 && build->m_GraphicsAPIs[0] == kGfxDeviceMetal);
    if ((version == 101202 || version == 101203) && !isForced)
    {
        if (IsInteractiveSession() && !IsRunningTests())
            LogMessage("Metal support disabled for macOS versions 10.12.2 and 10.12.3\n");
        return false;
    }
    // Asks for the list instead of GetMetalDevice, so that this query doesn't settle the choice of
    // card.
    return !Gpu::CopyAllDevices().empty();
}
