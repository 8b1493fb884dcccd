#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/DamagedData.h"
#include "Tests/Support/GameData/AnimationClip.h"
#include "Tests/Support/GameData/AnimatorController.h"
#include "Tests/Support/GameData/Material.h"
#include "Tests/Support/GameData/Mesh.h"
#include "Tests/Support/GameData/Particles.h"
#include "Tests/Support/GameData/Physics2DComponents.h"
#include "Tests/Support/GameData/PhysicsComponents.h"
#include "Tests/Support/GameData/Scene.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/GameData/Sprite.h"
#include "Tests/Support/GameData/Text.h"
#include "Tests/Support/GameData/Texture.h"
#include "Tests/Support/GameData/Tilemaps.h"
#include "Tests/Support/Physics2DSystem.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using namespace GameData;

// Small scenes of which one object at a time is damaged. All of it loads, lives for a frame, and goes.

namespace
{
struct SceneKind
{
    const char* name;
    void (*fill)(SerializedFile& scene, const GameObjectRef& place);
};

/// Without a shader, which would take most of the time: it looks as if that one were missing.
ObjectRef AddPaint(SerializedFile& scene)
{
    const ObjectRef dots =
        scene.Add(Texture2D({.name = "dots", .width = 2, .height = 2, .pixels = "0123456789abcdef"}));
    return scene.Add(GameData::Material({.name = "paint", .textures = {{"_MainTex", {dots}}}}));
}

/// Numbers of 8 bits.
void Pack(Field& field, const std::string& numbers)
{
    field["m_NumItems"] = numbers.size();
    field["m_Data"] = numbers;
    field["m_BitSize"] = 8;
}
StoredObject CompressedTriangle()
{
    StoredObject mesh = Mesh({.name = "triangle", .vertices = {{}, {}, {}}, .subMeshes = {{0, 1, 2}}});
    mesh["m_MeshCompression"] = 1;
    mesh["m_IndexBuffer"] = "";
    mesh["m_VertexData"]["m_VertexCount"] = 0;
    mesh["m_VertexData"]["m_DataSize"] = "";
    Field& packed = mesh["m_CompressedMesh"];
    Pack(packed["m_Vertices"], "012345678");
    packed["m_Vertices"]["m_Range"] = 1;
    Pack(packed["m_Triangles"], {"\0\1\2", 3});
    Pack(packed["m_Weights"], "\37\37\37");
    Pack(packed["m_BoneIndices"], {"\0\0\0", 3});
    return mesh;
}

constexpr SceneKind kScenes[] = {
    {"Meshes",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef paint = AddPaint(scene);
         AddComponent(scene, place, MeshFilter(scene.Add(Mesh(CubeMesh()))));
         AddComponent(scene, place, MeshRenderer({paint}));
         AddComponent(scene, AddGameObject(scene, "figure"),
                      SkinnedMeshRenderer(scene.Add(CompressedTriangle()), {paint}));
     }},
    {"Bodies",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef body = AddComponent(scene, place, Rigidbody());
         for (StoredObject collider : {BoxCollider(), SphereCollider(), CapsuleCollider()})
             AddComponent(scene, place, std::move(collider));
         AddComponent(scene, AddGameObject(scene, "ground"), MeshCollider(scene.Add(Mesh(CubeMesh()))));
         for (StoredObject joint : {HingeJoint(), SpringJoint(), FixedJoint(), CharacterJoint(), ConfigurableJoint()})
         {
             const GameObjectRef other = AddGameObject(scene, "other");
             AddComponent(scene, other, Rigidbody());
             joint["m_ConnectedBody"] = body;
             AddComponent(scene, other, std::move(joint));
         }
         AddComponent(scene, AddGameObject(scene, "hero"), CharacterController());
     }},
    {"Bodies2D",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         AddComponent(scene, place, Rigidbody2D());
         for (StoredObject collider : {CircleCollider2D(), BoxCollider2D(), CapsuleCollider2D(), EdgeCollider2D(),
                                       PolygonCollider2D(), CustomCollider2D()})
             AddBehaviour(scene, place, std::move(collider));
         for (StoredObject joint :
              {HingeJoint2D(), SliderJoint2D(), WheelJoint2D(), DistanceJoint2D(), TargetJoint2D()})
         {
             const GameObjectRef other = AddGameObject(scene, "other");
             AddComponent(scene, other, Rigidbody2D());
             AddBehaviour(scene, other, std::move(joint));
         }
     }},
    {"Sprites",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef paint = AddPaint(scene), dots = {0, paint.pathID - 1};
         const ObjectRef sprite = scene.Add(Sprite({.name = "dots", .texture = dots, .rect = {0, 0, 2, 2}}));
         AddComponent(scene, place, SpriteRenderer(sprite, paint));
         const GameObjectRef map = AddGameObject(scene, "map");
         AddBehaviour(scene, map, Tilemap());
         AddComponent(scene, map, TilemapRenderer(paint));
     }},
    {"Particles",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         AddComponent(scene, place, ParticleSystem());
         AddComponent(scene, place, ParticleSystemRenderer(AddPaint(scene)));
     }},
    {"Animations",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef clip = scene.Add(
             AnimationClip({.name = "nod", .movements = {{"", ClipMovement::kAngles, {{}, {15, 0, 0}, {}}}}}));
         AddBehaviour(
             scene, place,
             Animator(scene.Add(AnimatorController(
                 {.stateMachines = {{.states = {{.name = "Go", .motions = {{{.clip = 0}}}}}}}, .clips = {clip}}))));
     }},
};

/// What a file has of it, without a meaning.
StoredObject AsBytes(StoredObject object, std::string_view bytes)
{
    object.fields.clear();
    for (; !bytes.empty(); bytes.remove_prefix(std::min<size_t>(8, bytes.size())))
    {
        uint64_t number = 0;
        const size_t width = bytes.copy(reinterpret_cast<char*>(&number), sizeof(number));
        object.fields.push_back(Number("UInt64", "", number, int(width)));
    }
    return object;
}

struct DamagedScenesTest : testing::TestWithParam<SceneKind>, AnimationModuleRuns, RenderingSystem
{
    DamagedScenesTest()
    {
        StartPhysics();
        StartPhysics2D();
        InitializeAsyncUploadManager();
        GetTimeManager().SetCaptureDeltaTime(0.02F);
        Object::FindAllDerivedObjectIDs(Object::GetClassType(), managers, true);
    }
    ~DamagedScenesTest() override
    {
        DestroyGameObjects();
        DestroyAllObjects();
        StopPhysics2D();
        StopPhysics();
        CleanupAsyncUploadManager();
    }

    void Play(const std::string& scene)
    {
        using System = PlayerLoopSystem;
        folder.Write("level", scene);
        GameObjectSystem::LoadScene("level");
        GetTimeManager().Update(0);
        for (const System system :
             {System::FixedUpdate_PhysicsFixedUpdate, System::FixedUpdate_Physics2DFixedUpdate,
              System::Update_DirectorUpdate, System::PreLateUpdate_DirectorUpdateAnimationBegin,
              System::PreLateUpdate_DirectorUpdateAnimationEnd, System::PreLateUpdate_ParticleSystemBeginUpdateAll,
              System::PostLateUpdate_ParticleSystemEndUpdateAll})
            g_PlayerLoopStepTable[size_t(system)]();
        RenderFrame();
        DestroyGameObjects();
        dynamic_array<int32_t> objects;
        Object::FindAllDerivedObjectIDs(Object::GetClassType(), objects, true);
        for (const int32_t object : objects)
            if (Object* left = Object::FindLoaded(object);
                left && std::ranges::find(managers, object) == managers.end())
                DestroyObjectHighLevel(left);
        log.TakeText();
    }

    dynamic_array<int32_t> managers;
};
} // namespace

/// Each by itself: some fifteen times as fast as whole scenes.
TEST_P(DamagedScenesTest, AssetsEndNothing)
{
    SerializedFile scene;
    GetParam().fill(scene, AddGameObject(scene, "place"));
    std::erase_if(scene.objects, [](const StoredObject& object)
                  { return object.className == "GameObject" || object.fields[0].name == "m_GameObject"; });
    std::vector<std::string> examples;
    for (const StoredObject& asset : scene.objects)
        examples.push_back(char(examples.size()) + StoredBytes(asset));
    ReadDamaged(examples,
                [&](std::span<const uint8_t> bytes)
                {
                    if (bytes.empty())
                        return;
                    const int32_t classID = scene.objects[bytes[0] % scene.objects.size()].classID;
                    const NativeTypeRecord& type = *TypeRegistry::FindTypeByPersistentTypeID(classID);
                    Object* const asset = Object::Produce(type, type, 0, kMemBaseObject, {});
                    dynamic_array<uint8_t> data;
                    data.assign(bytes.begin() + 1, bytes.end());
                    ReadObjectFromVector(*asset, data, 0);
                    asset->AwakeFromLoad(kAwakeFromFile);
                    DeleteObjectInternal(asset);
                    log.TakeText();
                });
}

TEST_P(DamagedScenesTest, EndNothing)
{
    SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "eye", {.position = {0, 0, -3}}), Camera());
    GetParam().fill(scene, AddGameObject(scene, "place"));
    std::vector<std::string> examples;
    for (StoredObject& object : scene.objects)
    {
        const std::string bytes = StoredBytes(object);
        examples.push_back(char(examples.size()) + bytes);
        object = AsBytes(std::move(object), bytes);
    }
    ReadDamaged(examples,
                [&](std::span<const uint8_t> bytes)
                {
                    if (bytes.empty())
                        return;
                    SerializedFile damaged = scene;
                    StoredObject& object = damaged.objects[bytes[0] % damaged.objects.size()];
                    object = AsBytes(std::move(object), std::string(bytes.begin() + 1, bytes.end()));
                    Play(damaged.Bytes());
                });
}

/// Files of all ages that describe their layout.
TEST_P(DamagedScenesTest, EndNothingAsWholeFiles)
{
    std::vector<std::string> examples;
    for (const int version : {9, 12, 15, 17, 22})
    {
        SerializedFile scene;
        scene.formatVersion = version;
        scene.typeTrees = true;
        GetParam().fill(scene, AddGameObject(scene, "place"));
        examples.push_back(scene.Bytes());
    }
    ReadDamaged(examples, [this](std::span<const uint8_t> bytes) { Play({bytes.begin(), bytes.end()}); });
}
INSTANTIATE_TEST_SUITE_P(, DamagedScenesTest, testing::ValuesIn(kScenes),
                         [](const auto& info) { return std::string(info.param.name); });
