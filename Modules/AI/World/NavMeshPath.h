#pragma once

#include "Modules/AI/NavMesh/NavMesh.h"

/// Known to scripts by number.
enum NavMeshPathStatus : uint32_t
{
    kPathComplete = 0,
    kPathPartial = 1, ///< as near as one gets
    kPathInvalid = 2
};

/// The polygons from one place to another. Scripts own them.
struct NavMeshPath
{
    uint32_t m_OffMeshConnectionVersion = 0; ///< the mesh's, when the path was found
    NavMeshPathStatus m_Status = kPathInvalid;
    dynamic_array<NavMeshPolyRef> m_Polygons;
    // On the ground.
    Vector3f m_SourcePosition = Vector3f::kZero;
    Vector3f m_TargetPosition = Vector3f::kZero;
};
