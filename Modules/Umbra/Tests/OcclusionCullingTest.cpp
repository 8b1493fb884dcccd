/*
 * Checks the engine's occlusion culling from loading data to the finished lists of visible
 * objects, with a made-up kit that gives simple, predictable answers. The fixture puts the kit in
 * place, registers and starts the module and loads data; the tests then work through the interface
 * that the module has set. The culling test runs the whole chain of jobs twice, once with a view
 * that the kit answers and once with one that it refuses.
 */
#include "Host/OcclusionKit.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Camera/Culling/SceneObjectCulling.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ObjectSystem.h"

#include <algorithm>
#include <gtest/gtest.h>

void RegisterModule_Umbra();

namespace
{
/// A wall at z = 0 hides all that lies wholly behind it. There are ten static objects, of which each part of a view
/// sees some: those whose number it divides.
struct WallKit final : Host::OcclusionKit
{
    // The fixture holds the kit as a member, so it is in place before the fixture's constructor
    // loads data through it, and stays until after the data is unloaded.
    WallKit() { Override(this); }
    ~WallKit() { Override(nullptr); }

    struct Result final : Host::OcclusionResult
    {
        bool IsVisible(const Host::OcclusionBox& box) const override { return box.min[2] < 0; }
        // Differs from IsVisible, so that a box can be visible without being connected: one from z
        // = -1 to z = 6 is.
        bool IsConnected(const Host::OcclusionBox& box) const override { return box.max[2] < 5; }
        void Merge(const Host::OcclusionResult&) override {}
    };
    struct Shadows final : Host::OcclusionShadows
    {
        bool IsObjectVisible(uint32_t object) const override { return object == 3; }
        bool IsVisible(const Host::OcclusionBox& box) const override { return box.min[2] < 0; }
    };
    struct Scene final : Host::OcclusionScene
    {
        std::span<const std::byte> GetBytes() const override { return {}; }
        uint32_t GetObjectCount() const override { return 10; }
        uint32_t GetObjectUserID(uint32_t object) const override { return object + 100; }
        uint32_t GetPortalCount() const override { return 40; }
        uint32_t GetPortalUserID(uint32_t portal) const override { return portal; }
        std::unique_ptr<Host::OcclusionResult> QueryView(const Host::OcclusionView& view, uint32_t part,
                                                         uint32_t) const override
        {
            // A camera left of x = 0 gets no answer. The culling test uses this to make the query
            // fail.
            if (view.position[0] < 0)
                return nullptr;
            auto result = std::make_unique<Result>();
            // Part 0 lists objects 1 to 9, part 1 lists 2, 4, 6 and 8. Object 0 is in no part, and
            // as the parts overlap, merging has to drop repeats.
            for (uint32_t object = part + 1; object < 10; object += part + 1)
                result->objects.push_back(object);
            return result;
        }
        std::unique_ptr<Host::OcclusionShadows> QueryShadows(const Host::OcclusionView&, const float (&)[3],
                                                             std::span<const Host::OcclusionBox>) const override
        {
            return std::make_unique<Shadows>();
        }
    };

    std::unique_ptr<Host::OcclusionScene> Load(std::span<const std::byte> bytes, bool& isOutdated) override
    {
        // Reads the first byte, so empty data must be turned away before it gets here. A scene is
        // returned even for outdated data: the flag alone has to make the load fail.
        isOutdated = bytes[0] == std::byte(1);
        return std::make_unique<Scene>();
    }
};

struct PlainRenderer final : BaseRenderer
{
    PlainRenderer() : BaseRenderer(kRendererMesh) {}
    int32_t AddAsRenderNode(RenderNodeQueue&, const AddRenderNodeArgs&) override { return kNoNode; }
    uint32_t GetLayer() const override { return 0; }
    int32_t GetMaterialCount() const override { return 0; }
    int32_t GetMaterial(int32_t) const override { return 0; }
};

struct OcclusionCullingTest : testing::Test, JobThreads, ObjectSystem
{
    OcclusionCullingTest()
    {
        // Begins with empty callbacks, so that the calls below reach this module and no other.
        ModuleCallbacks::Get() = ModuleCallbacks();
        RegisterModule_Umbra();
        ModuleCallbacks::Get().initialize.Invoke();
        occlusion = GetOcclusionCullingInterface();
        const std::byte bytes[] = {std::byte(2)};
        data = occlusion->LoadOcclusionData(bytes);
    }
    ~OcclusionCullingTest() override
    {
        // The data goes first, while the module that made it is still running.
        occlusion->UnloadOcclusionData(data);
        ModuleCallbacks::Get().cleanup.Invoke();
        ModuleCallbacks::Get() = ModuleCallbacks();
    }

    WallKit kit;
    CapturedLog log;
    OcclusionCullingInterface* occlusion;
    OcclusionData* data;
};

// With 40 portals, 39 is the last valid index and 40 must be refused. The log has to hold just two
// messages, since empty data is turned down without one.
TEST_F(OcclusionCullingTest, DataAndPortals)
{
    const std::byte old[] = {std::byte(1)};
    EXPECT_EQ(occlusion->LoadOcclusionData({}), nullptr);
    EXPECT_EQ(occlusion->LoadOcclusionData(old), nullptr);
    PortalStateBuffer* states = occlusion->CreatePortalStates(*data);
    occlusion->SetPortalState(*data, *states, 39, true);
    occlusion->SetPortalState(*data, *states, 40, true);
    occlusion->DestroyPortalStates(states);
    EXPECT_EQ(log.TakeText(), "Loading deprecated Occlusion Culling is not supported. Please rebake the occlusion "
                              "culling data.\nInvalid portal index\n");
}

TEST_F(OcclusionCullingTest, WhatIsHiddenIsNotVisible)
{
    PlainRenderer renderer;
    const Plane plane = {Vector3f(1, 0, 0), 50}; // all that the view has
    dynamic_array<SceneNode> statics, dynamics;
    dynamic_array<AABB> staticBounds(10, AABB(Vector3f(0, 0, 30), Vector3f::kOne)), dynamicBounds;
    statics.resize(10, SceneNode(&renderer, 0));
    statics[6].renderer = nullptr; // not there
    for (int i = 0; i < 600; ++i)
    {
        dynamics.emplace_back(&renderer, 0);
        dynamics.back().isDynamicOccludee = i % 3 != 0;
        // Even numbers lie at x = -100, outside the plane at x = -50. Every fifth lies behind the
        // wall, as its box begins at z = 29.
        dynamicBounds.emplace_back(Vector3f(i % 2 ? 0 : -100, 0, i % 5 ? -30 : 30), Vector3f::kOne);
    }
    for (const bool fails : {false, true})
    {
        CullResults cull;
        cull.parameters.Set({}, ~0U, ~0ULL, &plane, 1);
        cull.parameters.occlusionData = data;
        cull.parameters.position.x = fails ? -1.0F : 1.0F;
        cull.parameters.sceneNodeLists = {{staticBounds.data(), statics.data(), statics.size()},
                                          {dynamicBounds.data(), dynamics.data(), dynamics.size()}};
        ScheduleOcclusionVisibilityQuery(cull);
        cull.AllocateVisibleLists();
        ScheduleSceneObjectCulling(cull);
        // Jobs fill the lists, so they may be read only after this.
        SyncFence(cull.sceneObjectCullingFence);

        const auto& lists = cull.visibleLists.lists;
        // The kit finds objects 1 to 9, and number 6 has no renderer, which leaves 8. When the
        // query fails, object 0 is no longer hidden, which makes 9.
        EXPECT_EQ(lists[kStaticNodes].size, fails ? 9U : 8U); // the first one is hidden
        std::vector<uint32_t> expected;
        // For occludees the kit's answer replaces the plane test: number 2 is outside the plane,
        // but is expected because it is in front of the wall. Number 5 is hidden, and comes back
        // when the query fails. Number 15 is behind the wall but no occludee, so it is expected
        // both times.
        for (uint32_t i = 0; i < 600; ++i)
            if (fails || i % 3 == 0 ? i % 2 == 1 : i % 5 != 0) // the planes decide, or the wall
                expected.push_back(i);
        const IndexSlice& visible = lists[kDynamicNodes];
        EXPECT_EQ(std::vector<uint32_t>(visible.indices, visible.indices + visible.size), expected) << fails;
    }
}
} // namespace
