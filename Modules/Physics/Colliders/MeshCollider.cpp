#include "Modules/Physics/Colliders/MeshCollider.h"

#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Cooking/CollisionMeshCooking.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <cmath>

REGISTER_NATIVE_CLASS(MeshCollider, "Physics", {.initialize = &MeshCollider::InitializeClass})

static constexpr uint32_t kDefaultCookingOptions = 30;

void MeshCollider::InitializeClass()
{
    GetMessageHandler().Register<MeshCollider, &MeshCollider::OnDidModifyMesh>(kOnDidModifyMesh);
    GetMessageHandler().Register<MeshCollider, &MeshCollider::OnDidModifyMeshDelete>(kOnDidModifyMeshDelete);
}

template <class TransferFunction>
void MeshCollider::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(5);
    transfer.Transfer(m_Convex, "m_Convex");
    transfer.Align();
    auto options = int32_t(m_CookingOptions);
    transfer.Transfer(options, "m_CookingOptions");
    transfer.Align();
    m_CookingOptions = uint32_t(options);
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(3))
        m_CookingOptions |= kUseFastMidphase;
    transfer.Transfer(m_Mesh, "m_Mesh");
}
IMPLEMENT_OBJECT_TRANSFER(MeshCollider)

void MeshCollider::Reset()
{
    Super::Reset();
    m_Convex = false;
    m_CookingOptions = kDefaultCookingOptions;
    m_IsMeshDirty = true;
    const auto* filter = GetGameObjectPtr() ? GetGameObject().GetComponent<MeshFilter>() : nullptr;
    if (filter && m_Mesh.IsNull() && !filter->GetSharedMesh().IsNull())
    {
        m_Mesh = filter->GetSharedMesh();
        RecreateIfActive(nullptr);
    }
}

void MeshCollider::AwakeFromLoad(AwakeFromLoadMode mode)
{
    const bool isConvexInUse = m_Shape && m_Shape->getGeometryType() == PxGeometryType::eCONVEXMESH;
    if (m_Shape && (isConvexInUse != m_Convex || m_Mesh != m_MeshInUse || m_IsMeshDirty))
        RecreateIfActive(nullptr);
    Super::AwakeFromLoad(mode);
}

// --- Settings ---

void MeshCollider::SetSharedMesh(PPtr<Mesh> mesh)
{
    SyncBatchQueries();
    if (mesh == m_Mesh && mesh == m_MeshInUse && !m_IsMeshDirty)
        return;
    m_Mesh = mesh;
    ReportObjectChanged(this);
    RecreateIfActive(nullptr);
}

void MeshCollider::SetConvex(bool convex)
{
    if (GetIsTrigger() && !convex)
    {
        LogErrorObject(GetInstanceID(), "Triggers on concave MeshColliders are not supported");
        return;
    }
    SyncBatchQueries();
    if (!Store(m_Convex, convex) && m_Shape && m_Mesh == m_MeshInUse && !m_IsMeshDirty)
        return;
    RecreateIfActive(nullptr);
}

void MeshCollider::SetIsTrigger(bool isTrigger)
{
    if (isTrigger && !m_Convex)
    {
        LogErrorObject(GetInstanceID(), "Triggers on concave MeshColliders are not supported");
        return;
    }
    Super::SetIsTrigger(isTrigger);
}

void MeshCollider::SetCookingOptions(uint32_t options)
{
    SyncBatchQueries();
    if (m_CookingOptions == options)
        return;
    m_CookingOptions = options;
    ReportObjectChanged(this);
    RecreateIfActive(nullptr);
}

// --- The mesh ---

/// PhysX scales along any three axes at right angles, and hulls only without mirroring them. Returns false if the
/// transforms above deform the mesh in any other way: then it has to be cooked in that form.
bool MeshCollider::FindScale(Vector3f& scale, Quaternionf& axes) const
{
    constexpr float kMaxShear = 0.01F;
    const auto isSmall = [](float shear) { return std::abs(shear) <= kMaxShear; }; // false for NaN
    const Matrix3x3f matrix = GetTransform().GetWorldScale();
    scale = Vector3f(matrix.Get(0, 0), matrix.Get(1, 1), matrix.Get(2, 2));
    axes = Quaternionf::kIdentity;
    const Vector3f shear(matrix.Get(1, 0), matrix.Get(2, 0), matrix.Get(2, 1));
    if (!isSmall(shear.x - matrix.Get(0, 1)) || !isSmall(shear.y - matrix.Get(0, 2)) ||
        !isSmall(shear.z - matrix.Get(1, 2)))
        return false;
    if (!isSmall(shear.x) || !isSmall(shear.y) || !isSmall(shear.z))
    {
        PxQuat rotation;
        scale = FromPx(PxDiagonalize(PxMat33(PxVec3(scale.x, shear.x, shear.y), PxVec3(shear.x, scale.y, shear.z),
                                             PxVec3(shear.y, shear.z, scale.z)),
                                     rotation));
        axes = FromPx(rotation.getConjugate());
    }
    return !m_Convex || (scale.x >= 0 && scale.y >= 0 && scale.z >= 0);
}

static bool HasScaleUpTo(float highest, const Vector3f& scale)
{
    const auto isUsable = [&](float s) { return std::abs(s) >= PX_MESH_SCALE_MIN && std::abs(s) <= highest; };
    return isUsable(scale.x) && isUsable(scale.y) && isUsable(scale.z);
}

/// Single numbers are too coarse for rays to find its triangles, unless it is cooked smaller and scaled.
static bool IsTooLargeForRays(const AABB& bounds, const Vector3f& scale)
{
    constexpr float kLargest = 300000;
    const Vector3f size = Scale(bounds.GetExtent(), scale);
    return std::max({std::abs(size.x), std::abs(size.y), std::abs(size.z)}) > kLargest;
}

bool MeshCollider::ScalesQuickly() const
{
    Vector3f scale;
    Quaternionf axes;
    Mesh* mesh = m_Mesh;
    return mesh && FindScale(scale, axes) && HasScaleUpTo(PX_MESH_SCALE_MAX, scale) &&
           mesh->GetCollisionMeshData().CanShare(m_CookingOptions, m_Convex);
}

void MeshCollider::LogUnusableMesh(const Mesh& mesh, const char* reason) const
{
    const RuntimeScene* scene = GetTransform().GetScene();
    LogErrorObject(GetInstanceID(),
                   "This Mesh Collider is attached to GameObject at path '%s' with Mesh '%s' in Scene "
                   "'%s'%s",
                   GetHierarchyPath(*this).c_str(), mesh.GetName(), scene ? scene->GetName().c_str() : "", reason);
}

/// Chooses the mesh that the shape can use with its scale. The result has no mesh when none fits.
MeshCollider::ScaledMesh MeshCollider::ChooseMesh() const
{
    Mesh* mesh = m_Mesh;
    if (!mesh)
        return {};
    ScaledMesh scaled;
    const bool isPlainScale = FindScale(scaled.scale, scaled.axes);
    constexpr float kLargestStar = 1e13F;
    if (!HasScaleUpTo(kLargestStar, scaled.scale))
        return {};
    const bool isHuge = !HasScaleUpTo(PX_MESH_SCALE_MAX, scaled.scale) ||
                        (mesh->CanAccess() && IsTooLargeForRays(mesh->GetLocalBounds(), scaled.scale));

    CollisionMeshData& shared = mesh->GetCollisionMeshData();
    if (isPlainScale && !isHuge && shared.CanShare(m_CookingOptions, m_Convex))
    {
        scaled.mesh = shared.GetSharedCollisionMesh(*mesh, m_CookingOptions, m_Convex);
        scaled.isShared = true;
        return scaled;
    }
    const Transform& transform = GetTransform();
    constexpr float kHugeScale = 0.1F * PX_MESH_SCALE_MAX; // rays miss hulls that are scaled more
    scaled = {.scale = Vector3f::kOne * (isHuge ? kHugeScale : 1)};
    if (mesh->GetVertexCount() == 0)
        LogUnusableMesh(*mesh, ", but the mesh doesn't have any vertices.");
    else if (!mesh->CanAccess())
        LogUnusableMesh(*mesh,
                        " but doesn't have Read/Write enabled. Only colliders that have default cooking options, "
                        "are not scaled non-uniformly, and their meshes are not marked dirty can leave this "
                        "disabled.");
    else
    {
        Matrix4x4f cooked; // takes out the scale that PhysX applies
        cooked.SetScale(Vector3f::kOne / scaled.scale.x);
        const uint32_t type = transform.GetTransformType() | (isHuge ? kUniformScaleTransform : 0);
        scaled.mesh =
            CookCollisionMesh(*mesh, m_Convex, m_CookingOptions, cooked * Matrix4x4f(transform.GetWorldScale()), type);
    }
    return scaled;
}

// --- The shape ---

/// Returns null when there is none.
const char* MeshCollider::FindReasonAgainstTriangles(const Component* ignoredBody) const
{
    const Rigidbody* body = FindRigidbody(ignoredBody);
    if (body && !body->GetIsKinematic())
        return "Non-convex MeshCollider with non-kinematic Rigidbody is no longer supported since Quarn 5.\n"
               "If you want to use a non-convex mesh either make the Rigidbody kinematic or remove the Rigidbody "
               "component.";
    if (FindArticulationBody(ignoredBody))
        return "Non-convex MeshCollider with ArticulationBody is not supported.\n"
               "If you want to use a non-convex mesh either use the Rigidbody kinematic or remove the ArticulationBody "
               "component.";
    if (GetIsTrigger())
        return "Non-convex MeshCollider cannot be used as a trigger since Quarn 5.\n"
               "If you want to use this mesh as a trigger you have to make the MeshCollider convex.";
    return nullptr;
}

/// The shape keeps what it needs.
template <class Function>
void MeshCollider::WithGeometry(const ScaledMesh& mesh, Function function) const
{
    const PxMeshScale scale(ToPx(mesh.scale), ToPx(mesh.axes));
    if (m_Convex)
        function(PxConvexMeshGeometry(GetConvexMesh(mesh.mesh), scale, PxConvexMeshGeometryFlag::eTIGHT_BOUNDS));
    else
        function(PxTriangleMeshGeometry(GetTriangleMesh(mesh.mesh), scale));
    if (!mesh.isShared)
        reinterpret_cast<PxBase*>(mesh.mesh)->release();
}

void MeshCollider::Create(const Component* ignoredBody)
{
    SyncBatchQueries();
    Cleanup();
    m_MeshInUse = m_Mesh;
    m_IsMeshDirty = true; // until there is a shape
    Mesh* mesh = m_Mesh;
    if (!mesh)
        return;
    m_MeshLink.Attach(mesh->GetUsers());
    if (!m_Convex)
    {
        if (Rigidbody* body = FindRigidbody(ignoredBody))
            body->AddNonConvexCollider(m_BodyNode);
        m_Refusal.text = FindReasonAgainstTriangles(ignoredBody);
        if (m_Refusal.text)
        {
            GetPhysicsManager().QueueDeferredMessage(m_Refusal);
            return;
        }
    }
    const ScaledMesh scaled = ChooseMesh();
    if (!scaled.mesh)
        return;
    WithGeometry(scaled, [&](const PxGeometry& geometry) { CreateWithGeometry(geometry, ignoredBody); });
    m_IsMeshDirty = false;
}

void MeshCollider::OnDidModifyMeshDelete(Mesh* mesh)
{
    Cleanup();
    ColliderLostAsset(*this);
}

void MeshCollider::Cleanup()
{
    m_MeshLink.Detach();
    m_BodyNode.Unlink();
    m_Refusal.node.Unlink();
    Super::Cleanup();
}

void MeshCollider::ScaleChanged()
{
    if (!m_Shape)
        return;
    SyncBatchQueries();
    const ScaledMesh scaled = ChooseMesh();
    if (scaled.mesh)
        WithGeometry(scaled, [&](const PxGeometry& geometry) { SetGeometry(geometry); });
    else
        LogWarningObject(GetInstanceID(),
                         "Setting scale failed, ignoring request. Please check all scaling axes are non-zero.");
}

void MeshCollider::PoseChanged(bool force)
{
    if (m_Shape)
        Super::PoseChanged(force);
    else
        RecreateIfActive(nullptr);
}
