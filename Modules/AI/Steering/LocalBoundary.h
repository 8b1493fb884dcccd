#pragma once

#include "Modules/AI/NavMesh/NavMesh.h"

class NavMeshQuery;
struct QueryFilter;

/// The walls near an agent, the nearest first. It is kept until the agent has moved on.
struct LocalBoundary
{
    static constexpr int32_t kMaxSegments = 8;
    struct Segment
    {
        Vector3f start, end;
        float distanceSqr;
    };

    void Clear() { *this = LocalBoundary(); }
    /// Looks for walls that may be reached from the polygon.
    void Update(NavMeshPolyRef poly, const Vector3f& position, NavMeshQuery& query, const QueryFilter& filter,
                float range);

    Vector3f m_Center{__FLT_MAX__, __FLT_MAX__, __FLT_MAX__};
    NavMeshPolyRef m_PolyRef = 0;
    int32_t m_SegmentCount = 0;
    Segment m_Segments[kMaxSegments];

private:
    void Insert(const Segment& segment);
};
