#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Vector3f.h"

/// The deformations that a link between two particles of a cloth resists.
enum ClothLinkKind : uint32_t
{
    kClothStretching,
    kClothShearing, ///< across a quad
    kClothBending,
    kClothLinkKindCount
};

/// Four links that have no particle in common, so that they can be solved at once. Places that are left over link the
/// particle behind the last one to itself.
struct ClothLinks
{
    uint32_t first[4];
    uint32_t second[4];
    Float4 length;
};

/// How the particles of a cloth hold together, as they lie when it is made.
struct ClothFabric
{
    /// Particles are positions with their inverse masses; what has none never moves by itself. Three indices a
    /// triangle, all below the number of particles.
    ClothFabric(const dynamic_array<Float4>& particles, const dynamic_array<uint32_t>& triangles);

    /// Scales the fabric as if it had been made so many times as large, along each axis.
    void Scale(const Vector3f& ratio);

    dynamic_array<ClothLinks> links[kClothLinkKindCount];
    /// Lead from each particle to the nearest fixed one. They are as long as the way through the cloth.
    dynamic_array<ClothLinks> tethers;

private:
    dynamic_array<Float4> m_Particles; // as it was made, and the one behind them
};
