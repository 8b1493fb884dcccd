/*
 * Cooks triangle meshes with settings that favour the speed of cooking over that of later queries.
 * The constructor makes one cooking object, which the destructor gives back. Both overloads of
 * Cook hand it to the same template, which adapts to the width of the indices. The finished mesh
 * goes straight into the SDK, without a cooked copy in between.
 */
#include "Modules/Physics/Cooking/FastCooker.h"

#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsSDK.h"

#include <algorithm>

FastCooker::FastCooker()
{
    PxCookingParams parameters{PxTolerancesScale()};
    // Choosing the midphase resets its settings, so this comes before the two below.
    parameters.midphaseDesc.setToDefault(PxMeshMidPhase::eBVH33);
    parameters.midphaseDesc.mBVH33Desc.meshSizePerformanceTradeOff = 0.55F;
    parameters.midphaseDesc.mBVH33Desc.meshCookingHint = PxMeshCookingHint::eCOOKING_PERFORMANCE;
    m_Cooking = CreatePhysicsCooking(parameters);
}

FastCooker::~FastCooker()
{
    ReleasePhysicsCooking(m_Cooking);
}

namespace
{
template <class Index>
PxTriangleMesh* CookTriangles(PxCooking& cooking, const Vector3f* vertices, uint32_t vertexCount, const Index* indices,
                              uint32_t indexCount)
{
    // PhysX stumbles over three triangles alone: the first one comes again from behind.
    Index four[12];
    if (indexCount / 3 == 3)
    {
        std::copy_n(indices, 9, four);
        // Corners 0, 1, 2 come again as 2, 1, 0: the same triangle, wound the other way.
        std::reverse_copy(indices, indices + 3, four + 9);
        indices = four;
        indexCount = 12;
    }
    PxTriangleMeshDesc description;
    description.points.count = vertexCount;
    description.points.stride = sizeof(Vector3f);
    description.points.data = vertices;
    description.triangles.count = indexCount / 3;
    description.triangles.stride = 3 * sizeof(Index);
    description.triangles.data = indices;
    // Without the flag PhysX would read two indices of 16 bits as one of 32.
    if (sizeof(Index) == sizeof(uint16_t))
        description.flags = PxMeshFlag::e16_BIT_INDICES;
    return cooking.createTriangleMesh(description, GetPhysicsSDK()->getPhysicsInsertionCallback());
}
} // namespace

PxTriangleMesh* FastCooker::Cook(const Vector3f* vertices, uint32_t vertexCount, const uint16_t* indices,
                                 uint32_t indexCount) const
{
    return CookTriangles(*m_Cooking, vertices, vertexCount, indices, indexCount);
}

PxTriangleMesh* FastCooker::Cook(const Vector3f* vertices, uint32_t vertexCount, const uint32_t* indices,
                                 uint32_t indexCount) const
{
    return CookTriangles(*m_Cooking, vertices, vertexCount, indices, indexCount);
}
