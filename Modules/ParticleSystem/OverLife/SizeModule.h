#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
struct ParticleRecord;

/// Particles grow and shrink over their life.
class SizeModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "SizeModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    SizeModule() { Reset(); }

    void Reset() override;

    /// Writes the present sizes.
    void UpdateSizes(ParticleBuffer& particles, size_t first, size_t end) const;
    /// Of one particle, or of its x alone.
    Vector3f EvaluateSize(const ParticleRecord& particle, const Vector3f& size) const;

    MinMaxCurve curve; ///< of all axes, or with separateAxes of x
    MinMaxCurve y;
    MinMaxCurve z;
    bool separateAxes;
};
