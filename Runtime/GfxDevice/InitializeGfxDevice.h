#pragma once

#include "Runtime/GfxDevice/GfxDeviceType.h"
#include "Runtime/Threads/CurrentThread.h"

#include <initializer_list>

class GfxDevice;
class GfxThreadableDevice;

// How the graphics device comes and goes. The player asks for the options first, then calls InitializeGfxDevice once:
//
//     ParseGraphicsCommandLine();
//     ...                                      // the build's list of graphics interfaces is loaded
//     if (!InitializeGfxDevice())
//         return false;                        // no graphics
//     ...
//     DestroyGfxDevice();

/// Reads "force-metal", "force-glcore" and the like.
void ParseGraphicsCommandLine();

/// The first interface in the build's list that this machine has, unless one is forced.
GfxDeviceType GetPlatformDefaultGfxDeviceType();

/// Makes the main thread's device. Returns null if there is none.
GfxDevice* InitializeGfxDevice();
void DestroyGfxDevice();
/// Called at the end of the engine, before asynchronous uploads end: the main thread then draws itself. Otherwise
/// DestroyGfxDevice does it.
void StopRenderThread();

/// How the settings want the device threaded. What holds in the end depends on the device, too: see g_GfxThreadingMode.
GfxThreadingMode GetGfxThreadingMode();

// ParseGraphicsCommandLine sets these.
extern GfxDeviceType g_ForcedGfxDeviceType; ///< kGfxDeviceNone when none is
extern uint32_t g_ForcedOpenGLLevel;        ///< a GfxDeviceLevelGL, or 0
extern int32_t g_MaxAsyncPSOJobCount;       ///< -1: as the device likes

/// Waits for the frame's graphics jobs, if that is the moment for it.
void EndGraphicsJobs(GraphicsJobsSyncPoint moment);

// Only the device code itself uses these.

enum GraphicsResources : uint32_t
{
    kGraphicsResourcesRenderTextures = 1,
    kGraphicsResourcesShaders = 2, ///< cannot be done
    kGraphicsResourcesTextures = 4
};
/// Call it after a device has lost its memory: it lets these resources be made again.
void ReloadGraphicsResources(uint32_t resources);

/// A way to draw that the engine is built with. Its folder adds it, and nobody else knows it by name:
///
///     static const GfxDeviceBackEnd s_BackEnd({kGfxDeviceMetal}, &CreateMetalGfxDevice);
///
/// The function answers null on a machine that lacks what the device needs.
struct GfxDeviceBackEnd
{
    using CreateFunction = GfxThreadableDevice* (*)(GfxDeviceType type);
    GfxDeviceBackEnd(std::initializer_list<GfxDeviceType> types, CreateFunction create);
};

/// Returns null when there is no device of this type.
GfxThreadableDevice* CreateRealGfxDevice(GfxDeviceType type);
void DestroyRealGfxDevice();
void SetRealGfxDeviceThread(CurrentThread::ThreadID thread);
