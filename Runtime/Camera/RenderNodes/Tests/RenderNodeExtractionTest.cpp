/*
 * Compares the extraction with a simple model: from random lists it works out which renderers
 * should have nodes, and the layers of the nodes must give the same numbers. Sprites and lines
 * have builders that handle runs of renderers, while the VFX type goes through AddAsRenderNode, so
 * both ways are mixed within a list. Numbers are compared as multisets, because the order of the
 * nodes depends on the workers. A second test checks how fades between levels of detail are
 * stored.
 */
#include "Runtime/Camera/RenderNodes/RenderNodeExtraction.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <set>

namespace
{
/// Its layer is its number, by which its node is known.
class NumberedRenderer final : public BaseRenderer
{
public:
    // kNeedsMainThread matters only to the builder for jobs. Elsewhere such a renderer draws like
    // the first kind.
    enum Behaviour
    {
        kDraws,
        kDrawsNothing,
        kNeedsMainThread
    };

    NumberedRenderer(RendererType type, uint32_t number, Behaviour inBehaviour)
        : BaseRenderer(type), behaviour(inBehaviour), m_Number(number)
    {
    }

    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override
    {
        if (behaviour == kDrawsNothing)
            return kNoNode;
        // The place has been made before the call; returning its index says that it is used.
        queue.GetNode(args.nodeIndex).InitFromRenderer(*this, args.lodFade);
        return int32_t(args.nodeIndex);
    }
    uint32_t GetLayer() const override { return m_Number; }
    int32_t GetMaterialCount() const override { return 0; }
    int32_t GetMaterial(int32_t) const override { return 0; }

    const Behaviour behaviour;

private:
    const uint32_t m_Number;
};

// On a job, renderers that need the main thread are deferred. The other instance builds them at
// once, since nobody comes after it to take what it would defer.
template <bool kOnJob>
void BuildNodes(RenderNodeQueuePrepareContext& context)
{
    context.ForEachInRun<NumberedRenderer>(
        [&](const NumberedRenderer& renderer, const SceneNode& sceneNode)
        {
            if (kOnJob && renderer.behaviour == NumberedRenderer::kNeedsMainThread)
                context.Defer();
            else if (renderer.behaviour != NumberedRenderer::kDrawsNothing)
                context.AddNode().InitFromRenderer(renderer, context.GetLODFade(sceneNode));
        });
}

struct ExtraNodes final : CustomCullingOutput
{
    // An upper limit: room for two nodes is asked for, but only one gets written.
    ExtraNodes() { nodeCount = 2; }
    uint32_t AddRenderNodes(RenderNodeQueue& queue, uint32_t nodeIndex, const dynamic_array<LODDataArray>&,
                            const LightProbeContext*, RenderNodeMemory&) override
    {
        queue.GetNode(nodeIndex) = RenderNode(); // the other one is not needed
        // The index after the last node written, from which the extraction learns how many there
        // are.
        return nodeIndex + 1;
    }
};

struct RenderNodeExtractionTest : testing::Test, JobThreads, ObjectSystem
{
    RenderNodeExtractionTest()
    {
        RenderManager::Initialize();                                     // knows the projectors
        for (const RendererType type : {kRendererSprite, kRendererLine}) // others are asked one by one
            RegisterRendererType(type, {.buildOnMainThread = &BuildNodes<false>, .buildOnJob = &BuildNodes<true>});
    }
    // The records are global: without this, later tests would get builders that cast their
    // renderers to NumberedRenderer.
    ~RenderNodeExtractionTest() override
    {
        for (const RendererType type : {kRendererSprite, kRendererLine})
            RegisterRendererType(type, {});
        RenderManager::Cleanup();
    }

    /// The numbers of the renderers that have nodes.
    std::multiset<uint32_t> GetNumbers()
    {
        // A multiset, so that a renderer with two nodes is noticed as well as one with none.
        std::multiset<uint32_t> numbers;
        for (uint32_t i = 0; i < queue.GetNodeCount(); ++i)
            numbers.insert(queue.GetNode(i).layer);
        return numbers;
    }

    RenderNodeQueue queue{kMemRenderer};
};
} // namespace

TEST_F(RenderNodeExtractionTest, MakesANodeOfEachVisibleRenderer)
{
    // The fixed seed makes a failing round repeatable.
    std::mt19937 random(7);
    constexpr RendererType kTypes[] = {kRendererSprite, kRendererLine, kRendererVFX};
    for (int round = 0; round < 60; ++round)
    {
        // Limits from 0 to 7 threads must all lead to the same set of nodes.
        SetJobQueueMaximumActiveThreadCount(round % 8);
        std::vector<std::unique_ptr<NumberedRenderer>> renderers;
        dynamic_array<SceneNode> nodes[kBaseNodeListCount];
        std::multiset<uint32_t> expected;
        CullResults cull;
        for (int list = 0; list < kBaseNodeListCount; ++list)
        {
            // About a third of the lists stay empty, the others have up to 699 renderers.
            const uint32_t count = random() % 3 ? random() % 700 : 0;
            RendererType type = kRendererSprite;
            for (uint32_t i = 0; i < count; ++i)
            {
                // The type is drawn anew for one renderer in ten, and is a different one in two of
                // three draws. So runs of one type are about 15 long, which gives ForEachInRun
                // many borders to stop at.
                if (random() % 10 == 0)
                    type = kTypes[random() % 3];
                // The remainders 0 to 3 become 0, 1, 2, 0, so half of the renderers simply draw.
                const auto behaviour = NumberedRenderer::Behaviour(random() % 4 % 3);
                // The size is read before the renderer is added, so numbers begin at 1 and 0 is
                // left for ExtraNodes.
                renderers.push_back(
                    std::make_unique<NumberedRenderer>(type, uint32_t(renderers.size()) + 1, behaviour));
                nodes[list].emplace_back(renderers.back().get(), 0).isRemovalPending = random() % 20 == 0;
            }
            // The pointer is taken when the list is complete, since growing could move the nodes.
            // Bounds may be null, as no cull takes place.
            cull.parameters.sceneNodeLists.push_back({nullptr, nodes[list].data(), count});
        }
        cull.AllocateVisibleLists();
        for (int list = 0; list < kBaseNodeListCount; ++list)
        {
            IndexList& visible = cull.visibleLists.lists[list];
            for (uint32_t i = 0; i < nodes[list].size(); ++i)
            {
                // Leaves out a quarter of the renderers, so that the indices have gaps and differ
                // from the positions in the list.
                if (random() % 4 == 0)
                    continue;
                visible.indices[visible.size++] = i;
                const auto& renderer = static_cast<const NumberedRenderer&>(*nodes[list][i].renderer);
                // The terrain list gives no nodes here. Renderers that need the main thread do
                // count: being deferred must not lose them.
                if (list != kTerrainNodes && renderer.behaviour != NumberedRenderer::kDrawsNothing &&
                    !nodes[list][i].isRemovalPending)
                    expected.insert(renderer.GetLayer());
            }
        }
        if (random() % 2)
        {
            cull.customCullingOutputs.push_back(new ExtraNodes);
            // A default node has layer 0, which no renderer uses.
            expected.insert(0);
        }
        EXPECT_EQ(ExtractRenderNodesFromCullResults(cull, kExtractProjectors, queue), !expected.empty());
        ASSERT_EQ(GetNumbers(), expected) << round;
        // The queue goes on to the next round, with or without its old memory, and must be empty
        // for it.
        queue.Clear(random() % 2);
        EXPECT_EQ(queue.GetNodeCount(), 0u);
    }
}

TEST_F(RenderNodeExtractionTest, TellsHowLevelsOfDetailFade)
{
    // Levels are bit masks, and the group's mask holds the levels now visible. With one level (2
    // and 2), a fade of 0.5 becomes 0.5 * 65535, rounded down to 32767. With two (mask 3), a
    // renderer of the lower bit fades as the detailed one and that of the higher bit as the coarse
    // one. A renderer in both levels, or in none of the group's, doesn't fade.
    const struct
    {
        uint8_t renderer, group;
        float fade;
        // With two levels the values are 66 lower: 32701 instead of 32767, and 65469 instead of
        // 65535.
        uint32_t value, mode;
    } cases[] = {
        {1, 1, 0, 0, kLODFadeNone},          {2, 2, 0.5F, 32767, kLODFadeSingle}, {1, 3, 0.5F, 32701, kLODFadeDetailed},
        {2, 3, 0.5F, 32701, kLODFadeCoarse}, {3, 3, 0.5F, 0, kLODFadeNone},       {4, 0, 0.5F, 0, kLODFadeNone},
        {1, 3, 1, 65469, kLODFadeDetailed}};
    NumberedRenderer renderer(kRendererSprite, 1, NumberedRenderer::kDraws);
    for (const auto& [levels, group, fade, value, mode] : cases)
    {
        SceneNode node(&renderer, 0);
        node.lodMask = levels;
        node.lodGroup = 1;
        CullResults cull;
        LODDataArray& lods = cull.lodData.emplace_back();
        // Entry 0 belongs to renderers without a group, so group 1 is the second entry.
        lods.masks = {0, group};
        lods.fades = {0, fade};
        cull.parameters.sceneNodeLists.push_back({nullptr, &node, 1});
        cull.AllocateVisibleLists();
        cull.visibleLists.lists[0].indices[0] = 0;
        cull.visibleLists.lists[0].size = 1;
        ExtractRenderNodesFromCullResults(cull, 0, queue);
        EXPECT_EQ(queue.GetNode(0).lodFade, value) << int(group);
        EXPECT_EQ(queue.GetNode(0).lodFadeMode, mode) << int(group);
        queue.Clear();

        // Index 9 is beyond the two entries of the arrays; the node must get no fade rather than
        // what lies behind them.
        node.lodGroup = 9; // made since the cull began
        ExtractRenderNodesFromCullResults(cull, 0, queue);
        EXPECT_EQ(queue.GetNode(0).lodFadeMode, kLODFadeNone);
        queue.Clear();
    }
}
