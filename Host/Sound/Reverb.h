#pragma once

#include "Host/Sound/SoundKit.h"

namespace SoundKit
{
/// The sound of a room. Levels are in hundredths of a decibel, times in seconds, frequencies in hertz, shares in
/// percent. The order is that in which callers write their tables; not all of it matters here.
struct ReverbProperties
{
    int32_t instance = 0;
    int32_t environment = -1;
    float envDiffusion = 1;
    int32_t room = -10000;
    int32_t roomHF = -10000;
    int32_t roomLF = 0;
    float decayTime = 1;
    float decayHFRatio = 1;
    float decayLFRatio = 1;
    int32_t reflections = -2602;
    float reflectionsDelay = 0.007F;
    int32_t reverb = 200;
    float reverbDelay = 0.011F;
    float modulationTime = 0.25F;
    float modulationDepth = 0;
    float hfReference = 5000;
    float lfReference = 250;
    float diffusion = 0;
    float density = 0;
    uint32_t flags = 0;
};

/// A zone with a reverb of its own. A listener within the inner radius hears it fully, and outside of the outer one not
/// at all. Where zones overlap, the listener hears a mixture.
class Reverb
{
public:
    void Release();
    void SetActive(bool isActive) { m_IsActive = isActive; }
    void Set3DAttributes(const Vector& position, float minDistance, float maxDistance);
    void SetProperties(const ReverbProperties& properties) { m_Properties = properties; }

private:
    friend class System;
    explicit Reverb(System& system) : m_System(system) {}
    float GetWeight(const Vector& listener) const;

    System& m_System;
    bool m_IsActive = true;
    Vector m_Position;
    float m_MinDistance = 0;
    float m_MaxDistance = 0;
    ReverbProperties m_Properties;
};
} // namespace SoundKit
