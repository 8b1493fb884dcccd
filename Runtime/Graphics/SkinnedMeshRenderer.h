#pragma once

#include "Runtime/GameCode/NotificationLinks.h"
#include "Runtime/GfxDevice/GeometryJobTasks.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Mesh/Skinning/BoneTransforms.h"
#include "Runtime/Graphics/Mesh/Skinning/SkeletonBones.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/SharedMeshRenderingData.h"
#include "Runtime/Math/MinMaxAABB.h"

class GfxBuffer;
class GraphicsBuffer;
class Mesh;
struct RendererUpdateRecord;
struct SkinMeshInfo;
struct TransformChangeRecord;

/// Draws a mesh that its bones and blend shapes move. The bones are transforms, one for each bind pose of the mesh.
/// Without any, an animator above has them in its skeleton.
///
///     renderer.SetMesh(mesh);
///     renderer.SetBones(transforms);
///     renderer.SetRootBone(&hips);                   // by which it is placed and bounded
///     renderer.SetBlendShapeWeight(smile, 80);
///
/// Once a frame the vertices of all that are seen, or want it, are written again by jobs: see
/// SkinnedMeshRendererManager.
///
/// Main thread only, except for what jobs read: see BaseRenderer.
class SkinnedMeshRenderer : public Renderer
{
    DECLARE_NATIVE_CLASS(SkinnedMeshRenderer, Renderer, 137)
    DECLARE_OBJECT_TRANSFER()

public:
    SkinnedMeshRenderer(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void BecameVisible() override;
    void SetLocalBounds(const AABB& bounds) override;
    const AABB& GetLocalBounds() override;
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

    // --- What moves it ---

    PPtr<Mesh> GetMesh() const { return m_Mesh; }
    /// Finds a mesh again that was unloaded, so that it is drawn in this frame.
    void ResolveMesh();
    void SetMesh(PPtr<Mesh> mesh);
    const dynamic_array<PPtr<Transform>>& GetBones() const { return m_Bones; }
    void SetBones(const dynamic_array<PPtr<Transform>>& bones);
    PPtr<Transform> GetRootBone() const { return m_RootBone; }
    void SetRootBone(PPtr<Transform> root);
    /// The renderer's own transform when there is no other. Jobs that ask hold the object registry.
    Transform& GetActualRootBone() const;

    /// Finds a shape by the CRC-32 of its name. Returns -1 when the mesh has none of that name.
    int32_t FindBlendShape(uint32_t nameHash) const;
    /// Returns 0 for shapes that the mesh doesn't have.
    float GetBlendShapeWeight(uint32_t shape) const;
    void SetBlendShapeWeight(uint32_t shape, float weight);

    // --- Settings ---

    /// How many bones may move a vertex: 1, 2 or 4. 0 stands for as many as there are.
    int32_t GetQuality() const { return m_Quality; }
    void SetQuality(int32_t quality);
    /// The same number, which the game's quality settings may lower.
    uint32_t GetBonesPerVertex() const;
    /// Whether its bounds follow the bones.
    bool GetUpdateWhenOffscreen() const { return m_UpdateWhenOffscreen; }
    void SetUpdateWhenOffscreen(bool update);
    /// Keeps the vertices of the last frame.
    bool GetSkinnedMotionVectors() const { return m_SkinnedMotionVectors; }
    void SetSkinnedMotionVectors(bool enable);
    bool GetForceMatrixRecalculationPerRender() const { return m_ForceMatrixRecalculationPerRender; }
    void SetForceMatrixRecalculationPerRender(bool force) { m_ForceMatrixRecalculationPerRender = force; }

    // --- The moved vertices ---

    /// Writes the mesh as it stands, in the space of the renderer's transform. With `useScale`, the transform's scale
    /// is taken out as well.
    void BakeMesh(Mesh& target, bool useScale);
    /// Gives jobs all that it takes to deform the mesh. Returns null when nothing moves. The caller releases it.
    SkinMeshInfo* PrepareSkin();
    /// Does the same, with the vertices in that space.
    SkinMeshInfo* PrepareSkin(const Matrix4x4f& worldToSpace);
    /// Does the same for a cloth, which moves the vertices further: they go into memory of the renderer, and from there
    /// to the graphics device.
    SkinMeshInfo* PrepareSkinInMemory();
    /// Returns false when there are none.
    bool UploadSkinnedVertices();
    // Returns null when there are none. The caller owns the new object.
    GraphicsBuffer* GetVertexBuffer();
    GraphicsBuffer* GetPreviousVertexBuffer(); ///< or the present one
    // GfxBufferTarget bits besides the usual ones.
    int32_t GetVertexBufferTarget() const { return m_VertexBufferTarget; }
    void SetVertexBufferTarget(int32_t target);
    /// Call it when shaders are going to read the vertices: they move in this frame even if nobody sees the mesh.
    void SkinForReaders() { m_HasReaders = true; }

    static constexpr int32_t kNoCloth = -1;
    /// The slot of the cloth that moves the vertices.
    int32_t GetClothSlot() const { return m_ClothSlot; }
    void SetClothSlot(int32_t slot);
    /// Tells where the cloth is, in the root's space.
    void SetLocalAABB(const AABB& bounds);
    /// The number changes with each mesh that it gets.
    uint32_t GetMeshVersion() const { return m_MeshVersion; }

    // --- For the manager ---

    /// Whether its place must be found again in each frame, though its own transform rests.
    bool FollowsOthers() const { return m_Data.flags.isVisible || m_UpdateWhenOffscreen || m_RootBone.GetInstanceID(); }
    bool NeedsSkinningEachFrame() const
    {
        return (m_Data.flags.isVisible || m_UpdateWhenOffscreen || m_HasReaders) && m_ClothSlot == kNoCloth;
    }
    /// Writes the vertices of them all.
    static void SkinAll(SkinnedMeshRenderer* const* renderers, size_t count);

    static void InitializeClass();
    static void CleanupClass();

protected:
    ~SkinnedMeshRenderer() override;
    void RegisterProbeAnchor() override;
    void UnregisterProbeAnchor() override;

private:
    void OnDidModifyMesh();
    void OnDidModifyMeshDelete();
    void TakeOverMeshRenderer();

    // The renderer's place (SkinnedMeshPlace.cpp)
    static RendererUpdateRecord* CreateUpdateRecord(Renderer* renderer);
    static void UpdateJob(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count);
    static void FinalizeUpdate(RendererUpdateRecord* record);
    bool CanUpdateOnJob(const TransformHierarchy& hierarchy) const;
    void UpdatePlace(const RendererUpdateRecord& record);
    bool IsMovedByBones() const;
    void UpdateBoneTransforms();
    /// Returns false when there are too few bones.
    bool GetBoneMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count);
    /// Returns an empty box when nobody knows what the bones move.
    MinMaxAABB CalculateBoneBounds(const Matrix4x4f& worldToSpace);

    // The moved vertices (SkinnedMeshUpdate.cpp)
    uint32_t CountBlendShapesInUse() const;
    /// How many bones move the mesh: one for each bind pose, or none.
    uint32_t CountBones() const;
    bool AreBonesInRange(uint32_t boneCount) const;
    /// The space in which the vertices end up.
    Matrix4x4f GetWorldToRootMatrix() const;
    /// The matrices that lead from the resting vertices to the moved ones. Returns false when bones are missing.
    bool GetSkinMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count);
    /// Does the same after UpdateBoneTransforms: also for jobs, when BoneTransforms has all bones.
    bool ComputeSkinMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count);
    /// Fills in all but the matrices of the bones, for which there is room. Returns null when there is nothing to be
    /// moved.
    SkinMeshInfo* DescribeSkin();
    struct Skin;
    static void PlaceBones(dynamic_array<Skin>& skins);
    /// `computeTargets` are GfxBufferTarget bits if shaders write the buffer, or 0 if jobs do.
    void UpdateVertexBuffer(uint32_t computeTargets = 0);
    void ReleaseVertexBuffers();
    void UploadSimulatedVertices();
    void WaitForVertices();
    void SetSkinned();
    bool SkinNow();
    bool HasVerticesOfLastFrame() const;

    // Skinning by the graphics device itself (SkinnedMeshOnGPU.cpp)
    bool CanSkinOnGPU() const;
    static void SkinAllOnGPU(SkinnedMeshRenderer* const* renderers, size_t count);
    void SkinOnGPU();
    bool UploadBones(uint32_t boneCount);
    void ApplyBlendShapesOnGPU(const GfxBuffer& resting, GfxBuffer& moved, uint32_t shapeCount, uint32_t channels);

    PPtr<Mesh> m_Mesh;
    Mesh* m_CachedMesh = nullptr; // null when there is none, or when it is gone
    NotificationLinkNode m_MeshLink{*this};
    dynamic_array<PPtr<Transform>> m_Bones;
    PPtr<Transform> m_RootBone;
    dynamic_array<float> m_BlendShapeWeights; // may be fewer than there are shapes
    AABB m_AABB = AABB::kZero;                // in the root's space
    int32_t m_Quality = 0;
    bool m_UpdateWhenOffscreen = false;
    bool m_SkinnedMotionVectors = true;
    bool m_DirtyAABB = true; // m_AABB is to be found
    bool m_ForceMatrixRecalculationPerRender = false;
    bool m_NeedsSkinning = true; // before the next draw
    bool m_HasReaders = false;   // set until the mesh is skinned
    int32_t m_VertexBufferTarget = 1;
    int32_t m_ClothSlot = kNoCloth;
    uint32_t m_MeshVersion = 0;
    dynamic_array<uint8_t> m_SkinnedVertices{kMemRenderer}; // while there is a cloth

    BoneTransforms m_BoneTransforms;
    SkeletonBones m_SkeletonBones; // in place of m_Bones, when there are none
    GeometryJobFence m_VerticesFence;
    // Draws may hold references.
    SharedObjectRef<SharedMeshRenderingData> m_Vertices;
    SharedObjectRef<SharedMeshRenderingData> m_PreviousVertices;
    // When the vertices were written, as the update manager counts. Those of another mesh have no frame.
    uint32_t m_VerticesFrame = RendererData::kNeverUpdated;
    uint32_t m_PreviousVerticesFrame = RendererData::kNeverUpdated;
    GfxBuffer* m_BoneBuffer = nullptr; // their matrices, when the device moves the vertices
};

/// Whether the device moves vertices where it can. That depends on the project's settings, the device and the boot
/// option "disable-gpu-skinning".
bool IsGPUSkinningEnabled();

/// How many skinned renderers the cameras saw when they were last skinned. Any thread may ask.
uint32_t GetVisibleSkinnedMeshRendererCount();
