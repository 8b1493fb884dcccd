#include "Modules/Physics/Contacts/PhysicsSceneCallbacks.h"

#include "Modules/Physics/Joints/Joint.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsScriptingClasses.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"

#include <span>
#include <utility>

// --- From PhysX ---

/// The userData of a joint is its component, as an Object.
void PhysicsSceneCallbacks::onConstraintBreak(PxConstraintInfo* constraints, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        const auto* joint = static_cast<const PxJoint*>(constraints[i].externalReference);
        const auto* component = static_cast<const Object*>(joint->userData);
        if (component)
            m_Scene.brokenJoints.push_back({component->GetInstanceID(), 0}); // its force is still that of the last step
    }
}

void PhysicsSceneCallbacks::onTrigger(PxTriggerPair* pairs, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
        m_Scene.triggers.AddEvent(pairs[i]);
}

namespace
{
/// Scripts write into the contacts themselves. PhysX looks at these values only where its own functions have set them:
/// at normals, friction and bounciness as soon as one of them has been set for any contact of the pair.
void TakeOverModifiedContacts(PxContactModifyPair* pairs, uint32_t count)
{
    for (PxContactModifyPair& pair : std::span(pairs, count))
    {
        pair.contacts.setNormal(0, pair.contacts.getNormal(0));
        for (uint32_t i = 0; i < pair.contacts.size(); ++i)
        {
            if (const float impulse = pair.contacts.getMaxImpulse(i); impulse < PX_MAX_REAL)
                pair.contacts.setMaxImpulse(i, impulse);
            if (const PxVec3 velocity = pair.contacts.getTargetVelocity(i); !velocity.isZero())
                pair.contacts.setTargetVelocity(i, velocity);
        }
    }
}
} // namespace

void PhysicsSceneCallbacks::onContactModify(PxContactModifyPair* pairs, uint32_t count)
{
    ModifyContacts(pairs, count, false);
}

void PhysicsSceneCallbacks::onCCDContactModify(PxContactModifyPair* pairs, uint32_t count)
{
    ModifyContacts(pairs, count, true);
}

void PhysicsSceneCallbacks::ModifyContacts(PxContactModifyPair* pairs, uint32_t count, bool isCCD)
{
    ScopedThreadAttach attach;
    ScriptingInvocation invocation(GetPhysicsScriptingClasses().onSceneContactModify);
    if (!invocation.method)
        return;
    invocation.AddInt(int32_t(m_Scene.GetHandle()));
    invocation.AddIntPtr(pairs);
    invocation.AddInt(int32_t(count));
    invocation.AddBoolean(isCCD);
    invocation.Invoke();
    TakeOverModifiedContacts(pairs, count);
}

// --- To scripts ---

namespace
{
/// The script class gets all contacts at once, and calls back for each pair of colliders that wants to hear of its own:
/// ContactCalls.cpp then sends OnCollisionEnter, OnCollisionStay or OnCollisionExit.
void ReportContacts(const PhysicsSceneRecord& scene)
{
    const dynamic_array<ContactPairHeader>& headers = scene.contacts.GetHeaders();
    if (headers.empty())
        return;
    ScriptingInvocation invocation(GetPhysicsScriptingClasses().onSceneContact);
    if (!invocation.method)
        return;
    invocation.AddInt(int32_t(scene.GetHandle()));
    invocation.AddIntPtr(const_cast<ContactPairHeader*>(headers.data()));
    invocation.AddInt(int32_t(headers.size()));
    invocation.Invoke();
}

float MeasureForce(const BrokenJoint& broken)
{
    Vector3f force(Vector3f::kZero), torque;
    if (const Joint* joint = PPtr<Joint>(broken.instanceID))
        joint->GetCurrentForces(force, torque);
    return Magnitude(force);
}

/// A joint that has broken is gone afterwards, also where nobody hears of it.
void ReportBrokenJoint(const BrokenJoint& broken)
{
    const PPtr<Component> reference(broken.instanceID);
    Component* joint = reference;
    if (joint && joint->GetGameObjectPtr() && joint->GetGameObject().IsActive())
    {
        const DestructionBan ban;
        joint->SendMessage(kOnJointBreak, MessageArgument(broken.force));
    }
    joint = reference; // scripts may have destroyed it
    if (joint && joint->GetGameObjectPtr())
        DestroyObjectImmediate(joint);
}
} // namespace

void ReportToScripts(PhysicsSceneRecord& scene)
{
    {
        const DestructionBan ban;
        scene.triggers.Report();
        ReportContacts(scene);
    }
    auto brokenJoints = std::exchange(scene.brokenJoints, dynamic_array<BrokenJoint>(kMemPhysics));
    for (BrokenJoint& joint : brokenJoints)
        joint.force = MeasureForce(joint);
    for (const BrokenJoint& joint : brokenJoints)
        ReportBrokenJoint(joint);
}
