#pragma once

#include "Modules/Animation/Controller/BlendTreeConstant.h"
#include "Runtime/Core/DynamicArray.h"

#include <span>

struct ClipBindingSet;

/// A clip that a blend tree plays.
struct BlendTreeLeaf
{
    float weight;
    uint32_t clip;  ///< the place in the controller's list
    uint32_t index; ///< among all leaves of the tree, those that don't play included
    float speed;
    float cycleOffset;
    bool mirror;
};

/// Turns parameters into weights of clips. Keeps its memory from one tree to the next:
///
///     const float duration = blendTrees.Evaluate(tree, parameters, clips);
///     for (const BlendTreeLeaf& leaf : blendTrees.GetLeaves()) ...
class BlendTreeEvaluator
{
public:
    /// The parameters are all floats of the controller. Returns how long the tree is in seconds: the weighted mean of
    /// its leaves, and 1 when nothing plays.
    float Evaluate(const BlendTreeConstant& tree, std::span<const float> parameters, const ClipBindingSet* clips);
    /// The leaves of the last tree that weigh anything.
    std::span<const BlendTreeLeaf> GetLeaves() const { return m_Leaves; }

private:
    dynamic_array<float> m_NodeWeights{kMemAnimation};
    dynamic_array<float> m_ChildWeights{kMemAnimation};
    dynamic_array<BlendTreeLeaf> m_Leaves{kMemAnimation};
};

/// Computes a weight for each child of a node, as its type has it. They need not make 1 together.
void ComputeBlendNodeWeights(const BlendTreeNodeConstant& node, std::span<const float> parameters,
                             std::span<float> weights);
