#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
struct ParticleRecord;

struct SizeBySpeedSettings
{
    bool enabled = false;
    MinMaxCurve curve{MinMaxCurve::kCurve, 1}; ///< of all axes, or with separateAxes of x; over the range of speeds
    MinMaxCurve y{MinMaxCurve::kCurve, 1};
    MinMaxCurve z{MinMaxCurve::kCurve, 1};
    Vector2f range = {0, 1};
    bool separateAxes = false;
};

/// Changes the sizes of particles with their speeds.
class SizeBySpeedModule final : public ParticleSystemModule<SizeBySpeedModule, SizeBySpeedSettings>
{
public:
    static const char* GetTypeString() { return "SizeBySpeedModule"; }

    /// Writes the present sizes. `isFirst` tells that no other module has done so in this step.
    void UpdateSizes(ParticleBuffer& particles, size_t first, size_t end, bool isFirst) const;
    Vector3f EvaluateSize(const ParticleRecord& particle, const Vector3f& size) const;
};
