#include "Modules/PerformanceReporting/PerformanceReporting.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/Identity/PlayerSessionInfo.h"
#include "Modules/Analytics/Session/AnalyticsService.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Player/Loading/LoadSceneOperation.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/JSONRead.h"

#include <utility>

static constexpr char kPrefix[] = "perf";
static constexpr char kSection[] = "performance";
static ProfilerMarker s_Initialize("PerformanceReporting.Initialize", kProfilerOther);
static PerformanceReporting* s_PerformanceReporting = nullptr;

namespace
{
class StartupTimeEvent final : public EventRecord
{
public:
    explicit StartupTimeEvent(const uint64_t* times) : EventRecord("startupTime", kEventClosesContainer), m_Times(times)
    {
    }

    void WriteFields(JSONWrite& writer) const override
    {
        EventRecord::WriteFields(writer);
        const uint64_t* time = m_Times;
        for (const char* name : {"gfx_before_init", "gfx_initialized", "gfx_done", "first_scene", "scene_init",
                                 "scene_done", "splash_begin", "splash_fading_out", "splash_done"})
            if (const uint64_t value = *time++)
                writer.Transfer(value, name);
    }

private:
    const uint64_t* m_Times; // by stage
};

class SceneLoadingTimeEvent final : public EventRecord
{
public:
    explicit SceneLoadingTimeEvent(const SceneLoadTimings& timings)
        : EventRecord("sceneLoadingTime", 0), m_Timings(timings)
    {
    }

    void WriteFields(JSONWrite& writer) const override
    {
        const auto write = [&](float milliseconds, const char* name)
        {
            const uint64_t nanoseconds = uint64_t(double(milliseconds) * 1000000);
            writer.Transfer(nanoseconds, name);
        };
        EventRecord::WriteFields(writer);
        writer.Transfer(m_Timings.sceneName, "scene_name");
        writer.Transfer(m_Timings.buildIndex, "scene_index");
        write(m_Timings.perform, "background_time");
        write(m_Timings.integrateMainThread, "integrate_time");
        write(m_Timings.integrateTimeSliced, "ts_integrate_time");
        write(m_Timings.total, "total_time");
    }

private:
    const SceneLoadTimings& m_Timings;
};

core::string GetName(const RuntimeScene* scene)
{
    return scene ? core::string(scene->GetName()) : core::string("null");
}
core::string GetName(int32_t scene)
{
    return GetName(GetSceneManager().GetSceneByHandle(scene));
}

const char* GetName(LoadSceneMode mode)
{
    switch (mode)
    {
    case kLoadSceneSingle:
        return "scene_load";
    case kLoadSceneAdditive:
        return "scene_load_additive";
    case kLoadSceneFirst:
        return "scene_load_first_scene";
    case kLoadSceneRestart:
        return "scene_open_editor_playmode";
    }
    return "";
}

/// Adds the sources from which events may gather values of the engine.
void AddSources(ContinuousEvent::Manager& manager)
{
    const auto add = [&]<class T>(const char* name, T (*getValue)())
    { manager.AddSource(name, std::make_unique<ContinuousEvent::NativeCollectorSource<T>>(getValue)); };
    add(
        "col_framDeltaTimeMS",
        +[] { return uint64_t(uint32_t(GetTimeManager().GetDeltaTime() * 1000 + 0.5F)); }); // so the servers know it
    add(
        "col_native_memory_used", +[] { return uint64_t(GetMemoryManager().GetTotalAllocatedMemory()); });
    add(
        "col_native_memory_reserved", +[] { return uint64_t(GetMemoryManager().GetTotalReservedMemory()); });
    add(
        "col_managed_memory_used", +[] { return int64_t(scripting_gc_get_used_size()); });
    add(
        "col_managed_memory_reserved", +[] { return int64_t(scripting_gc_get_heap_size()); });
}
} // namespace

PerformanceReporting* PerformanceReporting::Get()
{
    return s_PerformanceReporting;
}

void PerformanceReporting::Create()
{
    if (!s_PerformanceReporting)
        s_PerformanceReporting = new PerformanceReporting;
}

void PerformanceReporting::Destroy()
{
    delete std::exchange(s_PerformanceReporting, nullptr);
}

PerformanceReporting::PerformanceReporting() : m_LastTargetFrameRate(GetTargetFrameRate())
{
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.gfxDeviceStarting.Register(&OnGfxDeviceStarting, this);
    callbacks.gfxDeviceReady.Register(&OnStartupStage<kGfxInitialized>, this);
    callbacks.engineGraphicsInitialized.Register(&OnStartupStage<kGfxDone>, this);
    callbacks.firstSceneStarting.Register(&OnStartupStage<kFirstScene>, this);
    callbacks.sceneAwake.Register(&OnSceneAwake, this);
    callbacks.splashScreenStageChanged.Register(&OnSplashScreenStageChanged, this);
    callbacks.playerSessionStateChanged.Register(&OnSessionStateChanged, this);
    callbacks.sceneUnloaded.Register(&OnSceneUnloaded, this);
    callbacks.activeSceneChanged.Register(&OnActiveSceneChanged, this);
    callbacks.scenesMerged.Register(&OnScenesMerged, this);
    callbacks.sceneAwoken.Register(&OnSceneAwoken, this);
    callbacks.sceneLoadTimed.Register(&OnSceneLoadTimed, this);
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_PerformanceAnalyticsUpdate, &Update);
}

PerformanceReporting::~PerformanceReporting()
{
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.gfxDeviceStarting.Unregister(&OnGfxDeviceStarting, this);
    callbacks.gfxDeviceReady.Unregister(&OnStartupStage<kGfxInitialized>, this);
    callbacks.engineGraphicsInitialized.Unregister(&OnStartupStage<kGfxDone>, this);
    callbacks.firstSceneStarting.Unregister(&OnStartupStage<kFirstScene>, this);
    callbacks.sceneAwake.Unregister(&OnSceneAwake, this);
    callbacks.splashScreenStageChanged.Unregister(&OnSplashScreenStageChanged, this);
    callbacks.playerSessionStateChanged.Unregister(&OnSessionStateChanged, this);
    callbacks.sceneUnloaded.Unregister(&OnSceneUnloaded, this);
    callbacks.activeSceneChanged.Unregister(&OnActiveSceneChanged, this);
    callbacks.scenesMerged.Unregister(&OnScenesMerged, this);
    callbacks.sceneAwoken.Unregister(&OnSceneAwoken, this);
    callbacks.sceneLoadTimed.Unregister(&OnSceneLoadTimed, this);
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_PerformanceAnalyticsUpdate, nullptr);
    Shutdown();
}

// --- On and off ---

bool PerformanceReporting::IsActive() const
{
    QuarnConnectSettings* const settings = GetQuarnConnectSettings();
    return m_IsEnabledByScript && m_IsEnabledByServer && settings &&
           (settings->GetAnalytics().GetEnabled() || settings->GetPerformanceReporting().GetEnabled());
}

/// Switches the service on, so that events may be sent even if this is the only thing that the project wants to know.
void PerformanceReporting::ApplyServiceEnabled()
{
    if (AnalyticsService* const service = GetAnalyticsService())
        service->SetServiceEnabled(kSection, IsActive());
}

void PerformanceReporting::SetEnabled(bool isEnabled)
{
    if (std::exchange(m_IsEnabledByScript, isEnabled) != isEnabled)
        ApplyServiceEnabled();
}

void PerformanceReporting::OnSessionStateChanged(void* userData, uint32_t state, uint64_t, uint64_t, uint64_t, uint32_t)
{
    auto& self = *static_cast<PerformanceReporting*>(userData);
    if (state == kSessionStarted)
        self.Initialize();
    else if (state == kSessionStopped)
        self.Shutdown();
}

void PerformanceReporting::Initialize()
{
    const ProfilerMarker::AutoSample sample(s_Initialize);
    AnalyticsService* const service = GetAnalyticsService();
    if (m_IsInitialized || !service)
        return;
    ApplyServiceEnabled();
    if (!IsActive())
        return;
    m_IsInitialized = true;
    m_ConfigStore = &service->GetRemoteConfigStore();
    m_ConfigStore->Retain();
    m_EventLimits = &service->GetEventLimits();
    {
        // What the last run has kept is read meanwhile, on another thread. The server may have nothing to add to it.
        Mutex::AutoLock lock(m_ConfigStore->GetLock());
        m_ConfigStore->AddSectionListener(kSection, &OnConfigSection, this);
        ReadEventLimits();
        if (const RemoteConfigValueMap* const section = m_ConfigStore->GetTopMap().GetSafeMap(kSection))
            m_IsEnabledByServer = section->GetSafeNumber("enabled", m_IsEnabledByServer) != 0;
    }
    m_LastFrameTime = AnalyticsClock::GetSeconds();

    ContinuousEvent::Manager& manager = service->GetContinuousEventManager();
    AddSources(manager);
    manager.ConfigureEventWithConfig("perf.framDeltaTimeMS.v1", false,
                                     {.collectorName = "col_framDeltaTimeMS",
                                      .histogramThresholds = "1000,250,142,66,33,22,16,11,8",
                                      .period = 300});
}

void PerformanceReporting::Shutdown()
{
    if (!std::exchange(m_IsInitialized, false))
        return;
    m_ConfigStore->RemoveSectionListener(kSection, &OnConfigSection, this);
    std::exchange(m_ConfigStore, nullptr)->Release();
}

void PerformanceReporting::ReadEventLimits()
{
    m_IsSceneLoadingTimeAllowed = m_EventLimits->IsEnabledByConfig("perf.sceneLoadingTime.v1");
    m_IsRenderingInfoAllowed = m_EventLimits->IsEnabledByConfig("perf.renderingInfo.v3");
}

/// The section "connect" has been read before.
void PerformanceReporting::OnConfigSection(void* userData, const core::string& key, JSONRead& document, bool, bool)
{
    auto& self = *static_cast<PerformanceReporting*>(userData);
    self.ReadEventLimits();
    if (!document.BeginField(key.c_str(), "ConfigValue"))
        return;
    bool isEnabled = self.m_IsEnabledByServer;
    document.Transfer(isEnabled, "enabled");
    self.m_IsEnabledByServer = isEnabled;
    document.EndField();
}

// --- Events ---

void PerformanceReporting::QueueEvent(EventRecord& event, uint32_t version)
{
    if (AnalyticsService* const service = GetAnalyticsService())
        service->QueueEvent(event, {.prefix = kPrefix, .version = version});
}

// --- The start ---

void PerformanceReporting::Record(StartupStage stage)
{
    m_StartupTimes[stage] = uint64_t(AnalyticsClock::GetSeconds() * 1000000);
}

template <PerformanceReporting::StartupStage kStage>
void PerformanceReporting::OnStartupStage(void* self)
{
    static_cast<PerformanceReporting*>(self)->Record(kStage);
}

void PerformanceReporting::OnGfxDeviceStarting(void* userData)
{
    auto& self = *static_cast<PerformanceReporting*>(userData);
    self.Record(kGfxBeforeInit);
    self.ApplyServiceEnabled();
}

void PerformanceReporting::OnSplashScreenStageChanged(void* self, int32_t stage)
{
    if (stage >= 1 && stage <= 3)
        static_cast<PerformanceReporting*>(self)->Record(StartupStage(kSplashBegin + stage - 1));
}

void PerformanceReporting::OnSceneAwake(void* self, int32_t, AwakeFromLoadQueue&, LoadSceneMode, uint8_t)
{
    static_cast<PerformanceReporting*>(self)->Record(kSceneInit);
}

/// Tells how long the start took, once the first scene is there. If the reporting doesn't work by then, the event is
/// never sent.
void PerformanceReporting::SendStartupTime()
{
    if (std::exchange(m_IsStartupTimeSent, true))
        return;
    Record(kSceneDone);
    StartupTimeEvent event(m_StartupTimes);
    if (IsWorking())
        QueueEvent(event, 1);
}

// --- Scenes and frames ---

void PerformanceReporting::Update()
{
    PerformanceReporting& self = *s_PerformanceReporting;
    if (!self.IsWorking())
        return;
    self.CheckTargetFrameRate();
    const double now = AnalyticsClock::GetSeconds();
    const GfxDeviceCounters drawn = g_GfxDeviceStats.GetLastFrame().counters;
    self.m_Frames.AddFrame(float(now - self.m_LastFrameTime), drawn.drawCalls, drawn.batches, GetTargetFrameRate());
    self.m_LastFrameTime = now;
}

void PerformanceReporting::CheckTargetFrameRate()
{
    const int32_t rate = GetTargetFrameRate();
    if (!m_IsRenderingInfoAllowed || rate == m_LastTargetFrameRate)
        return;
    const int32_t before = std::exchange(m_LastTargetFrameRate, rate);
    SendRenderingInfo("changed_target_frame_rate",
                      [&](JSONWrite& writer) { writer.Transfer(before, "ctx_prev_frame_rate"); });
}

/// Sends what has been counted up to a change, and what has changed.
template <class WriteContext>
void PerformanceReporting::SendRenderingInfo(const char* context, WriteContext writeContext)
{
    if (!m_IsRenderingInfoAllowed || !IsWorking())
        return;
    CheckTargetFrameRate();
    ParamsEventRecord event("renderingInfo", 0);
    JSONWrite& writer = event.GetParameters();
    const core::string name = context;
    writer.Transfer(name, "ctx_name");
    writeContext(writer);
    m_Frames.Write(writer, GetTargetFrameRate());
    m_Frames.Reset();
    QueueEvent(event, 3);
}

static auto WriteTexts(const char* name, const core::string& text, const char* secondName = nullptr,
                       const core::string& second = {})
{
    return [=](JSONWrite& writer)
    {
        writer.Transfer(text, name);
        if (secondName)
            writer.Transfer(second, secondName);
    };
}

void PerformanceReporting::OnSceneUnloaded(void* self, int32_t scene)
{
    static_cast<PerformanceReporting*>(self)->SendRenderingInfo("unload_scene",
                                                                WriteTexts("ctx_scene", GetName(scene)));
}

void PerformanceReporting::OnActiveSceneChanged(void* self, RuntimeScene* before, RuntimeScene* now)
{
    static_cast<PerformanceReporting*>(self)->SendRenderingInfo(
        "change_active_scene", WriteTexts("ctx_prev_scene", GetName(before), "ctx_new_scene", GetName(now)));
}

void PerformanceReporting::OnScenesMerged(void* self, RuntimeScene* source, RuntimeScene* destination)
{
    static_cast<PerformanceReporting*>(self)->SendRenderingInfo(
        "merge_scenes", WriteTexts("ctx_scene1", GetName(source), "ctx_scene2", GetName(destination)));
}

void PerformanceReporting::OnSceneAwoken(void* userData, int32_t scene, AwakeFromLoadQueue&, LoadSceneMode mode)
{
    auto& self = *static_cast<PerformanceReporting*>(userData);
    self.SendStartupTime();
    self.SendRenderingInfo("scene_loaded_after_awake",
                           WriteTexts("ctx_scene", GetName(scene), "ctx_mode", GetName(mode)));
}

void PerformanceReporting::OnSceneLoadTimed(void* userData, const SceneLoadTimings& timings)
{
    const auto& self = *static_cast<PerformanceReporting*>(userData);
    if (!self.IsWorking() || !self.m_IsSceneLoadingTimeAllowed || timings.buildIndex < 0)
        return;
    SceneLoadingTimeEvent event(timings);
    QueueEvent(event, 1);
}
