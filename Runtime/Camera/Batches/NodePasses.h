#pragma once

#include "Runtime/Camera/Batches/ObjectConstants.h"
#include "Runtime/Shaders/ReplacementShader.h"

class SharedRendererScene;

/// A pass that draws one material of a node, where the lights don't matter: for shadows, depth, or a replacement
/// shader.
struct NodePass
{
    const SharedMaterialData* material;
    Shader* shader;
    ShaderPass* pass;
    int32_t subShader;
    int32_t passIndex;
    uint32_t node;
    uint32_t subMesh;
    uint64_t order; ///< see SortNodePasses

    MaterialPass GetMaterialPass() const
    {
        MaterialPass result = {};
        result.material = material;
        result.shader = shader;
        result.pass = pass;
        result.subShader = subShader;
        result.passIndex = passIndex;
        result.item = {node, subMesh};
        return result;
    }
};

enum NodePassKind
{
    kPassesForShadows,    ///< the shadow caster pass of each material
    kPassesForDepth,      ///< the same, without what is transparent or only throws a shadow
    kPassesForReplacement ///< all passes of the replacement
};
void AddNodePasses(const RenderNodeQueue& nodes, const ReplacementShader& replacement, NodePassKind kind,
                   dynamic_array<NodePass>& passes);
/// What can be drawn together follows each other; of that, the nearest comes first.
void SortNodePasses(const RenderNodeQueue& nodes, const Matrix4x4f& worldToClip, dynamic_array<NodePass>& passes);

/// Draws passes in their order, equal ones together:
///
///     NodePassDrawer drawer(device, nodes, properties);
///     for (const NodePass& pass : passes)
///         drawer.Draw(pass);
///
/// Belongs to one job.
class NodePassDrawer
{
public:
    NodePassDrawer(GfxDevice& device, const RenderNodeQueue& nodes, GlobalShaderProperties& properties);

    void Draw(const NodePass& pass)
    {
        Draw(pass, 0, [] {});
    }
    /// `setState` sets what else the passes are drawn with, whenever it changes; equal numbers stand for the same.
    template <class SetState>
    void Draw(const NodePass& pass, uint32_t state, const SetState& setState)
    {
        const RenderNode& node = m_Nodes.GetNode(pass.node);
        m_Constants.SetLODFade(node);
        if (!IsSame(pass, node, state))
        {
            m_Batches.Flush();
            setState();
            Apply(pass, node, state);
        }
        m_Batches.Add({pass.node, pass.subMesh});
    }

private:
    bool IsSame(const NodePass& pass, const RenderNode& node, uint32_t state);
    void Apply(const NodePass& pass, const RenderNode& node, uint32_t state);

    const RenderNodeQueue& m_Nodes;
    GlobalShaderProperties& m_Properties;
    BatchRenderer m_Batches;
    ObjectConstants m_Constants;
    // Of what was drawn last
    const SharedMaterialData* m_Material = nullptr;
    const ShaderPass* m_Pass = nullptr;
    uint32_t m_NodeState = 0;
    uint32_t m_State = 0;
};

/// Draws all nodes with such passes on the device's jobs, into what is its target. Main thread.
void DrawNodePasses(SharedRendererScene& scene, const ReplacementShader& replacement, NodePassKind kind,
                    const Matrix4x4f& worldToCamera, const GlobalShaderProperties& properties);
