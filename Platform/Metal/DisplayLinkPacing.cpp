#include "Platform/Metal/DisplayLinkPacing.h"

#include "Host/Gpu/DisplayLink.h"
#include "Platform/Metal/MetalFrames.h"
#include "Platform/Metal/MetalSurface.h"
#include "Platform/Metal/QuarnDisplaySurfaceMTL.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>
#include <atomic>

static ProfilerMarker s_FrameSemaphore("DisplayLink.FrameSemaphore", kProfilerRender);

static std::unique_ptr<Gpu::DisplayLink> s_DisplayLink; // main thread
static std::atomic<bool> s_HasDisplayLink{false};
static std::atomic<int32_t> s_Interval{1};
static std::atomic<int32_t> s_PendingSignals{0};
static std::atomic<int32_t> s_UndrawnFrames{0}; // of those that have a signal
static std::atomic<double> s_LastSignal{0};
static std::atomic<double> s_RefreshPeriod{1 / 60.0};

static std::atomic<uint32_t> s_Ticks{0};
static std::atomic<uint32_t> s_Misses{0}; // in which a window had nothing new
static std::atomic<bool> s_IsWaitingForGPU{false};

static uint32_t GetDisplay()
{
    const ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    return screenManager ? screenManager->GetDisplayID() : GetDisplayIDForScreenIndex(0);
}

void CreateDisplayLink()
{
    s_DisplayLink = nullptr;
    s_Ticks = 0;
    s_DisplayLink = Gpu::DisplayLink::Start(GetDisplay(), &OnDisplayRefresh);
    if (s_DisplayLink)
        s_RefreshPeriod = s_DisplayLink->GetRefreshPeriod();
    s_HasDisplayLink = s_DisplayLink != nullptr;
}

void DestroyDisplayLink()
{
    s_HasDisplayLink = false;
    s_DisplayLink = nullptr;
    // Otherwise, threads that wait for a pending signal would wait for ever.
    for (int32_t i = s_PendingSignals.exchange(0); i > 0; --i)
        GetFramesInFlight().Signal();
}

void UpdateDisplayLinkDisplay()
{
    if (!s_DisplayLink)
        return;
    s_DisplayLink->SetDisplay(GetDisplay());
    s_RefreshPeriod = s_DisplayLink->GetRefreshPeriod();
}

void SetDisplayLinkInterval(int32_t interval)
{
    s_Interval = interval;
}

bool IsPacedByDisplayLink()
{
    return s_DisplayLinkBlit && s_HasDisplayLink && s_Interval >= 1 && GetActiveMetalSurface();
}

bool WaitForDisplayLink()
{
    if (!IsPacedByDisplayLink() || !WillCurrentFrameRender())
        return false;
    TimeManager& clock = GetTimeManager();
    clock.NotifyFramePhase(FramePhase::BeforePresent);
    GetFramesInFlight().Wait();
    GetFramesInFlight().Signal(); // the frame itself takes this signal later
    clock.NotifyFramePhase(FramePhase::AfterPresent);
    return true;
}

void AddPendingDisplayLinkSignal()
{
    ++s_UndrawnFrames; // first: else a refresh in between takes the frame for drawn
    ++s_PendingSignals;
}

void NoteDisplayLinkFrameDrawn()
{
    --s_UndrawnFrames;
}

double GetLastDisplayLinkSignal()
{
    return s_LastSignal;
}

double GetDisplayLinkRefreshPeriod()
{
    return s_RefreshPeriod;
}

/// Whether another frame may begin.
static bool PresentProxies()
{
    constexpr uint32_t kMostMisses = 10;
    using Result = QuarnDisplaySurfaceMTL::RefreshResult;
    const uint32_t interval = uint32_t(std::clamp(s_Interval.load(), 1, 4));
    bool isAnySynced = false, hasSynced = false, hasFrame = false;
    VisitMetalSurfaces(
        [&](QuarnDisplaySurfaceMTL& surface)
        {
            const bool isSynced = surface.IsDisplaySyncEnabled();
            isAnySynced |= isSynced;
            if (isSynced && s_Ticks % interval != 0)
                return;
            hasSynced |= isSynced;
            hasFrame |= surface.PresentProxy() != Result::NothingNew;
        });
    if (!isAnySynced)
        return true; // frames from before vertical sync was switched off
    if (!hasSynced)
        return false;
    if (hasFrame || ++s_Misses > kMostMisses)
    {
        s_Misses = 0;
        return true;
    }
    return false;
}

void OnDisplayRefresh()
{
    ++s_Ticks;
    const bool mayBegin = !s_DisplayLinkBlit || PresentProxies();
    const int32_t pendingSignals = s_PendingSignals;
    if ((!s_IsWaitingForGPU.exchange(false) && !mayBegin) || pendingSignals <= 0)
        return;
    // Frames pile up if the GPU is too slow for the screen. So only a frame that the GPU has drawn makes room for
    // another.
    if (pendingSignals <= s_UndrawnFrames)
    {
        s_IsWaitingForGPU = true;
        return;
    }
    --s_PendingSignals;
    s_LastSignal = GetTimeSinceStartup();
    GetFramesInFlight().Signal();
}
