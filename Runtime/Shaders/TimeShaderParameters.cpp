#include "Runtime/Shaders/TimeShaderParameters.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>
#include <cmath>

void SetTimeShaderParameters(float time)
{
    const TimeManager& manager = GetTimeManager();
    const float t = time >= 0 ? time : float(manager.GetTimeSinceLevelLoad());
    const float last = t - manager.GetDeltaTime();
    const float delta = std::clamp(manager.GetDeltaTime(), 0.005F, 0.2F);
    const float smoothDelta = std::clamp(manager.GetActiveTime().m_SmoothDeltaTime, 0.005F, 0.2F);

    BuiltinShaderParams& params = GetGfxDevice()->GetBuiltinParams();
    params.SetVector(kShaderVecTime, {t / 20, t, t * 2, t * 3});
    params.SetVector(kShaderVecLastTime, {last / 20, last, last * 2, last * 3});
    params.SetVector(kShaderVecSinTime, {std::sin(t / 8), std::sin(t / 4), std::sin(t / 2), std::sin(t)});
    params.SetVector(kShaderVecCosTime, {std::cos(t / 8), std::cos(t / 4), std::cos(t / 2), std::cos(t)});
    params.SetVector(kShaderVecPiTime,
                     {std::fmod(t, kPi), std::fmod(t * 2, kPi), std::fmod(t * 3, kPi), std::fmod(t * 4, kPi)});
    params.SetVector(kShaderVecDeltaTime, {delta, 1 / delta, smoothDelta, 1 / smoothDelta});
}
