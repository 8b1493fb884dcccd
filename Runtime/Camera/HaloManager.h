#pragma once

#include "Runtime/Math/Matrix4x4f.h"

/// Draws glowing discs around lamps.
// Provisional: there are none.
class HaloManager
{
public:
    bool HasHalos() const { return false; }
    void RenderHalos(const Matrix4x4f& worldToCamera) {}
};

inline HaloManager& GetHaloManager()
{
    static HaloManager s_Manager;
    return s_Manager;
}
