#pragma once

#include "Modules/Physics2D/Solver/DynamicTree2D.h"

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
///     broadPhase.UpdatePairs([](void* recordA, void* recordB) { ... });     // of proxies that have moved
class BroadPhase2D
{
public:
    static constexpr int32_t kNoProxy = DynamicTree2D::kNone;

    BroadPhase2D();

    int32_t CreateProxy(const AABB2D& box, void* userData);
    void DestroyProxy(int32_t proxyId);
    void MoveProxy(int32_t proxyId, const AABB2D& box, const Vector2f& displacement);
    /// Has the proxy's pairs found again.
    void TouchProxy(int32_t proxyId) { m_MoveBuffer.push_back(proxyId); }

    const AABB2D& GetFatAABB(int32_t proxyId) const { return m_Tree.GetBox(proxyId); }
    void* GetUserData(int32_t proxyId) const { return m_Tree.GetUserData(proxyId); }
    const DynamicTree2D& GetTree() const { return m_Tree; }
    int32_t GetProxyCount() const { return m_ProxyCount; }
    /// The proxies whose pairs are to be found.
    const dynamic_array<int32_t>& GetMoveBuffer() const { return m_MoveBuffer; }
    void ClearMoveBuffer() { m_MoveBuffer.clear(); }

    /// Appends the proxy with each whose box overlaps its own.
    void FindPairs(int32_t proxyId, dynamic_array<ProxyPair2D>& pairs) const;

    /// Calls `callback(userDataA, userDataB)` for each pair that a moved proxy is in, once, in the order of their
    /// numbers.
    template <class Callback>
    void UpdatePairs(Callback&& callback);

private:
    DynamicTree2D m_Tree;
    int32_t m_ProxyCount = 0;
    dynamic_array<ProxyPair2D> m_Pairs;
    dynamic_array<int32_t> m_MoveBuffer;
};

template <class Callback>
void BroadPhase2D::UpdatePairs(Callback&& callback)
{
    m_Pairs.clear();
    for (const int32_t proxyId : m_MoveBuffer)
        FindPairs(proxyId, m_Pairs);
    m_MoveBuffer.clear();
    std::sort(m_Pairs.begin(), m_Pairs.end());
    ProxyPair2D* const end = std::unique(m_Pairs.begin(), m_Pairs.end());
    for (const ProxyPair2D* pair = m_Pairs.begin(); pair != end; ++pair)
        callback(m_Tree.GetUserData(pair->proxyIdA), m_Tree.GetUserData(pair->proxyIdB));
}
