/*
 * Times 4x4 matrix products, affine inverses and the transformation of point arrays, with the
 * engine's math and with Eigen. Both sides get transforms built from the same translation,
 * rotation and scale, prepared before the timed loop. Results are kept from being optimized away,
 * and the number of items makes the rates comparable.
 */
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"

#include <Eigen/Dense>
#include <benchmark/benchmark.h>
#include <vector>

// Works for a type that can be built from 16 floats and has operator*, which lets one body serve
// both libraries.
template <class Matrix>
static void MultiplyMatrices(benchmark::State& state)
{
    std::vector<Matrix> matrices;
    for (int m = 0; m < 256; ++m)
    {
        float values[16];
        // Indices 0, 5, 10 and 15 are the diagonal and become 1. The rest stay small, at most (255
        // + 14) * 0.0001 = 0.0269, so the matrices are close to identity and yet differ.
        for (int i = 0; i < 16; ++i)
            values[i] = i % 5 == 0 ? 1 : (m + i) * 0.0001F;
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
    // 256 matrices make 255 neighbouring pairs.
    state.SetItemsProcessed(state.iterations() * (matrices.size() - 1));
}
BENCHMARK_TEMPLATE(MultiplyMatrices, Matrix4x4f);
BENCHMARK_TEMPLATE(MultiplyMatrices, Eigen::Matrix4f);

// What shaders want of each object: its matrix, and the inverse.

static void InvertMatrices(benchmark::State& state)
{
    std::vector<Matrix4x4f> matrices(256), out(512);
    // The quaternion has length 1, as 4 * 0.25 = 1. Its four parts are equal, so it means the same
    // rotation whether a library takes w first or last.
    for (size_t i = 0; i < matrices.size(); ++i)
        matrices[i].SetTRS(Vector3f(float(i), 2, 3), Quaternionf(0.5F, 0.5F, 0.5F, 0.5F), Vector3f(1, 2, 1));
    for (auto _ : state)
    {
        for (size_t i = 0; i < matrices.size(); ++i)
        {
            // Object i owns the slots 2i and 2i + 1, so matrix and inverse lie side by side:
            // object 3 fills 6 and 7.
            out[2 * i] = matrices[i];
            Matrix4x4f::Invert3DAffine(matrices[i], out[2 * i + 1]);
        }
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * matrices.size());
}
BENCHMARK(InvertMatrices);

static void InvertMatrices_Eigen(benchmark::State& state)
{
    std::vector<Eigen::Affine3f> matrices(256), out(512);
    for (size_t i = 0; i < matrices.size(); ++i)
        matrices[i] = Eigen::Translation3f(float(i), 2, 3) * Eigen::Quaternionf(0.5F, 0.5F, 0.5F, 0.5F) *
                      Eigen::Scaling(1.0F, 2.0F, 1.0F);
    for (auto _ : state)
    {
        for (size_t i = 0; i < matrices.size(); ++i)
        {
            out[2 * i] = matrices[i];
            // The Affine hint lets Eigen take the last row as 0, 0, 0, 1 but still invert the
            // linear part in full, which the uneven scale requires.
            out[2 * i + 1] = matrices[i].inverse(Eigen::Affine);
        }
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * matrices.size());
}
BENCHMARK(InvertMatrices_Eigen);

// Points in one array, in and out.

static void TransformPoints(benchmark::State& state)
{
    std::vector<Vector3f> points(1000, Vector3f(1, 2, 3)), out(points.size());
    Matrix4x4f matrix;
    matrix.SetTRS(Vector3f(1, 2, 3), Quaternionf(0.5F, 0.5F, 0.5F, 0.5F), Vector3f(1, 2, 1));
    for (auto _ : state)
    {
        TransformPoints3x4(matrix, points.data(), out.data(), int(points.size()));
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * points.size());
}
BENCHMARK(TransformPoints);

static void TransformPoints_Eigen(benchmark::State& state)
{
    // A column is a point, so the 3 x 1000 values lie in memory one point after another, as in an
    // array of Vector3f.
    Eigen::Matrix3Xf points = Eigen::Matrix3Xf::Constant(3, 1000, 2), out(3, points.cols());
    Eigen::Affine3f transform = Eigen::Translation3f(1, 2, 3) * Eigen::Quaternionf(0.5F, 0.5F, 0.5F, 0.5F);
    // Multiplies from the right, so points are scaled first, then rotated and moved, the order of
    // the product in InvertMatrices_Eigen.
    transform.scale(Eigen::Vector3f(1, 2, 1));
    for (auto _ : state)
    {
        // Writes the product straight into out, without a temporary. That is allowed because out
        // and points are separate matrices.
        out.noalias() = transform.linear() * points;
        out.colwise() += transform.translation();
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * points.cols());
}
BENCHMARK(TransformPoints_Eigen);
