#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Float4.h"

/// The deformations that a link between two particles of a cloth resists.
enum ClothLinkKind : uint32_t
{
    kClothStretching,
    kClothShearing, ///< lies across a quad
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

/// The links that hold the particles of a cloth together. They are made for the shape that the cloth has at first.
struct ClothFabric
{
    /// Particles are positions with their inverse masses. Those with an inverse mass of 0 never move by themselves. A
    /// triangle is three indices, all below the number of particles.
    ClothFabric(const dynamic_array<Float4>& particles, const dynamic_array<uint32_t>& triangles);

    dynamic_array<ClothLinks> links[kClothLinkKindCount];
    /// These lead from each particle to the nearest fixed one. They are as long as the way through the cloth.
    dynamic_array<ClothLinks> tethers;
};
