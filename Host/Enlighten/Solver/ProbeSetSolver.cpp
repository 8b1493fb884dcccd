/*
 * Projects the light that reaches each probe onto nine spherical harmonics for each color channel,
 * and writes them to memory that the caller owns. Read has to succeed first, and the receiver has
 * to collect its sources before ReceiveProbes runs. Calls for ranges of probes that don't overlap
 * write to separate floats. The output version isn't touched here, so whoever runs the update has
 * to change it.
 */
#include "Host/Enlighten/Solver/ProbeSetSolver.h"

#include <algorithm>
#include <numbers>

namespace Enlighten
{
bool ProbeSetSolver::Read(const RadProbeSetCore& core, float* output, size_t outputSize)
{
    // The size is in bytes, 108 for a probe, so 300 bytes hold two. Dividing it, rather than
    // multiplying the count, can't overflow, and the test for a negative count comes before the
    // cast.
    if (core.probeCount < 0 || !output || outputSize / (kFloatsPerProbe * sizeof(float)) < size_t(core.probeCount))
        return false;
    m_Guid = core.guid;
    m_ProbeCount = uint32_t(core.probeCount);
    m_Output = output;
    return m_Receiver.Read(core.blocks[0], core.blocks[1], m_ProbeCount);
}

void ProbeSetSolver::ReceiveProbes(float scale, uint32_t begin, uint32_t end)
{
    constexpr int kCoefficientCount = 9;
    // The squares of the basis functions' factors, each times the part of that light which a matt surface reflects.
    constexpr float kLinear = 0.488602519F * 0.488602519F * 2 / 3;
    constexpr float kMixed = 1.09254849F * 1.09254849F / 4;
    constexpr float kPolar = 0.315391565F * 0.315391565F / 4;
    constexpr float kEquatorial = 0.546274215F * 0.546274215F / 4;
    // Times the whole sphere this is 1, so the first coefficient is the plain sum of the rays
    // times `scale`. In the same way kLinear comes to 2: light of 1 from straight along y gives 2
    // in the second coefficient.
    constexpr float kConstant = 0.282094792F * 0.282094792F;
    constexpr float kWholeSphere = 4 * std::numbers::pi_v<float>;
    for (uint32_t probe = begin; probe < end; ++probe)
    {
        Color sums[kCoefficientCount] = {};
        m_Receiver.ForEachRay(probe,
                              [&](const LightReceiver::Ray& ray)
                              {
                                  // A component of 127 stands for 1, so the division brings the
                                  // direction back to about unit length, which the basis functions
                                  // expect.
                                  const float x = float(ray.direction[0]) / 127;
                                  const float y = float(ray.direction[1]) / 127;
                                  const float z = float(ray.direction[2]) / 127;
                                  const float basis[kCoefficientCount] = {kConstant,
                                                                          kLinear * y,
                                                                          kLinear * z,
                                                                          kLinear * x,
                                                                          kMixed * x * y,
                                                                          kMixed * y * z,
                                                                          kPolar * (3 * z * z - 1),
                                                                          kMixed * x * z,
                                                                          kEquatorial * (x * x - y * y)};
                                  for (int i = 0; i < kCoefficientCount; ++i)
                                      sums[i] += ray.light * basis[i];
                              });
        float* const output = m_Output + size_t(probe) * kFloatsPerProbe;
        // Nine floats of red come first, then nine of green and nine of blue. Coefficient 3 of
        // green for probe 2 is at 2 * 27 + 9 + 3 = 66.
        for (int channel = 0; channel < 3; ++channel)
            for (int i = 0; i < kCoefficientCount; ++i)
                output[channel * kCoefficientCount + i] = sums[i][channel] * kWholeSphere * scale;
    }
}
} // namespace Enlighten
