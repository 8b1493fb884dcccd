#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

namespace physx
{
struct PxContactPairHeader;
}

// The contacts of a step in the form that scripts read byte for byte, following the addresses. IDs are instance IDs; 0
// stands for what is gone.

struct ContactPoint
{
    Vector3f position;
    float separation;
    Vector3f normal;
    uint32_t faceIndex;
    Vector3f impulse;
    uint32_t otherFaceIndex;
};
static_assert(sizeof(ContactPoint) == 48);

/// A pair of colliders with its contact points.
struct ContactPair
{
    int32_t colliderID;
    int32_t otherColliderID;
    const ContactPoint* points; ///< null without any
    uint32_t pointCount;
    uint16_t flags;  ///< PxContactPairFlags
    uint16_t events; ///< PxPairFlags
    Vector3f impulseSum;
};
static_assert(sizeof(ContactPair) == 40);

/// Two bodies, or a body and something static, with all their colliders that touch or have just touched.
struct ContactPairHeader
{
    int32_t bodyID; ///< 0 for what is static
    int32_t otherBodyID;
    const ContactPair* pairs;
    uint32_t pairCount;
    uint16_t flags; ///< PxContactPairHeaderFlags
    Vector3f relativeVelocity;
};
static_assert(sizeof(ContactPairHeader) == 40);

/// The contacts of one step, of all scenes' bodies that somebody wants to hear of. They last until the next step.
class ContactBuffers
{
public:
    const dynamic_array<ContactPairHeader>& GetHeaders() const { return m_Headers; }

    void Clear();
    /// Copies the contacts from PhysX, with the help of jobs.
    void Store(const physx::PxContactPairHeader* headers, uint32_t count);

private:
    void MakeRoom(const physx::PxContactPairHeader* headers, uint32_t count);
    void StoreHeader(const physx::PxContactPairHeader& header, uint32_t index);

    dynamic_array<ContactPairHeader> m_Headers{kMemPhysics};
    dynamic_array<ContactPair> m_Pairs{kMemPhysics};
    dynamic_array<uint32_t> m_FirstPairs{kMemPhysics}; // of each header
    dynamic_array<ContactPoint> m_Points{kMemPhysics};
    dynamic_array<uint32_t> m_FirstPoints{kMemPhysics}; // of each pair
};
