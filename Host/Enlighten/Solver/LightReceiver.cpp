/*
 * Gathers the light of the environment and of other systems into one array, from which each target
 * adds up a weighted selection. Read checks the tables once, so that Sum and ForEachRay can index
 * them without checks. Collect then copies the sources whose version has changed, and must be done
 * before the threads start to sum. The spans point into the data blocks, which therefore have to
 * outlive the receiver's use of them.
 */
#include "Host/Enlighten/Solver/LightReceiver.h"

#include "Host/Enlighten/Solver/Scene.h"

#include <algorithm>

namespace Enlighten
{
/// A target that got more than all light would make others brighter and brighter.
static bool AreWeightsSound(std::span<const LightTransfer> transfers)
{
    constexpr float kMost = 1.01F;
    float sum = 0;
    for (const LightTransfer& transfer : transfers)
    {
        // Written so that NaN fails too, as it compares false with everything.
        if (!(transfer.weight >= 0))
            return false;
        sum += transfer.weight;
    }
    return sum <= kMost;
}

bool LightReceiver::Read(const DataBlock& transfers, const DataBlock& directions, uint32_t targetCount)
{
    TableReader reader(transfers, kLightTransfers);
    const std::span<const TransferInput> inputs = reader.Take<TransferInput>(reader.GetCount(1));
    // One more start than there are targets, as the end of a row is the start of the next. Widened
    // first, so that the largest count doesn't wrap to 0.
    m_RowStarts = reader.Take<uint32_t>(uint64_t(reader.GetCount(0)) + 1);
    m_Transfers = reader.Take<LightTransfer>(reader.GetCount(2));
    TableReader directionReader(directions, kTransferDirections);
    m_Directions = directionReader.Take<Direction>(directionReader.GetCount(0));
    if (!reader.IsComplete() || !directionReader.IsComplete() || reader.GetCount(0) != targetCount ||
        m_Directions.size() != m_Transfers.size())
        return false;

    constexpr uint64_t kMostSources = 1 << 24;
    // Summed in 64 bits, so that large point counts can't wrap and slip under the limit.
    uint64_t sourceCount = kEnvironmentCellCount;
    for (const TransferInput& input : inputs)
        sourceCount += input.pointCount;
    // Sorted starts from 0 to the number of transfers keep every row inside the table. Starts of
    // 0, 3, 3, 5 give three targets 3, 0 and 2 transfers.
    if (sourceCount > kMostSources || m_RowStarts.front() != 0 || m_RowStarts.back() != m_Transfers.size() ||
        !std::ranges::is_sorted(m_RowStarts) ||
        std::ranges::any_of(m_Transfers, [&](const LightTransfer& transfer) { return transfer.source >= sourceCount; }))
        return false;
    for (uint32_t target = 0; target < targetCount; ++target)
        if (!AreWeightsSound(m_Transfers.subspan(m_RowStarts[target], m_RowStarts[target + 1] - m_RowStarts[target])))
            return false;

    m_Inputs.clear();
    for (const TransferInput& input : inputs)
        m_Inputs.push_back({input});
    // Black matches version 0 of the new inputs: a source that isn't found has version 0 too, and
    // needs no copy.
    m_Sources.assign(sourceCount, Color{});
    return true;
}

void LightReceiver::SetEnvironment(const GeoGuid& environment)
{
    if (m_Environment == environment)
        return;
    m_Environment = environment;
    // The versions alone may not show the change: two unknown environments both have version 0.
    m_IsCurrent = false;
}

/// Copies colours. Those that are missing, or of another size, become black.
static void Copy(std::span<const Color> from, std::span<Color> to)
{
    if (from.size() == to.size())
        std::ranges::copy(from, to.begin());
    else
        std::ranges::fill(to, Color{});
}

bool LightReceiver::Collect(const Scene& scene)
{
    // A cleared m_IsCurrent makes this return true even if no version differs. What is copied
    // still depends on the versions.
    bool hasChanged = !m_IsCurrent;
    m_IsCurrent = true;
    std::span<Color> left(m_Sources);
    const auto collect = [&](const Scene::Source& source, size_t count, uint64_t& version)
    {
        if (source.version != version)
        {
            // A source that has gone comes back empty with version 0, so its old light is replaced
            // by black.
            Copy(source.light, left.first(count));
            version = source.version;
            hasChanged = true;
        }
        // Moves on even when nothing was copied, as the transfers index m_Sources by this fixed
        // order.
        left = left.subspan(count);
    };
    collect(scene.FindEnvironment(m_Environment), kEnvironmentCellCount, m_EnvironmentVersion);
    for (Input& input : m_Inputs)
        collect(scene.FindSource(input.data.system), input.data.pointCount, input.version);
    return hasChanged;
}

Color LightReceiver::Sum(uint32_t target) const
{
    Color sums[4] = {}; // side by side, as additions take their time
    const LightTransfer* transfer = m_Transfers.data() + m_RowStarts[target];
    const LightTransfer* const end = m_Transfers.data() + m_RowStarts[target + 1];
    const Color* const sources = m_Sources.data();
    // Ten transfers take two rounds of four here, and the last two go to sums[0] below.
    for (; end - transfer >= 4; transfer += 4)
        for (int i = 0; i < 4; ++i)
            sums[i] += sources[transfer[i].source] * transfer[i].weight;
    for (; transfer != end; ++transfer)
        sums[0] += sources[transfer->source] * transfer->weight;
    return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}
} // namespace Enlighten
