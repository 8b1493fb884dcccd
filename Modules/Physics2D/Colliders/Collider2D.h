#pragma once

#include "Modules/Physics2D/Colliders/CompositePaths2D.h"
#include "Modules/Physics2D/Solver/SolverMath2D.h"
#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector2f.h"

#include <span>

class CompositeCollider2D;
class Effector2D;
class PhysicsMaterial2D;
class PhysicsSceneWorld;
class PreparedShapes2D;
class Rigidbody2D;
class Shape2D;
struct FixtureDef2D;
struct PhysicsBody2D;
struct PhysicsFixture2D;

/// Gives its game object a shape in the plane of x and y that others bump into. The classes derived from it bring the
/// geometry.
///
/// While it is enabled on an active game object, it has shapes on a body: that of the Rigidbody2D on the game object or
/// on the next one above, else the ground of its physics scene. The shapes are made in the body's space. When the
/// collider's place there changes, or what its geometry depends on, they are rebuilt. Main thread only, not while a
/// scene is stepped; contact filters read what decides about pairs.
class Collider2D : public Behaviour
{
    DECLARE_NATIVE_CLASS(Collider2D, Behaviour, 53)
    DECLARE_OBJECT_TRANSFER()

public:
    Collider2D(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Deactivate(DeactivateOperation operation) override;
    void SetEnabled(bool enabled) override;
    void AddToManager() override;
    void RemoveFromManager() override;

    // --- What kinds of colliders differ in ---

    /// The reasons for which shapes go. What happens to the contacts depends on them.
    enum DestroyReason
    {
        kDestroyToRebuild,    ///< the collider goes on touching what it touches
        kDestroyDeactivated,  ///< contacts end, which scripts may hear
        kDestroyDisabled,     ///< contacts end, which scripts may hear
        kDestroyForOtherBody, ///< contacts end, and begin again with the other body
    };
    virtual void DestroyShapes(DestroyReason reason);
    /// Makes the shapes again if the collider has some. `ignoredBody` is about to go.
    virtual void RecreateShapes(const Rigidbody2D* ignoredBody = nullptr);
    virtual void SetOffset(const Vector2f& offset);
    /// Whether the collider can be part of a CompositeCollider2D.
    virtual bool IsCompositeCapable() const { return false; }

    // --- Its shapes ---

    const dynamic_array<PhysicsFixture2D*>& GetShapes() const { return m_Shapes; }
    PhysicsSceneWorld* GetPhysicsScene() const { return m_PhysicsScene; }
    /// The body that the shapes are on. Null without shapes.
    PhysicsBody2D* GetShapeBody() const;
    /// The matrix from the collider's space to that of its body, as it was when the shapes were made.
    const Matrix4x4f& GetShapeSpace() const { return m_ShapeSpace; }
    /// A number that only tells whether shapes have changed.
    uint32_t GetShapeHash() const { return m_ShapeHash; }

    enum ErrorState : uint32_t
    {
        kNoError,
        kNoShape,          ///< the geometry can't be made into any shape
        kSubstituteShapes, ///< some of it is left out, or something else stands for it
    };
    ErrorState GetErrorState() const { return m_ErrorState; }

    /// The Rigidbody2D that the shapes are on. Without shapes, `search` finds the one that is next in the hierarchy.
    Rigidbody2D* GetAttachedRigidbody(bool search = true) const;

    // --- For the manager and for bodies ---

    /// Called when the transform was moved, turned or scaled. Makes the shapes again if they lie elsewhere on their
    /// body.
    void TransformChanged();
    /// Called when the transform, or one above it, has another parent.
    void ReattachToRigidbody();
    void RefreshMaterial();
    /// Called when the body has begun to add up its mass, or no longer does so. The body has to add it up afterwards.
    void RefreshDensity();
    /// Decides again about the contacts, by the present layers and materials, and wakes the bodies that are concerned.
    void RecalculateContacts();
    /// Has everything that touches the collider begin to do so once more, without telling scripts.
    void RenewContacts();
    void WakeTouchingBodies();
    /// The effector on the game object, or null.
    Effector2D* FindEffector() const;
    /// Marks contacts that are going to end and begin again, which scripts should not hear.
    void FlagContactsForRecreation();

    // --- For the composite that merges it with others ---

    bool IsUsedByComposite() const { return m_UsedByComposite && IsCompositeCapable(); }
    /// Sets the composite that has the collider's outline, or waits for it. The one before must do without.
    void SetComposite(CompositeCollider2D* composite);

    // --- For scripts ---

    AABB GetBounds() const;
    bool OverlapPoint(const Vector2f& point) const;

    float GetDensity() const { return m_Density; }
    void SetDensity(float density); ///< only counts with automatic mass: see Rigidbody2D::SetUseAutoMass
    PPtr<PhysicsMaterial2D> GetSharedMaterial() const { return m_Material; }
    void SetSharedMaterial(PPtr<PhysicsMaterial2D> material);
    float GetFriction() const;
    float GetBounciness() const;
    bool GetIsTrigger() const { return m_IsTrigger; }
    void SetIsTrigger(bool isTrigger);
    bool GetUsedByEffector() const { return m_UsedByEffector; }
    void SetUsedByEffector(bool used);
    bool GetUsedByComposite() const { return m_UsedByComposite; }
    void SetUsedByComposite(bool used);
    const Vector2f& GetOffset() const { return m_Offset; }

    // Masks of layers. A bit stands for each.
    uint32_t GetIncludeLayers() const { return m_IncludeLayers.m_Bits; } ///< these layers always touch it
    void SetIncludeLayers(uint32_t layers) { SetLayers(m_IncludeLayers, layers); }
    uint32_t GetExcludeLayers() const { return m_ExcludeLayers.m_Bits; } ///< these layers never touch it
    void SetExcludeLayers(uint32_t layers) { SetLayers(m_ExcludeLayers, layers); }
    int32_t GetLayerOverridePriority() const { return m_LayerOverridePriority; } ///< when two colliders disagree
    void SetLayerOverridePriority(int32_t priority);
    uint32_t GetForceSendLayers() const { return m_ForceSendLayers.m_Bits; } ///< these layers are pushed by it
    void SetForceSendLayers(uint32_t layers) { SetLayers(m_ForceSendLayers, layers); }
    uint32_t GetForceReceiveLayers() const { return m_ForceReceiveLayers.m_Bits; } ///< these layers push it
    void SetForceReceiveLayers(uint32_t layers) { SetLayers(m_ForceReceiveLayers, layers); }
    uint32_t GetContactCaptureLayers() const
    {
        return m_ContactCaptureLayers.m_Bits;
    } ///< contacts are kept for scripts
    void SetContactCaptureLayers(uint32_t layers) { SetLayers(m_ContactCaptureLayers, layers); }
    uint32_t GetCallbackLayers() const { return m_CallbackLayers.m_Bits; } ///< scripts hear of these layers
    void SetCallbackLayers(uint32_t layers);

protected:
    /// Makes shapes in the space of the body. Returns false, and sets the error state, when there are none.
    virtual bool PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace) = 0;
    /// Prepares the outline for a composite, in place of shapes, in the space of the body. Without paths, the error
    /// state is set.
    virtual IntPathList2D PrepareCompositePaths(const Matrix4x4f& shapeSpace) { return IntPathList2D(kMemPhysics2D); }
    /// Whether the geometry is already where the shapes should be.
    virtual bool IsInBodySpace() const { return false; }

    /// Called when the geometry has changed, but its i-th part still makes the i-th shape. Shapes of the same kind as
    /// before keep their contacts.
    void UpdateShapes();
    void RemoveShapes(size_t first, size_t count);
    /// Removes some shapes by their indices, which ascend, and adds others behind the rest.
    void ReplaceShapes(std::span<const size_t> removed, const PreparedShapes2D& added);

    bool IsActiveAndEnabled() const;
    // Stores a value that differs enough from the present one, and tells those who follow changes. Returns whether it
    // did so.
    bool Store(float& field, float value, float lowest, float highest);
    bool StoreSize(Vector2f& field, const Vector2f& size);
    static Vector2f LimitSize(const Vector2f& size); ///< both sides are at least 0.0001
    static constexpr float kLargestEdgeRadius = 1000000;

    void SetErrorState(ErrorState state) { m_ErrorState = state; }
    /// Turns a point of the collider, with its offset, into one in the space of the body.
    Vector2f ToShapeSpace(const Matrix4x4f& shapeSpace, const Vector2f& point) const;

    /// Transfers the offset at its place: in class version 1, some colliders stored it last.
    template <class TransferFunction>
    void TransferOldCenter(TransferFunction& transfer)
    {
        if (!TransferFunction::kIsReading || !transfer.IsVersionSmallerOrEqual(1))
            return;
        transfer.Transfer(m_Offset, "m_Center");
        if (!IsFinite(m_Offset))
            m_Offset = Vector2f::kZero;
    }

private:
    struct Place
    {
        PhysicsBody2D* body;
        Matrix4x4f shapeSpace;
    };
    Place FindPlace(const Rigidbody2D* ignoredBody) const;
    bool CreateShapes(const Rigidbody2D* ignoredBody = nullptr);
    float GetDensityOn(const PhysicsBody2D& body) const;
    FixtureDef2D DescribeShapes(const PhysicsBody2D& body);
    PhysicsFixture2D* AttachShape(const Shape2D& shape, FixtureDef2D& description, PhysicsBody2D& body);
    void AttachShapes(const PreparedShapes2D& shapes, size_t first, PhysicsBody2D& body);
    bool UpdateShape(PhysicsFixture2D*& fixture, Shape2D*& shape, FixtureDef2D& description, PhysicsBody2D& body);
    bool ApplyLayers(PhysicsFixture2D& shape) const;
    template <class Function>
    void ForEachContact(const Function& function) const;
    void SetLayers(BitField& field, uint32_t layers);
    void EndContacts(DestroyReason reason);
    void OnRigidbodyAdded(Rigidbody2D* body);
    struct Surface
    {
        float friction;
        float bounciness;
    };
    Surface GetSurface(const Rigidbody2D* body) const;

    // Stored
    float m_Density = 1;
    PPtr<PhysicsMaterial2D> m_Material;
    BitField m_IncludeLayers;
    BitField m_ExcludeLayers;
    int32_t m_LayerOverridePriority = 0;
    BitField m_ForceSendLayers{UINT32_MAX};
    BitField m_ForceReceiveLayers{UINT32_MAX};
    BitField m_ContactCaptureLayers{UINT32_MAX};
    BitField m_CallbackLayers{UINT32_MAX};
    bool m_IsTrigger = false;
    bool m_UsedByEffector = false;
    bool m_UsedByComposite = false;
    Vector2f m_Offset = Vector2f::kZero;

    ErrorState m_ErrorState = kNoError;
    PPtr<CompositeCollider2D> m_Composite;                    // the one that has its outline
    dynamic_array<PhysicsFixture2D*> m_Shapes{kMemPhysics2D}; // the body owns them
    Matrix4x4f m_ShapeSpace = Matrix4x4f::identity;
    PhysicsSceneWorld* m_PhysicsScene = nullptr; // while it is active
    uint32_t m_ShapeHash;
};

/// The box around all shapes, where their bodies are. With `addRadius`, rounded shapes are as large as scripts see
/// them.
AABB2D GetShapesAABB(const dynamic_array<PhysicsFixture2D*>& shapes, bool addRadius);
