#pragma once

#include "Runtime/GameCode/NotificationLinks.h"
#include "Runtime/Graphics/Renderer.h"

class Mesh;
struct DrawMeshData;
struct RenderNodeQueuePrepareContext;

/// Draws the mesh that the MeshFilter on its game object names. Two more meshes may add vertex streams to it: data of
/// this very object, and the texture coordinates of real-time global illumination.
///
/// Main thread only, except for what jobs read: see BaseRenderer.
class MeshRenderer : public Renderer
{
    DECLARE_NATIVE_CLASS(MeshRenderer, Renderer, 23)
    DECLARE_OBJECT_TRANSFER()

public:
    MeshRenderer(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void ResetLocalBounds() override;
    bool GetAssetBounds(AABB& box) const override;
    int32_t GetStaticBatchMeshID() const override;
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

    /// Called by the mesh filter.
    void SetSharedMesh(PPtr<Mesh> mesh);
    PPtr<Mesh> GetSharedMesh() const { return m_Mesh.reference; }

    PPtr<Mesh> GetAdditionalVertexStreams() const { return m_AdditionalVertexStreams.reference; }
    void SetAdditionalVertexStreams(PPtr<Mesh> mesh);
    PPtr<Mesh> GetEnlightenVertexStream() const { return m_EnlightenVertexStream.reference; }
    void SetEnlightenVertexStream(PPtr<Mesh> mesh);

    /// Tells that it is a tree whose shader moves its vertices, so that they aren't put together with others'.
    void SetHasSpeedTreeWind(bool hasWind) { m_HasSpeedTreeWind = hasWind; }

    static void InitializeClass();

private:
    /// A mesh that tells us when it changes.
    struct MeshLink
    {
        explicit MeshLink(Object& owner) : node(owner) {}
        /// Looks the mesh up again. Returns whether it is another one than before.
        bool Resolve();

        PPtr<Mesh> reference;
        Mesh* mesh = nullptr; ///< null when there is none, or when it is gone
        NotificationLinkNode node;
    };

    void UpdateCachedMeshes();
    void UpdateLocalBounds();
    void OnDidModifyMesh() { UpdateLocalBounds(); }
    void OnDidModifyMeshDelete();

    template <bool kOnJob>
    static void BuildNodes(RenderNodeQueuePrepareContext& context);
    bool IsPartOfStaticBatch() const { return m_Data.staticBatchSubMeshCount > 0; }
    bool ShowsSameMeshAs(const MeshRenderer& other) const;
    DrawMeshData* MakeNodeData(bool withExtraStreams, RenderNodeMemory& memory) const;
    static void FinishNode(RenderNode& node, const MeshRenderer& renderer, DrawMeshData* data);

    MeshLink m_Mesh{*this};
    MeshLink m_AdditionalVertexStreams{*this};
    MeshLink m_EnlightenVertexStream{*this};
    bool m_HasSpeedTreeWind = false;
};
