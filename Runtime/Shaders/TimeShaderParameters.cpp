/*
 * Derives the built-in time vectors from one double-precision time and writes them to the current
 * device. Products and sines are taken in double and rounded to float last.
 */
#include "Runtime/Shaders/TimeShaderParameters.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>
#include <cmath>
#include <numbers>

void SetTimeShaderParameters(float time)
{
    const TimeManager& manager = GetTimeManager();
    const double t = time >= 0 ? time : manager.GetTimeSinceLevelLoad();
    // Taken with the frame time as it is; only the delta given to shaders is clamped.
    const double last = t - manager.GetDeltaTime();
    // The clamp keeps the reciprocal finite and between 5 and 200: a frame time of 0 becomes
    // 0.005, and 1 / 0.005 is 200.
    const float delta = std::clamp(manager.GetDeltaTime(), 0.005F, 0.2F);
    const float smoothDelta = std::clamp(manager.GetActiveTime().m_SmoothDeltaTime, 0.005F, 0.2F);

    // After days, a float can't tell the times of two frames apart. What sways with these values still does so
    // smoothly.
    const auto sine = [t](double speed) { return float(std::sin(t * speed)); };
    const auto cosine = [t](double speed) { return float(std::cos(t * speed)); };
    // The remainder stays within pi, so a float holds it in fine steps however large t has become.
    const auto withinPi = [t](double speed) { return float(std::fmod(t * speed, std::numbers::pi)); };

    BuiltinShaderParams& params = GetGfxDevice()->GetBuiltinParams();
    params.SetVector(kShaderVecTime, {float(t / 20), float(t), float(t * 2), float(t * 3)});
    params.SetVector(kShaderVecLastTime, {float(last / 20), float(last), float(last * 2), float(last * 3)});
    params.SetVector(kShaderVecSinTime, {sine(0.125), sine(0.25), sine(0.5), sine(1)});
    params.SetVector(kShaderVecCosTime, {cosine(0.125), cosine(0.25), cosine(0.5), cosine(1)});
    params.SetVector(kShaderVecPiTime, {withinPi(1), withinPi(2), withinPi(3), withinPi(4)});
    params.SetVector(kShaderVecDeltaTime, {delta, 1 / delta, smoothDelta, 1 / smoothDelta});
}
