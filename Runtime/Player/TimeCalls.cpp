#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Player/TimeManager.h"

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.Time::get_time", [] { return float(GetTimeManager().GetCurTime()); });
        BindInternalCall("QuarnEngine.Time::get_timeAsDouble", [] { return GetTimeManager().GetCurTime(); });
        BindInternalCall("QuarnEngine.Time::get_timeSinceLevelLoad",
                         [] { return float(GetTimeManager().GetTimeSinceLevelLoad()); });
        BindInternalCall("QuarnEngine.Time::get_timeSinceLevelLoadAsDouble",
                         [] { return GetTimeManager().GetTimeSinceLevelLoad(); });
        BindInternalCall("QuarnEngine.Time::get_deltaTime", [] { return GetTimeManager().GetDeltaTime(); });
        BindInternalCall("QuarnEngine.Time::get_unscaledTime",
                         [] { return float(GetTimeManager().GetActiveTime().m_UnscaledTime); });
        BindInternalCall("QuarnEngine.Time::get_unscaledTimeAsDouble",
                         [] { return GetTimeManager().GetActiveTime().m_UnscaledTime; });
        BindInternalCall("QuarnEngine.Time::get_unscaledDeltaTime",
                         [] { return GetTimeManager().GetActiveTime().m_UnscaledDeltaTime; });
        BindInternalCall("QuarnEngine.Time::get_smoothDeltaTime",
                         [] { return GetTimeManager().GetActiveTime().m_SmoothDeltaTime; });
        BindInternalCall("QuarnEngine.Time::get_fixedTime",
                         [] { return float(GetTimeManager().GetFixedTime().m_CurFrameTime); });
        BindInternalCall("QuarnEngine.Time::get_fixedTimeAsDouble",
                         [] { return GetTimeManager().GetFixedTime().m_CurFrameTime; });
        BindInternalCall("QuarnEngine.Time::get_fixedUnscaledTime",
                         [] { return float(GetTimeManager().GetFixedTime().m_UnscaledTime); });
        BindInternalCall("QuarnEngine.Time::get_fixedUnscaledTimeAsDouble",
                         [] { return GetTimeManager().GetFixedTime().m_UnscaledTime; });
        BindInternalCall("QuarnEngine.Time::get_fixedDeltaTime", [] { return GetTimeManager().GetFixedDeltaTime(); });
        BindInternalCall("QuarnEngine.Time::get_fixedUnscaledDeltaTime",
                         [] { return GetTimeManager().GetFixedTime().m_UnscaledDeltaTime; });
        BindInternalCall("QuarnEngine.Time::get_maximumDeltaTime",
                         [] { return GetTimeManager().GetMaximumDeltaTime(); });
        BindInternalCall("QuarnEngine.Time::get_maximumParticleDeltaTime",
                         [] { return GetTimeManager().GetMaximumParticleDeltaTime(); });
        BindInternalCall("QuarnEngine.Time::get_timeScale", [] { return GetTimeManager().GetTimeScale(); });
        BindInternalCall("QuarnEngine.Time::get_frameCount", [] { return int32_t(GetTimeManager().GetFrameCount()); });
        BindInternalCall("QuarnEngine.Time::get_renderedFrameCount",
                         [] { return GetTimeManager().GetRenderFrameCount(); });
        BindInternalCall("QuarnEngine.Time::get_realtimeSinceStartup",
                         [] { return float(GetTimeManager().GetRealtimeSinceStartup()); });
        BindInternalCall("QuarnEngine.Time::get_realtimeSinceStartupAsDouble",
                         [] { return GetTimeManager().GetRealtimeSinceStartup(); });
        BindInternalCall("QuarnEngine.Time::get_captureDeltaTime",
                         [] { return GetTimeManager().GetCaptureDeltaTime(); });
        BindInternalCall("QuarnEngine.Time::get_inFixedTimeStep", [] { return GetTimeManager().IsInFixedTimeStep(); });

        BindInternalCall("QuarnEngine.Time::set_fixedDeltaTime",
                         [](float delta) { GetTimeManager().SetFixedDeltaTime(delta); });
        BindInternalCall("QuarnEngine.Time::set_maximumDeltaTime",
                         [](float delta) { GetTimeManager().SetMaximumDeltaTime(delta); });
        BindInternalCall("QuarnEngine.Time::set_maximumParticleDeltaTime",
                         [](float delta) { GetTimeManager().SetMaximumParticleDeltaTime(delta); });
        BindInternalCall("QuarnEngine.Time::set_timeScale", [](float scale) { GetTimeManager().SetTimeScale(scale); });
        BindInternalCall("QuarnEngine.Time::set_captureDeltaTime",
                         [](float delta) { GetTimeManager().SetCaptureDeltaTime(delta); });
    });
