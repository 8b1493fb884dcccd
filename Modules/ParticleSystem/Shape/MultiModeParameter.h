#pragma once

#include "Modules/ParticleSystem/MinMaxCurve.h"

/// A way along which new particles are spread: an arc, an edge, the triangles of a mesh.
struct MultiModeParameter
{
    enum class Mode : int32_t
    {
        kRandom,
        kLoop,
        kPingPong,
        kEvenSpread ///< over the particles that come together
    };

    void Reset(float newValue)
    {
        value = newValue;
        mode = Mode::kRandom;
        spread = 0;
        speed.Reset(MinMaxCurve::kConstant, 1);
    }

    float value = 0; ///< how long it is
    Mode mode = Mode::kRandom;
    float spread = 0;     ///< the step between two places, as a part of the whole. 0: anywhere
    MinMaxCurve speed{1}; ///< at which the place moves on
};

/// The way that the place has moved so far, in the parameter's own unit, now and before the last step.
struct MultiModePhase
{
    double current = 0;
    double previous = 0;
};
