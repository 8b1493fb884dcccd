/*
 * Keeps the settings of a renderer whose mesh is moved by bones, blend shapes or a cloth, and
 * notes what each change makes stale. Setters store a value and then, as needed, raise m_DirtyAABB
 * or m_NeedsSkinning, empty the bone caches or call MarkDirty; bounds and vertices are worked out
 * later from those marks. A new mesh goes through ResolveMesh, which compares m_Mesh with
 * m_CachedMesh, moves the link for notifications and ends in OnDidModifyMesh, the handler that the
 * mesh's own messages reach too.
 */
#include "Runtime/Graphics/SkinnedMeshRenderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshBufferWrapper.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Mesh/Skinning/BlendShapeAnimationBinding.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinnedMeshRendererManager.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/ClothModuleInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <utility>

template <class TransferFunction>
void SkinnedMeshRenderer::Transfer(TransferFunction& transfer)
{
    // Only lasting settings are stored. AwakeFromLoad finds m_CachedMesh again from m_Mesh and
    // clears m_BoneTransforms.
    transfer.SetVersion(2);
    Super::Transfer(transfer);
    transfer.Transfer(m_Quality, "m_Quality", kMetaNotAnimatable);
    transfer.Transfer(m_UpdateWhenOffscreen, "m_UpdateWhenOffscreen");
    transfer.Transfer(m_SkinnedMotionVectors, "m_SkinnedMotionVectors");
    transfer.Align();
    transfer.Transfer(m_Mesh, "m_Mesh");
    transfer.Transfer(m_Bones, "m_Bones", kMetaHidden);
    transfer.Align();
    transfer.Transfer(m_BlendShapeWeights, "m_BlendShapeWeights");
    transfer.Transfer(m_RootBone, "m_RootBone");
    transfer.Transfer(m_AABB, "m_AABB");
    transfer.Transfer(m_DirtyAABB, "m_DirtyAABB", kMetaHidden);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(SkinnedMeshRenderer)
REGISTER_NATIVE_CLASS(SkinnedMeshRenderer, "Core",
                      {.initialize = &SkinnedMeshRenderer::InitializeClass,
                       .cleanup = &SkinnedMeshRenderer::CleanupClass})

void SkinnedMeshRenderer::InitializeClass()
{
    GetMessageHandler().Register<SkinnedMeshRenderer, &SkinnedMeshRenderer::OnDidModifyMesh>(kOnDidModifyMesh);
    GetMessageHandler().Register<SkinnedMeshRenderer, &SkinnedMeshRenderer::OnDidModifyMeshDelete>(
        kOnDidModifyMeshDelete);
    RegisterAllowNameConversion("SkinnedMeshRenderer", "m_LodMesh", "m_Mesh");
    RegisterRendererType(kRendererSkinnedMesh,
                         {.update = &UpdateJob,
                          .createUpdateRecord = &CreateUpdateRecord,
                          .applyUpdate = &FinalizeUpdate,
                          .beforeSingleUpdate = &SkinnedMeshRendererManager::BeforeSingleUpdate,
                          .beginFrame = &SkinnedMeshRendererManager::BeginFrame,
                          .findAssets = &FindAssets<SkinnedMeshRenderer, &SkinnedMeshRenderer::ResolveMesh>});
    SkinnedMeshRendererManager::Initialize();
    RegisterBlendShapeAnimationBinding();
}

void SkinnedMeshRenderer::CleanupClass()
{
    SkinnedMeshRendererManager::Cleanup();
    RegisterRendererType(kRendererSkinnedMesh, {});
}

// --- Life ---

SkinnedMeshRenderer::SkinnedMeshRenderer(MemLabelId label, ObjectCreationMode mode)
    : Renderer(label, mode, kRendererSkinnedMesh)
    , m_Bones(label)
    , m_BlendShapeWeights(label)
    , m_BoneTransforms(label)
    , m_SkeletonBones(label)
{
    constexpr uint32_t kDynamicGeometry = 3;
    m_Data.flags.rayTracingMode = kDynamicGeometry;
}

SkinnedMeshRenderer::~SkinnedMeshRenderer() = default;

void SkinnedMeshRenderer::MainThreadCleanup()
{
    m_MeshLink.Detach();
    // The cloth module may be absent, and then there is nothing to unlink from. The slot is
    // forgotten either way.
    ClothModuleInterface* cloths = GetClothModuleInterface();
    if (m_ClothSlot != kNoCloth && cloths)
        cloths->UnlinkRenderer(m_ClothSlot);
    m_ClothSlot = kNoCloth;
    ReleaseVertexBuffers();
    Super::MainThreadCleanup();
}

void SkinnedMeshRenderer::Reset()
{
    Super::Reset();
    m_Quality = 0;
    m_UpdateWhenOffscreen = false;
    m_SkinnedMotionVectors = true;
    // An empty box counts as not computed: the next OnDidModifyMesh or SetBones sees it through
    // AreEmpty and sets m_DirtyAABB.
    m_AABB = AABB::kZero;
}

void SkinnedMeshRenderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    // Comes before ResolveMesh, because it may put the old renderer's mesh into m_Mesh.
    if (mode & kAwakeInstantiated)
        TakeOverMeshRenderer();
    Super::AwakeFromLoad(mode);
    ResolveMesh();
    // Loading writes m_Bones without SetBones, so what was cached from earlier bones has to go
    // here.
    m_BoneTransforms.Clear();
    ReleaseVertexBuffers();
    MarkDirty();
}

/// The new renderer takes the place of the old one, and looks like it.
void SkinnedMeshRenderer::TakeOverMeshRenderer()
{
    MeshRenderer* old = GetGameObjectPtr() ? GetGameObject().GetComponent<MeshRenderer>() : nullptr;
    if (!old)
        return;
    const RendererFlags& flags = old->GetRendererData().flags;
    m_Data.flags.shadowCastingMode = flags.shadowCastingMode;
    m_Data.flags.receivesShadows = flags.receivesShadows;
    m_Data.flags.lightProbeUsage = flags.lightProbeUsage;
    m_Data.flags.reflectionProbeUsage = flags.reflectionProbeUsage;
    SetMaterialArray(old->GetMaterialArray());
    SetProbeAnchor(old->GetProbeAnchor().GetInstanceID());
    // Assigned directly, without SetMesh: AwakeFromLoad calls ResolveMesh afterwards.
    if (Mesh* mesh = old->GetSharedMesh())
        m_Mesh = PPtr<Mesh>(mesh);
    // Must stay last, since `flags` refers into the old renderer and the lines above still read
    // from it.
    DestroyObjectImmediate(old);
}

void SkinnedMeshRenderer::RegisterProbeAnchor()
{
    Super::RegisterProbeAnchor();
    // Paired with Remove in UnregisterProbeAnchor, so that the manager doesn't keep a renderer
    // that has been taken out.
    SkinnedMeshRendererManager::Get().Add(*this);
}

void SkinnedMeshRenderer::UnregisterProbeAnchor()
{
    Super::UnregisterProbeAnchor();
    m_SkeletonBones.Clear();
    SkinnedMeshRendererManager::Get().Remove(*this);
}

void SkinnedMeshRenderer::BecameVisible()
{
    Super::BecameVisible();
    // While hidden it may have been left out of the skinning of each frame, so its vertices can be
    // old.
    m_NeedsSkinning = true;
    if (FollowsOthers())
        MarkDirty();
}

// --- The mesh ---

void SkinnedMeshRenderer::ResolveMesh()
{
    Mesh* mesh = m_Mesh;
    // After OnDidModifyMeshDelete the cached pointer is null while m_Mesh still has its ID. A mesh
    // that is loaded again therefore differs from the cache and is taken up like a new one.
    if (mesh == m_CachedMesh)
        return;
    m_CachedMesh = mesh;
    ++m_MeshVersion;
    m_VerticesFrame = m_PreviousVerticesFrame = RendererData::kNeverUpdated;
    if (mesh)
        m_MeshLink.Attach(mesh->GetUsers());
    else
        m_MeshLink.Detach();
    OnDidModifyMesh();
}

void SkinnedMeshRenderer::SetMesh(PPtr<Mesh> mesh)
{
    // A coat reaches further than the shirt before it. Bounds that a script has set hold for both.
    m_DirtyAABB = m_DirtyAABB || (mesh.GetInstanceID() && mesh != m_Mesh);
    // Follows the comparison above, which needs the old value. Passing null or the same mesh
    // raises no mark there, but OnDidModifyMesh still marks an empty box when the mesh changes.
    m_Mesh = mesh;
    ResolveMesh();
    ReportChange();
}

/// True for bounds that were computed when there was no mesh, or no bones.
static bool AreEmpty(const AABB& bounds)
{
    return bounds.GetExtent() == Vector3f::kZero;
}

void SkinnedMeshRenderer::OnDidModifyMesh()
{
    // A box that has an extent is kept when the mesh's data changes.
    m_DirtyAABB |= AreEmpty(m_AABB);
    m_NeedsSkinning = true;
    m_SkeletonBones.Clear();
    MarkDirty();
}

void SkinnedMeshRenderer::OnDidModifyMeshDelete()
{
    // Other methods test this pointer for null and then use it, so it must not outlive the mesh.
    m_CachedMesh = nullptr;
    ++m_MeshVersion;
    MarkDirty();
    GetRendererUpdateManager().AssetWasLost(*this);
}

void SkinnedMeshRenderer::SetClothSlot(int32_t slot)
{
    if (m_ClothSlot == slot)
        return;
    m_ClothSlot = slot;
    m_DirtyAABB |= slot == kNoCloth; // the box was the cloth's
    m_NeedsSkinning = true;
    // Gives the memory back on any change, even from slot 2 to slot 5. The box is marked only when
    // the cloth goes away.
    m_SkinnedVertices.clear_dealloc();
    MarkDirty();
}

// --- Bones and blend shapes ---

void SkinnedMeshRenderer::SetBones(const dynamic_array<PPtr<Transform>>& bones)
{
    m_Bones = bones;
    m_DirtyAABB |= AreEmpty(m_AABB);
    // Either cache may be in use: the skeleton's bones stand in while m_Bones is empty, and this
    // call can switch between the two.
    m_BoneTransforms.Clear();
    m_SkeletonBones.Clear();
    MarkDirty();
    ReportChange();
}

void SkinnedMeshRenderer::SetRootBone(PPtr<Transform> root)
{
    // Compared before the assignment below, or the two would always be equal.
    m_DirtyAABB |= root != m_RootBone; // the bounds are seen from there
    m_RootBone = root;
    MarkDirty();
}

Transform& SkinnedMeshRenderer::GetActualRootBone() const
{
    // Looks only among loaded objects: a root that is set but not loaded counts as none, and so
    // does an object of another type.
    auto* root = dynamic_object_cast<Transform>(Object::FindLoaded(m_RootBone.GetInstanceID()));
    return root ? *root : GetTransform();
}

int32_t SkinnedMeshRenderer::FindBlendShape(uint32_t nameHash) const
{
    return m_CachedMesh ? m_CachedMesh->GetSharedMeshData().blendShapes.FindChannelByNameHash(nameHash) : -1;
}

float SkinnedMeshRenderer::GetBlendShapeWeight(uint32_t shape) const
{
    const uint32_t count = m_CachedMesh ? m_CachedMesh->GetBlendShapeCount() : 0;
    // The array can be shorter than the mesh's shapes, or longer after a change of mesh, hence
    // both checks. With 3 weights, shape 2 of a mesh with 2 shapes gives 0, and so does shape 4 of
    // a mesh with 5.
    return shape < count && shape < m_BlendShapeWeights.size() ? m_BlendShapeWeights[shape] : 0;
}

void SkinnedMeshRenderer::SetBlendShapeWeight(uint32_t shape, float weight)
{
    const uint32_t count = m_CachedMesh ? m_CachedMesh->GetBlendShapeCount() : 0;
    // A negative index from a caller arrives as a huge number and fails here too; the cast in the
    // message shows it as negative again.
    if (shape >= count)
    {
        LogError("Array index (%d) is out of bounds (size=%d)", int32_t(shape), int32_t(count));
        return;
    }
    // Grows to the full count at once: with 2 weights and 10 shapes, setting shape 6 leaves 10
    // entries, the new ones 0 except for that one.
    if (shape >= m_BlendShapeWeights.size())
        m_BlendShapeWeights.resize(count, 0.0F);
    m_BlendShapeWeights[shape] = weight;
    ReportChange();
}

// --- Settings ---

/// Settings count 3 as 4, and more than that as any number.
static uint32_t GetBoneLimit(int32_t setting)
{
    // 1, 2 and 4 stay as they are. A negative setting would turn into a huge number, so callers
    // pass at least 1.
    return setting >= 5 ? SharedMeshData::kVariableBoneCount : setting == 3 ? 4 : uint32_t(setting);
}

uint32_t SkinnedMeshRenderer::GetBonesPerVertex() const
{
    const uint32_t count = m_CachedMesh ? m_CachedMesh->GetBonesPerVertex() : 0;
    const uint32_t own = m_Quality < 1 ? SharedMeshData::kVariableBoneCount : GetBoneLimit(m_Quality);
    const uint32_t allowed = GetBoneLimit(std::max(GetQualitySettings().GetCurrent().skinWeights, 1));
    // The smallest wins: a mesh with 4 bones per vertex, a quality of 3 and an allowed 2 give
    // min(4, 4, 2) = 2. Without a mesh the result is 0.
    return std::min({count, own, allowed});
}

void SkinnedMeshRenderer::SetQuality(int32_t quality)
{
    m_Quality = quality;
    ReportChange();
}

void SkinnedMeshRenderer::SetUpdateWhenOffscreen(bool update)
{
    m_UpdateWhenOffscreen = update;
    MarkDirty();
    ReportChange();
}

void SkinnedMeshRenderer::SetSkinnedMotionVectors(bool enable)
{
    if (m_SkinnedMotionVectors == enable)
        return;
    m_SkinnedMotionVectors = enable;
    if (!enable)
    {
        WaitForVertices(); // jobs may still write the previous ones
        m_PreviousVertices = {};
    }
    ReportChange();
}

void SkinnedMeshRenderer::SetVertexBufferTarget(int32_t target)
{
    // The vertex bit is added to whatever the caller asks for, so the getter may return more than
    // was set.
    m_VertexBufferTarget = target | kGfxBufferVertex;
}

GraphicsBuffer* SkinnedMeshRenderer::GetVertexBuffer()
{
    WaitForVertices();
    return m_Vertices ? WrapBuffer(*m_Vertices, 0) : nullptr;
}

GraphicsBuffer* SkinnedMeshRenderer::GetPreviousVertexBuffer()
{
    WaitForVertices(); // jobs may still write them if nobody has drawn the mesh
    // With the present vertices in place of missing old ones, a shader that takes the difference
    // finds no motion.
    return m_PreviousVertices ? WrapBuffer(*m_PreviousVertices, 0) : GetVertexBuffer();
}
