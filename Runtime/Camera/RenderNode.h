#pragma once

#include "Runtime/Allocator/PageAllocator.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Matrix4x4f.h"

class RenderNodeQueue;
class ShaderPropertySheet;
struct InstancingLayout;

/// A node's part that the render loop draws next.
struct RenderItem
{
    uint32_t node;
    uint32_t subMesh;
};

/// Items that follow each other and share a pass.
struct RenderBatch
{
    const RenderItem* items;
    uint32_t count;
    bool allowsDynamicBatching;
    const InstancingLayout* instancing = nullptr; ///< of passes that draw many instances with one call
};

/// What a renderer tells of itself.
struct RendererData
{
    static constexpr uint16_t kNoLateLatchIndex = 0xFFFF;

    Matrix4x4f worldMatrix = Matrix4x4f::identity;
    uint32_t transformType = 0;                  ///< bit 2: mirrored
    uint16_t lateLatchIndex = kNoLateLatchIndex; ///< see XRRenderInterface
};

/// A renderer that a camera sees in this frame, with all that it takes to draw it.
// Provisional: culling makes none yet. Materials, lighting and fading are missing.
struct RenderNode : RendererData
{
    // `channels` are the ShaderChannel bits that the pass reads.
    using DrawFunction = void (*)(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);
    using DrawBatchFunction = void (*)(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels);
    using CleanupFunction = void (*)(RenderNode& node);

    /// Light probes, and the volume of them that the renderer names by its instance ID.
    void SetupLightingData(uint32_t lightProbeUsage, int32_t proxyVolume) {}

    uint16_t staticBatchSubMeshCount = 0;      ///< 0: the mesh is the renderer's own
    uint32_t meshID = 0;                       ///< the same for all who share a mesh
    uint32_t rendererFlags = 0;                ///< the renderer's settings of probes and shadows
    ShaderPropertySheet* properties = nullptr; ///< of this renderer alone. May be null.
    void* drawData = nullptr;                  ///< for the functions; of meshes a DrawMeshData
    DrawFunction draw = nullptr;
    DrawBatchFunction drawBatch = nullptr; ///< null: each item is drawn by itself
    CleanupFunction cleanup = nullptr;
};

/// The nodes of a camera, and the memory of their data.
class RenderNodeQueue
{
public:
    explicit RenderNodeQueue(MemLabelId label) : m_Nodes(label), m_Pages("RenderNodeQueue", label) {}
    ~RenderNodeQueue() { Clear(); }

    RenderNode& AddNode() { return m_Nodes.emplace_back(); }
    const RenderNode& GetNode(uint32_t index) const { return m_Nodes[index]; }
    uint32_t GetNodeCount() const { return uint32_t(m_Nodes.size()); }
    /// Each job fills a block of its own.
    PageAllocator& GetPages() { return m_Pages; }
    void Clear();

private:
    dynamic_array<RenderNode> m_Nodes;
    PageAllocator m_Pages;
};
