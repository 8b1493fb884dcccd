#pragma once

#include "Runtime/Camera/Batches/BatchRenderer.h"
#include "Runtime/Shaders/ReplacementShader.h"

class BaseRenderer;
class SharedRendererScene;
struct GlobalShaderProperties;
struct RenderObjectData;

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
    uint32_t layer; ///< see GetMaterialLayer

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
    kPassesForShadows,    ///< the shadow caster pass of each material that has one switched on
    kPassesForDepth,      ///< the same passes, without objects that are transparent or only throw shadows
    kPassesForReplacement ///< all passes of the replacement
};
void AddNodePasses(const RenderNodeQueue& nodes, const ReplacementShader& replacement, NodePassKind kind,
                   dynamic_array<NodePass>& passes);
/// Adds the passes of one node alone.
void AddPassesOfNode(const RenderNodeQueue& nodes, uint32_t nodeIndex, const ReplacementShader& replacement,
                     NodePassKind kind, dynamic_array<NodePass>& passes);
/// Returns whether any of the renderer's materials has a pass for shadows. A renderer without one needs no geometry for
/// shadows. Main thread only.
bool HasPassForShadows(const BaseRenderer& renderer, const ReplacementShader& replacement);
/// Sorts the passes so that those which can be drawn together follow each other, the nearest first.
void SortNodePasses(const RenderNodeQueue& nodes, const Matrix4x4f& worldToClip, dynamic_array<NodePass>& passes);

/// Draws all nodes with such passes on the device's jobs, into the device's present target. Main thread only.
void DrawNodePasses(SharedRendererScene& scene, const ReplacementShader& replacement, NodePassKind kind,
                    const Matrix4x4f& worldToCamera, const GlobalShaderProperties& properties);
/// Draws objects once more, with the replacement, over those parts of them that are seen.
void DrawObjectsAgain(SharedRendererScene& scene, const dynamic_array<RenderObjectData>& objects,
                      const ReplacementShader& replacement, const Matrix4x4f& worldToCamera,
                      const GlobalShaderProperties& properties);
