#pragma once

#include "Modules/AI/NavMesh/NavMeshQuery.h"

/// Searches one path at a time, in as many frames as it takes.
class CrowdPathQueue
{
public:
    bool Init(NavMesh* navMesh, int32_t maxNodes);

    /// Begins a search, and returns its ID. Returns 0 while another search is on.
    uint32_t Request(NavMeshPolyRef startRef, NavMeshPolyRef endRef, const Vector3f& startPos, const Vector3f& endPos,
                     const QueryFilter& filter);
    /// Goes on with the search. Returns how many iterations it took. A path that nobody fetches is forgotten soon.
    int32_t Update(int32_t maxIterations);
    void Cancel();

    uint32_t GetRequestId() const { return m_RequestId; } ///< 0: none
    NavMeshStatus GetStatus() const { return m_Status; }
    const Vector3f& GetStart() const { return m_StartPos; } ///< of the last search
    /// Ends the request, and returns its path. The version is that of the mesh, or 0 where the search ran out of
    /// memory: another one might find more.
    NavMeshStatus GetResult(uint32_t requestId, dynamic_array<NavMeshPolyRef>& path, Vector3f& endPos,
                            uint32_t& navMeshVersion);
    /// Marks the search as one by rules that no longer hold. Its path will be stale.
    void ClearVersion() { m_NavMeshVersion = 0; }

private:
    uint32_t m_RequestId = 0;
    Vector3f m_StartPos, m_EndPos;
    NavMeshPolyRef m_StartRef, m_EndRef;
    dynamic_array<NavMeshPolyRef> m_Path;
    NavMeshStatus m_Status = 0; // not begun
    int32_t m_KeepAlive = 0;    // updates since the search was done
    uint32_t m_NavMeshVersion = 0;
    QueryFilter m_Filter;
    uint32_t m_NextRequestId = 1;
    NavMeshQuery m_Query;
};
