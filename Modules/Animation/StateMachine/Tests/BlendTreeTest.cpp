/*
 * Checks how a blend tree shares out weight among its children. A table of trees and parameter
 * values runs through a helper, which stores each tree in a real controller, evaluates it and
 * gathers the leaves into one weight per child. The evaluator and the duration that it last
 * returned live in the fixture, so the order of the rows matters for the final check.
 */
#include "GameData/AnimatorController.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Modules/Animation/StateMachine/BlendTreeEvaluation.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

using GameData::BlendTreeNode;
using testing::FloatNear;
using testing::Pointwise;

struct BlendTreeTest : testing::Test, AnimationSystem
{
    /// The weights of the root's children, which are clips, at x, y.
    std::vector<float> GetWeights(BlendTreeNode root, float x, float y)
    {
        // Children are placed by thresholds, by positions or by parameters of their own. A tree
        // here fills just one of these lists, so the longest gives the number of children.
        const size_t count = std::max({root.thresholds.size(), root.positions.size(), root.childParameters.size()});
        std::vector<BlendTreeNode> nodes(count + 1);
        root.parameter = "x";
        root.parameterY = "y";
        for (uint32_t i = 0; i < count; ++i)
        {
            // The root takes place 0, so child i lies at i + 1 and plays clip i.
            root.children.push_back(i + 1);
            nodes[i + 1].clip = i;
        }
        // Copied only now, when the root has its parameters and children; an earlier copy would
        // lack them.
        nodes[0] = root;
        auto* controller = CreateEngineObject<AnimatorController>();
        ReadStored(*controller, GameData::AnimatorController({.parameters = {{"x"}, {"y"}},
                                                              .stateMachines = {{.states = {{.motions = {nodes}}}}},
                                                              .clips = std::vector<GameData::ObjectRef>(count)}));
        const ControllerConstant* constant = controller->GetAsset();
        // Not ASSERT_TRUE, which can't return from a function with a result. The empty list then
        // fails the comparison in the test by its size.
        EXPECT_TRUE(constant);
        if (!constant)
            return {};
        const float parameters[] = {x, y};
        m_Duration = m_BlendTrees.Evaluate(*constant->m_StateMachineArray[0]->m_StateConstantArray[0]->GetBlendTree(0),
                                           parameters, nullptr);
        std::vector<float> weights(count, 0);
        for (const BlendTreeLeaf& leaf : m_BlendTrees.GetLeaves())
        {
            EXPECT_EQ(leaf.index, leaf.clip);
            // A clip without a leaf keeps its 0, so the result has a weight for each child.
            weights[leaf.clip] = leaf.weight;
        }
        return weights;
    }

    BlendTreeEvaluator m_BlendTrees;
    float m_Duration = 0;
};

TEST_F(BlendTreeTest, ChildrenGetWeightsByTheirPlaces)
{
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // At 2, between the thresholds 1 and 3, the upper two get (2 - 1) / (3 - 1) = 0.5 each.
    const BlendTreeNode line = {.type = BlendTreeNode::k1D, .thresholds = {0, 1, 3}};
    const BlendTreeNode simple = {.type = BlendTreeNode::kSimpleDirectional,
                                  .positions = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}}};
    // At 0.5, 0.5 each outer child gets 0.5 / 2 = 0.25, and the centre the remaining 0.5.
    const BlendTreeNode simpleWithCenter = {.type = BlendTreeNode::kSimpleDirectional,
                                            .positions = {{0, 0}, {2, 0}, {0, 2}}};
    const BlendTreeNode opposite = {.type = BlendTreeNode::kSimpleDirectional, .positions = {{0, 0}, {-1, 0}, {1, 0}}};
    const BlendTreeNode directional = {.type = BlendTreeNode::kFreeformDirectional,
                                       .positions = {{0, 0}, {0, 1}, {0, 2}, {1, 0}}};
    const BlendTreeNode cartesian = {.type = BlendTreeNode::kFreeformCartesian, .positions = {{0, 0}, {1, 0}, {0, 1}}};
    const BlendTreeNode direct = {.type = BlendTreeNode::kDirect, .childParameters = {"x", "y"}};
    BlendTreeNode normalized = direct;
    normalized.isNormalized = true;
    const struct
    {
        BlendTreeNode node;
        float x, y;
        std::vector<float> weights;
    } cases[] = {
        {line, 0.25F, 0, {0.75F, 0.25F, 0}},
        {line, 2, 0, {0, 0.5F, 0.5F}},
        {line, -9, 0, {1, 0, 0}},
        {line, 9, 0, {0, 0, 1}},
        {line, nan, 0, {1, 0, 0}},
        {{.type = BlendTreeNode::k1D, .thresholds = {1, 1}}, 1, 0, {1, 1}}, // clips were made with it
        {simple, 0.5F, 0.5F, {0.5F, 0.5F, 0, 0}},
        {simple, 0, 0, {0.25F, 0.25F, 0.25F, 0.25F}},
        {simple, 3, 3, {0.5F, 0.5F, 0, 0}},
        {simpleWithCenter, 0.5F, 0.5F, {0.5F, 0.25F, 0.25F}},
        {opposite, 0.5F, 0.1F, {1, 0, 0}},
        {directional, 0, 1.5F, {0, 0.5F, 0.5F, 0}},
        {directional, 0, 1, {0, 1, 0, 0}},
        {directional, 0, 0, {1, 0, 0, 0}},
        {cartesian, 0.5F, 0, {0.5F, 0.5F, 0}},
        {cartesian, 1, 0, {0, 1, 0}},
        {direct, 0.7F, 0.7F, {0.7F, 0.7F}},
        {normalized, 0.7F, 0.7F, {0.5F, 0.5F}},
        {normalized, 1.2F, -0.5F, {1.2F, 0}}, // 0.7 together: nothing to be shared out
        {{.type = 9, .childParameters = {"x"}}, 1, 1, {0}},
    };
    for (const auto& c : cases)
        EXPECT_THAT(GetWeights(c.node, c.x, c.y), Pointwise(FloatNear(1e-5F), c.weights))
            << "type " << c.node.type << " at " << c.x << ", " << c.y;
    // Left by the last row, whose unknown type gives its child no weight. A row added after it
    // would change what is checked here.
    EXPECT_EQ(m_Duration, 1); // nothing plays
}
