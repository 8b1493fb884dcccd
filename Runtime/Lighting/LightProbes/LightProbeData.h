#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Math/Matrix3x4f.h"
#include "Runtime/Math/MinMaxAABB.h"

/// A cell of the space between light probes: four of them around it. Beyond the outermost probes lie outer cells, which
/// have three, and are open to the far side.
struct Tetrahedron
{
    static const char* GetTypeString() { return "Tetrahedron"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    static constexpr int32_t kOuterCubic = -1;     ///< in place of the fourth probe; see CalculateOuterCellWeights
    static constexpr int32_t kOuterQuadratic = -2; ///< the same, where the cell's edges are parallel

    bool IsOuter() const { return indices[3] < 0; }
    int GetProbeCount() const { return IsOuter() ? 3 : 4; }

    int32_t indices[4] = {};
    int32_t neighbors[4] = {}; ///< the cell on the far side of each probe; -1: none
    /// For inner cells, it leads from a place, relative to the fourth probe, to the probes' weights. For outer ones, it
    /// leads to the coefficients of a polynomial.
    Matrix3x4f matrix;
};

/// Probes that were placed together. The sets follow each other.
struct ProbeSetIndex
{
    static const char* GetTypeString() { return "ProbeSetIndex"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    Hash128 m_Hash;
    int32_t m_Offset = 0;
    int32_t m_Size = 0;
};

/// How much of up to four baked lights reaches a probe.
struct LightProbeOcclusion
{
    static const char* GetTypeString() { return "LightProbeOcclusion"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t m_ProbeOcclusionLightIndex[4] = {-1, -1, -1, -1};
    float m_Occlusion[4] = {1, 1, 1, 1};
    int8_t m_OcclusionMaskChannel[4] = {-1, -1, -1, -1};
};

struct ProbeSetTetrahedralization
{
    static const char* GetTypeString() { return "ProbeSetTetrahedralization"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<Tetrahedron> m_Tetrahedra;
    dynamic_array<Vector3f> m_HullRays; ///< for each probe, which way is out; zero for those inside
};

/// Probe sets by their hashes, in ascending order.
struct ProbeSetIndexMap
{
    static const char* GetTypeString() { return "map"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    /// Returns -1 when there is none.
    int32_t Find(const Hash128& hash) const;
    /// Does nothing when the hash is there already.
    void Insert(const Hash128& hash, int32_t probeSet);

    dynamic_array<std::pair<Hash128, int32_t>> entries;
};

/// The places of light probes, and the cells between them. LightProbeInterpolation.h finds out what light there is at a
/// place.
struct LightProbeData
{
    static const char* GetTypeString() { return "LightProbeData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    void Clear() { *this = {}; }

    size_t GetProbeCount() const { return m_Positions.size(); }
    bool HasCells() const { return !m_Tetrahedralization.m_Tetrahedra.empty(); }

    /// Returns true, with an error in the log, when there is no box.
    bool BoundingBoxContains(const Vector3f& point) const;
    /// Call it after the cells have changed.
    void BuildBoundingBox();

    ProbeSetTetrahedralization m_Tetrahedralization;
    dynamic_array<ProbeSetIndex> m_ProbeSets;
    dynamic_array<Vector3f> m_Positions;
    ProbeSetIndexMap m_NonTetrahedralizedProbeSetIndexMap; ///< sets without cells: their light is had by naming a probe
    MinMaxAABB boundingBox;                                ///< of all probes that have cells
};

/// Compares hashes as two numbers, of which the first counts more.
struct HashOrder
{
    static constexpr std::pair<uint64_t, uint64_t> GetKey(const Hash128& hash)
    {
        return {hash.words[0], hash.words[1]};
    }
    bool operator()(const Hash128& a, const Hash128& b) const { return GetKey(a) < GetKey(b); }
};
