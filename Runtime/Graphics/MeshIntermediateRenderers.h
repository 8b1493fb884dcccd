#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Graphics/IntermediateRenderer.h"
#include "Runtime/Graphics/Mesh.h"

// Meshes that scripts draw without a component, once or many times, for a frame:
//
//     auto* renderer = InstancedMeshIntermediateRenderer::Create(params, mesh, 0, instances, count);
//     AddIntermediateRenderer(renderer, params.camera);

/// Where the data of each instance lies. -1 stands for a value that they don't have.
struct InstanceColumns
{
    const void* data;
    uint32_t stride = sizeof(Matrix4x4f);
    int32_t objectToWorld = 0;
    int32_t previousObjectToWorld = -1;
    int32_t renderingLayer = -1;
    /// Each instance gets the light at its own place, if the usage is to blend light probes.
    bool samplesLightProbes = false;
};

/// Their common base: without the mesh there is nothing to draw.
class MeshBoundIntermediateRenderer : public IntermediateRenderer, private MeshListener
{
public:
    static void* operator new(size_t size);
    static void operator delete(void* memory);

    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

protected:
    /// For instances whose places count from the middle of the bounds.
    MeshBoundIntermediateRenderer(const RenderParams& params, const AABB& bounds, Mesh& mesh, uint32_t subMesh);
    MeshBoundIntermediateRenderer(const RenderParams& params, Mesh& mesh, uint32_t subMesh, const Matrix4x4f& matrix,
                                  const AABB& localBounds, const AABB& worldBounds, const Matrix4x4f* previousMatrix);

    /// The mesh and the range that the render node draws.
    struct DrawData
    {
        DrawMeshData mesh; // first, as batches expect it
        uint32_t subMesh;
        uint32_t instanceCount;
        GfxBufferID arguments;
        uint32_t argumentsOffset;
        uint32_t firstCommand;
        uint32_t commandCount;
    };

private:
    virtual void FillNode(RenderNode& node, DrawData& data) const = 0;
    void OnMeshDestroyed() override { m_Mesh = nullptr; }

    Mesh* m_Mesh;
    const uint32_t m_SubMesh;
};

/// Draws the mesh once, at one place. Bounds of all zeros stand for those of the mesh.
class MeshIntermediateRenderer final : public MeshBoundIntermediateRenderer
{
public:
    /// A sub-mesh that the mesh doesn't have stands for the first one. With its last place, the mesh can have motion
    /// vectors of its own.
    MeshIntermediateRenderer(const RenderParams& params, Mesh& mesh, int32_t subMesh, const Matrix4x4f& matrix,
                             const Matrix4x4f* previousMatrix = nullptr);

private:
    struct Bounds
    {
        AABB local;
        AABB world;
    };
    static Bounds CalculateBounds(const AABB& wanted, const Mesh& mesh, const Matrix4x4f& matrix);
    MeshIntermediateRenderer(const RenderParams& params, Mesh& mesh, uint32_t subMesh, const Matrix4x4f& matrix,
                             const Bounds& bounds, const Matrix4x4f* previousMatrix);

    void FillNode(RenderNode& node, DrawData& data) const override;
};

/// Draws many instances, whose places and other properties are given: its sheet has an array for each of them.
class InstancedMeshIntermediateRenderer final : public MeshBoundIntermediateRenderer
{
public:
    static constexpr uint32_t kMostInstances = 1048575; ///< that an array of a sheet can hold

    /// Returns null without instances.
    static InstancedMeshIntermediateRenderer* Create(const RenderParams& params, Mesh& mesh, uint32_t subMesh,
                                                     const InstanceColumns& instances, uint32_t count);

private:
    using MeshBoundIntermediateRenderer::MeshBoundIntermediateRenderer;
    void FillNode(RenderNode& node, DrawData& data) const override;
};

/// Draws with arguments that the device itself may have written: five words for each command.
class IndirectMeshIntermediateRenderer final : public MeshBoundIntermediateRenderer
{
public:
    /// Returns null without a buffer. The offset is that of the first command, in bytes.
    static IndirectMeshIntermediateRenderer* Create(const RenderParams& params, Mesh& mesh, uint32_t subMesh,
                                                    GfxBufferID arguments, uint32_t argumentsOffset,
                                                    uint32_t firstCommand = 0, uint32_t commandCount = 1);

private:
    using MeshBoundIntermediateRenderer::MeshBoundIntermediateRenderer;
    void FillNode(RenderNode& node, DrawData& data) const override;

    GfxBufferID m_Arguments = kNoGfxBufferID;
    uint32_t m_ArgumentsOffset = 0;
    uint32_t m_FirstCommand = 0;
    uint32_t m_CommandCount = 0;
};

/// Draws a mere number of instances: the shader finds the places itself.
class InstancedProceduralMeshIntermediateRenderer final : public MeshBoundIntermediateRenderer
{
public:
    static InstancedProceduralMeshIntermediateRenderer* Create(const RenderParams& params, Mesh& mesh, uint32_t subMesh,
                                                               uint32_t instanceCount);

private:
    using MeshBoundIntermediateRenderer::MeshBoundIntermediateRenderer;
    void FillNode(RenderNode& node, DrawData& data) const override;

    uint32_t m_InstanceCount = 0;
};
