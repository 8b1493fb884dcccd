/*
 * Times two ways to get the light of a lightmap as weighted sums over its sources: a LightReceiver
 * that reads binary tables, and a sparse Eigen matrix multiplied by the colours. MakeTransfers
 * gives both the same sources and weights. Tables and matrices are ready before the timed loops,
 * so that only the sums are measured.
 */
#include "Host/Enlighten/Solver/Environment.h"
#include "Host/Enlighten/Solver/LightReceiver.h"

#include <Eigen/Sparse>
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>
#include <vector>

using namespace Enlighten;

namespace
{
constexpr uint32_t kTexelCount = 128 * 128, kTransfersPerTexel = 150, kPointCount = 4096;
constexpr uint32_t kSourceCount = kEnvironmentCellCount + kPointCount;

/// Each texel of a lightmap gets light from places that lie in groups, as surfaces do.
std::vector<LightTransfer> MakeTransfers()
{
    constexpr uint32_t kGroupSize = 10;
    // The fixed seed is what makes the two benchmarks work on equal data.
    std::mt19937 random(1);
    std::vector<LightTransfer> transfers;
    for (uint32_t texel = 0; texel < kTexelCount; ++texel)
        for (uint32_t i = 0; i < kTransfersPerTexel; ++i)
        {
            // Ten neighbouring sources follow one random start. The range ends early so that the
            // last of a group stays below kSourceCount. A texel begins with i = 0, which draws a
            // new start, so back() is never asked of an empty vector.
            const uint32_t source =
                i % kGroupSize == 0 ? random() % (kSourceCount - kGroupSize) : transfers.back().source + 1;
            transfers.push_back({source, 1.0F / kTransfersPerTexel});
        }
    return transfers;
}

template <class T>
void Append(std::vector<uint32_t>& words, const std::vector<T>& values)
{
    const size_t begin = words.size();
    // Counts in words, so the size of T has to be a multiple of four bytes. The address is taken
    // after this line, since growing may move the words.
    words.resize(begin + values.size() * sizeof(T) / sizeof(uint32_t));
    std::memcpy(&words[begin], values.data(), values.size() * sizeof(T));
}

// --- The light of a lightmap, on one thread ---

void SolveLightmap(benchmark::State& state)
{
    const std::vector<LightTransfer> transfers = MakeTransfers();
    const auto transferCount = uint32_t(transfers.size());
    // Each table starts with four words. In the first, one input, the offsets and the transfers
    // follow in this order.
    std::vector<uint32_t> table = {kLightTransfers, kTexelCount, 1, transferCount},
                          directions = {kTransferDirections, transferCount, 0, 0};
    Append(table, std::vector<TransferInput>{{{}, kPointCount, 0}});
    // One offset more than there are texels, so that the last one has an end too: the transfers of
    // texel 2 are 300 to 449.
    for (uint32_t texel = 0; texel <= kTexelCount; ++texel)
        table.push_back(texel * kTransfersPerTexel);
    Append(table, transfers);
    // One word for each transfer, left at zero.
    directions.resize(directions.size() + transferCount);
    const auto getBlock = [](std::vector<uint32_t>& words) {
        // The block only points to the words, so the vector must not grow while it is in use.
        return DataBlock{words.data(), int32_t(words.size() * 4)};
    };

    LightReceiver receiver;
    if (!receiver.Read(getBlock(table), getBlock(directions), kTexelCount))
        return state.SkipWithError("the table is refused");
    std::vector<Color> light(kTexelCount);
    for (auto _ : state)
    {
        for (uint32_t texel = 0; texel < kTexelCount; ++texel)
            light[texel] = receiver.Sum(texel);
        // Keeps the compiler from dropping sums that nobody reads.
        benchmark::DoNotOptimize(light.data());
    }
}
BENCHMARK(SolveLightmap)->Unit(benchmark::kMillisecond);

void SolveLightmapWithEigen(benchmark::State& state)
{
    std::vector<Eigen::Triplet<float>> triplets;
    // The size before the insertion gives the row: triplets 0 to 149 belong to texel 0, and 150
    // begins texel 1.
    for (const LightTransfer& transfer : MakeTransfers())
        triplets.emplace_back(int(triplets.size() / kTransfersPerTexel), int(transfer.source), transfer.weight);
    Eigen::SparseMatrix<float, Eigen::RowMajor> weights(kTexelCount, kSourceCount);
    // Groups of a texel can overlap; Eigen adds up the weights of equal places, so the matrix may
    // hold fewer entries than there are transfers.
    weights.setFromTriplets(triplets.begin(), triplets.end());
    using Colors = Eigen::Matrix<float, Eigen::Dynamic, 4, Eigen::RowMajor>;
    const Colors sources = Colors::Ones(kSourceCount, 4);
    Colors light(kTexelCount, 4);
    for (auto _ : state)
    {
        // Without noalias, Eigen would compute the product in a temporary and copy it.
        light.noalias() = weights * sources;
        benchmark::DoNotOptimize(light.data());
    }
}
BENCHMARK(SolveLightmapWithEigen)->Unit(benchmark::kMillisecond);
} // namespace
