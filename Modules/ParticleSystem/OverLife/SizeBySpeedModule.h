#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
struct ParticleRecord;

/// Particles grow and shrink with their speed.
class SizeBySpeedModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "SizeBySpeedModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    SizeBySpeedModule() { Reset(); }

    void Reset() override;

    /// Writes the present sizes. `isFirst`: no other module has done so in this step.
    void UpdateSizes(ParticleBuffer& particles, size_t first, size_t end, bool isFirst) const;
    Vector3f EvaluateSize(const ParticleRecord& particle, const Vector3f& size) const;

    MinMaxCurve curve; ///< of all axes, or with separateAxes of x; over the range of speeds
    MinMaxCurve y;
    MinMaxCurve z;
    Vector2f range;
    bool separateAxes;
};
