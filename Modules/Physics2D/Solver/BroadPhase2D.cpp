#include "Modules/Physics2D/Solver/BroadPhase2D.h"

/// How much larger a proxy's box is, on every side.
static constexpr float kFatMargin = 0.1F;

BroadPhase2D::BroadPhase2D() : m_MoveBuffer(kMemPhysics2D)
{
    m_MoveBuffer.reserve(128);
}

int32_t BroadPhase2D::CreateProxy(const AABB2D& box, void* userData)
{
    const int32_t proxyId = m_Tree.CreateLeaf(box.GetGrown(kFatMargin), userData);
    ++m_ProxyCount;
    m_MoveBuffer.push_back(proxyId);
    return proxyId;
}

void BroadPhase2D::DestroyProxy(int32_t proxyId)
{
    for (size_t i = 0; i < m_MoveBuffer.size();)
    {
        if (m_MoveBuffer[i] == proxyId)
            m_MoveBuffer.erase_swap_back(&m_MoveBuffer[i]);
        else
            ++i;
    }
    --m_ProxyCount;
    m_Tree.DestroyLeaf(proxyId);
}

void BroadPhase2D::MoveProxy(int32_t proxyId, const AABB2D& box, const Vector2f& displacement)
{
    if (m_Tree.GetBox(proxyId).Contains(box))
        return;
    // It will probably move on.
    const Vector2f ahead = 2 * displacement;
    AABB2D fatBox = box.GetGrown(kFatMargin);
    fatBox.lowerBound += Min(ahead, Vector2f::kZero);
    fatBox.upperBound += Max(ahead, Vector2f::kZero);
    m_Tree.MoveLeaf(proxyId, fatBox);
    m_MoveBuffer.push_back(proxyId);
}
