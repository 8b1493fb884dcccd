#include "Modules/Physics/Vehicles/TireModel.h"

#include <cmath>

float WheelFrictionCurve::Evaluate(float slip) const
{
    const float size = std::abs(slip);
    if (size < extremumSlip)
    {
        const float t = size / extremumSlip;
        return (t + t * t - t * t * t) * extremumValue;
    }
    if (size < asymptoteSlip)
    {
        const float t = (size - extremumSlip) / (asymptoteSlip - extremumSlip);
        return extremumValue + (asymptoteValue - extremumValue) * t * t * (3 - 2 * t);
    }
    return asymptoteValue;
}

TireForces ComputeTireForces(const WheelFriction& friction, float forwardSlip, float sidewaysSlip, float load)
{
    const float forward = friction.forward.Evaluate(forwardSlip) * (forwardSlip < 0 ? -1.0F : 1.0F);
    const float sideways = friction.sideways.Evaluate(sidewaysSlip) * (sidewaysSlip < 0 ? 1.0F : -1.0F);

    const float forwardPart = forward / friction.forward.extremumValue;
    const float sidewaysPart = sideways / friction.sideways.extremumValue;
    const float squaredSize = forwardPart * forwardPart + sidewaysPart * sidewaysPart;
    const float held = squaredSize > 1 ? load / std::sqrt(squaredSize) : load; // also without any grip: 0 / 0
    return {forward * held * friction.forward.stiffness, sideways * held * friction.sideways.stiffness};
}
