/*
 * Builds ready-made shapes from a table whose rows name a game object, its collider and its mesh.
 * CreatePrimitive picks the row, has the game object made with all its components, then fills
 * these in: first the mesh, then the collider's size through FitCollider, last the material.
 * Physics is reached by class names and a module interface, and without that module its steps are
 * passed over.
 */
#include "Runtime/GameCode/Primitives.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Shaders/Material.h"

#include <iterator>

namespace
{
struct Primitive
{
    const char* name;
    const char* collider;
    const char* mesh;
};

// The row number is the PrimitiveType, so rows must stay in the order of the enum: kPrimitiveCube
// is 3 and finds "Cube".
constexpr Primitive kPrimitives[] = {
    {"Sphere", "SphereCollider", "New-Sphere.fbx"},      {"Capsule", "CapsuleCollider", "New-Capsule.fbx"},
    {"Cylinder", "CapsuleCollider", "New-Cylinder.fbx"}, {"Cube", "BoxCollider", "Cube.fbx"},
    {"Plane", "MeshCollider", "New-Plane.fbx"},          {"Quad", "MeshCollider", "Quad.fbx"},
};

/// The collider was added before there was a mesh.
void FitCollider(Component& collider, PrimitiveType type)
{
    constexpr float kCapsuleHeight = 2;
    // Relies on the order of the enum: Cube, Plane and Quad are reset, Capsule and Cylinder get a
    // height, and a Sphere is left as it was added.
    if (type >= kPrimitiveCube)
        ResetComponentGuarded(collider);
    else if (PhysicsModuleInterface* physics = GetPhysicsModuleInterface(); physics && type != kPrimitiveSphere)
        physics->SetCapsuleColliderHeight(collider, kCapsuleHeight);
}
} // namespace

GameObject* CreatePrimitive(PrimitiveType type)
{
    // The cast turns negative numbers into huge ones, so one comparison refuses both ends: -1
    // becomes 4294967295, which is not below 6.
    if (uint32_t(type) >= std::size(kPrimitives))
        return nullptr;
    const Primitive& primitive = kPrimitives[type];
    GameObject* gameObject = CreateActiveGameObjectWithComponents(
        primitive.name, {"Transform", "MeshFilter", primitive.collider, "MeshRenderer"});
    if (!gameObject)
        return nullptr;

    if (auto* filter = gameObject->GetComponent<MeshFilter>())
        filter->SetSharedMesh(GetBuiltinResourceManager().GetResource<Mesh>(primitive.mesh));
    const NativeTypeRecord* colliderType = TypeRegistry::FindTypeByName(primitive.collider);
    if (Component* collider = colliderType ? gameObject->QueryComponentByType(*colliderType) : nullptr)
        FitCollider(*collider, type);
    if (auto* renderer = gameObject->GetComponent<Renderer>())
        if (const Material* material = Material::GetDefaultMaterial())
            renderer->SetMaterial(material->GetInstanceID(), 0);
    return gameObject;
}
