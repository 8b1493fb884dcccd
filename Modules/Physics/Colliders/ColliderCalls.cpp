#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/CharacterController.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/PhysicMaterial.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysicsCalls.h"
#include "Runtime/Export/CreateForScript.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"

#define COLLIDER "QuarnEngine.Collider"
#define CONTROLLER "QuarnEngine.CharacterController"
#define CAPSULE "QuarnEngine.CapsuleCollider"

namespace
{
void BindColliders()
{
    using C = Collider;
    BindProperty<&C::GetEnabled, &C::SetEnabled>(COLLIDER, "enabled");
    BindProperty<&C::GetRigidbody>(COLLIDER, "attachedRigidbody");
    BindProperty<&C::GetArticulationBody>(COLLIDER, "attachedArticulationBody");
    BindProperty<&C::GetIsTrigger, &C::SetIsTrigger>(COLLIDER, "isTrigger");
    BindProperty<&C::GetContactOffset, &C::SetContactOffset>(COLLIDER, "contactOffset");
    BindProperty<&C::GetBounds>(COLLIDER, "bounds");
    BindProperty<&C::GetHasModifiableContacts, &C::SetHasModifiableContacts>(COLLIDER, "hasModifiableContacts");
    BindProperty<&C::GetProvidesContacts, &C::SetProvidesContacts>(COLLIDER, "providesContacts");
    BindProperty<&C::GetLayerOverridePriority, &C::SetLayerOverridePriority>(COLLIDER, "layerOverridePriority");
    BindProperty<[](C& self) { return BitField{self.GetExcludeLayers()}; }, [](C& self, const BitField& layers)
                 { self.SetExcludeLayers(layers.m_Bits); }>(COLLIDER, "excludeLayers");
    BindProperty<[](C& self) { return BitField{self.GetIncludeLayers()}; }, [](C& self, const BitField& layers)
                 { self.SetIncludeLayers(layers.m_Bits); }>(COLLIDER, "includeLayers");
    BindProperty<&C::GetSharedMaterial, &C::SetMaterial>(COLLIDER, "sharedMaterial");
    BindProperty<&C::GetMaterial, &C::SetMaterial>(COLLIDER, "material");
    BindInternalCall<&C::ClosestPoint>(COLLIDER "::ClosestPoint_Injected");
    BindInternalCall(COLLIDER "::Internal_ClosestPointOnBounds_Injected",
                     [](C& self, const Vector3f& point, Vector3f& closest, float& squaredDistance)
                     { closest = self.ClosestPointOnBounds(point, squaredDistance); });
    BindInternalCall(COLLIDER "::Raycast_Injected",
                     [](C& self, const Ray& ray, float distance, bool& hasHit)
                     {
                         RaycastHit hit = {};
                         hasHit = self.Raycast(ray, distance, hit);
                         return hit;
                     });
}

void BindShapes()
{
    using Box = BoxCollider;
    BindProperty<&Box::GetCenter, &Box::SetCenter>("QuarnEngine.BoxCollider", "center");
    BindProperty<[](Box& self) { return self.GetSize(); }, &Box::SetSize>("QuarnEngine.BoxCollider", "size");

    using Sphere = SphereCollider;
    BindProperty<&Sphere::GetCenter, &Sphere::SetCenter>("QuarnEngine.SphereCollider", "center");
    BindProperty<&Sphere::GetRadius, &Sphere::SetRadius>("QuarnEngine.SphereCollider", "radius");

    using Capsule = CapsuleCollider;
    BindProperty<&Capsule::GetCenter, &Capsule::SetCenter>(CAPSULE, "center");
    BindProperty<&Capsule::GetRadius, &Capsule::SetRadius>(CAPSULE, "radius");
    BindProperty<&Capsule::GetHeight, &Capsule::SetHeight>(CAPSULE, "height");
    BindProperty<&Capsule::GetDirection, &Capsule::SetDirection>(CAPSULE, "direction");
    BindInternalCall<&Capsule::GetGlobalExtents>(CAPSULE "::GetGlobalExtents_Injected");
    BindInternalCall<&Capsule::CalculateTransform>(CAPSULE "::CalculateTransform_Injected");

    BindProperty<&MeshCollider::GetSharedMesh, &MeshCollider::SetSharedMesh>("QuarnEngine.MeshCollider", "sharedMesh");
    BindProperty<&MeshCollider::GetConvex, &MeshCollider::SetConvex>("QuarnEngine.MeshCollider", "convex");
    BindProperty<&MeshCollider::GetCookingOptions, &MeshCollider::SetCookingOptions>("QuarnEngine.MeshCollider",
                                                                                     "cookingOptions");
}

void BindCharacterControllers()
{
    using C = CharacterController;
    BindInternalCall<&C::SimpleMove>(CONTROLLER "::SimpleMove_Injected");
    BindInternalCall<&C::Move>(CONTROLLER "::Move_Injected");
    BindProperty<&C::GetVelocity>(CONTROLLER, "velocity");
    BindProperty<&C::IsGrounded>(CONTROLLER, "isGrounded");
    BindProperty<&C::GetCollisionFlags>(CONTROLLER, "collisionFlags");
    BindProperty<&C::GetRadius, &C::SetRadius>(CONTROLLER, "radius");
    BindProperty<&C::GetHeight, &C::SetHeight>(CONTROLLER, "height");
    BindProperty<&C::GetCenter, &C::SetCenter>(CONTROLLER, "center");
    BindProperty<&C::GetSlopeLimit, &C::SetSlopeLimit>(CONTROLLER, "slopeLimit");
    BindProperty<&C::GetStepOffset, &C::SetStepOffset>(CONTROLLER, "stepOffset");
    BindProperty<&C::GetSkinWidth, &C::SetSkinWidth>(CONTROLLER, "skinWidth");
    BindProperty<&C::GetMinMoveDistance, &C::SetMinMoveDistance>(CONTROLLER, "minMoveDistance");
    BindProperty<&C::GetDetectCollisions, &C::SetDetectCollisions>(CONTROLLER, "detectCollisions");
    BindProperty<&C::GetEnableOverlapRecovery, &C::SetEnableOverlapRecovery>(CONTROLLER, "enableOverlapRecovery");
}

void BindMaterials()
{
    constexpr const char* kClass = "QuarnEngine.PhysicMaterial";
    using M = PhysicMaterial;
    BindInternalCall<&CreateForScript<M>>("QuarnEngine.PhysicMaterial::Internal_CreateDynamicsMaterial");
    BindProperty<&M::GetBounciness, &M::SetBounciness>(kClass, "bounciness");
    BindProperty<&M::GetDynamicFriction, &M::SetDynamicFriction>(kClass, "dynamicFriction");
    BindProperty<&M::GetStaticFriction, &M::SetStaticFriction>(kClass, "staticFriction");
    BindProperty<&M::GetFrictionCombine, &M::SetFrictionCombine>(kClass, "frictionCombine");
    BindProperty<&M::GetBounceCombine, &M::SetBounceCombine>(kClass, "bounceCombine");
}
} // namespace

void BindColliderCalls()
{
    BindColliders();
    BindShapes();
    BindCharacterControllers();
    BindMaterials();
}
