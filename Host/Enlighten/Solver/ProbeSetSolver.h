#pragma once

#include "Host/Enlighten/ProbeSet.h"
#include "Host/Enlighten/Solver/LightReceiver.h"

namespace Enlighten
{
/// The light of a probe set.
class ProbeSetSolver
{
public:
    static constexpr int kFloatsPerProbe = 27;

    /// Reads the data. Returns false when they are of another make, or the output is too small.
    bool Read(const RadProbeSetCore& core, float* output, size_t outputSize);

    const GeoGuid& GetGuid() const { return m_Guid; }
    uint32_t GetProbeCount() const { return m_ProbeCount; }
    LightReceiver& GetReceiver() { return m_Receiver; }
    void ReceiveProbes(float scale, uint32_t begin, uint32_t end);

    uint32_t outputVersion = 0;

private:
    GeoGuid m_Guid;
    LightReceiver m_Receiver;
    uint32_t m_ProbeCount = 0;
    float* m_Output = nullptr;
};
} // namespace Enlighten
