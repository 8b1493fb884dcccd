#include "Runtime/Math/Matrix4x4f.h"

#include <Eigen/Dense>
#include <benchmark/benchmark.h>
#include <vector>

template <class Matrix>
static void MultiplyMatrices(benchmark::State& state)
{
    std::vector<Matrix> matrices;
    for (int m = 0; m < 256; ++m)
    {
        float values[16];
        for (int i = 0; i < 16; ++i)
            values[i] = i % 5 == 0 ? 1 : (m + i) * 0.0001f;
        matrices.emplace_back(values);
    }
    for (auto _ : state)
    {
        for (size_t i = 1; i < matrices.size(); ++i)
        {
            const Matrix product = matrices[i - 1] * matrices[i];
            benchmark::DoNotOptimize(product);
        }
    }
    state.SetItemsProcessed(state.iterations() * (matrices.size() - 1));
}
BENCHMARK_TEMPLATE(MultiplyMatrices, Matrix4x4f);
BENCHMARK_TEMPLATE(MultiplyMatrices, Eigen::Matrix4f);
