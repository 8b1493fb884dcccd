/*
 * Moves vertices by a weighted sum of their bones' matrices. The layout of the influences and the
 * number of vectors in a vertex are template parameters, chosen once for each call, so that the
 * loops over vertices don't branch on them. SkinAll writes positions, normals and tangents in one
 * pass, and a second pass replaces the normals if they have matrices of their own. Everything is
 * built twice, and the processor decides which build runs.
 */
#include "Runtime/Graphics/Mesh/Skinning/SkinVertices.h"

#include "Runtime/Graphics/Mesh/BoneWeights.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"

#include <cstring>
#include <type_traits>

namespace
{
/// The columns of a matrix, whose last row is 0, 0, 0, 1.
struct Blend
{
    Float4 columns[4];
};

Blend Load(const Matrix4x4f& matrix)
{
    const float* m = matrix.m_Data;
    return {{LoadFloat4(m), LoadFloat4(m + 4), LoadFloat4(m + 8), LoadFloat4(m + 12)}};
}

Blend operator*(const Blend& blend, float weight)
{
    const Float4* c = blend.columns;
    return {{c[0] * weight, c[1] * weight, c[2] * weight, c[3] * weight}};
}

Blend operator+(const Blend& a, const Blend& b)
{
    const Float4 *c = a.columns, *d = b.columns;
    return {{c[0] + d[0], c[1] + d[1], c[2] + d[2], c[3] + d[3]}};
}

// How the bones of a vertex lie in memory: one function for each number of them.

Blend GetBlend(const Matrix4x4f* matrices, const uint32_t* bones, uint32_t vertex)
{
    // With a single bone no weight is stored: it counts in full.
    return Load(matrices[bones[vertex]]);
}

template <class Weights>
Blend GetBlend(const Matrix4x4f* matrices, const Weights* weights, uint32_t vertex)
{
    const Weights& bones = weights[vertex];
    const auto load = [&](int i) { return Load(matrices[bones.boneIndex[i]]) * bones.weight[i]; };
    if constexpr (std::is_same_v<Weights, BoneWeights2>)
        return load(0) + load(1);
    else
        return load(0) + load(1) + load(2) + load(3);
}

// Stays without a definition. It is only a name for the packed table, so that SkinAll's cast leads
// to the right GetBlend.
struct VariableBones;

// The table begins with an offset for each vertex and one more for the end, all counted in words
// from its start. For 3 vertices, words 0 to 3 are offsets. Behind them, each word has a bone in
// its lower 16 bits and a weight in its upper ones: 0x80000003 is bone 3 with 32768 / 65535, about
// one half.
Blend GetBlend(const Matrix4x4f* matrices, const VariableBones* table, uint32_t vertex)
{
    constexpr float kWeightUnit = 1.0F / 65535;
    const auto* words = reinterpret_cast<const uint32_t*>(table);
    const auto load = [&](uint32_t word) { return Load(matrices[word & 0xFFFF]) * (float(word >> 16) * kWeightUnit); };
    const uint32_t first = words[vertex], end = words[vertex + 1];
    // A vertex without bones stays where the source has it. A sum of no matrices would pull it
    // into the origin.
    if (first >= end)
        return Load(Matrix4x4f::identity);
    Blend blend = load(words[first]);
    for (uint32_t i = first + 1; i < end; ++i)
        blend = blend + load(words[i]);
    return blend;
}

template <int kLane>
Float4 Lane(Float4 v)
{
    return Swizzle<kLane, kLane, kLane, kLane>(v);
}

/// Turns a direction.
Float4 Turn(const Blend& blend, Float4 v)
{
    const Float4* c = blend.columns;
    // The fourth lane of v isn't used, so it may hold whatever was loaded from behind the vector.
    return c[0] * Lane<0>(v) + c[1] * Lane<1>(v) + c[2] * Lane<2>(v);
}

/// Reads and writes 16 bytes for each of the vectors: what comes behind it is written next. The tangent's fourth float
/// is its side.
template <int kVectorCount>
void SkinVertex(const Blend& blend, const float* in, float* out)
{
    // The stores must go from front to back: this one also writes out[3], which the normal then
    // overwrites. For the same reason `in` and `out` must be different memory, or in[3] would be
    // spoilt before the normal is read.
    StoreFloat4(out, Turn(blend, LoadFloat4(in)) + blend.columns[3]);
    if constexpr (kVectorCount > 1)
        StoreFloat4(out + 3, Turn(blend, LoadFloat4(in + 3)));
    if constexpr (kVectorCount > 2)
    {
        const Float4 tangent = LoadFloat4(in + 6);
        Float4 turned = Turn(blend, tangent);
        turned[3] = tangent[3];
        StoreFloat4(out + 6, turned);
    }
}

/// Computes the normals again, for bones whose scale is uneven: see NormalMatrices.h.
template <class Bones>
void SkinNormals(const SkinMeshInfo& info)
{
    constexpr size_t kPlace = 3 * sizeof(float), kSize = 3 * sizeof(float);
    const auto* bones = static_cast<const Bones*>(info.boneInfluences);
    for (uint32_t vertex = 0; vertex < uint32_t(info.vertexCount); ++vertex)
    {
        const size_t place = size_t(vertex) * uint32_t(info.stride) + kPlace;
        const Blend blend = GetBlend(info.normalMatrices, bones, vertex);
        const Float4 normal = Turn(blend, LoadFloat3(reinterpret_cast<const float*>(info.sourceVertices + place)));
        // Copies just 12 bytes, since a tangent that is already finished may follow.
        memcpy(info.outputVertices + place, &normal, kSize);
    }
}

template <int kVectorCount, class Bones>
void SkinAll(const SkinMeshInfo& info)
{
    // 12, 24 or 40 bytes: a tangent has four floats, the others three.
    constexpr size_t kSize = (kVectorCount > 2 ? 10 : kVectorCount * 3) * sizeof(float);
    const auto* bones = static_cast<const Bones*>(info.boneInfluences);
    const auto stride = size_t(uint32_t(info.stride));
    const auto count = uint32_t(info.vertexCount);
    const uint8_t* in = info.sourceVertices;
    uint8_t* out = info.outputVertices;
    uint32_t vertex = 0;
    // When nothing else is in a vertex, each one can be written in place, as what spills over its
    // end is overwritten by the next. The last has no next and goes through the loop below.
    // Otherwise, all is copied first and that loop replaces the front of every vertex. `count - 1`
    // needs a count above 0, which SkinVertices checks.
    if (stride == kSize)
        for (; vertex < count - 1; ++vertex, in += stride, out += stride)
        {
            __builtin_prefetch(in + 256);
            SkinVertex<kVectorCount>(GetBlend(info.skinMatrices, bones, vertex), reinterpret_cast<const float*>(in),
                                     reinterpret_cast<float*>(out));
        }
    else
        memcpy(out, in, count * stride);
    // Nothing behind the last one may be touched, nor what lies between the others.
    for (; vertex < count; ++vertex, in += stride, out += stride)
    {
        // The copies on the stack have room for the loads and stores of 16 bytes, which reach
        // beyond 12 or 24 bytes of vectors.
        float source[12] = {}, skinned[12];
        memcpy(source, in, kSize);
        SkinVertex<kVectorCount>(GetBlend(info.skinMatrices, bones, vertex), source, skinned);
        memcpy(out, skinned, kSize);
    }
    if constexpr (kVectorCount > 1)
        if (info.normalMatrices)
            SkinNormals<Bones>(info);
}

template <int kVectorCount>
void SkinWithBones(const SkinMeshInfo& info)
{
    switch (info.bonesPerVertex)
    {
    case 1:
        return SkinAll<kVectorCount, uint32_t>(info);
    case 2:
        return SkinAll<kVectorCount, BoneWeights2>(info);
    case 4:
        return SkinAll<kVectorCount, BoneWeights4>(info);
    default:
        return SkinAll<kVectorCount, VariableBones>(info);
    }
}

inline void SkinWithChannels(const SkinMeshInfo& info)
{
    if (!info.hasNormals)
        SkinWithBones<1>(info);
    else if (!info.hasTangents)
        SkinWithBones<2>(info);
    else
        SkinWithBones<3>(info);
}

// The same code, built for two kinds of processors.
[[gnu::flatten]] void SkinAnywhere(const SkinMeshInfo& info)
{
    SkinWithChannels(info);
}
// Flattening draws all the templates into this function. Called from here as functions of their
// own, they would be built without AVX2.
[[gnu::target("avx2"), gnu::flatten]] void SkinWithWideVectors(const SkinMeshInfo& info)
{
    SkinWithChannels(info);
}
} // namespace

void SkinVertices(const SkinMeshInfo& info)
{
    // Asked once, at the first call. Jobs may get here at the same time: the language lets one of
    // them initialize it while the others wait.
    static const auto s_Skin = __builtin_cpu_supports("avx2") ? &SkinWithWideVectors : &SkinAnywhere;
    if (info.vertexCount > 0)
        s_Skin(info);
}
