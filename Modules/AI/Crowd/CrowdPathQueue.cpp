/*
 * Spreads one path search over several frames. Request only stores the inputs and hands out an ID;
 * Update begins the search, advances it within the caller's iteration budget and collects the
 * polygons. GetResult then copies them out and frees the slot for the next request.
 */
#include "Modules/AI/Crowd/CrowdPathQueue.h"

bool CrowdPathQueue::Init(NavMesh* navMesh, int32_t maxNodes)
{
    Cancel();
    return NavMeshSucceeded(m_Query.Init(navMesh, maxNodes));
}

void CrowdPathQueue::Cancel()
{
    m_RequestId = 0;
    m_Status = 0;
}

uint32_t CrowdPathQueue::Request(NavMeshPolyRef startRef, NavMeshPolyRef endRef, const Vector3f& startPos,
                                 const Vector3f& endPos, const QueryFilter& filter)
{
    if (m_RequestId != 0)
        return 0;
    m_StartRef = startRef;
    m_EndRef = endRef;
    m_StartPos = startPos;
    m_EndPos = endPos;
    m_Filter = filter;
    m_Status = 0;
    m_KeepAlive = 0;
    m_Path.clear();
    m_RequestId = m_NextRequestId;
    // ID 0 means no request, so after 4294967295 the counter goes on at 1.
    if (++m_NextRequestId == 0)
        m_NextRequestId = 1;
    return m_RequestId;
}

int32_t CrowdPathQueue::Update(int32_t maxIterations)
{
    if (m_RequestId == 0)
        return 0;
    if (m_Status & (kNavMeshSuccess | kNavMeshFailure))
    {
        constexpr int32_t kMaxKeepAlive = 2;
        // Two updates leave a finished result in place; the third finds the count at 2 and drops
        // it.
        if (m_KeepAlive++ >= kMaxKeepAlive)
            Cancel();
        return 0;
    }

    if (m_Status == 0)
    {
        m_Status = m_Query.BeginFindPath(m_StartRef, m_EndRef, m_StartPos, m_EndPos, &m_Filter);
        // Taken as the search begins, so a mesh change midway is not hidden by a newer number.
        m_NavMeshVersion = m_Query.GetNavMesh()->GetOffMeshConnectionVersion();
    }
    int32_t iterations = 0;
    if (m_Status & kNavMeshInProgress)
        m_Status = m_Query.UpdateFindPath(maxIterations, &iterations);
    if (NavMeshSucceeded(m_Status))
    {
        int32_t size;
        m_Status = m_Query.EndFindPath(size);
        m_Path.resize(size);
        const NavMeshStatus result = m_Query.GetPathResult(m_Path.data(), size, size + 1);
        m_Status = NavMeshSucceeded(m_Status) && NavMeshSucceeded(result) ? m_Status : kNavMeshFailure;
    }
    return iterations;
}

NavMeshStatus CrowdPathQueue::GetResult(uint32_t requestId, dynamic_array<NavMeshPolyRef>& path, Vector3f& endPos,
                                        uint32_t& navMeshVersion)
{
    // An idle queue also holds ID 0, which must not match.
    if (requestId == 0 || requestId != m_RequestId)
        return kNavMeshFailure;
    // Copied first, since Cancel sets the status to 0.
    const NavMeshStatus status = m_Status;
    path.assign(m_Path.begin(), m_Path.end());
    endPos = m_EndPos;
    navMeshVersion = status & kNavMeshOutOfNodes ? 0 : m_NavMeshVersion;
    Cancel();
    return status;
}
