#pragma once

#include "Modules/Physics2D/Solver/DynamicTree2D.h"
#include "Modules/Physics2D/Solver/StepBlocks2D.h"

#include <algorithm>

/// Two proxies whose boxes overlap. A has the smaller number.
struct ProxyPair2D
{
    constexpr auto operator<=>(const ProxyPair2D&) const = default;

    int32_t proxyIdA;
    int32_t proxyIdB;
};

/// Finds what is near to each other: a proxy for each child of each fixture, with a box somewhat larger than the child.
/// As long as the child moves inside it, nothing has to be searched.
///
///     const int32_t proxy = broadPhase.CreateProxy(shape.ComputeAABB(transform, 0, true), record);
///     broadPhase.MoveProxy(proxy, newBox, displacement);
///     broadPhase.UpdatePairs(isWanted, [](void* recordA, void* recordB) { ... });     // of proxies that have moved
class BroadPhase2D
{
public:
    static constexpr int32_t kNoProxy = DynamicTree2D::kNone;

    BroadPhase2D();

    int32_t CreateProxy(const AABB2D& box, void* userData);
    void DestroyProxy(int32_t proxyId);
    void MoveProxy(int32_t proxyId, const AABB2D& box, const Vector2f& displacement);
    /// Has the proxy's pairs found again.
    void TouchProxy(int32_t proxyId);

    const AABB2D& GetFatAABB(int32_t proxyId) const { return m_Tree.GetBox(proxyId); }
    void* GetUserData(int32_t proxyId) const { return m_Tree.GetUserData(proxyId); }
    const DynamicTree2D& GetTree() const { return m_Tree; }
    /// The proxies whose pairs are to be found.
    const dynamic_array<int32_t>& GetMoveBuffer() const { return m_MoveBuffer; }
    void ClearMoveBuffer();

    /// Calls `callback(userDataA, userDataB)` for each wanted pair that a moved proxy is in, once, in the order of
    /// their numbers. Before that, jobs may call `isWanted(userDataA, userDataB)` for several pairs at once.
    template <class Predicate, class Callback>
    void UpdatePairs(const Predicate& isWanted, const Callback& callback);

private:
    DynamicTree2D m_Tree; ///< a leaf's mark is its place in the move buffer
    BlockFindings2D<ProxyPair2D> m_Pairs;
    dynamic_array<int32_t> m_MoveBuffer;
};

template <class Predicate, class Callback>
void BroadPhase2D::UpdatePairs(const Predicate& isWanted, const Callback& callback)
{
    const auto findPairs = [&](int32_t proxyId, dynamic_array<ProxyPair2D>& found)
    {
        m_Tree.Query(m_Tree.GetBox(proxyId),
                     [&](int32_t other)
                     {
                         // When both have moved, the smaller number finds the pair.
                         if (other == proxyId || (other < proxyId && m_Tree.GetMark(other) != DynamicTree2D::kNone))
                             return true;
                         const ProxyPair2D pair = {std::min(proxyId, other), std::max(proxyId, other)};
                         if (isWanted(GetUserData(pair.proxyIdA), GetUserData(pair.proxyIdB)))
                             found.push_back(pair);
                         return true;
                     });
    };
    m_Pairs.Find(m_MoveBuffer.size(), g_SolverSettings2D.jobOptions.m_NewContactsPerJob,
                 [&](size_t first, size_t end, dynamic_array<ProxyPair2D>& found)
                 {
                     for (size_t i = first; i < end; ++i)
                         findPairs(m_MoveBuffer[i], found);
                 });
    ClearMoveBuffer();
    dynamic_array<ProxyPair2D>& pairs = m_Pairs.Combine();
    std::sort(pairs.begin(), pairs.end());
    for (const ProxyPair2D& pair : pairs)
        callback(GetUserData(pair.proxyIdA), GetUserData(pair.proxyIdB));
}
