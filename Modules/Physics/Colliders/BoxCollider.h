#pragma once

#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/DeferredPhysicsMessage.h"

/// A box along the axes of its game object. It stays a box even where a scale above skews the object.
class BoxCollider final : public Collider
{
    DECLARE_NATIVE_CLASS(BoxCollider, Collider, 65)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider::Collider;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void ResetFromComponents() override;
    void Create(const Component* ignoredBody) override;
    void Cleanup() override;
    void ScaleChanged() override;

    const Vector3f& GetSize() const { return m_Size; }
    void SetSize(const Vector3f& size);
    Vector3f GetCenter() const override { return m_Center; }
    void SetCenter(const Vector3f& center);

    // These are in the world.
    Vector3f CalculateWorldHalfExtents(const Vector3f& scale) const; ///< negative sizes count as positive ones
    Vector3f GetWorldHalfExtents() const;

private:
    physx::PxBoxGeometry BuildGeometry();

    Vector3f m_Size = Vector3f::kOne;
    Vector3f m_Center = Vector3f::kZero;
    DeferredPhysicsMessage m_NegativeSizeWarning{
        "BoxColliders does not support negative scale or size.\n"
        "The effective box size has been forced positive and is likely to give unexpected collision geometry.\n"
        "If you absolutely need to use negative scaling you can use the convex MeshCollider.",
        this, true};
    DeferredPhysicsMessage m_CombinedMeshWarning{
        "BoxColliders created at Runtime cannot determine their initial size from combined Static Meshes.\n"
        "Combined Static Meshes do not always have the same size as the original Mesh.\n"
        "Either create the Box Collider via the Editor, or set BoxCollider.size to the specific value you need.",
        this, true};
};
