#pragma once

#include "Modules/Physics/Contacts/PairFiltering.h"
#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Math/AABB.h"

class ArticulationBody;
class PhysicMaterial;
class PhysicsSceneRecord;
class Rigidbody;
class Transform;
struct Ray;
struct RaycastHit;

/// Gives its game object a shape that others bump into. The classes derived from it bring the geometry.
///
/// A collider has one shape in PhysX while it is enabled on an active game object. It lies on the actor of the next
/// body up the hierarchy: an ArticulationBody, or else a Rigidbody. Without any, the collider has a static actor of its
/// own. Whenever that changes, the shape is made again.
///
/// Scale never is part of a pose in PhysX: it goes into the geometry. Main thread only; jobs read what decides about
/// pairs.
class Collider : public Component
{
    DECLARE_NATIVE_CLASS(Collider, Component, 56)
    DECLARE_OBJECT_TRANSFER()

public:
    Collider(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void SupportedMessagesDidChange(uint32_t messageMask) override;
    void Deactivate(DeactivateOperation operation) override;
    bool HasEnabledFlag() const override { return true; }
    bool GetEnabled() const override { return m_Enabled; }
    void SetEnabled(bool enabled) override;

    static void InitializeClass();

    // --- What kinds of colliders differ in ---

    virtual bool SupportsMaterial() const { return true; }
    virtual bool SupportsIsTrigger() const { return true; }
    virtual void SetIsTrigger(bool isTrigger);
    virtual bool GetIsTrigger() const { return m_IsTrigger; }
    virtual Rigidbody* GetRigidbody() const;
    virtual bool HasInside() const { return true; } ///< false for a mere surface
    /// The box in the world, where the physics has the collider.
    virtual AABB GetBounds() const;
    // These tell where the shape lies in the space of the game object.
    virtual Vector3f GetCenter() const { return Vector3f::kZero; }
    virtual Quaternionf GetShapeRotation() const { return Quaternionf::kIdentity; }

    /// Makes the shape, even if there is one already. `ignoredBody` is about to go.
    virtual void Create(const Component* ignoredBody) = 0;
    virtual void Cleanup();
    virtual void CreateIfNeeded();
    /// Called after the transform has got another parent. Returns true when the shape was made again.
    virtual bool ReattachIfBodyChanged();
    virtual void ScaleChanged() {}
    virtual bool ScalesQuickly() const { return true; } ///< quickly enough to do so in each frame
    /// Called when the transform has moved. Unless `force` is set, a body on the same game object has moved along.
    virtual void PoseChanged(bool force);

    // --- For bodies, scenes and other modules ---

    Vector3f GetWorldCenter() const;
    /// The pose that the shape would have if the transform were there.
    virtual physx::PxTransform CalculateShapePose(const Vector3f& position, const Quaternionf& rotation,
                                                  const Vector3f& scale) const;

    /// The pose of the shape on that body, without the body's scale.
    physx::PxTransform CalculatePoseOnBody(const Transform& body) const;

    physx::PxShape* GetShape() const { return m_Shape; }
    physx::PxRigidActor* GetActor() const; ///< null without a shape
    PhysicsSceneRecord* GetPhysicsScene() const { return m_PhysicsScene; }
    ArticulationBody* GetArticulationBody() const;
    /// The Rigidbody or ArticulationBody that the collider belongs to. Null for static colliders.
    Component* GetAttachedBody() const;

    void RecreateIfActive(const Component* ignoredBody);
    void TransformChanged(bool isScaled);

    void SetCollisionsDisabled(bool disabled);
    void SetCollisionDetectionMode(int32_t mode);
    /// Called when the messages that the game object or its body answer have changed.
    void UpdateContactReports();
    /// Called when the layer overrides of the body or of the collider itself have changed.
    virtual void LayerOverridesChanged();
    const LayerOverrides& GetLayerOverrides() const { return m_LayerOverrides; }

    bool IsIgnoring(const Collider& other) const;
    /// Notes on this side that the two ignore each other. The other side must be told, too.
    void SetIgnoreCollision(Collider& other, bool ignore);

    // --- For scripts ---

    float GetContactOffset() const { return m_ContactOffset; }
    void SetContactOffset(float offset);
    bool GetHasModifiableContacts() const { return m_HasModifiableContacts; }
    void SetHasModifiableContacts(bool modifiable);
    bool GetProvidesContacts() const { return m_ProvidesContacts; }
    void SetProvidesContacts(bool provides);
    int32_t GetLayerOverridePriority() const { return m_LayerOverridePriority; }
    void SetLayerOverridePriority(int32_t priority);
    uint32_t GetIncludeLayers() const { return m_IncludeLayers.m_Bits; }
    void SetIncludeLayers(uint32_t layers);
    uint32_t GetExcludeLayers() const { return m_ExcludeLayers.m_Bits; }
    void SetExcludeLayers(uint32_t layers);

    PPtr<PhysicMaterial> GetSharedMaterial() const { return m_Material; }
    void SetMaterial(PPtr<PhysicMaterial> material);
    /// The material that no other collider has. The first call makes it.
    PPtr<PhysicMaterial> GetMaterial();

    Vector3f ClosestPoint(const Vector3f& point) const;
    Vector3f ClosestPointOnBounds(const Vector3f& point, float& squaredDistance) const;
    /// Finds where the ray meets this collider, and no other. Settings tell whether triangles are hit from behind, too.
    bool Raycast(const Ray& ray, float distance, RaycastHit& hit) const;

protected:
    /// Makes the shape, once a class has its geometry: the last part of every Create.
    void CreateWithGeometry(const physx::PxGeometry& geometry, const Component* ignoredBody);
    /// Changes the geometry of a shape that stays where it is.
    void SetGeometry(const physx::PxGeometry& geometry);
    /// Called when something has changed that the mass of the body depends on.
    void UpdateBodyMassProperties();
    /// Called when something has changed that further shapes of the collider take over from its own: who touches it,
    /// and how.
    virtual void ShapeSettingsChanged() {}
    void PrepareCreate(); ///< afterwards, no query reads the physics, and the old shape is gone
    bool IsActiveAndEnabled() const;
    void TellVehicles() const; ///< call it while there is a shape, which may be the ground of vehicles

    Rigidbody* FindRigidbody(const Component* ignored) const;
    ArticulationBody* FindArticulationBody(const Component* ignored) const;

    template <class T>
    bool Store(T& field, const T& value);
    void UpdateLayerOverrides(const physx::PxRigidActor& actor);

    static constexpr char kCouldNotCreateActor[] =
        "Could not create actor. Maybe you are using too many colliders or rigidbodies in your scene?";

    physx::PxShape* m_Shape = nullptr; // its userData is this, as an Object
    PhysicsSceneRecord* m_PhysicsScene = nullptr;

    // Stored. Wheels have them in another order.
    BitField m_IncludeLayers;
    BitField m_ExcludeLayers;
    int32_t m_LayerOverridePriority = 0;
    bool m_ProvidesContacts = false;
    bool m_Enabled = true;

private:
    void CreateOnBody(const physx::PxGeometry& geometry, physx::PxRigidActor* actor, const Transform& body,
                      uint32_t traits);
    void CreateOnStaticActor(const physx::PxGeometry& geometry);
    bool CreateShape(const physx::PxGeometry& geometry, physx::PxRigidActor& actor, const physx::PxTransform& localPose,
                     uint32_t traits);
    physx::PxTransform CalculatePose() const;
    void WakeBody();
    void PairsChanged(); ///< called when other colliders may touch it

    // These choose what the shape gets on that actor.
    physx::PxMaterial* ChoosePxMaterial() const;
    physx::PxShapeFlags ChooseShapeFlags(physx::PxGeometryType::Enum type, const physx::PxRigidActor& actor) const;
    uint32_t ChoosePairFlags(const physx::PxRigidActor& actor) const;

    void OnLayersChanged();
    void OnRigidbodyAdded(Rigidbody* body);
    void SetRegistered(bool registered);
    void ChooseContactOffset();
    template <class Function>
    void ChangeFilterWords(Function change);

    PPtr<PhysicMaterial> m_Material;
    bool m_IsTrigger = false;

    bool m_HasModifiableContacts = false;
    bool m_IsRegistered = false; // the transform is watched for it
    float m_ContactOffset = 0;   ///< until it awakes
    LayerOverrides m_LayerOverrides;
    dynamic_array<Collider*> m_IgnoredColliders{kMemPhysics}; // sorted by address
};

/// The collider of a shape. Null when the shape belongs to no collider.
inline Collider* GetCollider(const physx::PxShape& shape)
{
    return static_cast<Collider*>(static_cast<Object*>(shape.userData));
}
