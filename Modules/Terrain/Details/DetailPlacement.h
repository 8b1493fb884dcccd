#pragma once

#include "Modules/Terrain/Details/DetailMesh.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/XorshiftRandom.h"

/// A place where a thing may stand.
struct DetailPlace
{
    Vector2f place;    ///< from 0 to 1, over the terrain
    Vector3f position; ///< on the ground
    float health;      ///< by which it is large and green; about 0 to 1
    float width;
    float height;
};

/// Places the instances of one prototype in a patch, cell by cell.
class DetailLayerPlacer
{
public:
    DetailLayerPlacer(const DetailPatchSource& source, size_t slot);

    const DetailPrototype& GetPrototype() const { return m_Prototype; }
    bool IsNearHole() const { return m_IsNearHole; }

    /// Calls `place(column, row)` for each cell with something in it, until that returns false. Returns whether it
    /// never did.
    template <class Function>
    bool ForEachCell(Function place)
    {
        for (m_Row = 0; m_Row < m_Source.patchSamples; ++m_Row)
            for (m_Column = 0; m_Column < m_Source.patchSamples; ++m_Column)
                if (GetAmount() != 0 && !place())
                    return false;
        return true;
    }

    // These concern the present cell.

    int32_t GetRow() const { return m_Row; }
    uint32_t GetSeed() const;
    /// Begins the cell's random numbers, and tells how many instances it has.
    int32_t CountInstances();
    /// Finds the place of the next instance in the cell, from 0 to 1. Returns false when there is none, after all.
    bool DrawPlace(Vector2f& inCell);
    float DrawNumber() { return m_Random.GetFloat(); }
    /// Finds the ground at a place of the terrain. Returns false where there is a hole.
    bool GetDetailPlace(const Vector2f& place, DetailPlace& result) const;
    /// The cell's corner, from 0 to 1 over the terrain.
    Vector2f GetCorner() const;
    float GetCellSize() const { return m_CellSize; }

    Vector3f GetGroundNormal(const Vector2f& place) const;
    Quaternionf GetRotation(const Vector3f& groundNormal, float turn) const;

private:
    uint8_t GetAmount() const { return m_Amounts[size_t(m_Row) * size_t(m_Source.patchSamples) + size_t(m_Column)]; }

    const DetailPatchSource& m_Source;
    const DetailPrototype& m_Prototype;
    const uint8_t* const m_Amounts;
    const float m_CellSize;
    uint32_t m_BaseSeed;
    float m_DensityScale;
    float m_Density;      // along each axis
    Vector2f m_HoleReach; // of a thing one metre wide, from 0 to 1 over the terrain
    bool m_IsNearHole;

    int32_t m_Row = 0;
    int32_t m_Column = 0;
    XorshiftRandom m_Random;
};

/// Finds the place of a number in a series that fills a square evenly.
Vector2f GetEvenPlace(uint32_t index);
