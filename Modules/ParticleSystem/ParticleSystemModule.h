#pragma once

#include "Modules/ParticleSystem/MinMaxCurve.h"

/// One side of what a particle system does: its bounces, its trails. Each system has all modules; most are switched
/// off.
///
/// Settings change on the main thread, after the system's job has ended; kernels only read them, on the job's thread. A
/// module's constructor ends with Reset.
class ParticleSystemModule
{
public:
    virtual ~ParticleSystemModule() = default;

    /// Default settings. What belongs to a running simulation stays.
    virtual void Reset() = 0;

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(enabled, "enabled");
        transfer.Align();
    }

    bool enabled = false;
};

/// How a value lies between the ends of a range: 0 at its start, 1 at its end, and on beyond them.
struct RangeToScaleOffset
{
    explicit RangeToScaleOffset(const Vector2f& range)
        : scale(__builtin_fabsf(range.y - range.x) > 1e-9f ? 1 / (range.y - range.x) : range.x)
        , offset(-range.x * scale)
    {
    }

    template <class T>
    T operator()(T value) const
    {
        return value * scale + offset;
    }

    float scale;
    float offset;
};
