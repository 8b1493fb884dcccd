#include "Modules/Physics2D/Colliders/EdgeCollider2D.h"

#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/PhysicsFixture2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <array>
#include <cmath>

REGISTER_NATIVE_CLASS(EdgeCollider2D, "Physics2D", {.initialize = &EdgeCollider2D::InitializeClass})

static constexpr Vector2f kDefaultPoints[] = {{-0.5F, 0}, {0.5F, 0}};

EdgeCollider2D::EdgeCollider2D(MemLabelId label, ObjectCreationMode mode) : Super(label, mode), m_Points(label) {}

void EdgeCollider2D::InitializeClass()
{
    GetMessageHandler().Register<EdgeCollider2D, &EdgeCollider2D::TakeFirstPath>(kOnSetPolygon2D);
}

template <class TransferFunction>
void EdgeCollider2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_EdgeRadius, "m_EdgeRadius");
    transfer.Transfer(m_Points, "m_Points");
    transfer.Transfer(m_AdjacentStart.point, "m_AdjacentStartPoint");
    transfer.Transfer(m_AdjacentEnd.point, "m_AdjacentEndPoint");
    transfer.Transfer(m_AdjacentStart.isUsed, "m_UseAdjacentStartPoint");
    transfer.Transfer(m_AdjacentEnd.isUsed, "m_UseAdjacentEndPoint");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(EdgeCollider2D)

static void ZeroNonFinitePoints(Path2D& points)
{
    std::replace_if(
        points.begin(), points.end(), [](const Vector2f& point) { return !IsFinite(point); }, Vector2f::kZero);
}

void EdgeCollider2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_EdgeRadius = std::isfinite(m_EdgeRadius) ? std::clamp(m_EdgeRadius, 0.0F, kLargestEdgeRadius) : 0;
    ZeroNonFinitePoints(m_Points);
    for (AdjacentPoint* adjacent : {&m_AdjacentStart, &m_AdjacentEnd})
        if (!IsFinite(adjacent->point))
            *adjacent = {};
}

void EdgeCollider2D::Reset()
{
    Super::Reset();
    m_EdgeRadius = 0;
    m_Points.assign(std::begin(kDefaultPoints), std::end(kDefaultPoints));
    m_AdjacentStart = m_AdjacentEnd = {};
}

void EdgeCollider2D::ResetFromComponents()
{
    AABB box;
    if (!GetGameObjectRendererAABB(GetGameObject(), box))
        return;
    constexpr float kNarrowest = 5.0249997e-05F;
    const Vector2f center(box.m_Center.x, box.m_Center.y), half(box.m_Extent.x, 0);
    if (half.x < kNarrowest)
        m_Points.assign(std::begin(kDefaultPoints), std::end(kDefaultPoints));
    else
        SetPoints(std::array{center - half, center + half});
}

// --- From scripts ---

bool EdgeCollider2D::SetPoints(std::span<const Vector2f> points)
{
    if (points.size() < 2)
        return false;
    m_Points.assign(points.data(), points.data() + points.size());
    ZeroNonFinitePoints(m_Points);
    ReportObjectChanged(this);
    RecreateShapes();
    return true;
}

void EdgeCollider2D::TakeFirstPath(Polygon2D* polygon)
{
    if (polygon->GetPathCount() > 0)
        SetPoints({polygon->GetPath(0).data(), polygon->GetPath(0).size()});
}

void EdgeCollider2D::SetEdgeRadius(float radius)
{
    if (Store(m_EdgeRadius, radius, 0, kLargestEdgeRadius) && !GetShapes().empty())
        RecreateShapes();
}

void EdgeCollider2D::SetAdjacent(AdjacentPoint& field, const AdjacentPoint& adjacent)
{
    field = adjacent;
    ReportObjectChanged(this);
    if (!GetShapes().empty())
        ApplyAdjacentPoints(*static_cast<ChainShape2D*>(GetShapes()[0]->shape), GetShapeSpace());
}

// --- Shapes ---

void EdgeCollider2D::ApplyAdjacentPoints(ChainShape2D& chain, const Matrix4x4f& shapeSpace) const
{
    chain.SetPrevVertex(ToShapeSpace(shapeSpace, m_AdjacentStart.point));
    chain.SetNextVertex(ToShapeSpace(shapeSpace, m_AdjacentEnd.point));
    chain.hasPrevVertex = m_AdjacentStart.isUsed && IsFinite(chain.prevVertex);
    chain.hasNextVertex = m_AdjacentEnd.isUsed && IsFinite(chain.nextVertex);
}

bool EdgeCollider2D::PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace)
{
    constexpr float kClosestSquared = 5.0249997e-05F;
    Path2D kept(kMemTempAlloc);
    kept.reserve(m_Points.size());
    bool isFinite = true;
    for (const Vector2f& point : m_Points)
    {
        const Vector2f placed = ToShapeSpace(shapeSpace, point);
        isFinite &= IsFinite(placed);
        if (kept.empty() || SqrMagnitude(placed - kept.back()) > kClosestSquared)
            kept.push_back(placed);
    }
    if (kept.size() < 2 || !isFinite)
    {
        SetErrorState(kNoShape);
        return false;
    }
    auto& chain = shapes.Add<ChainShape2D>();
    chain.CreateChain(kept.data(), int32_t(kept.size()));
    chain.radius += m_EdgeRadius;
    ApplyAdjacentPoints(chain, shapeSpace);
    return true;
}
