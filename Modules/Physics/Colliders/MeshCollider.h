#pragma once

#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/DeferredPhysicsMessage.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/NotificationLinks.h"

class CollisionMesh;
class Mesh;

/// A collider in the shape of a mesh: of its triangles, or of the convex hull around it. Triangles neither move freely
/// nor serve as triggers.
///
/// All colliders of a mesh share what PhysX needs of it, unless the mesh has changed since, the options differ, or the
/// scale is one that PhysX cannot add: then a collider makes its own. Such a one keeps its shape while it turns below
/// an uneven scale, until it is scaled or rebuilt.
class MeshCollider final : public Collider
{
    DECLARE_NATIVE_CLASS(MeshCollider, Collider, 64)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider::Collider;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void SetIsTrigger(bool isTrigger) override;
    bool HasInside() const override { return m_Convex; }
    void Create(const Component* ignoredBody) override;
    void Cleanup() override;
    void ScaleChanged() override;
    bool ScalesQuickly() const override;
    void PoseChanged(bool force) override;

    static void InitializeClass();

    PPtr<Mesh> GetSharedMesh() const { return m_Mesh; }
    void SetSharedMesh(PPtr<Mesh> mesh);
    const Mesh* GetSharedMeshObject() const { return m_Mesh; } ///< null when there is none
    bool GetConvex() const { return m_Convex; }
    void SetConvex(bool convex);
    uint32_t GetCookingOptions() const { return m_CookingOptions; } ///< see Cooking/CollisionMeshCooking.h
    void SetCookingOptions(uint32_t options);

private:
    struct ScaledMesh
    {
        CollisionMesh* mesh = nullptr;
        Vector3f scale = Vector3f::kOne;
        Quaternionf axes = Quaternionf::kIdentity; ///< the axes along which it is scaled
        bool isShared = false;
    };

    ScaledMesh ChooseMesh() const;
    bool FindScale(Vector3f& scale, Quaternionf& axes) const;
    void LogUnusableMesh(const Mesh& mesh, const char* reason) const;
    const char* FindReasonAgainstTriangles(const Component* ignoredBody) const;
    template <class Function>
    void WithGeometry(const ScaledMesh& mesh, Function function) const;
    void OnDidModifyMesh() { m_IsMeshDirty = true; }
    void OnDidModifyMeshDelete(Mesh* mesh);

    PPtr<Mesh> m_Mesh;
    uint32_t m_CookingOptions = 30;
    bool m_Convex = false;

    PPtr<Mesh> m_MeshInUse;    // what the shape was made of
    bool m_IsMeshDirty = true; // the mesh has changed since
    NotificationLinkNode m_MeshLink{*this};
    ListNode<MeshCollider> m_BodyNode{this}; // in the list of a body that such a shape may not move with
    DeferredPhysicsMessage m_Refusal{nullptr, this, false};
};
