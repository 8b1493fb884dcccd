/*
 * Searches a path over the navigation mesh in slices. BeginFindPath checks the request and opens
 * the start, UpdateFindPath takes polygons from the open list and reaches their neighbours through
 * ExpandNeighbour, one of the End methods turns the found chain round, and GetPathResult copies it
 * out and forgets the search. The calls have to come in that order. m_FindPathStatus tells how far
 * the search is, and m_BestNode and m_PathHead point into m_NodePool, so nothing else may clear
 * the pool in between.
 */
#include "Modules/AI/NavMesh/NavMeshNodePool.h"
#include "Modules/AI/NavMesh/NavMeshQuery.h"

#include <algorithm>

// From polygon to polygon, the most promising first: the way so far, and the straight distance that is left, a little
// shortened so that it never counts too much.

static constexpr float kHeuristicScale = 0.999F;

/// The polygon and the place from which the search goes on.
struct NavMeshQuery::SearchStep
{
    NavMeshNode& node;
    NavMeshPolyRef parentRef; // 0: none
    NavMeshFoundPoly poly;
    float cost; // of a metre there
};

void NavMeshQuery::ClearSearch()
{
    m_FindPathStatus = 0;
    m_BestNode = m_PathHead = nullptr;
    m_BestHeuristic = 0;
    m_StartRef = m_EndRef = 0;
    m_EndPos = Vector3f::kZero;
    m_FindPathFilter = nullptr;
}

// Keeps a copy of the filter in m_Filter, so the caller's costs, 32 of them, need not outlive the
// call. Without areaCosts those set before stay in force.
NavMeshStatus NavMeshQuery::BeginFindPath(NavMeshPolyRef start, NavMeshPolyRef end, const Vector3f& startPos,
                                          const Vector3f& endPos, int32_t agentTypeId, uint32_t areaMask,
                                          const float* areaCosts)
{
    if (!m_NavMesh)
        return kNavMeshFailure;
    m_Filter.m_AgentTypeId = agentTypeId;
    m_Filter.m_AreaMask = areaMask;
    if (areaCosts)
        std::copy_n(areaCosts, 32, m_Filter.m_AreaCost);
    return BeginFindPath(start, end, startPos, endPos, &m_Filter);
}

// Keeps just the pointer to the filter, which UpdateFindPath reads later: the filter has to live
// as long as the search runs.
NavMeshStatus NavMeshQuery::BeginFindPath(NavMeshPolyRef start, NavMeshPolyRef end, const Vector3f& startPos,
                                          const Vector3f& endPos, const QueryFilter* filter)
{
    m_FindPathStatus = kNavMeshFailure;
    m_BestNode = m_PathHead = nullptr;
    m_BestHeuristic = 0;
    m_StartRef = start;
    m_EndRef = end;
    m_EndPos = endPos;
    m_FindPathFilter = filter;
    if (!m_NavMesh->IsValidPolyRef(start) || !m_NavMesh->IsValidPolyRef(end))
        return kNavMeshFailure | kNavMeshInvalidParam;
    if (!filter->Passes(m_NavMesh->GetPolyFlags(start)))
        return kNavMeshFailure;
    // No node is made for this case. FinishPath and GetPathResult recognise it by the equal
    // references and answer with a single polygon.
    if (start == end)
        return m_FindPathStatus = kNavMeshSuccess;
    if (!m_NodePool)
        return kNavMeshFailure;

    m_NodePool->Clear();
    m_OpenList->Clear();
    Vector3f closest = startPos;
    ClosestPointOnPoly(start, endPos, closest);
    m_BestHeuristic = Magnitude(endPos - closest) * kHeuristicScale;
    m_BestNode = m_NodePool->GetNode(start);
    m_BestNode->m_Pos = startPos;
    m_BestNode->m_Total = m_BestNode->m_Heuristic = m_BestHeuristic; // or ways back to it would look shorter
    m_BestNode->m_ParentAndState = kNodeOpen;
    m_OpenList->Push(m_BestNode);
    return m_FindPathStatus = kNavMeshInProgress;
}

float NavMeshQuery::GetPolyCost(const NavMeshFoundPoly& poly, const QueryFilter& filter)
{
    if (poly.connection && poly.connection->m_CostModifier != -1)
        return QueryFilter::LimitCost(poly.connection->m_CostModifier);
    return filter.GetAreaCost(poly.GetArea());
}

/// The way there crosses the edge between the two where it meets it, but not at its ends. That stays so, whatever other
/// way turns out to be shorter.
bool NavMeshQuery::PlaceNode(NavMeshNode& node, const NavMeshFoundPoly& poly, const NavMeshPolyLink& link,
                             const SearchStep& step)
{
    Vector3f closest = m_EndPos;
    // For the end polygon closest stays at m_EndPos, so its heuristic is 0. After a failure the
    // node has no state, and a later link may try again.
    if (link.m_Ref != m_EndRef && !NavMeshSucceeded(ClosestPointOnPoly(poly, m_EndPos, closest)))
        return false;
    const Vector3f edge = link.m_Right - link.m_Left;
    // This is the squared length, which turns the dot product below into a fraction of the edge.
    // With an edge from x = 0 to x = 1 and the step's node at x = 3 the fraction is 3, cut to
    // 0.95. Very short edges keep their left end, as the division would be unstable.
    const float length = SqrMagnitude(edge);
    node.m_Pos = link.m_Left;
    if (length > 0.0001F)
        node.m_Pos += edge * std::clamp(Dot(step.node.m_Pos - link.m_Left, edge) / length, 0.05F, 0.95F);
    node.m_Heuristic = Magnitude(m_EndPos - closest) * kHeuristicScale;
    // Nobody can stay on a connection that leads nowhere: a path that falls short ends before it.
    if (m_BestHeuristic > node.m_Heuristic && poly.poly)
    {
        m_BestHeuristic = node.m_Heuristic;
        m_BestNode = &node;
    }
    return true;
}

[[gnu::always_inline]] inline void NavMeshQuery::ExpandNeighbour(const NavMeshPolyLink& link, const SearchStep& step)
{
    const NavMeshPolyRef ref = link.m_Ref;
    if (ref == 0 || ref == step.parentRef)
        return;
    NavMeshNode* node = m_NodePool->FindNode(ref);
    // No state means that the polygon was not reached yet, even if it has a node already. The
    // filter and the node's place are settled on that first visit.
    const uint32_t state = node ? node->m_ParentAndState & (kNodeOpen | kNodeClosed) : 0;
    if (!state)
    {
        const NavMeshFoundPoly poly = m_NavMesh->FindPoly(ref);
        if (!m_FindPathFilter->Passes(poly.GetFlags()))
            return;
        if (!node)
            node = m_NodePool->AddNode(ref);
        // A full pool does not stop the search: it goes on among the nodes that it has, and the
        // flag reports it.
        if (!node)
            m_FindPathStatus |= kNavMeshOutOfNodes;
        if (!node || !PlaceNode(*node, poly, link, step))
            return;
    }

    // The stretch between the nodes lies in the polygon that is left, so that one's cost counts.
    // In the end polygon the rest of the way is added at its own cost: 3 so far, 2 m at cost 1 and
    // 0.5 m at cost 2 make 6.
    float cost = step.node.m_Cost + Magnitude(node->m_Pos - step.node.m_Pos) * step.cost;
    if (ref == m_EndRef)
        cost += Magnitude(m_EndPos - node->m_Pos) * GetPolyCost(m_NavMesh->FindPoly(ref), *m_FindPathFilter);
    const float total = cost + node->m_Heuristic;
    if (state && !(total < node->m_Total)) // also when it is NaN
        return;
    node->m_Cost = cost;
    node->m_Total = total;
    // Parent and state share this field, so the assignment wipes the old parent, and the new one
    // has to be set after it.
    node->m_ParentAndState = kNodeOpen;
    m_NodePool->SetParent(*node, &step.node);
    // A node that is waiting already moves within the list instead of entering it twice. A closed
    // one goes back in, because a shorter way to it may shorten those beyond it.
    if (state & kNodeOpen)
        m_OpenList->Modify(node);
    else
        m_OpenList->Push(node);
}

NavMeshStatus NavMeshQuery::UpdateFindPath(int32_t maxIterations, int32_t* doneIterations)
{
    int32_t ignored;
    int32_t& done = doneIterations ? *doneIterations : ignored;
    done = 0;
    if (!(m_FindPathStatus & kNavMeshInProgress))
        return m_FindPathStatus;
    // Tiles may have gone since the last step.
    if (!m_NavMesh->IsValidPolyRef(m_StartRef) || !m_NavMesh->IsValidPolyRef(m_EndRef))
        return m_FindPathStatus = kNavMeshFailure;

    while (done < maxIterations && !m_OpenList->IsEmpty())
    {
        NavMeshNode& best = *m_OpenList->Pop();
        ++done;
        best.m_ParentAndState = (best.m_ParentAndState & kNodeParentMask) | kNodeClosed;
        if (best.m_Ref == m_EndRef)
        {
            m_BestNode = &best;
            return m_FindPathStatus = kNavMeshSuccess | (m_FindPathStatus & kNavMeshDetails);
        }
        const NavMeshNode* parent = m_NodePool->GetParent(best);
        SearchStep step{best, parent ? parent->m_Ref : 0, m_NavMesh->FindPoly(best.m_Ref)};
        // Tiles can go between two steps, and with them polygons in the middle of the search, so
        // this one and its parent are checked as well.
        if (!step.poly || (parent && !m_NavMesh->IsValidPolyRef(parent->m_Ref)))
            return m_FindPathStatus = kNavMeshFailure;
        step.cost = GetPolyCost(step.poly, *m_FindPathFilter);
        for (uint32_t i = step.poly.GetFirstLink(); i != kNavMeshNone; i = m_NavMesh->GetLink(i).m_Next)
            ExpandNeighbour(m_NavMesh->GetLink(i), step);
    }
    // Nothing is left to try, which counts as success. If the end was not met, EndFindPath marks
    // the result as partial.
    if (m_OpenList->IsEmpty())
        m_FindPathStatus = kNavMeshSuccess | (m_FindPathStatus & kNavMeshDetails);
    return m_FindPathStatus;
}

NavMeshStatus NavMeshQuery::EndFindPath(int32_t& pathSize)
{
    // The search may still be running here, and the path then leads to the nearest polygon so far.
    // The flag has to be set before FinishPath, which carries it into the result.
    if (m_BestNode && m_BestNode->m_Ref != m_EndRef && !(m_FindPathStatus & kNavMeshFailure))
        m_FindPathStatus |= kNavMeshPartialResult;
    return FinishPath(m_BestNode, pathSize);
}

// Goes through an earlier path from its far end to the first polygon that this search has reached
// too, and ends the new path there. It adds no partial flag.
NavMeshStatus NavMeshQuery::EndFindPathWithExisting(const NavMeshPolyRef* existing, int32_t existingSize,
                                                    int32_t& pathSize)
{
    NavMeshNode* last = nullptr;
    // With equal start and end BeginFindPath returns before it clears the pool, so the nodes may
    // be those of an older search.
    if (existingSize > 0 && m_NodePool && m_StartRef != m_EndRef && !(m_FindPathStatus & kNavMeshFailure))
        for (int32_t i = existingSize - 1; i >= 0 && !last; --i)
        {
            last = m_NodePool->FindNode(existing[i]);
            if (last && !m_NodePool->GetParent(*last))
                last = nullptr;
        }
    pathSize = 0;
    return existingSize > 0 ? FinishPath(last, pathSize) : kNavMeshFailure;
}

NavMeshStatus NavMeshQuery::FinishPath(NavMeshNode* last, int32_t& pathSize)
{
    pathSize = 0;
    if (m_FindPathStatus == 0 || m_FindPathStatus & kNavMeshFailure)
    {
        ClearSearch();
        return kNavMeshFailure;
    }
    const NavMeshStatus details = m_FindPathStatus & kNavMeshDetails;
    if (m_StartRef == m_EndRef)
    {
        pathSize = 1;
        return kNavMeshSuccess | details;
    }
    // ReverseParents changes the chain in place, so a second call must not repeat it and just
    // counts. From then on GetParent leads from a polygon to the next one towards the end.
    if (m_PathHead) // it was asked for before
        for (const NavMeshNode* node = m_PathHead; node; node = m_NodePool->GetParent(*node))
            ++pathSize;
    else if (last)
        m_PathHead = m_NodePool->ReverseParents(last, pathSize);
    else
        return kNavMeshFailure;
    return m_FindPathStatus = kNavMeshSuccess | details; // the nodes are of no more use to the search
}

// Gives the path out once, since success clears the search. Between different polygons it fails
// before an End method was called, but leaves the search as it is.
NavMeshStatus NavMeshQuery::GetPathResult(NavMeshPolyRef* path, int32_t& pathSize, int32_t maxPathSize)
{
    pathSize = 0;
    if (m_FindPathStatus == 0 || m_FindPathStatus & kNavMeshFailure)
    {
        ClearSearch();
        return kNavMeshFailure;
    }
    if (m_StartRef == m_EndRef)
    {
        if (maxPathSize > 0)
            path[pathSize++] = m_StartRef;
        else
            m_FindPathStatus |= kNavMeshBufferTooSmall;
    }
    else
    {
        if (!m_PathHead)
            return kNavMeshFailure;
        for (const NavMeshNode* node = m_PathHead; node && pathSize < maxPathSize; node = m_NodePool->GetParent(*node))
            path[pathSize++] = node->m_Ref;
        // A path that just fills the buffer sets the flag too: four polygons with room for four
        // report it.
        if (pathSize >= maxPathSize)
            m_FindPathStatus |= kNavMeshBufferTooSmall;
    }
    const NavMeshStatus details = m_FindPathStatus & kNavMeshDetails;
    ClearSearch();
    return kNavMeshSuccess | details;
}

NavMeshStatus NavMeshQuery::GetPortalPoints(NavMeshPolyRef from, NavMeshPolyRef to, Vector3f& left,
                                            Vector3f& right) const
{
    const uint32_t index = m_NavMesh->FindLink(m_NavMesh->GetFirstLink(from), to);
    if (index == kNavMeshNone)
        return IsOffMeshRef(from) || IsOffMeshRef(to) ? kNavMeshFailure : kNavMeshFailure | kNavMeshInvalidParam;
    left = m_NavMesh->GetLink(index).m_Left;
    right = m_NavMesh->GetLink(index).m_Right;
    return kNavMeshSuccess;
}
