#pragma once

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Colliders/CompositePaths2D.h"

// Data and scripts know these by number.

enum CompositeGeometryType : int32_t
{
    kCompositeOutlines = 0, ///< edges, hollow inside
    kCompositePolygons = 1
};

enum CompositeGenerationType : int32_t
{
    kGenerateAutomatically = 0, ///< with every change
    kGenerateManually = 1       ///< when a script asks for it
};

/// Merges the colliders of its body into one outline, so that nothing catches where they meet.
///
/// It stands on the game object of the Rigidbody2D. Colliders of this body that have "used by composite" make no shapes
/// of their own. They hand over their outlines, in the space of the body:
///
///     if (CompositeCollider2D* composite = CompositeCollider2D::Find(collider, body))
///         composite->SetColliderPaths(collider, std::move(paths));
///
/// When it awakes, it waits for all of them and merges once. Later changes wait until somebody looks, unless the body
/// is dynamic: a level may lose hundreds of its parts in one frame.
class CompositeCollider2D final : public Collider2D
{
    DECLARE_NATIVE_CLASS(CompositeCollider2D, Collider2D, 66)
    DECLARE_OBJECT_TRANSFER()

public:
    CompositeCollider2D(MemLabelId label, ObjectCreationMode mode);

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Deactivate(DeactivateOperation operation) override;
    bool HasEnabledFlag() const override { return false; }
    bool GetEnabled() const override { return true; }
    void RecreateShapes(const Rigidbody2D* ignoredBody = nullptr) override;
    void SetOffset(const Vector2f& offset) override;

    // --- For the colliders that it merges ---

    /// Finds the composite of this body, if the collider may be a part of it. Returns null when there is none.
    static CompositeCollider2D* Find(const Collider2D& collider, const Rigidbody2D* body);
    /// Whether the composite has the paths that the collider has handed over.
    bool HasPathsOf(const Collider2D& collider) const;
    void SetColliderPaths(const Collider2D& collider, IntPathList2D&& paths);
    void RemoveCollider(const Collider2D& collider);

    /// Merges the composites that have changed. Call it before looking at shapes or contacts, or asking who sleeps.
    static void MergeChanged();
    /// As long as one of these exists, no composite merges. Composites that have changed do so afterwards.
    class MergeLater
    {
    public:
        MergeLater();
        ~MergeLater();
        MergeLater(const MergeLater&) = delete;
        MergeLater& operator=(const MergeLater&) = delete;
    };

    // --- For scripts ---

    CompositeGeometryType GetGeometryType() const { return m_GeometryType; }
    void SetGeometryType(CompositeGeometryType type);
    CompositeGenerationType GetGenerationType() const { return m_GenerationType; }
    void SetGenerationType(CompositeGenerationType type);
    bool GetUseDelaunayMesh() const { return m_UseDelaunayMesh; }
    void SetUseDelaunayMesh(bool use);
    float GetEdgeRadius() const { return m_EdgeRadius; }
    void SetEdgeRadius(float radius); ///< rounds outlines, not polygons
    float GetVertexDistance() const { return m_VertexDistance; }
    void SetVertexDistance(float distance); ///< points that are closer become one
    float GetOffsetDistance() const { return m_OffsetDistance; }
    void SetOffsetDistance(float distance); ///< gaps up to twice this are closed
    void GenerateGeometry();
    const PathList2D& GetPaths();

protected:
    bool PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace) override;
    bool IsInBodySpace() const override { return true; }

private:
    /// The paths that one collider has handed over.
    struct SubCollider
    {
        static const char* GetTypeString() { return "SubCollider"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer);

        PPtr<Collider2D> collider;
        IntPathList2D paths;
        bool isAwaited = false;
    };

    SubCollider* FindSubCollider(const Collider2D& collider) const;
    void GatherColliders();
    void ForgetColliders();
    void SubCollidersChanged();
    void GeometryChanged();
    void SetDistance(float& field, float distance);
    bool CanMergeLater() const;
    void MergeSoon();
    void MergeNow();
    void ReplaceChangedShapes(PreparedShapes2D& shapes);
    void MergeColliders();
    void PrepareOutlines(PreparedShapes2D& shapes) const;

    CompositeGeometryType m_GeometryType = kCompositeOutlines;
    CompositeGenerationType m_GenerationType = kGenerateAutomatically;
    float m_EdgeRadius = 0;
    dynamic_array<SubCollider> m_SubColliders;
    Polygon2D m_CompositePaths;
    float m_VertexDistance = kCompositeVertexDistance;
    float m_OffsetDistance = kCompositeOffsetDistance;
    bool m_UseDelaunayMesh = false;
    PPtr<GameObject> m_CompositeGameObject; // the game object of the composite that these colliders belong to

    int32_t m_AwaitedCount = 0;
    mutable size_t m_LastFound = 0; // the last search ended here: colliders are asked for in their order
    bool m_IsDirty = false;         // the paths are not those of the colliders
    bool m_KeepsShapes = false;     // keeps the shapes that haven't changed
    bool m_IsGenerating = false;
    bool m_IsLeaving = false; // colliders must do without it
};
