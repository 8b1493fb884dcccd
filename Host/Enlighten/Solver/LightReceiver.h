#pragma once

#include "Host/Enlighten/Solver/Color.h"
#include "Host/Enlighten/Solver/Tables.h"

#include <vector>

namespace Enlighten
{
class Scene;

/// The targets of a lightmap or of a probe set, and where their light comes from. An update first collects what the
/// sources send, then adds it up for the targets, on several threads:
///
///     if (receiver.Collect(scene))
///         Color color = receiver.Sum(target);
class LightReceiver
{
public:
    /// Reads the tables. Returns false when they are of another make, or damaged.
    bool Read(const DataBlock& transfers, const DataBlock& directions, uint32_t targetCount);

    void SetEnvironment(const GeoGuid& environment);
    /// Makes the next Collect take everything again.
    void Refresh() { m_IsCurrent = false; }

    /// Takes what the sources send now. Returns false when all of it is as it was.
    bool Collect(const Scene& scene);

    Color Sum(uint32_t target) const;

    struct Ray
    {
        Color light;
        const int8_t (&direction)[4]; ///< 127 for a whole
    };
    template <class Function>
    void ForEachRay(uint32_t target, Function&& function) const
    {
        for (uint32_t i = m_RowStarts[target]; i < m_RowStarts[target + 1]; ++i)
            function(Ray{m_Sources[m_Transfers[i].source] * m_Transfers[i].weight, m_Directions[i].components});
    }

private:
    struct Direction
    {
        int8_t components[4];
    };
    struct Input
    {
        TransferInput data;
        uint64_t version = 0; ///< that was collected; 0 for none
    };

    std::span<const uint32_t> m_RowStarts;
    std::span<const LightTransfer> m_Transfers;
    std::span<const Direction> m_Directions;
    std::vector<Input> m_Inputs;
    std::vector<Color> m_Sources; ///< the environment, then the inputs
    GeoGuid m_Environment;
    uint64_t m_EnvironmentVersion = 0;
    bool m_IsCurrent = false;
};
} // namespace Enlighten
