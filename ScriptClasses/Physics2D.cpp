#include "ScriptClasses/Physics2D.h"

#include "ScriptClasses/Effectors2D.h"
#include "ScriptClasses/Joints2D.h"

namespace QuarnEngine
{

namespace
{
constexpr const char* kAssembly = "QuarnEngine.Physics2DModule.dll";

#define PHYSICS_CLASS(name, Parent) Class<name, Parent>("QuarnEngine." #name, kAssembly).ConstructedAtBirth()
const auto s_Rigidbody2D = PHYSICS_CLASS(Rigidbody2D, Component);
const auto s_Collider2D = PHYSICS_CLASS(Collider2D, Behaviour);
const auto s_CircleCollider2D = PHYSICS_CLASS(CircleCollider2D, Collider2D);
const auto s_BoxCollider2D = PHYSICS_CLASS(BoxCollider2D, Collider2D);
const auto s_CapsuleCollider2D = PHYSICS_CLASS(CapsuleCollider2D, Collider2D);
const auto s_EdgeCollider2D = PHYSICS_CLASS(EdgeCollider2D, Collider2D);
const auto s_PolygonCollider2D = PHYSICS_CLASS(PolygonCollider2D, Collider2D);
const auto s_CompositeCollider2D = PHYSICS_CLASS(CompositeCollider2D, Collider2D);
const auto s_CustomCollider2D = PHYSICS_CLASS(CustomCollider2D, Collider2D);
const auto s_PhysicsMaterial2D = PHYSICS_CLASS(PhysicsMaterial2D, Object);

const auto s_Joint2D = PHYSICS_CLASS(Joint2D, Behaviour);
const auto s_AnchoredJoint2D = PHYSICS_CLASS(AnchoredJoint2D, Joint2D);
const auto s_HingeJoint2D = PHYSICS_CLASS(HingeJoint2D, AnchoredJoint2D);
const auto s_SliderJoint2D = PHYSICS_CLASS(SliderJoint2D, AnchoredJoint2D);
const auto s_WheelJoint2D = PHYSICS_CLASS(WheelJoint2D, AnchoredJoint2D);
const auto s_DistanceJoint2D = PHYSICS_CLASS(DistanceJoint2D, AnchoredJoint2D);
const auto s_SpringJoint2D = PHYSICS_CLASS(SpringJoint2D, AnchoredJoint2D);
const auto s_FixedJoint2D = PHYSICS_CLASS(FixedJoint2D, AnchoredJoint2D);
const auto s_FrictionJoint2D = PHYSICS_CLASS(FrictionJoint2D, AnchoredJoint2D);
const auto s_RelativeJoint2D = PHYSICS_CLASS(RelativeJoint2D, Joint2D);
const auto s_TargetJoint2D = PHYSICS_CLASS(TargetJoint2D, Joint2D);

const auto s_Effector2D = PHYSICS_CLASS(Effector2D, Behaviour);
const auto s_AreaEffector2D = PHYSICS_CLASS(AreaEffector2D, Effector2D);
const auto s_PointEffector2D = PHYSICS_CLASS(PointEffector2D, Effector2D);
const auto s_BuoyancyEffector2D = PHYSICS_CLASS(BuoyancyEffector2D, Effector2D);
const auto s_PlatformEffector2D = PHYSICS_CLASS(PlatformEffector2D, Effector2D);
const auto s_SurfaceEffector2D = PHYSICS_CLASS(SurfaceEffector2D, Effector2D);
const auto s_PhysicsUpdateBehaviour2D = PHYSICS_CLASS(PhysicsUpdateBehaviour2D, Behaviour);
const auto s_ConstantForce2D = PHYSICS_CLASS(ConstantForce2D, PhysicsUpdateBehaviour2D);

const auto s_PhysicsShape2D = Class<PhysicsShape2D>("QuarnEngine.PhysicsShape2D", kAssembly);
const auto s_RaycastHit2D = Class<RaycastHit2D>("QuarnEngine.RaycastHit2D", kAssembly);
const auto s_ContactPoint2D = Class<ContactPoint2D>("QuarnEngine.ContactPoint2D", kAssembly);
const auto s_Collision2D =
    Class<Collision2D>("QuarnEngine.Collision2D", kAssembly).Field("m_Contacts", &Collision2D::contacts, 0);

template <class T>
T* Find(int32_t instanceID)
{
    return static_cast<T*>(CallEngine<"QuarnEngine.Object::FindObjectFromInstanceID", Object*>(instanceID));
}
} // namespace

Collider2D* RaycastHit2D::GetCollider() const
{
    return Find<Collider2D>(colliderID);
}

Collider2D* Collision2D::GetCollider()
{
    return Find<Collider2D>(colliderID);
}

Rigidbody2D* Collision2D::GetRigidbody()
{
    return Find<Rigidbody2D>(rigidbodyID);
}

GameObject* Collision2D::GetGameObject()
{
    return Find<Component>(rigidbodyID ? rigidbodyID : colliderID)->GetGameObject();
}

} // namespace QuarnEngine
