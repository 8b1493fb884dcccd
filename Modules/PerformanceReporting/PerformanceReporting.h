#pragma once

#include "Modules/PerformanceReporting/FrameStatistics.h"
#include "Runtime/Core/String.h"

#include <atomic>

class AwakeFromLoadQueue;
class EventLimits;
class EventRecord;
class JSONRead;
class RemoteConfigStore;
class RuntimeScene;
enum LoadSceneMode : int32_t;
struct SceneLoadTimings;

/// Tells the statistics how the game starts, how long its scenes take to load, and how its frames come. It works while
/// somebody plays, if the project wants it and neither a script nor the server has switched it off.
///
/// The server also says which of the events it wants: it has to name "perf.renderingInfo.v3" and
/// "perf.sceneLoadingTime.v1". Main thread only, except where it says otherwise.
class PerformanceReporting
{
public:
    PerformanceReporting();
    PerformanceReporting(const PerformanceReporting&) = delete;
    ~PerformanceReporting();

    // There is one in the process, from the start of its module to the end.
    static void Create();
    static void Destroy();
    static PerformanceReporting* Get(); ///< null outside that time

    bool IsActive() const;
    void SetEnabled(bool isEnabled);

    /// Microseconds since the engine started; 0 until the graphics are there.
    uint64_t GetGraphicsInitializationFinishTime() const { return m_StartupTimes[kGfxDone]; }

private:
    enum StartupStage
    {
        kGfxBeforeInit,
        kGfxInitialized,
        kGfxDone,
        kFirstScene,
        kSceneInit,
        kSceneDone,
        kSplashBegin,
        kSplashFadingOut,
        kSplashDone,
        kStartupStageCount
    };

    void ApplyServiceEnabled();
    void Initialize();
    void Shutdown();
    static void Update(); ///< called every frame

    template <StartupStage kStage>
    static void OnStartupStage(void* self);
    static void OnGfxDeviceStarting(void* self);
    static void OnSplashScreenStageChanged(void* self, int32_t stage);
    static void OnSceneAwake(void* self, int32_t scene, AwakeFromLoadQueue& objects, LoadSceneMode mode, uint8_t flag);
    static void OnSceneAwoken(void* self, int32_t scene, AwakeFromLoadQueue& objects, LoadSceneMode mode);
    static void OnSessionStateChanged(void* self, uint32_t state, uint64_t sessionId, uint64_t elapsedTime,
                                      uint64_t sessionCount, uint32_t reason);
    static void OnSceneUnloaded(void* self, int32_t scene);
    static void OnActiveSceneChanged(void* self, RuntimeScene* before, RuntimeScene* now);
    static void OnScenesMerged(void* self, RuntimeScene* source, RuntimeScene* destination);
    static void OnSceneLoadTimed(void* self, const SceneLoadTimings& timings);
    /// Called on the thread of the configuration.
    static void OnConfigSection(void* self, const core::string& key, JSONRead& document, bool fromServer, bool isThere);

    void ReadEventLimits(); ///< reads which events the server wants

    void Record(StartupStage stage);
    bool IsWorking() const { return m_IsInitialized && IsActive(); }
    static void QueueEvent(EventRecord& event, uint32_t version);
    void SendStartupTime();
    void CheckTargetFrameRate();
    template <class WriteContext>
    void SendRenderingInfo(const char* context, WriteContext writeContext);

    bool m_IsInitialized = false; ///< somebody plays
    bool m_IsEnabledByScript = true;
    bool m_IsStartupTimeSent = false;
    uint64_t m_StartupTimes[kStartupStageCount] = {}; // in microseconds; 0: not yet

    RemoteConfigStore* m_ConfigStore = nullptr; // with a reference, while initialized
    const EventLimits* m_EventLimits = nullptr; // of the service that fills the store
    std::atomic<bool> m_IsEnabledByServer{true};
    std::atomic<bool> m_IsRenderingInfoAllowed{false};
    std::atomic<bool> m_IsSceneLoadingTimeAllowed{false};

    FrameStatistics m_Frames;
    int32_t m_LastTargetFrameRate;
    double m_LastFrameTime = 0;
};
