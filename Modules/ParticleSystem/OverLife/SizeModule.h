#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
struct ParticleRecord;

struct SizeSettings
{
    bool enabled = false;
    MinMaxCurve curve{MinMaxCurve::kCurve, 1}; ///< of all axes, or with separateAxes of x
    MinMaxCurve y{MinMaxCurve::kCurve, 1};
    MinMaxCurve z{MinMaxCurve::kCurve, 1};
    bool separateAxes = false;
};

/// Changes the sizes of particles over their life.
class SizeModule final : public ParticleSystemModule<SizeModule, SizeSettings>
{
public:
    static const char* GetTypeString() { return "SizeModule"; }

    /// Writes the present sizes.
    void UpdateSizes(ParticleBuffer& particles, size_t first, size_t end) const;
    /// The size of one particle, or its x alone.
    Vector3f EvaluateSize(const ParticleRecord& particle, const Vector3f& size) const;
};
