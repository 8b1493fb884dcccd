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
    TouchProxy(proxyId);
    return proxyId;
}

void BroadPhase2D::DestroyProxy(int32_t proxyId)
{
    if (const int32_t index = m_Tree.GetMark(proxyId); index != DynamicTree2D::kNone)
    {
        m_Tree.SetMark(m_MoveBuffer.back(), index);
        m_MoveBuffer.erase_swap_back(&m_MoveBuffer[index]);
    }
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
    TouchProxy(proxyId);
}

void BroadPhase2D::TouchProxy(int32_t proxyId)
{
    if (m_Tree.GetMark(proxyId) != DynamicTree2D::kNone)
        return;
    m_Tree.SetMark(proxyId, int32_t(m_MoveBuffer.size()));
    m_MoveBuffer.push_back(proxyId);
}

void BroadPhase2D::ClearMoveBuffer()
{
    for (const int32_t proxyId : m_MoveBuffer)
        m_Tree.SetMark(proxyId, DynamicTree2D::kNone);
    m_MoveBuffer.clear();
}
