/*
 * Tests mesh generation from both ends. A fake plug-in reaches the engine by interface GUID and
 * function index, as a real one does, while scripts ask for meshes and log what they hear. The
 * fixture creates one subsystem from a manifest, Ask starts a request, and Finish runs the job and
 * its main thread part. Tests compare two records: the log for what scripts heard, and s_Trace for
 * what the plug-in was told. Both depend on order, so a changed sequence of calls fails them as
 * well.
 */
#include "Modules/XR/Meshes/XRMeshSubsystem.h"

#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/XR/Meshes/XRMeshSubsystemDescriptor.h"
#include "Modules/XR/XRScriptingClasses.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>

using testing::ElementsAre;

namespace
{
/// A plug-in's view of the engine: functions by their place alone.
template <class Function>
auto GetFunction(uint64_t high, uint64_t low, size_t index)
{
    // Reads the interface as a bare array of function pointers. Reordering the engine's table
    // therefore breaks these tests, just as it would break plug-ins that are already built.
    void** const functions = static_cast<void**>(GetPluginInterfaceTable().getInterfaceByHalves(high, low));
    return reinterpret_cast<std::add_pointer_t<Function>>(functions[index]);
}
template <class Function>
auto GetCurrent(size_t index)
{
    return GetFunction<Function>(0xEDE929DFD83A492A, 0xB70BE1F8BA304C69, index);
}

// What the plug-in does. Jobs call the first one.
std::function<XRResult(uint64_t id, XRMeshOutput* output)> s_Acquire;
// An empty list makes the provider fail, see GetMeshInfos below.
std::vector<XRMeshInfo> s_Infos;
// The provider's calls in their order. Tests also use it to check that releases come before the
// shutdown.
std::string s_Trace;

const XRMeshProviderCallbacks kProvider = {
    .userData = nullptr,
    .GetMeshInfos =
        [](void*, void*, dynamic_array<XRMeshInfo>* infos)
    {
        if (s_Infos.empty())
            return kXRFailure;
        // The engine makes room for the infos and returns its address, so the plug-in never
        // resizes the array itself.
        std::ranges::copy(s_Infos, GetCurrent<XRMeshInfo*(void*, uint64_t)>(0)(infos, s_Infos.size()));
        return kXRSuccess;
    },
    .AcquireMesh = [](void*, void*, const MeshId* id, XRMeshOutput* output) { return s_Acquire(id->words[0], output); },
    .ReleaseMesh =
        [](void*, void*, const MeshId* id, const XRMeshLayout* layout, uint64_t userData)
    {
        // A layout is passed when the arrays are the plug-in's, and null when the engine allocated
        // them. Mesh 1 in engine memory with user data 6 gives "release 1 6", and mesh 2 in the
        // plug-in's arrays gives "release 2 own 0".
        s_Trace +=
            "release " + std::to_string(id->words[0]) + (layout ? " own " : " ") + std::to_string(userData) + "\n";
        return kXRSuccess;
    },
    .SetMeshDensity =
        [](void*, void*, float density)
    {
        s_Trace += "density " + std::to_string(int(density)) + "\n";
        return kXRSuccess;
    },
    .SetBoundingVolume =
        [](void*, void*, const XRMeshBoundingVolume* volume)
    {
        // Writes two z values without a gap: an origin of 3 and extents of 6 give "volume 36".
        s_Trace += "volume " + std::to_string(int(volume->origin.z)) + std::to_string(int(volume->extents.z)) + "\n";
        return kXRSuccess;
    },
    .GetUpdatedMeshTransforms =
        [](void*, void*, dynamic_array<XRMeshTransform>* transforms)
    {
        // Passes 128 bytes for a count of 2, thus 64 for each transform.
        GetCurrent<void(void*, const char*, uint64_t)>(1)(transforms, std::string(128, 'z').c_str(), 2);
        return kXRSuccess;
    }};

struct XRMeshSubsystemTest : testing::Test, JobThreads, PhysicsSystem
{
    XRMeshSubsystemTest()
    {
        s_Trace.clear();
        s_Infos.clear();
        // Called early, so that its messages about missing classes are in the log before TakeText
        // empties it. Otherwise they would turn up in the first comparison of a test.
        GetXRModuleScriptingClasses();
        log.TakeText(); // what is missing
        SubsystemRegistry& registry = SubsystemRegistry::Get();
        // The type must be known before DiscoverSubsystems reads the manifest, or nobody would
        // take up its "meshings" entry.
        registry.RegisterSubsystemType(std::make_unique<XRMeshSubsystemDescriptor>());
        folder.Write("QuarnSubsystems/a/QuarnSubsystemsManifest.json",
                     R"({"name": "P", "libraryName": "x.a", "meshings": [{"id": "room"}]})");
        registry.DiscoverSubsystems();
        const auto done = [](void*, void*) { return 0; };
        const auto noteShutdown = [](void*, void*)
        {
            s_Trace += "shutdown\n";
            return 0;
        };
        const QuarnLifecycleProvider lifecycle = {nullptr, done, done, done, noteShutdown};
        // Both names are those of the manifest above: the plug-in's and the subsystem's.
        SubsystemRegistry::RegisterLifecycleProvider("P", "room", &lifecycle);
        subsystem =
            static_cast<XRMeshSubsystem*>(registry.CreateSubsystemInstance(*registry.GetNativeDescriptors()[0]));
        // Index 5 registers the provider for this one instance. The subsystem isn't started here,
        // so tests can also see what happens before Start.
        GetCurrent<uint32_t(void*, const void*)>(5)(subsystem, &kProvider);
    }
    // Destroys the whole registry, which works whether or not the test has already destroyed the
    // subsystem.
    ~XRMeshSubsystemTest() { SubsystemRegistry::Destroy(); }

    // An ID of 0 stands for no mesh or no collider, so Ask(1) alone goes through provider and
    // delegate without writing anything.
    void Ask(uint64_t id, int32_t meshID = 0, int32_t colliderID = 0, uint32_t attributes = 0, uint32_t options = 0,
             const char* delegate = "MakeDelegate")
    {
        subsystem->GenerateMeshAsync({{id}}, meshID, colliderID, attributes, RunScript("Game.XRMeshes", delegate),
                                     options);
    }
    static void Finish()
    {
        // Jobs come first because each one schedules its main thread task as its last step. The
        // other way round, that task would still be waiting when the test goes on.
        GetBackgroundJobQueue()->CompleteAllJobs();
        GetBackgroundJobQueue()->ExecuteMainThreadTasks();
    }

    XRMeshSubsystem* subsystem;
    CapturedLog log;
};

/// A triangle in the xy plane, in the engine's memory.
XRMeshLayout* AllocateTriangle(XRMeshOutput* output, uint32_t attributes = 0)
{
    // Asks for 3 vertices and 3 indices. The index format is 0, which means 16 bits, hence the
    // cast to uint16_t below.
    const auto allocateMesh = GetCurrent<XRMeshLayout*(void*, uint64_t, uint64_t, uint32_t, uint32_t, uint32_t)>(2);
    XRMeshLayout* const layout = allocateMesh(output, 3, 3, 0, attributes, 0);
    const Vector3f positions[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
    const uint16_t indices[] = {0, 1, 2};
    std::ranges::copy(positions, layout->positions);
    std::ranges::copy(indices, static_cast<uint16_t*>(layout->indices));
    return layout;
}
XRResult AcquireTriangle(uint64_t, XRMeshOutput* output)
{
    AllocateTriangle(output);
    return kXRSuccess;
}

std::vector<Vector3f> GetPositions(const Mesh& mesh)
{
    std::vector<Vector3f> positions(mesh.GetVertexCount());
    mesh.ExtractVertexArray(positions.data());
    return positions;
}
} // namespace

TEST_F(XRMeshSubsystemTest, ScriptsHearWhatHasChanged)
{
    s_Infos = {{{{1}}, true, 7}, {{{2}}, false, 8}};
    RunScript("Game.XRMeshes", "Use");
    EXPECT_EQ(s_Trace, "density -5\nvolume 36\n");
    // A line reads id:change:number, where change is 0 for new, 1 for updated, 2 for removed and 3
    // for unchanged. Mesh 2 was known before and is marked as updated, 3 is new, and 1 has gone:
    // "2:1:9 3:0:4 1:2:0".
    s_Infos = {{{{2}}, true, 9}, {{{3}}, false, 4}};
    RunScript("Game.XRMeshes", "LogInfos");
    // Asking again with the same list turns mesh 3 from new to unchanged, and the removed mesh 1
    // isn't reported a second time.
    RunScript("Game.XRMeshes", "LogInfos");
    // Emptying the list makes the provider fail, so the script logs "no infos". The failure
    // mustn't wipe what is known: afterwards mesh 3 is still unchanged, not new, and mesh 2 is
    // reported as removed.
    const std::vector<XRMeshInfo> kept = std::exchange(s_Infos, {});
    RunScript("Game.XRMeshes", "LogInfos");
    s_Infos = {kept[1]};
    RunScript("Game.XRMeshes", "LogInfos");
    EXPECT_EQ(log.GetText(), "2:1:9 3:0:4 1:2:0 \n2:1:9 3:3:4 \nno infos\n3:3:4 2:2:0 \n");
}

TEST_F(XRMeshSubsystemTest, MeshesComeToTheirPlace)
{
    Mesh& mesh = *Mesh::Create();
    auto& collider = Add<MeshCollider>(MakeGameObject("Room", {0, 0, 0}));
    s_Acquire = [](uint64_t, XRMeshOutput* output)
    {
        // The plug-in wants normals and colours, but the request below names normals alone, so no
        // room is made for colours.
        XRMeshLayout* const layout = AllocateTriangle(output, kMeshNormals | kMeshColors);
        EXPECT_EQ(layout->colors, nullptr) << "nobody has asked for colours";
        std::fill_n(layout->normals, 3, Vector3f(0, 0, -1));
        layout->position = Vector3f(0, 0, 5);
        layout->rotation = Quaternionf(0, 0, 1, 0); // half a turn
        layout->scale = Vector3f(2, 2, 2);
        layout->passThrough = 77;
        // Index 4 sets the mesh's user data, which comes back in "release 1 6".
        GetCurrent<void(void*, uint64_t)>(4)(output, 6);
        return kXRSuccess;
    };
    // Before Start the request is refused at once with status 3, without a job and without Finish.
    Ask(1, mesh.GetInstanceID(), collider.GetInstanceID(), kMeshNormals);
    EXPECT_EQ(log.TakeText(), "mesh 1: status 3, attributes 0, time 0, x 0, 0 vertices\n") << "it doesn't run";
    subsystem->Start();
    Ask(1, mesh.GetInstanceID(), collider.GetInstanceID(), kMeshNormals);
    // Mesh 1 is still being generated, so a second request for it hears status 2 immediately and
    // leaves the first one alone.
    Ask(1);
    EXPECT_EQ(log.TakeText(), "mesh 1: status 2, attributes 0, time 0, x 0\n");
    Finish();
    // The script gets x 0 because the place has gone into the vertices. Time is the layout's
    // passThrough, 77.
    EXPECT_EQ(log.TakeText(), "mesh 1: status 0, attributes 1, time 77, x 0, 3 vertices\n");
    EXPECT_EQ(s_Trace, "release 1 6\n");
    // Corner (0, 1, 0) is doubled to (0, 2, 0), turned to (0, -2, 0) and moved to (0, -2, 5).
    EXPECT_THAT(GetPositions(mesh), ElementsAre(Vector3f(0, 0, 5), Vector3f(0, -2, 5), Vector3f(-2, 0, 5)));
    Vector3f normals[3];
    mesh.ExtractChannelToArray(kChannelNormal, kVertexFloat, 3, normals);
    // A turn about z leaves this normal as it was, and the scale of 2 doesn't lengthen it.
    EXPECT_EQ(normals[2], Vector3f(0, 0, -1));
    RaycastHit hit;
    // The ray runs along z through (-0.5, -0.5), which is inside the moved triangle with corners
    // (0, 0), (0, -2) and (-2, 0). At its old place it would be missed.
    EXPECT_TRUE(SceneQuery::Raycast(GetDefaultPhysicsScene(), {{-0.5F, -0.5F, 0}, {0, 0, 1}}, 100, {}, hit));

    // The mesh moves, and keeps its geometry.
    s_Acquire = [](uint64_t, XRMeshOutput* output)
    {
        XRMeshLayout layout;
        layout.position = Vector3f(0, 0, 1);
        // The layout has no arrays at all. The engine takes the mesh's present vertices and moves
        // them by 1, so z goes from 5 to 6.
        layout.flags = XRMeshLayout::kKeepsGeometry;
        GetCurrent<void(void*, const void*)>(3)(output, &layout);
        return kXRSuccess;
    };
    Ask(1, mesh.GetInstanceID());
    Finish();
    EXPECT_THAT(GetPositions(mesh), ElementsAre(Vector3f(0, 0, 6), Vector3f(0, -2, 6), Vector3f(-2, 0, 6)));

    // A script moves it itself.
    s_Acquire = [](uint64_t, XRMeshOutput* output)
    {
        AllocateTriangle(output)->position = Vector3f(9, 0, 0);
        return kXRSuccess;
    };
    log.TakeText();
    // With this option the vertices stay where the plug-in put them, and the script hears the
    // place instead: x 9.
    Ask(1, mesh.GetInstanceID(), 0, 0, kMeshKeepsItsPlace);
    Finish();
    EXPECT_EQ(GetPositions(mesh)[0], Vector3f::kZero);
    EXPECT_EQ(log.TakeText(), "mesh 1: status 0, attributes 0, time 0, x 9, 3 vertices\n");

    s_Acquire = [](uint64_t, XRMeshOutput*) { return kXRFailure; };
    Ask(1, mesh.GetInstanceID());
    // A failure still empties the mesh that was asked for, hence 0 vertices beside status 4.
    Finish();
    EXPECT_EQ(log.TakeText(), "mesh 1: status 4, attributes 0, time 0, x 0, 0 vertices\n");
}

TEST_F(XRMeshSubsystemTest, ThePluginsOwnArraysStayAsTheyAre)
{
    static Vector3f s_Positions[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
    static Vector2f s_UVs[] = {{0, 0}, {0, 1}, {1, 0}};
    // Seven indices are there, but the first request uses three of them. The loop below raises the
    // count to 7 and then 6.
    static uint32_t s_Indices[] = {0, 1, 2, 0, 1, 2, 0};
    static uint64_t s_IndexCount = 3;
    s_Acquire = [](uint64_t, XRMeshOutput* output)
    {
        XRMeshLayout layout;
        layout.positions = s_Positions;
        layout.normals = s_Positions; // nobody has asked for them
        layout.uvs = s_UVs;
        layout.indices = s_Indices;
        layout.vertexCount = 3;
        layout.indexCount = s_IndexCount;
        layout.indexFormat = 1;
        layout.position = Vector3f(1, 1, 1);
        // Index 3 hands over the plug-in's own arrays instead of filling engine memory. The engine
        // may read them, but must copy what it wants to move.
        GetCurrent<void(void*, const void*)>(3)(output, &layout);
        return kXRSuccess;
    };
    subsystem->Start();
    Mesh& mesh = *Mesh::Create();
    auto& collider = Add<MeshCollider>(MakeGameObject("Room", {0, 0, 0}));
    Ask(2, mesh.GetInstanceID(), collider.GetInstanceID(), kMeshUVs);
    Finish();
    // The engine moved a copy: its vertex is at (0, 1, 0) + (1, 1, 1) = (1, 2, 1), and the
    // plug-in's is still at (0, 1, 0).
    EXPECT_EQ(s_Positions[1], Vector3f(0, 1, 0));
    EXPECT_EQ(GetPositions(mesh)[1], Vector3f(1, 2, 1));
    // Normals were offered but not asked for, so the mesh has positions and UVs alone.
    EXPECT_EQ(mesh.GetAvailableChannels(), 1U << kChannelPosition | 1U << kChannelTexCoord0);
    EXPECT_EQ(mesh.GetTotalIndexCount(), 3u);
    EXPECT_EQ(s_Trace, "release 2 own 0\n");
    EXPECT_EQ(collider.GetSharedMeshObject(), &mesh);

    // Nothing collides with half a triangle, nor with one whose corner isn't there.
    collider.SetSharedMesh(nullptr);
    // The first round has 7 indices, and 7 % 3 = 1 means an incomplete triangle. The second has 6,
    // but the last one is 9 by then, while the vertices are 0 to 2. Both times the mesh is written
    // and the collider stays empty.
    for (const uint64_t count : {7, 6})
    {
        SCOPED_TRACE(count);
        s_IndexCount = count;
        Ask(2, mesh.GetInstanceID(), collider.GetInstanceID(), kMeshUVs);
        Finish();
        EXPECT_EQ(mesh.GetVertexCount(), 3u);
        EXPECT_EQ(collider.GetSharedMeshObject(), nullptr);
        // Takes effect in the second round, as the first has already finished.
        s_Indices[5] = 9;
    }
}

TEST_F(XRMeshSubsystemTest, NothingOutlivesTheSubsystem)
{
    s_Acquire = &AcquireTriangle;
    subsystem->Start();
    Mesh& mesh = *Mesh::Create();
    for (uint64_t id = 1; id <= 3; ++id)
        Ask(id, mesh.GetInstanceID());
    // Finish isn't called, so destroying the subsystem must itself wait for the three requests and
    // tell their delegates.
    SubsystemRegistry::Get().DestroySubsystemInstance(subsystem);
    for (const char* id : {"1", "2", "3"})
        EXPECT_THAT(log.GetText(),
                    testing::HasSubstr(std::string("mesh ") + id + ": status 3, attributes 0, time 0, x 0\n"));
    // The provider needs its functions for releasing meshes, so the shutdown has to be the last
    // thing it hears.
    EXPECT_THAT(s_Trace, testing::EndsWith("shutdown\n"));
    // Canceling changes what the script hears, not the work: the mesh has been written although
    // its status is 3.
    EXPECT_EQ(mesh.GetVertexCount(), 3u);
}

TEST_F(XRMeshSubsystemTest, ScriptsMayEndItWhenAMeshComes)
{
    s_Acquire = &AcquireTriangle;
    subsystem->Start();
    // From within its callback this delegate asks for the mesh again and ends the subsystem, which
    // gives the "next" line with status 3.
    Ask(1, 0, 0, 0, 0, "MakeGreedyDelegate");
    Finish();
    EXPECT_EQ(log.GetText(), "mesh 1: status 0, attributes 0, time 0, x 0\n"
                             "next mesh 1: status 3, attributes 0, time 0, x 0\n");
    // Both requests had reached the provider, so there are two releases, and both come before the
    // shutdown.
    EXPECT_EQ(s_Trace, "release 1 0\nrelease 1 0\nshutdown\n");
}

TEST_F(XRMeshSubsystemTest, ScriptsMayEndItOnceMoreWhileItEnds)
{
    s_Acquire = &AcquireTriangle;
    subsystem->Start();
    Ask(1, 0, 0, 0, 0, "MakeGreedyDelegate");
    // Now the delegate is called while the subsystem is already ending. Its new request is refused
    // before it gets to the provider, hence a single release, and the shutdown still happens once.
    SubsystemRegistry::Get().DestroySubsystemInstance(subsystem);
    EXPECT_EQ(log.GetText(), "mesh 1: status 3, attributes 0, time 0, x 0\n"
                             "next mesh 1: status 3, attributes 0, time 0, x 0\n");
    EXPECT_EQ(s_Trace, "release 1 0\nshutdown\n");
}

TEST_F(XRMeshSubsystemTest, PluginsOfOlderVersionsGoOnWorking)
{
    /// Addresses, counts, format and topology: each byte is another.
    struct Geometry
    {
        uint8_t bytes[72];
    };
    // Each byte differs, so a value cut to 32 bits or with swapped halves would be noticed.
    constexpr uint64_t kMeshUserData = 0x0102030405060708;
    static Geometry s_Released;
    static uint64_t s_High, s_Low;
    const auto getInfos = [](void*, void*, void* infos)
    {
        *GetFunction<XRMeshInfo*(void*, uint64_t)>(s_High, s_Low, 0)(infos, 1) = {{{5}}, true, 6};
        return kXRSuccess;
    };
    const auto acquire = [](void*, void* userData, const MeshId* id, XRMeshOutput* output)
    {
        Geometry geometry;
        // Byte i holds i + 1, so a field that is shifted, swapped or lost on its way to the
        // release shows up.
        for (uint8_t i = 0; i < sizeof(geometry); ++i)
            geometry.bytes[i] = uint8_t(i + 1);
        memset(geometry.bytes + 48, 0, 16); // the counts, so that nobody goes to these addresses
        // SetMesh is at index 2 in the older tables, and at 3 in the current one.
        GetFunction<void(void*, const void*)>(s_High, s_Low, 2)(output, &geometry);
        GetFunction<void(void*, uint64_t)>(s_High, s_Low, 3)(output, kMeshUserData);
        // Writes the character behind the user data, which proves that the plug-in's own pointer
        // arrives and not the adapter's.
        s_Trace += *static_cast<const char*>(userData);
        return id->words[0] == 5 ? kXRSuccess : kXRFailure;
    };
    const auto release = [](void*, void* userData, const MeshId*, const void* geometry, uint64_t meshUserData)
    {
        memcpy(&s_Released, geometry, sizeof(s_Released));
        s_Trace += *static_cast<const char*>(userData) + std::to_string(meshUserData == kMeshUserData);
        return kXRSuccess;
    };
    const auto setDensity = [](void*, void* userData, float density)
    {
        s_Trace += *static_cast<const char*>(userData) + std::to_string(int(density));
        return kXRSuccess;
    };
    const auto setVolume = [](void*, void*, const XRMeshBoundingVolume* volume)
    { return volume->extents.x == 4 ? kXRSuccess : kXRFailure; };

    char name = 'o';
    // Lays the table out as a plug-in's binary has it: user data, then five functions. The first
    // version reads the first three functions and ignores the rest.
    void* const callbacks[] = {&name,
                               reinterpret_cast<void*>(+getInfos),
                               reinterpret_cast<void*>(+acquire),
                               reinterpret_cast<void*>(+release),
                               reinterpret_cast<void*>(+setDensity),
                               reinterpret_cast<void*>(+setVolume)};
    subsystem->Start();
    // Both versions take turns on the same subsystem, so the second registration replaces the
    // first.
    for (const bool isFirst : {true, false})
    {
        s_High = isFirst ? 0xAEF802F8A7A948E8 : 0x3007FD5885A346EF;
        s_Low = isFirst ? 0x8942B37C1A580F5E : 0x9EEB2C84AA0A9DD9;
        const auto registerProvider = GetFunction<uint32_t(void*, const void*)>(s_High, s_Low, 4);
        // A missing provider is refused with 1 and doesn't get in the way of the next
        // registration.
        EXPECT_EQ(registerProvider(subsystem, nullptr), 1u);
        EXPECT_EQ(registerProvider(subsystem, callbacks), 0u);
        Ask(5);
        Finish();
        // Bytes 48 to 63 are the zeroed counts. The others must come back as they were, so byte 64
        // holds 65.
        for (uint8_t i = 0; i < sizeof(s_Released); ++i)
            EXPECT_EQ(s_Released.bytes[i], i >= 48 && i < 64 ? 0 : i + 1) << int(i);
        subsystem->SetMeshDensity(3);
        // The first version has no function for volumes, so the call fails there and succeeds with
        // the second.
        EXPECT_EQ(subsystem->SetBoundingVolume({}, {4, 4, 4}), !isFirst);
        dynamic_array<MeshInfo> infos;
        EXPECT_TRUE(subsystem->GetMeshInfos(infos));
        EXPECT_EQ(infos[0].id, MeshId{{5}});
        dynamic_array<XRMeshTransform> transforms;
        subsystem->GetUpdatedMeshTransforms(transforms);
        // Neither version can report transforms, which must leave the list empty.
        EXPECT_TRUE(transforms.empty());
        // Acquiring adds "o", and releasing adds "o" and 1 for the right user data: "oo1". The
        // second version also hears the density, "o3". The exchange empties the trace for the next
        // round.
        EXPECT_EQ(std::exchange(s_Trace, ""), isFirst ? "oo1" : "oo1o3");
    }
}
