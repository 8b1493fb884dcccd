/*
 * Picks, creates and tears down the player's graphics device. Options from the command line and
 * the boot config give a wanted type and threading mode, which InitializeGfxDevice passes down
 * through CreateWantedGfxDevice and CreateGfxDeviceOfType. The real device comes from
 * CreateRealGfxDevice, which looks up a function in a table that back ends fill from their
 * constructors. In direct mode the real device is also the main thread's device; in the other
 * modes the main thread gets a client device instead. The mode is shared through
 * g_GfxThreadingMode, which has to be set before a device is made, because the creation steps read
 * it.
 */
#include "Runtime/GfxDevice/InitializeGfxDevice.h"

#include "Host/SystemInformation.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/GfxDevice/ChosenRenderer.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GfxDeviceLevelGL.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/GfxDevice/GpuTimestamps.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/GraphicsFence.h"
#include "Runtime/GfxDevice/NativeResourceVersions.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClientPool.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <span>

GfxDeviceType g_ForcedGfxDeviceType = kGfxDeviceNone;
uint32_t g_ForcedOpenGLLevel = 0;
int32_t g_MaxAsyncPSOJobCount = -1;

namespace
{
ProfilerMarker s_Initialize("Initialize Gfx Device", kProfilerRender);
ProfilerMarker s_CreateRealGfxDevice("CreateRealGfxDevice", kProfilerRender);
ProfilerMarker s_EndGraphicsJobs("EndGraphicsJobs", kProfilerRender);

// GetGfxThreadingMode asks these three flags in this order, and the first one that is set wins
// over all the options below.
BootConfigParameter<bool> s_ForceDirect("force-gfx-direct", false);
BootConfigParameter<bool> s_ForceNonThreaded("force-gfx-st", false);
BootConfigParameter<bool> s_ForceThreaded("force-gfx-mt", false);
// Null means that the option is absent. Only then do the session, s_EnableJobs and the processor
// count matter.
BootConfigParameter<const char*> s_ForceJobs("force-gfx-jobs", nullptr);
BootConfigParameter<bool> s_EnableJobs("gfx-enable-gfx-jobs", false);
BootConfigParameter<bool> s_EnableNativeJobs("gfx-enable-native-gfx-jobs", false);
BootConfigParameter<const char*> s_JobsSync("gfx-jobs-sync", nullptr);

bool IsInBuild(GfxDeviceType type)
{
    const BuildSettings* settings = GetBuildSettingsPtr();
    // Without build settings no type counts as built.
    return settings && contains(settings->m_GraphicsAPIs, int32_t(type));
}
} // namespace

const char* GetGfxDeviceTypeName(GfxDeviceType type)
{
    // The place of a name is the number of its type, so 16 gives "Metal". Numbers without a name
    // here give an empty string. A new type needs its name at the right place: if the list were
    // shorter than kGfxDeviceTypeCount, the last names would be null pointers.
    constexpr const char* kNames[kGfxDeviceTypeCount] = {"",
                                                         "",
                                                         "Direct3D 11",
                                                         "",
                                                         "Null",
                                                         "",
                                                         "",
                                                         "",
                                                         "OpenGL ES 2",
                                                         "",
                                                         "",
                                                         "OpenGL ES 3",
                                                         "PS Vita",
                                                         "PS4",
                                                         "Xbox One",
                                                         "",
                                                         "Metal",
                                                         "OpenGL Core",
                                                         "Direct3D 12",
                                                         "",
                                                         "",
                                                         "Vulkan",
                                                         "Nintendo Switch (NVN)",
                                                         "Xbox One D3D12",
                                                         "Game Core Xbox One",
                                                         "Game Core Scarlett",
                                                         "PS5",
                                                         "PS5 NGGC"};
    return type < kGfxDeviceTypeCount ? kNames[type] : "Unknown device type";
}

void ParseGraphicsCommandLine()
{
    const core::string jobCount = GetCommandLineArgumentValue("max-async-pso-job-count");
    // An empty value leaves the count at -1.
    if (!jobCount.empty())
        g_MaxAsyncPSOJobCount = core::StringToInt(jobCount);
    if (HasCommandLineArgument("force-metal"))
        g_ForcedGfxDeviceType = kGfxDeviceMetal;

    // These are looked up after "force-metal" and so win over it. The first match in the table
    // ends the search: with both "force-glcore33" and "force-glcore41" given, the level is
    // kGfxLevelCore33.
    constexpr struct
    {
        const char* option;
        GfxDeviceLevelGL level;
    } kOpenGLLevels[] = {{"force-glcore32", kGfxLevelCore32}, {"force-glcore33", kGfxLevelCore33},
                         {"force-glcore40", kGfxLevelCore40}, {"force-glcore41", kGfxLevelCore41},
                         {"force-glcore42", kGfxLevelCore42}, {"force-glcore43", kGfxLevelCore43},
                         {"force-glcore44", kGfxLevelCore44}, {"force-glcore45", kGfxLevelCore45},
                         {"force-glcore", kGfxLevelCore45},   {"force-opengl", kGfxLevelCore45}};
    for (const auto& [option, level] : kOpenGLLevels)
    {
        if (!HasCommandLineArgument(option))
            continue;
        g_ForcedGfxDeviceType = kGfxDeviceOpenGLCore;
        g_ForcedOpenGLLevel = level;
        break;
    }

    if (HasCommandLineArgument("enable-metal-validation"))
    {
        // The Metal framework reads these variables itself, so they must be in the environment
        // before a Metal device is made. The last argument of 1 replaces a value that the user's
        // shell has already set.
        setenv("METAL_ERROR_MODE", "5", 1);
        setenv("METAL_DEBUG_ERROR_MODE", "5", 1);
        setenv("METAL_DEVICE_WRAPPER_TYPE", "1", 1);
    }
    if (HasCommandLineArgument("enable-metal-capture"))
        setenv("METAL_CAPTURE_ENABLED", "1", 1);
}

GfxDeviceType GetPlatformDefaultGfxDeviceType()
{
    // The choice has to be made before it can be asked for, so keep this order.
    ChooseRenderer();
    return GetChosenRenderer();
}

GfxThreadingMode GetGfxThreadingMode()
{
    if (s_ForceDirect.Get())
        return kGfxThreadingModeDirect;
    if (s_ForceNonThreaded.Get())
        return kGfxThreadingModeNonThreaded;
    if (s_ForceThreaded.Get())
        return kGfxThreadingModeThreaded;

    // A known word here decides alone, even in a session that isn't interactive. An unknown word
    // skips the other branches and goes on to the last line, where s_EnableNativeJobs picks the
    // kind of jobs.
    if (const char* jobs = s_ForceJobs.Get())
    {
        if (core::EqualsIgnoringCase(jobs, "native"))
            return kGfxThreadingModeNativeJobs;
        if (core::EqualsIgnoringCase(jobs, "legacy"))
            return kGfxThreadingModeLegacyJobs;
        if (core::EqualsIgnoringCase(jobs, "off"))
            return kGfxThreadingModeThreaded;
    }
    else if (!IsInteractiveSession())
        return kGfxThreadingModeNonThreaded;
    else if (!s_EnableJobs.Get())
    {
        // An unknown processor count is taken as 1. So 4 processors give a render thread, while 1
        // or an unknown number gives direct mode, where the main thread draws itself.
        const bool hasSeveralProcessors = Host::SystemInformation::Get().GetProcessorCount().value_or(1) >= 2;
        return hasSeveralProcessors ? kGfxThreadingModeThreaded : kGfxThreadingModeDirect;
    }
    return s_EnableNativeJobs.Get() ? kGfxThreadingModeNativeJobs : kGfxThreadingModeLegacyJobs;
}

namespace
{
// By number: most of these types have no device here, and no name but that of GetGfxDeviceTypeName.
constexpr uint32_t kTypesWithNativeJobs[] = {13, 16, 18, 21, 22, 23, 24, 25, 26, 27};
constexpr uint32_t kTypesWithRenderThread[] = {2, 4, 9, 11, 12, 14, 16, 17, 18, 21, 22, 23, 24, 25, 26, 27};

/// The nearest mode to the wanted one that a device of this type can have.
GfxThreadingMode AdjustThreadingMode(GfxThreadingMode mode, GfxDeviceType type)
{
    // The two branches exclude each other, so a mode that was just lowered from native to legacy
    // jobs is not raised again by the second one.
    if (mode == kGfxThreadingModeNativeJobs && !contains(kTypesWithNativeJobs, type))
        mode = kGfxThreadingModeLegacyJobs;
    else if (mode == kGfxThreadingModeLegacyJobs && type == kGfxDeviceNVN)
    {
        PrintfConsole("Your project uses PlayerSettings.graphicsJobMode=GraphicsJobsMode.Legacy(1).\n");
        PrintfConsole("Legacy Graphics Jobs are not supported on %s. Reverting to Native Graphics Jobs instead.\n",
                      GetGfxDeviceTypeName(type));
        mode = kGfxThreadingModeNativeJobs;
    }
    // This comes after the choice of jobs and overrules it: a type that is not in the list ends in
    // direct mode, whatever was wanted.
    if (!contains(kTypesWithRenderThread, type))
        return kGfxThreadingModeDirect;
    const bool isGLES = type == kGfxDeviceOpenGLES2 || type == kGfxDeviceOpenGLES3;
    // OpenGL ES keeps its render thread but gets no jobs. Wanted native jobs become legacy jobs in
    // the first step above, and then plain threading here.
    return isGLES && mode >= kGfxThreadingModeLegacyJobs ? kGfxThreadingModeThreaded : mode;
}

GfxDevice* CreateMainGfxDevice(GfxDeviceType type)
{
    // Every mode but direct goes through a client device, kGfxThreadingModeNonThreaded included.
    // This reads the mode after AdjustThreadingMode has fitted it to the type.
    if (g_GfxThreadingMode != kGfxThreadingModeDirect)
        return CreateClientGfxDevice(type);
    GfxDevice* device = CreateRealGfxDevice(type);
    // This also runs when creation failed, and then leaves no real device set. Timestamps need a
    // device, so they are made only after the check.
    SetRealGfxDevice(device);
    if (device)
        GpuTimestamps::Create(*device);
    return device;
}

// Fits the threading mode to the type and then creates the device. The adjusted mode stays in
// g_GfxThreadingMode only if that works.
GfxDevice* CreateGfxDeviceOfType(GfxDeviceType type)
{
    const GfxThreadingMode previous = g_GfxThreadingMode;
    g_GfxThreadingMode = AdjustThreadingMode(previous, type);
    GfxDevice* device = CreateMainGfxDevice(type);
    if (!device)
    {
        // The next type to be tried must start from the wanted mode, not from one lowered for this
        // type. If native jobs were lowered to threading for OpenGL ES 3 and that device failed,
        // Metal as the fallback can still have native jobs.
        g_GfxThreadingMode = previous;
        return nullptr;
    }
    return device;
}

GfxDevice* CreateWantedGfxDevice()
{
    const GfxDeviceType platformDefault = GetPlatformDefaultGfxDeviceType();
    const GfxDeviceType forced = g_ForcedGfxDeviceType;
    // Any value from kGfxDeviceTypeCount on means that nothing is forced. The test relies on
    // kGfxDeviceNone lying in that range.
    if (forced >= kGfxDeviceTypeCount)
        return CreateGfxDeviceOfType(platformDefault);

    PrintfConsole("Forcing GfxDevice: %s\n", GetGfxDeviceTypeName(forced));
    // Direct3D 12 can run the shaders of Direct3D 11.
    const bool hasShaders = forced == kGfxDeviceNull || IsInBuild(forced) ||
                            (forced == kGfxDeviceDirect3D12 && IsInBuild(kGfxDeviceDirect3D11));
    if (!hasShaders)
    {
        LogError("Forced GfxDevice '%s' was not built from editor, shaders will not be available\n",
                 GetGfxDeviceTypeName(forced));
        // A forced type without shaders does not fall back to the platform's default: the result
        // is null, and InitializeGfxDevice fails. The option lets the attempt go on without them.
        if (!HasCommandLineArgument("force-gfx-without-build"))
            return nullptr;
    }
    GfxDevice* device = CreateGfxDeviceOfType(forced);
    // Here the shaders are no obstacle but the device could not be made, so the default gets its
    // turn.
    return device ? device : CreateGfxDeviceOfType(platformDefault);
}

void ApplyGraphicsJobsSyncOption(GfxDevice& device)
{
    GraphicsJobsSyncPoint point = device.GetDefaultGraphicsJobsSyncPoint();
    // The place of a name is the value of its GraphicsJobsSyncPoint: "after-script-update" gives
    // 1. Keep the two in the same order. A word that matches none leaves the device's own default.
    constexpr const char* kNames[] = {"end-of-frame", "after-script-update", "after-script-late-update",
                                      "wait-for-present"};
    if (const char* wanted = s_JobsSync.Get())
        for (uint32_t i = 0; i < std::size(kNames); ++i)
            if (core::EqualsIgnoringCase(wanted, kNames[i]))
                point = GraphicsJobsSyncPoint(i);
    device.SetGraphicsJobsSyncPoint(point);
}
} // namespace

// Back ends write to this table from constructors of static objects, whose order across source
// files is not fixed. constinit makes the table ready before any of them runs; with a later
// initialization, entries already added could be lost.
static constinit GfxDeviceBackEnd::CreateFunction s_CreateFunctions[kGfxDeviceTypeCount] = {};

// Each type is used as an index, so it must be below kGfxDeviceTypeCount. If two back ends name
// the same type, the one constructed last is used.
GfxDeviceBackEnd::GfxDeviceBackEnd(std::initializer_list<GfxDeviceType> types, CreateFunction create)
{
    for (const GfxDeviceType type : types)
        s_CreateFunctions[type] = create;
}

GfxThreadableDevice* CreateRealGfxDevice(GfxDeviceType type)
{
    const ProfilerMarker::AutoSample sample(s_CreateRealGfxDevice);
    // The calling thread is recorded as the one that owns the real device, so this must be called
    // on the thread that will draw.
    SetRealGfxDeviceThread(CurrentThread::GetID());
    // The null device needs no back end and is there in every build. Other types without an entry
    // in the table give null.
    if (type == kGfxDeviceNull)
        return CreateNullGfxDevice();
    const GfxDeviceBackEnd::CreateFunction create = type < kGfxDeviceTypeCount ? s_CreateFunctions[type] : nullptr;
    return create ? create(type) : nullptr;
}

GfxDevice* InitializeGfxDevice()
{
    const ProfilerMarker::AutoSample sample(s_Initialize);
    // This is only the wanted mode. CreateGfxDeviceOfType replaces it with what the chosen type
    // can have.
    g_GfxThreadingMode = GetGfxThreadingMode();
    GlobalCallbacks::Get().gfxDeviceStarting.Invoke();
    g_GfxDeviceStats.CreateProfilerCounters();
    GfxDevice* device = CreateWantedGfxDevice();
    // By now the starting callbacks have run and the profiler counters exist, but no main device
    // has been set. DestroyGfxDevice copes with that state.
    if (!device)
        return nullptr;

    ApplyGraphicsJobsSyncOption(*device);
    device->SetPresentWaitPoint(kPresentWaitEndFrame); // a frame is recorded while the one before is drawn
    SetGfxDevice(device);
    GetGraphicsCaps().FinishInitialization();
    // The pool exists only where the GPU has fences.
    if (GetGraphicsCaps().m_HasGPUFence)
        GPUFencePool::Create();
    GetScalableBufferManager(); // tells the device at what scale it draws
    RenderTexture::SetActive(nullptr);
    return device;
}

// Does nothing without a device or when the main thread already draws itself, so callers need not
// know the threading mode.
void StopRenderThread()
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (device && device->IsClientDevice())
        static_cast<GfxDeviceClient*>(device)->StopRenderThread();
}

// Takes things down in order: first whoever holds resources lets go, then the jobs finish, then
// the render thread stops, and only then do the devices go. The tables at the end are cleared even
// if there was no device.
void DestroyGfxDevice()
{
    if (GfxDevice* device = GetUncheckedGfxDevice())
    {
        // The device must still work here, since the listeners release what they made with it.
        GlobalCallbacks::Get().gfxResourcesReleased.Invoke();
        // Jobs of the last frames may still write to its buffers.
        for (int32_t i = std::max(device->GetMaxPendingFrames(), 2); i > 0; --i)
            device->PutAllGeometryJobFences();
        device->WaitForRenderJobs();

        // The render thread has to stop before this thread uses the real device directly, as the
        // calls below do.
        GfxDevice* realDevice = GetRealGfxDevice();
        StopRenderThread();
        if (device->IsClientDevice())
        {
            device->ReleaseSharedResources();
            GetClientDevicePool().DestroyClientDevices();
        }
        GpuTimestamps::Destroy(*realDevice);
        realDevice->ReleaseSharedResources();
        // In direct mode both pointers name one object, which must be deleted only once.
        // DestroyRealGfxDevice also clears the pointer to it.
        if (device == realDevice)
            DestroyRealGfxDevice();
        else
            DeleteWithLabel(device, kMemGfxDevice);
        SetGfxDevice(nullptr);
    }
    GetGraphicsCaps().ReleaseStrings();
    s_TextureResources.Clear();
    s_BufferResources.Clear();
    s_PendingNativeLists.Clear();
    s_VersionedTextureIDs.clear_dealloc();
    s_DeletedTextureIDs.clear_dealloc();
    GPUFencePool::Destroy();
}

void DestroyRealGfxDevice()
{
    DeleteWithLabel(GetRealGfxDevice(), kMemGfxDevice);
    SetRealGfxDevice(nullptr);
}

// Takes a mask of GraphicsResources. With 5, which is 1 + 4, textures are reloaded first and
// render textures released after them. Both callbacks run whatever the mask is, so listeners can
// rely on getting them as a pair.
void ReloadGraphicsResources(uint32_t resources)
{
    GlobalCallbacks::Get().gfxResourcesReleased.Invoke();
    if (resources & kGraphicsResourcesTextures)
        Texture::ReloadAll();
    if (resources & kGraphicsResourcesShaders)
        LogError("Cannot reload shaders on this platform");
    if (resources & kGraphicsResourcesRenderTextures)
        RenderTexture::ReleaseAll(false);
    GlobalCallbacks::Get().gfxResourcesRecreated.Invoke();
}

// Callers report each moment of the frame, and the wait happens only at the one the device is set
// to. kGraphicsJobsSyncAlways waits regardless of that setting.
void EndGraphicsJobs(GraphicsJobsSyncPoint moment)
{
    const ProfilerMarker::AutoSample sample(s_EndGraphicsJobs);
    GfxDevice* device = GetGfxDevice();
    if (device && (moment == kGraphicsJobsSyncAlways || moment == device->GetGraphicsJobsSyncPoint()))
    {
        // The main thread need not know how far the render thread is.
        if (!device->IsClientDevice())
            device->WaitForRenderJobs();
        else if (auto* const client = static_cast<GfxDeviceClient*>(device); client->HasUnfinishedJobs())
            client->WaitForReadingJobs();
        // Pending fences are handled after the wait, whichever way the device is threaded.
        GPUFencePool::ProcessPending();
    }
}
