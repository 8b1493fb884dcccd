#include "Modules/Physics/Contacts/ContactBuffers.h"

#include "Modules/Physics/PhysX.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Jobs/JobBlocks.h"

namespace
{
int32_t GetID(const void* userData)
{
    return Object::PointerToID(static_cast<const Object*>(userData));
}

/// The actor may be gone: then only its address is left.
const PxRigidBody* GetBody(const PxContactPairHeader& header, int side)
{
    const auto removed =
        side == 0 ? PxContactPairHeaderFlag::eREMOVED_ACTOR_0 : PxContactPairHeaderFlag::eREMOVED_ACTOR_1;
    const PxRigidActor* actor = header.flags & removed ? nullptr : header.actors[side];
    return actor ? actor->is<PxRigidBody>() : nullptr;
}

Vector3f GetVelocity(const PxRigidBody* body)
{
    return body ? FromPx(body->getLinearVelocity()) : Vector3f::kZero;
}
} // namespace

void ContactBuffers::Clear()
{
    m_Headers.clear();
    m_Pairs.clear();
    m_FirstPairs.clear();
    m_Points.clear();
    m_FirstPoints.clear();
}

void ContactBuffers::Store(const PxContactPairHeader* headers, uint32_t count)
{
    if (count == 0)
        return;
    MakeRoom(headers, count);
    ForEachJobBlock(count, 256,
                    [&](size_t first, size_t end)
                    {
                        for (size_t i = first; i < end; ++i)
                            StoreHeader(headers[i], uint32_t(i));
                    });
}

/// Makes room for the contacts of a step. Nothing moves afterwards, since the records hold addresses.
void ContactBuffers::MakeRoom(const PxContactPairHeader* headers, uint32_t count)
{
    uint32_t pointCount = 0;
    for (uint32_t i = 0; i < count; ++i)
    {
        m_FirstPairs.push_back(uint32_t(m_FirstPoints.size()));
        for (uint32_t k = 0; k < headers[i].nbPairs; ++k)
        {
            m_FirstPoints.push_back(pointCount);
            pointCount += headers[i].pairs[k].contactCount;
        }
    }
    m_Headers.resize_uninitialized(count);
    m_Pairs.resize_uninitialized(m_FirstPoints.size());
    m_Points.resize_uninitialized(pointCount);
}

void ContactBuffers::StoreHeader(const PxContactPairHeader& header, uint32_t index)
{
    const PxRigidBody* bodies[] = {GetBody(header, 0), GetBody(header, 1)};
    ContactPair* pair = m_Pairs.data() + m_FirstPairs[index];
    m_Headers[index] = {.bodyID = bodies[0] ? GetID(bodies[0]->userData) : 0,
                        .otherBodyID = bodies[1] ? GetID(bodies[1]->userData) : 0,
                        .pairs = pair,
                        .pairCount = header.nbPairs,
                        .flags = uint16_t(header.flags),
                        .relativeVelocity = GetVelocity(bodies[0]) - GetVelocity(bodies[1])};

    for (uint32_t k = 0; k < header.nbPairs; ++k, ++pair)
    {
        const PxContactPair& source = header.pairs[k];
        const bool isGone = source.flags & PxContactPairFlag::eREMOVED_SHAPE_0;
        const bool isOtherGone = source.flags & PxContactPairFlag::eREMOVED_SHAPE_1;
        ContactPoint* points = source.contactCount ? &m_Points[m_FirstPoints[m_FirstPairs[index] + k]] : nullptr;
        *pair = {.colliderID = isGone ? 0 : GetID(source.shapes[0]->userData),
                 .otherColliderID = isOtherGone ? 0 : GetID(source.shapes[1]->userData),
                 .points = points,
                 .pointCount = source.contactCount,
                 .flags = uint16_t(source.flags),
                 .events = uint16_t(source.events),
                 .impulseSum = Vector3f::kZero};
        static_assert(sizeof(ContactPoint) == sizeof(PxContactPairPoint));
        if (points)
            source.extractContacts(reinterpret_cast<PxContactPairPoint*>(points), source.contactCount);
        for (uint32_t i = 0; i < source.contactCount; ++i)
            pair->impulseSum += points[i].impulse;
    }
}
