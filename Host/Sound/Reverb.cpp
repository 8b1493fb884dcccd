/*
 * Keeps the reverb zones and turns them into settings for the mixer's reverb unit. CreateReverb
 * asks the mixer for the unit and puts a zone into the system's list; Release takes the zone out
 * again. The setters of a zone merely store values. They take effect when System::Update calls
 * ApplyReverbs, which weighs the zones by the listener's position.
 */
#include "Host/Sound/Reverb.h"

#include "Host/Sound/Effects/Effects.h"
#include "Host/Sound/Mixer.h"
#include "Host/Sound/System.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace SoundKit
{
// The zone has to leave the list before it is deleted, because ApplyReverbs follows the pointers
// in it. The caller's pointer is useless afterwards.
void Reverb::Release()
{
    std::erase(m_System.m_Reverbs, this);
    --m_System.m_ObjectCount;
    delete this;
}

void Reverb::Set3DAttributes(const Vector& position, float minDistance, float maxDistance)
{
    m_Position = position;
    m_MinDistance = minDistance;
    m_MaxDistance = maxDistance;
}

// The weight falls in a straight line between the two distances: with 10 and 30, a listener at 15
// gets (30 - 15) / 20 = 0.75. The division cannot be by zero, since it is reached just when the
// distance lies between a smaller minimum and a larger maximum.
float Reverb::GetWeight(const Vector& listener) const
{
    if (!m_IsActive)
        return 0;
    const float distance = std::hypot(m_Position.x - listener.x, m_Position.y - listener.y, m_Position.z - listener.z);
    if (distance <= m_MinDistance)
        return 1;
    return distance >= m_MaxDistance ? 0 : (m_MaxDistance - distance) / (m_MaxDistance - m_MinDistance);
}

Result System::CreateReverb(Reverb** reverb)
{
    *reverb = nullptr;
    if (!m_Mixer)
        return kNotInitialized;
    MixerLock lock(m_Mixer.get());
    m_Mixer->CreateReverbUnit();
    *reverb = new Reverb(*this);
    m_Reverbs.push_back(*reverb);
    ++m_ObjectCount;
    return kOk;
}

/// There is one unit for all zones. It gets their average, as loud as the nearest one is heard.
void System::ApplyReverbs()
{
    DSP* unit = m_Mixer->GetReverbUnit();
    if (!unit)
        return;
    struct Share
    {
        ReverbParameter parameter;
        float (*get)(const ReverbProperties& properties);
    };
    // `room` is missing here because it also gets the loudness of the nearest zone.
    constexpr Share kShares[] = {
        {kReverbRoomHF, [](const ReverbProperties& p) { return float(p.roomHF); }},
        {kReverbRoomLF, [](const ReverbProperties& p) { return float(p.roomLF); }},
        {kReverbDecayTime, [](const ReverbProperties& p) { return p.decayTime; }},
        {kReverbDecayHFRatio, [](const ReverbProperties& p) { return p.decayHFRatio; }},
        {kReverbReflectionsLevel, [](const ReverbProperties& p) { return float(p.reflections); }},
        {kReverbReflectionsDelay, [](const ReverbProperties& p) { return p.reflectionsDelay; }},
        {kReverbLevel, [](const ReverbProperties& p) { return float(p.reverb); }},
        {kReverbDelay, [](const ReverbProperties& p) { return p.reverbDelay; }},
        {kReverbDiffusion, [](const ReverbProperties& p) { return p.diffusion; }},
        {kReverbDensity, [](const ReverbProperties& p) { return p.density; }},
        {kReverbHFReference, [](const ReverbProperties& p) { return p.hfReference; }},
        {kReverbLFReference, [](const ReverbProperties& p) { return p.lfReference; }},
    };

    // With weights 1 and 0.5 and rooms of -1000 and -400, the average is -1200 / 1.5 = -800, and a
    // loudest weight of 1 adds nothing. The second zone alone gives -400 + 2000 * log10(0.5),
    // about -1002.
    float sum = 0, loudest = 0, room = 0;
    float values[std::size(kShares)] = {};
    for (const Reverb* reverb : m_Reverbs)
    {
        const float weight = reverb->GetWeight(m_Listener.position);
        if (weight == 0)
            continue;
        sum += weight;
        loudest = std::max(loudest, weight);
        room += weight * float(reverb->m_Properties.room);
        for (size_t i = 0; i < std::size(kShares); ++i)
            values[i] += weight * kShares[i].get(reverb->m_Properties);
    }
    // Leaves the unit alone where it already reports the wanted value.
    const auto set = [&](ReverbParameter parameter, float value)
    {
        float present = 0;
        unit->GetParameter(parameter, &present);
        if (present != value)
            unit->SetParameter(parameter, value);
    };
    set(kReverbRoom, sum > 0 ? std::max(room / sum + 2000 * std::log10(loudest), -10000.0F) : -10000);
    // When no zone is heard, the room level alone goes down to -10000. The other parameters keep
    // their last values, and nothing is divided by a sum of 0.
    for (size_t i = 0; i < std::size(kShares) && sum > 0; ++i)
        set(kShares[i].parameter, values[i] / sum);
}
} // namespace SoundKit
