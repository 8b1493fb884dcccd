#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/Contacts/ContactBuffers.h"
#include "Modules/Physics/PhysicsCalls.h"
#include "Modules/Physics/Queries/QueryFilter.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>

// Scripts get contacts as plain records, with addresses of PhysX's shapes and actors while these are being modified.
// Here they find out what stands behind them.

#define PHYSICS "QuarnEngine.Physics"

namespace
{
/// The body of an actor, or null for a static one.
Component* GetBody(const PxActor* actor)
{
    return actor && actor->is<PxRigidBody>() ? static_cast<Component*>(static_cast<Object*>(actor->userData)) : nullptr;
}

Object* FindOnMainThread(int32_t instanceID)
{
    return CurrentThread::IsMainThread() ? Object::IDToPointer(instanceID) : nullptr;
}

uint32_t TranslateTriangleIndexFromID(int32_t colliderID, uint32_t triangle)
{
    constexpr uint32_t kNone = 0xFFFFFFFF;
    Object* object = Object::IDToPointerThreadSafe(colliderID);
    if (!object)
        LogError("Retrieving triangle index failed because: Collider with instanceID=%i does not exist", colliderID);
    else if (!object->Is<Collider>())
        LogError("Retrieving triangle index failed because: Object with instanceID=%i is not a Collider", colliderID);
    else if (const PxShape* shape = static_cast<Collider*>(object)->GetShape())
        return TranslateTriangleIndex(*shape, triangle);
    else
        LogError("Retrieving triangle index failed because: Collider has been deleted");
    return kNone;
}

Component* GetBodyByInstanceID(int32_t instanceID)
{
    Object* object = FindOnMainThread(instanceID);
    const bool isBody = object && (object->Is<Rigidbody>() || object->Is<ArticulationBody>());
    return isBody ? static_cast<Component*>(object) : nullptr;
}

Vector3f GetActorLinearVelocity(const PxActor* actor)
{
    const PxRigidBody* body = actor ? actor->is<PxRigidBody>() : nullptr;
    return body ? FromPx(body->getLinearVelocity()) : Vector3f::kZero;
}

Vector3f GetActorAngularVelocity(const PxActor* actor)
{
    const PxRigidBody* body = actor ? actor->is<PxRigidBody>() : nullptr;
    return body ? FromPx(body->getAngularVelocity()) : Vector3f::kZero;
}

void BindLookUps()
{
    BindInternalCall(PHYSICS "::ResolveShapeToCollider", [](const PxShape* shape) { return GetCollider(*shape); });
    BindInternalCall<&GetBody>(PHYSICS "::ResolveActorToComponent");
    BindInternalCall(PHYSICS "::ResolveShapeToInstanceID",
                     [](const PxShape* shape) { return Object::PointerToID(GetCollider(*shape)); });
    BindInternalCall(PHYSICS "::ResolveActorToInstanceID",
                     [](const PxActor* actor) { return Object::PointerToID(GetBody(actor)); });
    BindInternalCall(PHYSICS "::GetColliderByInstanceID",
                     [](int32_t instanceID) { return dynamic_object_cast<Collider>(FindOnMainThread(instanceID)); });
    BindInternalCall<&GetBodyByInstanceID>(PHYSICS "::GetBodyByInstanceID");
    BindInternalCall(PHYSICS "::TranslateTriangleIndex",
                     [](const PxShape* shape, uint32_t triangle) { return TranslateTriangleIndex(*shape, triangle); });
    BindInternalCall<&TranslateTriangleIndexFromID>(PHYSICS "::TranslateTriangleIndexFromID");
    BindInternalCall(PHYSICS "::IsShapeTrigger",
                     [](const PxShape* shape) { return shape && shape->getFlags() & PxShapeFlag::eTRIGGER_SHAPE; });
    BindInternalCall<&GetActorLinearVelocity>(PHYSICS "::GetActorLinearVelocity_Injected");
    BindInternalCall<&GetActorAngularVelocity>(PHYSICS "::GetActorAngularVelocity_Injected");
}

template <auto& kMessage>
void SendCollision(Component* receiver, ScriptingObjectPtr collision)
{
    if (receiver)
        receiver->SendMessage(kMessage, MessageArgument(GetValueType(kCollisionType), collision));
}

/// A contact as scripts get it.
struct ScriptContactPoint
{
    Vector3f point;
    Vector3f normal;
    Vector3f impulse;
    int32_t thisColliderID;
    int32_t otherColliderID;
    float separation;
};
static_assert(sizeof(ScriptContactPoint) == 48);

/// Extracts as many contacts as there is room for. With `isFlipped`, they are as the second collider sees them.
int32_t ExtractContacts(const ContactPair& pair, std::span<ScriptContactPoint> points, bool isFlipped)
{
    const size_t count = std::min<size_t>(pair.pointCount, points.size());
    for (size_t i = 0; i < count; ++i)
    {
        const ContactPoint& point = pair.points[i];
        points[i] = {.point = point.position,
                     .normal = isFlipped ? -point.normal : point.normal,
                     .impulse = point.impulse,
                     .thisColliderID = isFlipped ? pair.otherColliderID : pair.colliderID,
                     .otherColliderID = isFlipped ? pair.colliderID : pair.otherColliderID,
                     .separation = point.separation};
    }
    return int32_t(count);
}
} // namespace

static uint32_t ExtractContactsToList(const ContactPair& pair, Required<ScriptingObjectPtr, "contactContainer"> list,
                                      bool isFlipped)
{
    auto& data = GetScriptingObjectData<ScriptingListData>(list);
    data.size = ExtractContacts(
        pair, {GetScriptingArrayElements<ScriptContactPoint>(data.items), GetScriptingArrayLength(data.items)},
        isFlipped);
    ++data.version;
    return data.size;
}

static void IgnoreCollision(Required<Collider> collider1, Required<Collider> collider2, bool ignore)
{
    collider1->SetIgnoreCollision(*collider2, ignore);
    collider2->SetIgnoreCollision(*collider1, ignore);
}

void BindContactCalls()
{
    BindLookUps();
    BindInternalCall<&SendCollision<kOnCollisionEnter>>(PHYSICS "::SendOnCollisionEnter");
    BindInternalCall<&SendCollision<kOnCollisionStay>>(PHYSICS "::SendOnCollisionStay");
    BindInternalCall<&SendCollision<kOnCollisionExit>>(PHYSICS "::SendOnCollisionExit");
    BindInternalCall<&ExtractContacts>("QuarnEngine.ContactPair::ExtractContactsArray_Injected");
    BindInternalCall<&ExtractContactsToList>("QuarnEngine.ContactPair::ExtractContacts_Injected");
    BindInternalCall<&IgnoreCollision>(PHYSICS "::IgnoreCollision");
    BindInternalCall(PHYSICS "::GetIgnoreCollision", [](Required<Collider> collider1, Required<Collider> collider2)
                     { return collider1->IsIgnoring(*collider2); });
}
