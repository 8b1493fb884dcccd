/*
 * Runs the occlusion classes through the occlusion module, with a fake kit in place of a real
 * library. One test compares stored layouts and bytes with descriptions written by hand. The other
 * follows the data from stored objects through the settings and the renderer scene to a camera
 * query. The kit leaves the portal bits of that query in a static, which GetOpenPortals resets and
 * reads. Objects must be destroyed before the module's cleanup, because unloading their data needs
 * its interface.
 */
#include "GameData/SceneComponents.h"
#include "Host/OcclusionKit.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Lighting/Occlusion/OcclusionArea.h"
#include "Runtime/Lighting/Occlusion/OcclusionCullingData.h"
#include "Runtime/Lighting/Occlusion/OcclusionCullingSettings.h"
#include "Runtime/Lighting/Occlusion/OcclusionPortal.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

void RegisterModule_Umbra();

namespace
{
/// Each byte of the data is an object, by its number. The last two are portals. Looking through them shows which are
/// open.
struct ListKit final : Host::OcclusionKit
{
    ListKit() { Override(this); }
    ~ListKit() { Override(nullptr); }

    struct Scene final : Host::OcclusionScene
    {
        std::span<const std::byte> GetBytes() const override { return bytes; }
        // The data need at least two bytes, since the subtraction is unsigned. Five bytes make
        // three objects and two portals, and portal 0 is then the byte at index 3.
        uint32_t GetObjectCount() const override { return uint32_t(bytes.size()) - 2; }
        uint32_t GetObjectUserID(uint32_t object) const override { return uint32_t(bytes[object]); }
        uint32_t GetPortalCount() const override { return 2; }
        uint32_t GetPortalUserID(uint32_t portal) const override { return uint32_t(bytes[GetObjectCount() + portal]); }
        std::unique_ptr<Host::OcclusionResult> QueryView(const Host::OcclusionView& view, uint32_t,
                                                         uint32_t) const override
        {
            // Bit n belongs to portal n, so 1 means that only portal 0 is open and 3 that both
            // are.
            s_OpenPortals = view.openPortals ? int(view.openPortals[0]) : -1;
            return nullptr;
        }
        std::unique_ptr<Host::OcclusionShadows> QueryShadows(const Host::OcclusionView&, const float (&)[3],
                                                             std::span<const Host::OcclusionBox>) const override
        {
            return nullptr;
        }

        std::vector<std::byte> bytes;
    };
    std::unique_ptr<Host::OcclusionScene> Load(std::span<const std::byte> bytes, bool&) override
    {
        // Copies the bytes, since the caller's may be temporary, as the array in
        // OcclusionCullingData::Transfer is. GetBytes must still return them when the object is
        // written.
        auto scene = std::make_unique<Scene>();
        scene->bytes.assign(bytes.begin(), bytes.end());
        return scene;
    }

    // Static, because the loaded Scene belongs to the module and the test has no pointer to it.
    static inline int s_OpenPortals;
};

GameData::StoredObject StoredData()
{
    using namespace GameData;
    const Field scene = Struct("data", "OcclusionScene",
                               {Int("indexRenderers", 0), Int("sizeRenderers", 2), Int("indexPortals", 0),
                                Int("sizePortals", 2), Guid("scene", {})});
    return {.classID = 363,
            .className = "OcclusionCullingData",
            .fields = {String("m_Name", "", 0x80001), Bytes("m_PVSData", "").Align(),
                       Sequence("m_Scenes", "vector", scene, {}).Align()}};
}

GameData::StoredObject StoredSettings()
{
    using namespace GameData;
    return {.classID = 29,
            .className = "OcclusionCullingSettings",
            .fields = {Guid("m_SceneGUID", {}), Reference("m_OcclusionCullingData", "OcclusionCullingData", {}),
                       References("m_StaticRenderers", "Renderer", {}).Align(),
                       References("m_Portals", "OcclusionPortal", {}).Align()},
            .version = 2};
}

GameData::StoredObject StoredPortal()
{
    using namespace GameData;
    return {.classID = 41,
            .className = "OcclusionPortal",
            .fields = {Bool("m_Open", true).Align(), Vector3("m_Center", {0, 0, 0}), Vector3("m_Size", {1, 1, 1})}};
}

GameData::StoredObject StoredArea()
{
    using namespace GameData;
    return {
        .classID = 192,
        .className = "OcclusionArea",
        .fields = {Vector3("m_Size", {1, 1, 1}), Vector3("m_Center", {0, 0, 0}), Bool("m_IsViewVolume", true).Align()},
        .version = 2};
}

struct OcclusionTest : testing::Test, GameObjectSystem
{
    OcclusionTest()
    {
        // Starts from an empty set of callbacks, so that the calls below reach just what the
        // module registers. It has to register before initialize is invoked.
        ModuleCallbacks::Get() = ModuleCallbacks();
        RegisterModule_Umbra();
        ModuleCallbacks::Get().initialize.Invoke();
    }
    ~OcclusionTest() override
    {
        // Objects go first: without the module's interface, SetBakedData returns early and unloads
        // nothing.
        DestroyAllObjects();
        ModuleCallbacks::Get().cleanup.Invoke();
        ModuleCallbacks::Get() = ModuleCallbacks();
    }

    /// Bit by bit, as the next camera would find them. -1: there are none.
    static int GetOpenPortals()
    {
        RendererScene& scene = GetRendererScene();
        // Changes of data only mark the scene dirty. Binding here does what the next camera would
        // do, so the pointer and the portal states below are current.
        scene.BindOcclusionDataIfDirty();
        // Clears the result of an earlier query, so that a query that doesn't reach the kit can't
        // pass for a new one.
        ListKit::s_OpenPortals = -1;
        if (!scene.GetOcclusionData())
            return -1;
        OcclusionCullingInterface& occlusion = *GetOcclusionCullingInterface();
        OcclusionVisibility* const visibility = occlusion.CreateVisibility(*scene.GetOcclusionData());
        SceneCullingParameters parameters;
        parameters.portalStates = scene.GetPortalStates();
        occlusion.QueryCameraVisibility(*visibility, parameters, 0, 1);
        occlusion.DestroyVisibility(visibility);
        return ListKit::s_OpenPortals;
    }

    // As a member, the kit is constructed before the body of the fixture's constructor and
    // destroyed after that of its destructor. It is thus in place while the module initializes and
    // cleans up.
    ListKit kit;
    CapturedLog log;
};
} // namespace

TEST_F(OcclusionTest, AllIsStored)
{
    const auto check = [](Object& object, GameData::StoredObject stored)
    {
        // With distinct values, two fields that are swapped show up as different bytes.
        FillWithDistinctValues(stored);
        // The descriptions of portal and area list just their own fields, so what a component
        // stores ahead of them is added here.
        if (object.Is<Component>())
            stored = GameData::AsComponent(stored);
        EXPECT_EQ(DescribeLayout(object), DescribeLayout(stored));
        ReadStored(object, stored);
        // For the culling data this is a full round trip: the bytes go into the kit on reading and
        // come back through GetBytes on writing.
        EXPECT_EQ(WriteStored(object), StoredBytes(stored));
    };
    check(*MakeObject<OcclusionCullingData>(), StoredData());
    check(*MakeObject<OcclusionCullingSettings>(), StoredSettings());
    check(*MakeObject<OcclusionPortal>(), StoredPortal());
    check(*MakeObject<OcclusionArea>(), StoredArea());

    // Version 1 with bytes of its own takes the branch that warns. The field goes last because
    // Transfer reads it after the portals.
    GameData::StoredObject old = StoredSettings();
    old.version = 1;
    old.fields.push_back(GameData::Bytes("m_PVSData", "old"));
    ReadStoredWithTypeTree(*MakeObject<OcclusionCullingSettings>(), old);
    EXPECT_EQ(log.TakeText(), "Occlusion culling data is out of date. Please rebake\n");
}

TEST_F(OcclusionTest, TheRendererSceneFollowsTheData)
{
    auto& first = Add<MeshRenderer>(MakeGameObject("first", Vector3f::kZero));
    auto& second = Add<MeshRenderer>(MakeGameObject("second", Vector3f::kZero));
    auto& door = Add<OcclusionPortal>(MakeGameObject("door", Vector3f::kZero));
    auto& window = Add<OcclusionPortal>(MakeGameObject("window", Vector3f::kZero));
    // No data are bound yet, so the portal has no index and only its flag changes. The later
    // binding has to pick that up.
    door.SetOpen(false);

    auto* const data = MakeObject<OcclusionCullingData>();
    GameData::StoredObject stored = StoredData();
    // The settings below number the first renderer 0, the second 1, the door 2 and the window 3,
    // and nothing has number 7. Portal bit 0 is therefore the window and bit 1 the door. The
    // length is given because the zero byte would otherwise end the string.
    stored["m_PVSData"] = std::string("\1\7\0\3\2", 5); // the second, one that is gone, the first; the window, the door
    stored["m_Scenes"].Append();
    ReadStored(*data, stored);
    auto* const settings = MakeObject<OcclusionCullingSettings>();
    stored = StoredSettings();
    stored["m_OcclusionCullingData"]["m_FileID"] = data->GetInstanceID();
    stored["m_StaticRenderers"].Append()["m_FileID"] = first.GetInstanceID();
    stored["m_StaticRenderers"].Append()["m_FileID"] = second.GetInstanceID();
    stored["m_Portals"].Append()["m_FileID"] = door.GetInstanceID();
    stored["m_Portals"].Append()["m_FileID"] = window.GetInstanceID();
    ReadStored(*settings, stored);

    GetSceneManager().CreateStartupScene();
    AwakeFromLoadQueue managers;
    managers.Add(*settings);
    GetSceneManager().GetActiveScene()->SetupLevelManagers(managers);
    // The settings must be in the context before the renderer scene binds, as
    // GetOcclusionCullingSettings looks them up there.
    GetSceneManager().GetActiveScene()->ApplyLevelManagersToContext();
    settings->AwakeFromLoad(kAwakeFromFile);

    // The window, bit 0, is open, and the door was closed before the binding.
    EXPECT_EQ(GetOpenPortals(), 1);
    const SceneNodeList nodes = GetRendererScene().GetStaticNodes();
    ASSERT_EQ(nodes.count, 3U);
    EXPECT_EQ(nodes.nodes[0].renderer, &second);
    // A number without an object keeps its slot, so that the nodes after it stay in the order of
    // the data.
    EXPECT_EQ(nodes.nodes[1].renderer, nullptr);
    EXPECT_EQ(nodes.nodes[2].renderer, &first);

    door.SetOpen(true);
    window.SetOpen(false);
    // Now only the door, bit 1, is open.
    EXPECT_EQ(GetOpenPortals(), 2);
    window.GetGameObject().Deactivate(); // what isn't there hides nothing
    EXPECT_EQ(GetOpenPortals(), 3);
    // Setting the flag on an inactive object must not close the portal: GetEffectiveOpen still
    // returns true.
    window.SetOpen(false);
    EXPECT_EQ(GetOpenPortals(), 3);
    window.GetGameObject().Activate();
    // The window's flag remained false while it was inactive, so it closes again and only the
    // door's bit is left.
    EXPECT_EQ(GetOpenPortals(), 2);

    // Reading into the same object replaces data that are in use. The renderer scene has to let go
    // of them and of its static nodes.
    ReadStored(*data, StoredData());
    EXPECT_EQ(GetOpenPortals(), -1);
    EXPECT_EQ(GetRendererScene().GetStaticNodes().count, 0U);
    // With no data bound, a portal can still be set, and nothing may be logged.
    door.SetOpen(false);
    EXPECT_EQ(log.GetText(), "");
}
