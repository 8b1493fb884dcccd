#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Graphics/Renderers/Tests/TestRenderer.h"

#include <algorithm>
#include <random>

REGISTER_NATIVE_CLASS(TestRenderer, "Test", {.initialize = &TestRenderer::InitializeClass})

namespace
{
struct RendererSceneTest : testing::Test, RendererSystem
{
    /// As a camera would that sees these.
    void Cull(std::initializer_list<const TestRenderer*> seen)
    {
        CullResults cull;
        cull.parameters.sceneNodeLists = {scene.GetStaticNodes(), scene.GetDynamicNodes()};
        cull.AllocateVisibleLists();
        const int32_t staticCount = int32_t(scene.GetStaticNodes().count);
        for (const TestRenderer* renderer : seen)
        {
            const int32_t handle = renderer->GetSceneHandle();
            IndexList& list = cull.visibleLists.lists[handle < staticCount ? kStaticNodes : kDynamicNodes];
            list.indices[list.size++] = uint32_t(handle < staticCount ? handle : handle - staticCount);
        }
        GlobalCallbacks::Get().sceneCullingFinished.Invoke(cull);
        scene.ApplyPendingChanges();
    }

    std::string ListNodes()
    {
        std::string names;
        for (const SceneNodeList& list : {scene.GetStaticNodes(), scene.GetDynamicNodes()})
        {
            for (size_t i = 0; i < list.count; ++i)
            {
                const auto* renderer = static_cast<const Renderer*>(list.nodes[i].renderer);
                names += renderer ? renderer->GetName() : "0";
                EXPECT_TRUE(!renderer || &scene.GetNode(renderer->GetSceneHandle()) == &list.nodes[i]) << names;
            }
        }
        return names;
    }
};
} // namespace

TEST_F(RendererSceneTest, TellsRenderersWhenTheyAreSeen)
{
    TestRenderer& a = Add("a");
    TestRenderer& b = Add("b");
    TestRenderer& c = Add("c");
    Cull({&a, &b});
    Cull({&a, &c}); // another camera
    EXPECT_EQ(TakeTrace(), "+a +b +c ");
    scene.NotifyInvisible();
    Cull({&a});
    EXPECT_EQ(TakeTrace(), "");
    scene.NotifyInvisible();
    EXPECT_EQ(TakeTrace(), "-b -c ");
    EXPECT_TRUE(a.IsVisibleInScene());

    // Whose shadow alone is seen hears of it when the next frame begins.
    uint32_t caster = uint32_t(b.GetSceneHandle());
    scene.MarkVisible({}, {&caster, 1});
    EXPECT_EQ(TakeTrace(), "");
    scene.NotifyInvisible();
    EXPECT_EQ(TakeTrace(), "+b -a ");
    Cull({&a});
    scene.NotifyInvisible();
    EXPECT_EQ(TakeTrace(), "+a -b ");

    // What is switched on while others are told comes in afterwards, if it is still on then.
    a.SetEnabled(false);
    EXPECT_EQ(TakeTrace(), "-a ");
    b.onSeen = [&]
    {
        a.SetEnabled(true);
        EXPECT_FALSE(a.IsInScene());
        c.SetEnabled(false);
        c.SetEnabled(true);
        AddIntermediateRenderer(nullptr, 0); // comes too late, too
    };
    Cull({&b, &c});
    b.onSeen = nullptr;
    EXPECT_EQ(TakeTrace(), "+c +b -c ");
    EXPECT_EQ(ListNodes(), "bac");
    EXPECT_NE(log.TakeText().find("Unable to add Renderer to the Scene after Culling."), std::string::npos);
    b.onSeen = [&]
    {
        a.SetEnabled(false);
        a.SetEnabled(true);
        a.SetEnabled(false);
    };
    scene.NotifyInvisible();
    scene.NotifyInvisible();
    EXPECT_EQ(ListNodes(), "bc");

    b.onSeen = nullptr;
    Cull({&b});
    b.onSeen = [&]
    {
        b.SetEnabled(false);
        b.SetEnabled(true);
    };
    DestroyObjectHighLevel(&b);
    EXPECT_EQ(ListNodes(), "c"); // it didn't come back

    EXPECT_EQ(scene.RemoveRenderer(2), nullptr);
    EXPECT_EQ(log.TakeText(), "Invalid SceneHandle\n");
}

TEST_F(RendererSceneTest, KeepsItsHandlesTrue)
{
    std::vector<TestRenderer*> renderers;
    for (char name = 'a'; name <= 'h'; ++name)
        renderers.push_back(&Add(std::string(1, name).c_str()));
    std::mt19937 random(5);
    const auto pick = [&] { return renderers[random() % renderers.size()]; };
    for (int round = 0; round < 500; ++round)
    {
        if (random() % 20 == 0) // as occlusion data have it, also with nonsense
        {
            dynamic_array<int32_t> staticObjects;
            for (uint32_t i = random() % 5; i > 0; --i)
                staticObjects.push_back(random() % 4 ? pick()->GetInstanceID() : 77);
            scene.BindStaticObjects(staticObjects);
            EXPECT_EQ(scene.GetStaticNodes().count, staticObjects.size());
            for (size_t i = 0; i < staticObjects.size(); ++i)
            {
                const auto* bound = static_cast<const Renderer*>(scene.GetStaticNodes().nodes[i].renderer);
                EXPECT_TRUE(!bound || bound->GetInstanceID() == staticObjects[i]);
            }
        }
        const auto change = [&]
        {
            for (uint32_t i = random() % 12; i > 0; --i)
                pick()->SetEnabled(random() % 2);
        };
        scene.Lock();
        change();
        scene.Unlock();
        change(); // by scripts that hear of the end of a camera's turn
        scene.ApplyPendingChanges();

        std::string expected, found = ListNodes();
        for (const TestRenderer* renderer : renderers)
            expected += renderer->GetEnabled() ? renderer->GetName() : "";
        std::erase(found, '0');
        std::sort(found.begin(), found.end());
        ASSERT_EQ(found, expected) << round;
    }
}
