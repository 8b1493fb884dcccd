#include "Tests/Damage/SceneKinds.h"

#include "GameData/AnimationClip.h"
#include "GameData/AnimatorController.h"
#include "GameData/AssetBundle.h"
#include "GameData/Avatar.h"
#include "GameData/Canvas.h"
#include "GameData/ComputeShader.h"
#include "GameData/Film.h"
#include "GameData/Lighting.h"
#include "GameData/Managers.h"
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/Mixer.h"
#include "GameData/Navigation.h"
#include "GameData/Particles.h"
#include "GameData/Physics2DComponents.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Sound.h"
#include "GameData/Sprite.h"
#include "GameData/StoredEffect.h"
#include "GameData/Terrain.h"
#include "GameData/Text.h"
#include "GameData/Texture.h"
#include "GameData/Tilemaps.h"
#include "GameData/Video.h"
#include "GameData/Wind.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"
#include "Modules/Animation/Avatar/Tests/People.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Transform/Transform.h"
#include "TestFolders.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/StoredObjects.h"

using namespace GameData;

namespace
{
constexpr char kTone[] = "tone.resource", kFilm[] = "film.resource", kPixels[] = "pixels.resource";
constexpr size_t kToneSize = 1244;

const std::string& GetFilm()
{
    static const std::string s_Film = Film({.width = 16, .height = 16, .frameCount = 4});
    return s_Film;
}

ObjectRef AddPicture(SerializedFile& scene)
{
    return scene.Add(
        Texture2D({.name = "dots", .width = 2, .height = 2, .pixels = "0123456789abcdef", .isReadable = true}));
}

/// With the first shader of the game.
ObjectRef AddPaint(SerializedFile& scene, ObjectRef texture)
{
    if (scene.externals.empty())
        scene.AddExternal("globalgamemanagers.assets");
    return scene.Add(Material({.name = "paint", .shader = {1, 2}, .textures = {{"_MainTex", {texture}}}}));
}
ObjectRef AddPaint(SerializedFile& scene)
{
    return AddPaint(scene, AddPicture(scene));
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

/// 17 metres wide.
ObjectRef AddGround(SerializedFile& scene)
{
    constexpr int kSamples = 17, kPaintSize = 16;
    StoredObject ground = TerrainData();
    ground["m_Heightmap"]["m_Scale"] = {1, 8, 1};
    std::vector<int32_t> heights(kSamples * kSamples);
    for (int i = 0; i < kSamples * kSamples; ++i)
        heights[size_t(i)] = i * 100;
    SetHeights(ground, heights);

    StoredObject layer = TerrainLayer();
    layer["m_DiffuseTexture"] = AddPicture(scene);
    Field& splats = ground["m_SplatDatabase"];
    splats["m_TerrainLayers"] = std::vector{scene.Add(std::move(layer))};
    splats["m_AlphaTextures"] = std::vector{scene.Add(Texture2D({.name = "paint",
                                                                 .width = kPaintSize,
                                                                 .height = kPaintSize,
                                                                 .pixels = std::string(1024, '\x7F'),
                                                                 .isReadable = true}))};
    splats["m_AlphamapResolution"] = kPaintSize;
    splats["m_BaseMapResolution"] = kPaintSize;

    const GameObjectRef fir = AddGameObject(scene, "a fir", {.isActive = false});
    AddComponent(scene, fir, MeshFilter(scene.Add(Mesh(CubeMesh()))));
    AddComponent(scene, fir, MeshRenderer({AddPaint(scene)}));
    Field& plants = ground["m_DetailDatabase"];
    plants["m_TreePrototypes"].Append()["prefab"] = fir.gameObject;
    for (const float place : {0.2F, 0.6F})
    {
        Field& tree = plants["m_TreeInstances"].Append();
        tree["position"] = {place, 0, place};
        tree["widthScale"] = 1;
        tree["heightScale"] = 1;
    }
    plants["m_DetailPrototypes"].Append()["prototypeTexture"] = AddPicture(scene);
    plants["m_PatchCount"] = 1;
    plants["m_PatchSamples"] = 8;
    Field& patch = plants["m_Patches"].Append();
    patch["layerIndices"] = Bytes("layerIndices", std::string(1, '\0'));
    patch["coverage"] = Bytes("coverage", std::string(64, '\3'));
    return scene.Add(std::move(ground));
}

StoredObject ParticlesOfAllModules()
{
    StoredObject particles = ParticleSystem();
    for (const Field& field : particles.fields)
        if (field.name.ends_with("Module"))
            Enable(particles, field.name);
    particles["prewarm"] = true;
    particles["EmissionModule"]["rateOverTime"]["scalar"] = 50;
    AddBurst(particles, 0, 5);
    return particles;
}

void AddBone(SerializedFile& scene, const GameObjectRef& parent, const ::Transform& bone)
{
    const Vector3f place = bone.GetLocalPosition();
    const GameObjectRef copy = AddGameObject(scene, bone.GetGameObject().GetName(),
                                             {.parent = parent, .position = {place.x, place.y, place.z}});
    for (const Transform& child : bone.GetChildren())
        AddBone(scene, copy, child);
}

/// Somebody who waves.
void AddPerson(SerializedFile& scene, const GameObjectRef& place)
{
    HumanDescription description;
    GameObject& person = People::MakePerson(description);
    ::Avatar& avatar = *CreateEngineObject<::Avatar>();
    BuildAvatar(avatar, person, description, true);
    AddBone(scene, place, person.GetTransform()->GetChild(0));
    const ObjectRef wave = scene.Add(AnimationClip(
        {.name = "wave", .human = {{kHumanBody, {0, 0.1F}}, {kHumanMuscles, {0, 1}}, {kHumanMuscles + 40, {0, 1}}}}));
    AnimatorState state = {.name = "Wave", .motions = {{{.clip = 0}}}, .keepsFeetInPlace = true};
    AddBehaviour(scene, place,
                 Animator(scene.Add(AnimatorController({.stateMachines = {{.states = {state}}}, .clips = {wave}})),
                          scene.Add(TakeStored(avatar))));
    DestroyObjectHighLevel(&avatar);
    DestroyObjectHighLevel(&person);
}

/// Lists get an element, and references lead to what there is.
void Fill(Field& field, const std::map<std::string, ObjectRef>& assets)
{
    if (const auto asset = assets.find(field.type); asset != assets.end())
        field = asset->second;
    if (field.kind == Field::Kind::Array && field.elements.empty())
        field.elements.push_back(field.children[0]);
    for (Field& part : field.kind == Field::Kind::Array ? field.elements : field.children)
        Fill(part, assets);
}

/// As the engine makes it.
StoredObject MakeNew(const NativeTypeRecord& type)
{
    Object* const object = Object::Produce(type, type, 0, kMemBaseObject, {});
    object->Reset();
    StoredObject stored = TakeStored(*object);
    DeleteObjectInternal(object);
    return stored;
}
StoredObject MakeNew(const char* className)
{
    return MakeNew(*TypeRegistry::FindTypeByName(className));
}
ObjectRef AddNew(SerializedFile& scene, const GameObjectRef& place, StoredObject component)
{
    component["m_GameObject"] = place.gameObject;
    const ObjectRef added = scene.Add(std::move(component));
    scene[place]["m_Component"].Append()["component"] = added;
    return added;
}

std::vector<StoredObject> MakeEvery(const NativeTypeRecord& base)
{
    dynamic_array<const NativeTypeRecord*> types;
    TypeRegistry::FindAllDerivedClasses(base, types, true);
    std::vector<StoredObject> all;
    for (const NativeTypeRecord* const type : types)
    {
        if (!type->IsDerivedFrom(::Transform::GetClassType()))
            all.push_back(MakeNew(*type));
    }
    return all;
}

/// All that game objects may have, with all assets that there are.
void AddEveryComponent(SerializedFile& scene, const GameObjectRef&)
{
    std::map<std::string, ObjectRef> assets;
    std::vector<StoredObject> stored = MakeEvery(NamedObject::GetClassType());
    for (StoredObject& asset : stored)
    {
        asset.pathID = scene.Reserve().pathID;
        for (auto* type = TypeRegistry::FindTypeByName(asset.className.c_str()); type; type = type->base)
            assets.try_emplace("PPtr<" + std::string(type->className) + ">", 0, asset.pathID);
    }
    for (StoredObject& asset : stored)
    {
        for (Field& field : asset.fields)
            Fill(field, assets);
        scene.Add(std::move(asset));
    }
    for (StoredObject& component : MakeEvery(Component::GetClassType()))
    {
        for (Field& field : component.fields)
            Fill(field, assets);
        const GameObjectRef place = AddGameObject(scene, component.className);
        AddNew(scene, place, std::move(component));
    }
}

constexpr SceneKind kKinds[] = {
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
         const ObjectRef rubber = scene.Add(PhysicMaterial("rubber"));
         for (StoredObject collider : {BoxCollider(), SphereCollider(), CapsuleCollider()})
         {
             collider["m_Material"] = rubber;
             AddComponent(scene, place, std::move(collider));
         }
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
    {"Vehicles",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         AddComponent(scene, place, Rigidbody());
         AddComponent(scene, place, BoxCollider());
         AddBehaviour(scene, place, ConstantForce());
         for (const float x : {-1.0F, 1.0F})
             AddComponent(scene, AddGameObject(scene, "wheel", {.parent = place, .position = {x, 0, 0}}),
                          WheelCollider());
     }},
    {"Robots",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         GameObjectRef parent = place;
         for (const int joint : {0, 1, 2, 3}) // fixed, sliding, hinge, ball
         {
             const GameObjectRef part = AddGameObject(scene, "part", {.parent = parent, .position = {1, 0, 0}});
             StoredObject body = ArticulationBody();
             body["m_ArticulationJointType"] = joint;
             for (const char* const motion : {"m_LinearX", "m_Twist", "m_SwingY", "m_SwingZ"})
                 body[motion] = 1;
             for (const char* const name : {"m_XDrive", "m_YDrive", "m_ZDrive"})
             {
                 Field& drive = body[name];
                 drive["lowerLimit"] = -30;
                 drive["upperLimit"] = 30;
                 drive["stiffness"] = 10;
                 drive["target"] = 20;
             }
             AddBehaviour(scene, part, std::move(body));
             AddComponent(scene, part, BoxCollider());
             parent = part;
         }
     }},
    {"Timelines",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef band = AddScriptAsset(scene, "band", scene.Add(MonoScript("BandAsset", "Game")), {});
         const ObjectRef source = AddBehaviour(scene, AddGameObject(scene, "singer"), AudioSource({}));
         for (const int clock : {0, 1, 2}) // of the sound, the game, and the machine
         {
             StoredObject director = PlayableDirector(band);
             director["m_DirectorUpdateMode"] = clock;
             Field& binding = director["m_SceneBindings"].Append();
             binding["key"] = band;
             binding["value"] = source;
             Field& reference = director["m_ExposedReferences"]["m_References"].Append();
             reference["first"] = "singer";
             reference["second"] = source;
             AddBehaviour(scene, clock == 0 ? place : AddGameObject(scene, "other"), std::move(director));
         }
     }},
    {"Clothes",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         AddComponent(scene, place, SkinnedMeshRenderer(scene.Add(Mesh(CubeMesh())), {AddPaint(scene)}));
         StoredObject cloth = Cloth();
         for (size_t i = 0; i < CubeMesh().vertices.size(); ++i)
             cloth["m_Coefficients"].Append()["maxDistance"] = i % 4;
         AddBehaviour(scene, place, std::move(cloth));
     }},
    {"Bodies2D",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         StoredObject body = Rigidbody2D();
         body["m_Material"] = scene.Add(PhysicsMaterial2D("ice"));
         AddComponent(scene, place, std::move(body));
         for (StoredObject collider : {CircleCollider2D(), BoxCollider2D(), CapsuleCollider2D(), EdgeCollider2D(),
                                       PolygonCollider2D(), CustomCollider2D(), CompositeCollider2D()})
             AddBehaviour(scene, place, std::move(collider));
         for (StoredObject effector : {AreaEffector2D(), PointEffector2D(), BuoyancyEffector2D(), PlatformEffector2D(),
                                       SurfaceEffector2D(), ConstantForce2D()})
             AddBehaviour(scene, place, std::move(effector));
         for (StoredObject joint : {HingeJoint2D(), SliderJoint2D(), WheelJoint2D(), DistanceJoint2D(), TargetJoint2D(),
                                    SpringJoint2D(), FixedJoint2D(), FrictionJoint2D(), RelativeJoint2D()})
         {
             const GameObjectRef other = AddGameObject(scene, "other");
             AddComponent(scene, other, Rigidbody2D());
             AddBehaviour(scene, other, std::move(joint));
         }
     }},
    {"Sprites",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef paint = AddPaint(scene), dots = AddPicture(scene);
         const ObjectRef sprite = scene.Add(Sprite({.name = "dots",
                                                    .texture = dots,
                                                    .rect = {0, 0, 2, 2},
                                                    .border = {1, 1, 0, 0},
                                                    .physicsShapes = {{{0, 0}, {0, 1}, {1, 0}}},
                                                    .renderDataKey = {1},
                                                    .atlasTags = {"all"}}));
         scene.Add(SpriteAtlas(
             "all", "all",
             {{.sprite = sprite, .name = "dots", .renderDataKey = {1}, .texture = dots, .textureRect = {0, 0, 2, 2}}}));
         StoredObject tiled = SpriteRenderer(sprite, paint);
         tiled["m_DrawMode"] = 2;
         AddComponent(scene, place, std::move(tiled));
         AddBehaviour(scene, place, PolygonCollider2D());
         AddBehaviour(scene, place, SortingGroup());
         AddComponent(scene, AddGameObject(scene, "mask"), SpriteMask(sprite, paint));
     }},
    {"Tiles",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef sprite = scene.Add(Sprite({.name = "dots",
                                                    .texture = AddPicture(scene),
                                                    .rect = {0, 0, 2, 2},
                                                    .physicsShapes = {{{0, 0}, {0, 1}, {1, 0}}}}));
         AddBehaviour(scene, place, Grid());
         const GameObjectRef map = AddGameObject(scene, "map", {.parent = place});
         StoredObject tiles = Tilemap();
         for (const int x : {0, 1, 5})
             tiles["m_Tiles"].Append()["first"]["x"] = x;
         for (const char* const shared : {"m_TileAssetArray", "m_TileSpriteArray", "m_TileMatrixArray",
                                          "m_TileColorArray", "m_TileObjectToInstantiateArray"})
             tiles[shared].Append()["m_RefCount"] = 3;
         tiles["m_TileSpriteArray"][0]["m_Data"] = sprite;
         AddBehaviour(scene, map, std::move(tiles));
         AddComponent(scene, map, TilemapRenderer(AddPaint(scene)));
         AddBehaviour(scene, map, TilemapCollider2D());
     }},
    {"Particles",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         AddComponent(scene, place, ParticlesOfAllModules());
         AddComponent(scene, place, ParticleSystemRenderer(AddPaint(scene)));
         AddBehaviour(scene, AddGameObject(scene, "wind"), ParticleSystemForceField());
     }},
    {"Sparks",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef paint = AddPaint(scene), cube = scene.Add(Mesh(CubeMesh()));
         const ObjectRef glow = AddBehaviour(scene, AddGameObject(scene, "glow"), Light());
         const GameObjectRef stone = AddGameObject(scene, "stone");
         const ObjectRef collider = AddComponent(scene, stone, BoxCollider());
         ObjectRef sparks;
         for (const char* const name : {"smoke", "spark", "fire"}) // each emits the one before
         {
             StoredObject particles = ParticleSystem();
             AddBurst(particles, 0, 5);
             SetCurve(particles["InitialModule"]["startLifetime"], 0.07F);
             particles["ShapeModule"]["type"] = 6; // a mesh
             particles["ShapeModule"]["m_Mesh"] = cube;
             for (const int type : {0, 1, 2, 3}) // at birth, collision, death, in colliders
             {
                 Field& emitter = Enable(particles, "SubModule")["subEmitters"].Append();
                 emitter["emitter"] = sparks;
                 emitter["type"] = type;
             }
             Enable(particles, "LightsModule")["light"] = glow;
             particles["LightsModule"]["ratio"] = 1;
             Enable(particles, "CollisionModule")["m_Planes"] = std::vector{stone.transform};
             Enable(particles, "TriggerModule")["primitives"] = std::vector{collider};
             Enable(particles, "TrailModule");
             const GameObjectRef system = AddGameObject(scene, name, {.parent = place});
             sparks = AddComponent(scene, system, std::move(particles));
             StoredObject renderer = ParticleSystemRenderer(paint);
             renderer["m_RenderMode"] = 4; // meshes
             renderer["m_Mesh"] = cube;
             AddComponent(scene, system, std::move(renderer));
         }
     }},
    {"Effects",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const auto addKernel = [&](const std::string& name) {
             return scene.Add(
                 ComputeShader(name, ReadComputeFile(TEST_SOURCE_FOLDER "/Samples/Shaders/" + name + ".compute")));
         };
         ParticleEffect effect(60);
         effect.AddLanterns(addKernel("LanternsInit"), addKernel("LanternsUpdate"), AddPaint(scene));
         AddBehaviour(scene, place, VisualEffect(scene.Add(effect.stored)));
         AddComponent(scene, place, VFXRenderer());
     }},
    {"Animations",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef clip = scene.Add(AnimationClip(
             {.name = "nod",
              .movements = {{"", ClipMovement::kAngles, {{}, {15, 0, 0}, {}}},
                            {"arm", ClipMovement::kPosition, {{}, {}, {}}}},
              .values = {{.classID = 108, .property = "m_Intensity", .binding = 25, .samples = {0, 1, 0}}}}));
         const ObjectRef walk = scene.Add(AnimationClip({.name = "walk", .human = {{kHumanMuscles, {0, 1}}}}));
         const AnimatorControllerDescription description = {
             .parameters = {{.name = "speed", .value = 0.5F}},
             .stateMachines =
                 {{.states = {{.name = "Go",
                               .motions = {{{.parameter = "speed", .children = {1, 2}, .thresholds = {0, 1}},
                                            {.clip = 0},
                                            {.clip = 1}}},
                               .transitions = {{.destination = 1, .duration = 0.1F, .exitTime = 0.1F}}},
                              {.name = "Stand", .motions = {{{.clip = 0}}}}}}},
             .layers = {{}, {.name = "Arm", .weight = 0.5F, .isAdditive = true, .transforms = {"arm"}}},
             .clips = {clip, walk}};
         const ObjectRef controller = scene.Add(AnimatorController(description));
         AddBehaviour(scene, place,
                      Animator(controller, scene.Add(GameData::Avatar("figure", {{""}, {"arm", 0, {1, 0, 0}}}))));
         AddBehaviour(scene, AddGameObject(scene, "twin"),
                      Animator(scene.Add(AnimatorOverrideController("own way", controller, {{clip, walk}}))));
         AddGameObject(scene, "arm", {.parent = place});
     }},
    {"People", &AddPerson},
    {"Land",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef ground = AddGround(scene);
         StoredObject terrain = Terrain();
         terrain["m_TerrainData"] = ground;
         terrain["m_MaterialTemplate"] = AddPaint(scene);
         AddBehaviour(scene, place, std::move(terrain));
         AddComponent(scene, place, TerrainCollider(ground));
         AddBehaviour(scene, AddGameObject(scene, "wind"), WindZone());
         StoredObject tree = Tree();
         tree["m_SpeedTreeWindAsset"] = scene.Add(SpeedTreeWindAsset());
         AddComponent(scene, AddGameObject(scene, "tree"), std::move(tree));
     }},
    {"Sounds",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         StoredMixer mixer;
         const uint32_t music = mixer.AddGroup("Music");
         mixer.snapshots = {"Day", "Night"};
         mixer.values[StoredMixer::Volume(music)] = {-6, -20};
         mixer.effects.push_back({.type = 1, .group = music});
         mixer.AddTo(scene);
         StoredObject source = AudioSource(scene.Add(AudioClip("tone", {.source = kTone, .size = kToneSize})));
         source["OutputAudioMixerGroup"] = mixer.groups[music].object;
         AddBehaviour(scene, place, std::move(source));
         for (StoredObject filter :
              {AudioLowPassFilter(), AudioHighPassFilter(), AudioChorusFilter(), AudioEchoFilter(),
               AudioDistortionFilter(), AudioReverbFilter(), AudioReverbZone()})
             AddBehaviour(scene, place, std::move(filter));
     },
     kTone},
    {"Films",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef clip = scene.Add(VideoClip(
             "film", {.source = kFilm, .size = GetFilm().size(), .width = 16, .height = 16, .frameCount = 4}));
         AddComponent(scene, place, MeshRenderer({AddPaint(scene)}));
         AddBehaviour(scene, place, VideoPlayer(clip));
     },
     kFilm},
    {"Texts",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef paint = AddPaint(scene);
         std::vector<FontCharacter> letters;
         for (const uint32_t letter : {'a', 'b', '1'})
             letters.push_back({.index = letter, .uv = {0, 0, 1, 1}, .vert = {0, 8, 6, -8}, .advance = 7});
         const ObjectRef font = scene.Add(Font({.name = "letters",
                                                .texture = AddPicture(scene),
                                                .material = paint,
                                                .characters = letters,
                                                .kerning = {{{'a', 'b'}, 1.0F}}}));
         AddComponent(scene, place, MeshRenderer({paint}));
         AddComponent(scene, place, TextMesh("ab\t<b>1</b>\nba", font));
         const GameObjectRef other = AddGameObject(scene, "dynamic");
         AddComponent(scene, other, MeshRenderer({paint}));
         AddComponent(
             scene, other,
             TextMesh("ab", scene.Add(Font({.name = "Sans", .material = paint, .names = {"Liberation Sans"}}))));
     }},
    {"Canvases",
     [](SerializedFile& scene, const GameObjectRef&)
     {
         const GameObjectRef menu = AddGameObject(scene, "menu", {.rect = RectPlacement()});
         StoredObject canvas = Canvas();
         canvas["m_RenderMode"] = 0;
         AddBehaviour(scene, menu, std::move(canvas));
         AddBehaviour(scene, menu, CanvasGroup());
         const GameObjectRef panel = AddGameObject(scene, "panel", {.parent = menu, .rect = RectPlacement()});
         AddBehaviour(scene, panel, Canvas());
         AddComponent(scene, panel, CanvasRenderer());
     }},
    {"Lights",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         for (const int type : {0, 1, 2})
         {
             StoredObject light = Light();
             light["m_Type"] = type;
             AddBehaviour(scene, AddGameObject(scene, "light"), std::move(light));
         }
         StoredObject probe = ReflectionProbe();
         probe["m_Mode"] = 1;
         probe["m_Resolution"] = 16;
         AddBehaviour(scene, place, std::move(probe));
         AddBehaviour(scene, place, LightProbeProxyVolume());
         AddComponent(scene, place, MeshFilter(scene.Add(Mesh(CubeMesh()))));
         AddComponent(scene, place, MeshRenderer({AddPaint(scene)}));
         StoredObject probes = LightProbes({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}});
         for (int i = 0; i < 4; ++i)
             probes["m_BakedCoefficients"].Append();
         StoredObject baked = LightmapSettings();
         baked["m_LightProbes"] = scene.Add(std::move(probes));
         baked["m_LightingSettings"] = scene.Add(LightingSettings());
         Field& lightmap = baked["m_Lightmaps"].Append();
         lightmap["m_Lightmap"] = AddPicture(scene);
         scene.Add(std::move(baked));
         scene.Add(RenderSettings());
     }},
    {"Paths",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         scene.Add(NavMeshSettings(scene.Add(NavMeshData({FloorTile(0, 0, 4), FloorTile(1, 0, 4)}))));
         AddBehaviour(scene, place, NavMeshAgent());
         AddBehaviour(scene, AddGameObject(scene, "other", {.position = {2, 0, 2}}), NavMeshAgent());
         StoredObject obstacle = NavMeshObstacle();
         obstacle["m_Carve"] = true;
         AddBehaviour(scene, AddGameObject(scene, "stone", {.position = {3, 0, 3}}), std::move(obstacle));
         const GameObjectRef end = AddGameObject(scene, "end", {.position = {5, 0, 1}});
         StoredObject link = OffMeshLink();
         link["m_Start"] = place.transform;
         link["m_End"] = end.transform;
         AddBehaviour(scene, end, std::move(link));
     }},
    {"Shaders",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef shader =
             scene.Add(Shader(ReadShaderFile(TEST_SOURCE_FOLDER "/Resources/Shaders/SpritesDefault.shader")));
         AddComponent(scene, place, MeshFilter(scene.Add(Mesh(CubeMesh()))));
         AddComponent(scene, place,
                      MeshRenderer({scene.Add(Material({.name = "paint",
                                                        .shader = shader,
                                                        .keywords = {"PIXELSNAP_ON"},
                                                        .textures = {{"_MainTex", {AddPicture(scene)}}},
                                                        .floats = {{"_Cull", 0}},
                                                        .colors = {{"_Color", {1, 1, 0, 1}}}}))}));
     }},
    {"Textures",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         StoredObject streamed = Texture2D({.name = "streamed", .width = 4, .height = 4});
         streamed["m_CompleteImageSize"] = 64;
         streamed["m_StreamData"] = StreamingInfo("m_StreamData", 0, 64, kPixels);
         const ObjectRef target = scene.Add(RenderTexture("view", 8, 8));
         StoredObject camera = Camera();
         camera["m_TargetTexture"] = target;
         AddBehaviour(scene, place, std::move(camera));
         AddComponent(scene, place, MeshFilter(scene.Add(Mesh(CubeMesh()))));
         std::vector<ObjectRef> materials;
         for (const ObjectRef& texture : {target, scene.Add(std::move(streamed)), AddPicture(scene)})
             materials.push_back(AddPaint(scene, texture));
         AddComponent(scene, place, MeshRenderer(materials));
     },
     kPixels},
    {"Lists",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         scene.Add(PreloadData({place}));
         scene.Add(MonoScript("Lamp", "Game"));
         StoredObject resources = DefaultResourceManager({{"lamps/red", place}});
         resources.pathID = 0;
         scene.Add(std::move(resources));
         scene.Add(AssetBundleManifest({{.name = "lamps", .dependencies = {1}}, {.name = "street"}}));
     }},
    {"Scripts",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         std::vector<ManagedObject> nodes;
         for (const int64_t id : {7, 8})
             nodes.push_back(
                 {id, "Node", "Game", "Game", {Int("value", int32_t(id)), ManagedReference("next", 15 - id)}});
         const ObjectRef script = scene.Add(MonoScript("GraphOwner", "Game"));
         AddScriptComponent(scene, place, script,
                            {Struct("graph", "Graph",
                                    {ManagedReference("first", 7), ManagedReference("second", 8),
                                     ManagedReferences("others", "Node", {8})}),
                             Reference("place", "Transform", place.transform),
                             References("objects", "Object", {place, {}, script})},
                            nodes);
     }},
    {"Lines",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const std::vector paint{AddPaint(scene)};
         StoredObject line = MakeNew("LineRenderer");
         line["m_Materials"] = paint;
         line["m_Loop"] = true;
         for (const float x : {0.0F, 1.0F, 2.0F})
             line["m_Positions"].Append() = {x, x * x, 0};
         line["m_Parameters"]["numCornerVertices"] = 3;
         line["m_Parameters"]["numCapVertices"] = 3;
         StoredObject card = MakeNew("BillboardAsset");
         for (const float corner : {0.0F, 0.5F, 1.0F})
             card["vertices"].Append() = {corner, corner * corner};
         for (const int index : {0, 1, 2})
             card["indices"].Append() = index;
         card["imageTexCoords"].Append() = {0, 0, 1, 1};
         card["material"] = paint[0];
         StoredObject billboard = MakeNew("BillboardRenderer");
         billboard["m_Billboard"] = scene.Add(std::move(card));
         StoredObject levels = MakeNew("LODGroup");
         for (StoredObject* const renderer : {&line, &billboard})
         {
             const GameObjectRef child = AddGameObject(scene, "level", {.parent = place});
             Field& level = levels["m_LODs"].Append();
             level["screenRelativeHeight"] = renderer == &line ? 0.5F : 0.01F;
             level["renderers"].Append()["renderer"] = AddNew(scene, child, std::move(*renderer));
         }
         AddNew(scene, place, std::move(levels));
     }},
    {"Constraints",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         for (const char* const name : {"AimConstraint", "LookAtConstraint", "ParentConstraint", "PositionConstraint",
                                        "RotationConstraint", "ScaleConstraint"})
         {
             StoredObject constraint = MakeNew(name);
             constraint["m_Active"] = true;
             for (const float weight : {0.25F, 1.0F})
             {
                 Field& source = constraint["m_Sources"].Append();
                 source["sourceTransform"] = place.transform;
                 source["weight"] = weight;
             }
             AddNew(scene, AddGameObject(scene, name), std::move(constraint));
         }
     }},
    {"OldAnimations",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         StoredObject clip = MakeNew("AnimationClip");
         clip["m_Legacy"] = true;
         const auto addKeys = [](Field& curve, auto... values)
         {
             float time = 0;
             for (const auto& value : {values...})
             {
                 Field& key = curve["curve"]["m_Curve"].Append();
                 key["time"] = time++;
                 key["value"] = value;
             }
         };
         using Numbers = std::array<float, 3>;
         addKeys(clip["m_PositionCurves"].Append(), Numbers{0, 0, 0}, Numbers{1, 0, 0});
         addKeys(clip["m_ScaleCurves"].Append(), Numbers{1, 1, 1}, Numbers{1, 2, 1});
         addKeys(clip["m_RotationCurves"].Append(), std::array<float, 4>{0, 0, 0, 1}, std::array<float, 4>{0, 1, 0, 0});
         Field& brightness = clip["m_FloatCurves"].Append();
         addKeys(brightness, 0.0F, 1.0F);
         brightness["attribute"] = "m_Intensity";
         brightness["classID"] = 108;
         Field& event = clip["m_Events"].Append();
         event["time"] = 0.05F;
         event["functionName"] = "Nod";
         const ObjectRef nod = scene.Add(std::move(clip));
         StoredObject animation = MakeNew("Animation");
         animation["m_Animation"] = nod;
         animation["m_Animations"] = std::vector{nod};
         AddNew(scene, place, std::move(animation));
         AddBehaviour(scene, place, Light());
     }},
    {"Figures",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef bone = AddGameObject(scene, "bone", {.parent = place}).transform;
         StoredObject mesh = CompressedTriangle();
         Field& shapes = mesh["m_Shapes"];
         for (const int frame : {0, 1})
         {
             for (const int index : {0, 1, 2})
                 shapes["vertices"].Append()["index"] = index;
             Field& shape = shapes["shapes"].Append();
             shape["firstVertex"] = frame * 3;
             shape["vertexCount"] = 3;
             shapes["fullWeights"].Append() = frame * 50 + 50;
         }
         Field& channel = shapes["channels"].Append();
         channel["name"] = "Wide";
         channel["frameCount"] = 2;
         for (int i = 0; i < 2; ++i)
             mesh["m_BindPose"].Append();
         StoredObject figure = SkinnedMeshRenderer(scene.Add(std::move(mesh)), {AddPaint(scene)});
         figure["m_Bones"] = std::vector{bone, place.transform};
         figure["m_BlendShapeWeights"] = std::vector{75.0F};
         AddComponent(scene, place, std::move(figure));
     }},
    {"Volumes",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         std::vector<ObjectRef> materials;
         for (const char* const name : {"Texture3D", "Texture2DArray", "CubemapArray"})
         {
             StoredObject texture = MakeNew(name);
             const bool isCube = name == std::string("CubemapArray");
             texture["m_Width"] = 2;
             if (!isCube)
                 texture["m_Height"] = 2;
             texture[isCube ? "m_CubemapCount" : "m_Depth"] = 2;
             texture["m_MipCount"] = 1;
             texture["m_Format"] = 8; // four channels of 8 bits
             texture["m_IsReadable"] = true;
             const std::string pixels(isCube ? 192 : 32, '\x7F');
             texture["m_DataSize"] = pixels.size();
             texture["image data"] = pixels;
             materials.push_back(AddPaint(scene, scene.Add(std::move(texture))));
         }
         StoredObject cube = MakeNew("Cubemap");
         cube["m_Width"] = 2;
         cube["m_Height"] = 2;
         cube["m_MipCount"] = 1;
         cube["m_TextureFormat"] = 4;
         cube["m_CompleteImageSize"] = 16;
         cube["m_ImageCount"] = 6;
         cube["m_TextureDimension"] = 4;
         cube["image data"] = std::string(96, '\x7F');
         materials.push_back(AddPaint(scene, scene.Add(std::move(cube))));
         AddComponent(scene, place, MeshFilter(scene.Add(Mesh(CubeMesh()))));
         AddComponent(scene, place, MeshRenderer(materials));
     }},
    {"Glows",
     [](SerializedFile& scene, const GameObjectRef& place)
     {
         const ObjectRef picture = AddPicture(scene), paint = AddPaint(scene, picture);
         StoredObject camera = Camera();
         camera["m_TargetTexture"] = scene.Add(RenderTexture("view", 8, 8));
         const GameObjectRef eye = AddGameObject(scene, "eye", {.position = {0, 0, -3}});
         AddBehaviour(scene, eye, std::move(camera));
         AddNew(scene, eye, MakeNew("FlareLayer"));
         StoredObject flare = Flare(2), lens = MakeNew("LensFlare");
         flare["m_FlareTexture"] = picture;
         lens["m_Flare"] = scene.Add(std::move(flare));
         AddNew(scene, place, std::move(lens));
         AddNew(scene, place, MakeNew("Halo"));
         StoredObject projector = MakeNew("Projector");
         projector["m_Material"] = paint;
         AddNew(scene, eye, std::move(projector));
         StoredObject trail = MakeNew("TrailRenderer");
         trail["m_Materials"] = std::vector{paint};
         const GameObjectRef comet = AddGameObject(scene, "comet");
         AddNew(scene, comet, std::move(trail));
         AddComponent(scene, comet, Rigidbody());
         AddComponent(scene, place, MeshFilter(scene.Add(Mesh(CubeMesh()))));
         StoredObject painted = MakeNew("CustomRenderTexture");
         painted["m_Width"] = 8;
         painted["m_Height"] = 8;
         painted["m_Material"] = paint;
         painted["m_InitTexture"] = picture;
         painted["m_UpdateMode"] = 1; // in each frame
         painted["m_DoubleBuffered"] = true;
         Field& zone = painted["m_UpdateZones"].Append();
         zone["updateZoneSize"] = {1, 1, 1};
         zone["needSwap"] = true;
         AddComponent(scene, place, MeshRenderer({AddPaint(scene, scene.Add(std::move(painted)))}));
     }},
    {"EveryComponent", &AddEveryComponent},
};
} // namespace

std::span<const SceneKind> GetSceneKinds()
{
    return kKinds;
}

void AddWhatScenesNeed(DataFolder& data)
{
    for (const char* const shader : {"SpritesDefault", "BlitCopy"}) // from object 2 on
        data.AddShader(ReadShaderFile(std::string(TEST_SOURCE_FOLDER "/Resources/Shaders/") + shader + ".shader"));
    data.resources[kTone] = WriteWAV(MakeTone(600, 600));
    data.resources[kFilm] = GetFilm();
    data.resources[kPixels] = std::string(64, 'x');
    AddVFXManager(data, TEST_SOURCE_FOLDER "/Resources/Effects");
}
