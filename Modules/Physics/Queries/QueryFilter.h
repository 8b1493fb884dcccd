#pragma once

#include "Modules/Physics/PhysX.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"

/// Chooses the colliders that count in a query.
struct QueryMask
{
    uint32_t layers = 0xFFFFFFFF;
    QueryTriggerInteraction triggers = kQueryTriggersUseGlobal;
};

namespace PhysicsQueries // since navigation has a QueryFilter, too
{
/// Tells PhysX which shapes count, as long as a query runs. Job threads have filters of their own.
class QueryFilter final : public PxQueryFilterCallback
{
public:
    /// With eBLOCK, the query ends at the closest hit; with eTOUCH, it finds all hits. An ignored actor is never met.
    QueryFilter(const QueryMask& mask, PxQueryHitType::Enum hitType, const PxRigidActor* ignoredActor = nullptr);

    PxQueryHitType::Enum preFilter(const PxFilterData& words, const PxShape* shape, const PxRigidActor* actor,
                                   PxHitFlags& flags) override;
    /// Leaves out shapes that are met where the query begins.
    PxQueryHitType::Enum postFilter(const PxFilterData& words, const PxQueryHit& hit) override;

private:
    const uint32_t m_Layers;
    const bool m_HitsTriggers;
    const PxQueryHitType::Enum m_HitType;
    const PxRigidActor* const m_IgnoredActor;
};
} // namespace PhysicsQueries
using PhysicsQueries::QueryFilter;

inline const PxQueryFlags kQueryWithoutPostFilter =
    PxQueryFlag::eSTATIC | PxQueryFlag::eDYNAMIC | PxQueryFlag::ePREFILTER;
inline const PxQueryFlags kQueryWithPostFilter = kQueryWithoutPostFilter | PxQueryFlag::ePOSTFILTER;

/// The parts of a hit that every query needs.
inline const PxHitFlags kDescribeHit = PxHitFlag::ePOSITION | PxHitFlag::eNORMAL | PxHitFlag::eUV;

RaycastHit ConvertHit(const PxRaycastHit& hit);
RaycastHit ConvertHit(const PxSweepHit& hit);

/// Finds the triangle of the mesh from which the collider was made, since cooking has put them in another order.
/// Returns 0xFFFFFFFF when the shape is no set of triangles, or has no such one.
uint32_t TranslateTriangleIndex(const PxShape& shape, uint32_t faceIndex);

/// Hands everything that a query touches to a function, until that returns false.
template <class Hit, class Function>
class HitVisitor final : public PxHitCallback<Hit>
{
public:
    explicit HitVisitor(Function function)
        : PxHitCallback<Hit>(reinterpret_cast<Hit*>(m_Touches), kBatchSize), m_Function(function)
    {
    }

    PxAgain processTouches(const Hit* hits, uint32_t count) override
    {
        for (uint32_t i = 0; i < count; ++i)
            if (!m_Function(hits[i]))
                return false;
        return true;
    }

private:
    static constexpr uint32_t kBatchSize = 128;

    alignas(Hit) char m_Touches[kBatchSize * sizeof(Hit)]; // PhysX fills in what it uses
    Function m_Function;
};
