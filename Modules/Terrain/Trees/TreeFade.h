#pragma once

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector4f.h"

#include <algorithm>

/// The way in which trees of a single mesh turn into pictures: either they become flat, or they dissolve over pictures
/// that are there already.
struct TreeFade
{
    TreeFade(float treeDistance, float billboardDistance, float crossFadeLength)
        : start(std::min(treeDistance, billboardDistance))
        , length(std::clamp(crossFadeLength, 0.0F, std::max(treeDistance - start, 0.0F)))
    {
    }

    float GetEnd() const { return start + length; }
    /// How much the tree is still a mesh, from 1 to 0.
    float GetSolidity(float distance) const
    {
        constexpr float kNone = 1e-6F;
        const float t = length > kNone ? std::clamp((GetEnd() - distance) / length, 0.0F, 1.0F) : 1;
        return (3 - 2 * t) * t * t;
    }

    /// How much is left of a mesh that dissolves, from 1 to 0.
    float GetOpacity(float distance) const
    {
        return length > 0 ? std::clamp((GetEnd() - distance) / length, 0.0F, 1.0F) : 1;
    }

    float start;
    float length;
};

/// Computes the matrix by which the wind bends a tree about its foot. Also gives the wind: see
/// WindModuleInterface::ComputeWindForce.
Matrix4x4f ComputeTreeBendMatrix(float bend, double time, const Vector3f& position, Vector4f& wind);
