#include "Modules/Physics2D/Colliders/ColliderMesh2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Colliders/ShapeGroupArgument2D.h"
#include "Modules/Physics2D/Physics2DCalls.h"
#include "Modules/Physics2D/PhysicsMaterial2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/Export/CreateForScript.h"
#include "Runtime/Graphics/Mesh.h"

#define COLLIDER "QuarnEngine.Collider2D"

namespace
{
using C = Collider2D;

template <auto kGet, auto... kSet>
void Bind(const char* name)
{
    BindProperty<kGet, kSet...>(COLLIDER, name);
}

template <auto kGet, auto kSet>
void BindLayers(const char* name)
{
    Bind<[](C& self) { return BitField{(self.*kGet)()}; },
         [](C& self, const BitField& layers) { (self.*kSet)(layers.m_Bits); }>(name);
}

void BindSettings()
{
    Bind<&C::GetDensity, &C::SetDensity>("density");
    Bind<&C::GetIsTrigger, &C::SetIsTrigger>("isTrigger");
    Bind<&C::GetUsedByEffector, &C::SetUsedByEffector>("usedByEffector");
    Bind<&C::GetUsedByComposite, &C::SetUsedByComposite>("usedByComposite");
    Bind<&C::IsCompositeCapable>("compositeCapable");
    Bind<[](C& self) { return CompositeCollider2D::Find(self, self.GetAttachedRigidbody()); }>("composite");
    Bind<&C::GetOffset, &C::SetOffset>("offset");
    Bind<&C::GetSharedMaterial, &C::SetSharedMaterial>("sharedMaterial");
    Bind<&C::GetFriction>("friction");
    Bind<&C::GetBounciness>("bounciness");
    Bind<&C::GetLayerOverridePriority, &C::SetLayerOverridePriority>("layerOverridePriority");
    BindLayers<&C::GetIncludeLayers, &C::SetIncludeLayers>("includeLayers");
    BindLayers<&C::GetExcludeLayers, &C::SetExcludeLayers>("excludeLayers");
    BindLayers<&C::GetForceSendLayers, &C::SetForceSendLayers>("forceSendLayers");
    BindLayers<&C::GetForceReceiveLayers, &C::SetForceReceiveLayers>("forceReceiveLayers");
    BindLayers<&C::GetContactCaptureLayers, &C::SetContactCaptureLayers>("contactCaptureLayers");
    BindLayers<&C::GetCallbackLayers, &C::SetCallbackLayers>("callbackLayers");
}

const C& WithMergedShapes(const C& self)
{
    CompositeCollider2D::MergeChanged();
    return self;
}

void BindShapes()
{
    Bind<[](C& self) { return self.GetAttachedRigidbody(); }>("attachedRigidbody");
    Bind<[](C& self) { return int32_t(WithMergedShapes(self).GetShapes().size()); }>("shapeCount");
    Bind<[](C& self) { return WithMergedShapes(self).GetErrorState(); }>("errorState");
    Bind<&C::GetBounds>("bounds");
    BindInternalCall(COLLIDER "::GetShapeHash", [](C& self) { return WithMergedShapes(self).GetShapeHash(); });
    BindInternalCall<&C::OverlapPoint>(COLLIDER "::OverlapPoint_Injected");
    BindInternalCall<&CreateColliderMesh>(COLLIDER "::CreateMesh");
    BindInternalCall(COLLIDER "::GetShapes_Internal",
                     [](C& self, ShapeGroupArgument2D& group, int32_t first, int32_t count)
                     {
                         PhysicsShapeGroup2D exported(kMemTempAlloc);
                         const auto& shapes = WithMergedShapes(self).GetShapes();
                         for (int32_t i = std::max(first, 0); i < int32_t(shapes.size()) && count > 0; ++i, --count)
                             exported.Append(*shapes[i]->shape);
                         const PhysicsBody2D* body = self.GetShapeBody();
                         return group.Fill(exported, body ? body->transform : Transform2D());
                     });
}

void BindMaterials()
{
    constexpr const char* kClass = "QuarnEngine.PhysicsMaterial2D";
    using M = PhysicsMaterial2D;
    BindInternalCall<&CreateForScript<M>>("QuarnEngine.PhysicsMaterial2D::Create_Internal");
    BindProperty<&M::GetBounciness, &M::SetBounciness>(kClass, "bounciness");
    BindProperty<&M::GetFriction, &M::SetFriction>(kClass, "friction");
}
} // namespace

void BindCollider2DCalls()
{
    BindSettings();
    BindShapes();
    BindMaterials();
}
