/*
 * Loads small damaged scenes into one running game and checks that the rest of it goes on. The
 * game is shared by all tests of the suite and holds a home scene with a ball, a disc and a radio,
 * which Play inspects after each damaged scene has come and gone. For each kind of scene the tests
 * damage something else: single assets, the bytes of one object, numbers, layouts, references,
 * neighbouring objects, whole files, resources and bundles. Because the game lives on, each test
 * has to leave it as it was.
 */
#include "GameData/AssetBundle.h"
#include "GameData/Physics2DComponents.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "GameData/Sound.h"
#include "GameData/Texture.h"
#include "Modules/AssetBundle/AssetBundleLoadOperations.h"
#include "Modules/AssetBundle/AssetLoading.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Modules/Audio/AudioManager.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Damage/Contradictions.h"
#include "Tests/Damage/DamagedNumbers.h"
#include "Tests/Damage/RunningGame.h"
#include "Tests/Damage/SceneKinds.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DamagedData.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

using namespace GameData;

// Small scenes with damage join a game that runs. They live for some frames, and go.

namespace
{
constexpr int kUsualCases = 3;
constexpr char kBall[] = "ball";       // lies on a floor far away, and should stay somewhere
constexpr char kDisc[] = "disc";       // the same in 2D
constexpr char kRadio[] = "radio";     // nothing silences it for long
constexpr float kHum = 600;            // what it plays, in hertz
constexpr char kWitness[] = "witness"; // nobody damages or knows it: whatever happens to others, it comes

void AddRadio(DataFolder& data, SerializedFile& scene)
{
    // A reference into the map, so the size given to the clip below is that of the stored file.
    std::string& hum = data.resources["hum.resource"] = WriteWAV(MakeTone(kHum, 48000));
    StoredObject source =
        GameData::AudioSource(scene.Add(GameData::AudioClip("hum", {.source = "hum.resource", .size = hum.size()})));
    source["Loop"] = true;
    source["m_PlayOnAwake"] = true;
    const GameObjectRef radio = AddGameObject(scene, kRadio);
    AddBehaviour(scene, radio, std::move(source));
    AddBehaviour(scene, radio, GameData::AudioListener());
}

DataFolder MakeGame()
{
    DataFolder data;
    data.bootConfig = {{"force-gfx-direct", ""}, {"job-worker-count", "1"}};
    AddWhatScenesNeed(data);
    SerializedFile& home = data.AddScene("Assets/Home.quarn").objects;
    StoredObject camera = Camera();
    camera["m_TargetTexture"] = home.Add(RenderTexture("view", 32, 32));
    AddBehaviour(home, AddGameObject(home, "eye", {.position = {0, 0, -3}}), std::move(camera));
    // Far from the origin, around which the damaged scenes are placed, so that ordinary collisions
    // with their objects don't move it.
    const GameObjectRef ball = AddGameObject(home, kBall, {.position = {500, 0, 0}});
    AddComponent(home, ball, SphereCollider());
    AddComponent(home, ball, Rigidbody());
    AddComponent(home, AddGameObject(home, "floor", {.position = {500, -1, 0}}), BoxCollider());
    const GameObjectRef disc = AddGameObject(home, kDisc, {.position = {500, 0, 0}});
    AddBehaviour(home, disc, CircleCollider2D());
    AddComponent(home, disc, Rigidbody2D());
    AddBehaviour(home, AddGameObject(home, "ledge", {.position = {500, -1, 0}}), BoxCollider2D());
    AddRadio(data, home);
    // Empty here. It becomes "level1", the file that Play overwrites with each damaged scene.
    data.AddScene("Assets/Damaged.quarn");
    return data;
}

/// The witness is its last game object.
SerializedFile MakeScene(const SceneKind& kind)
{
    SerializedFile scene;
    kind.fill(scene, AddGameObject(scene, "place"));
    AddGameObject(scene, kWitness);
    // Both PatchedFile, which finds the objects by walking back from the end, and the tests that
    // spare the last two objects depend on this order.
    std::ranges::sort(scene.objects, {}, &StoredObject::pathID); // as they lie in the file
    return scene;
}

/// A file of which parts are exchanged, without writing all of it.
class PatchedFile
{
public:
    explicit PatchedFile(const SerializedFile& scene) : m_Bytes(scene.Bytes())
    {
        // Objects start at multiples of 16 and the last one ends with the file, so going back by
        // an object's size and rounding down gives its start. In a file of 1000 bytes, a last
        // object of 100 starts at 896, and one of 50 before it at 832.
        m_DataPlace = m_Bytes.size();
        for (size_t i = scene.objects.size(); i-- > 0;)
        {
            const std::string bytes = StoredBytes(scene.objects[i]);
            m_DataPlace = (m_DataPlace - bytes.size()) / kAlignment * kAlignment;
            m_Objects.insert(m_Objects.begin(), {m_DataPlace, bytes.size()});
        }
        for (Object& object : m_Objects)
        {
            // The table in the file has the start, counted from the first object, in eight bytes
            // and the size in four. Searching for these twelve bytes finds the entry without
            // parsing what comes before.
            const uint64_t start = object.place - m_DataPlace;
            std::string record(reinterpret_cast<const char*>(&start), sizeof(start));
            record.append(reinterpret_cast<const char*>(&object.size), sizeof(uint32_t));
            object.record = m_Bytes.find(record);
        }
    }

    size_t GetObjectCount() const { return m_Objects.size(); }
    // Points into this PatchedFile and is valid only as long as it is.
    std::string_view GetObject(size_t index) const
    {
        return std::string_view(m_Bytes).substr(m_Objects[index].place, m_Objects[index].size);
    }
    /// The new one lies behind all others.
    std::string ExchangeObject(size_t index, std::string_view bytes) const
    {
        // The header's place for the length of the whole file, which is big-endian unlike the
        // table's entries.
        constexpr size_t kFileSizePlace = 24;
        std::string file = m_Bytes;
        // Up to the next multiple of 16: a file of 1000 bytes grows to 1008 before the object is
        // added.
        file.resize((file.size() + kAlignment - 1) / kAlignment * kAlignment);
        const uint64_t start = file.size() - m_DataPlace;
        memcpy(&file[m_Objects[index].record], &start, sizeof(start));
        const auto size = uint32_t(bytes.size());
        memcpy(&file[m_Objects[index].record + sizeof(start)], &size, sizeof(size));
        file += bytes;
        const uint64_t fileSize = __builtin_bswap64(file.size());
        memcpy(&file[kFileSizePlace], &fileSize, sizeof(fileSize));
        return file;
    }

    /// The objects in their places, but for the last ones.
    std::string_view GetData(size_t leftOut) const
    {
        return std::string_view(m_Bytes).substr(m_DataPlace, m_Objects[m_Objects.size() - leftOut].place - m_DataPlace);
    }
    // Must not be longer than what follows the start of the data. Behind shorter data the old
    // bytes stay, so the file keeps its length and the table still fits.
    std::string ExchangeData(std::string_view data) const
    {
        return m_Bytes.substr(0, m_DataPlace) + std::string(data) + m_Bytes.substr(m_DataPlace + data.size());
    }

private:
    static constexpr size_t kAlignment = 16;
    struct Object
    {
        // The place counts from the start of the file, unlike the start in the file's table.
        size_t place, size;
        size_t record = 0; ///< where the file tells both
    };

    std::string m_Bytes;
    // Where the first object starts, and from where the table counts.
    size_t m_DataPlace;
    std::vector<Object> m_Objects;
};

struct DamagedScenesTest : testing::TestWithParam<SceneKind>
{
    // Runs once for the suite, not for each kind of scene. The fixed step makes each frame 0.05
    // seconds of game time however long it takes, and the first frames let the home scene settle
    // and the radio start.
    static void SetUpTestSuite()
    {
        s_Game = new RunningGame(MakeGame());
        GetTimeManager().SetCaptureDeltaTime(0.05F);
        GetAudioManager().GetRenderer().Start();
        RunningGame::RunFrames(2);
    }
    static void TearDownTestSuite() { delete s_Game; }

    // Loads the bytes as a second scene next to the home scene, lets it live for three frames, and
    // unloads it. The checks concern what is not damaged: the witness in the same file, then the
    // ball, the disc and the radio in the home scene.
    void Play(const std::string& bytes, bool hasWitness = true)
    {
        s_Game->Write("level1", bytes);
        RuntimeScene* const scene = GetSceneManager().LoadSceneImmediate(
            {"Assets/Damaged.quarn", "level1", "sharedassets1.assets", 1}, {.loadMode = kLoadSceneAdditive});
        // The scene is looked at only if a witness is expected. The log goes into the message,
        // because it usually tells why an object didn't come.
        EXPECT_TRUE(!hasWitness || HasWitness(*scene)) << log.GetText();
        RunningGame::RunFrames(3);
        for (const char* const name : {kBall, kDisc})
        {
            const Vector3f place = GameObjectSystem::FindGameObject(name).GetTransform()->GetPosition();
            // One coordinate that is infinite or not a number makes the whole sum so. Infinities
            // of opposite sign give NaN, which isn't finite either.
            EXPECT_TRUE(std::isfinite(place.x + place.y + place.z)) << name;
        }
        // The result is ignored: while the damaged scene is there, it may drown or silence the
        // radio. This only lets the mixer work on its sounds. The radio has to be heard again once
        // the scene is gone.
        Listen();
        GetSceneManager().UnloadScene(scene, true);
        RunningGame::RunFrames(1);
        EXPECT_GT(Listen(), 0.1F) << "it is silent";
        log.TakeText();
    }

    /// How loud the radio is.
    static float Listen()
    {
        const AudioManager& audio = GetAudioManager();
        std::vector<float> samples(audio.GetDSPBufferSize() * 2 * 2);
        GetAudioManager().GetRenderer().Render(samples.data(), uint32_t(samples.size()));
        return MeasureTone(samples, 2, 0, kHum, audio.GetOutputSampleRate());
    }

    // The witness is a root, so only the roots have to be searched.
    static bool HasWitness(const RuntimeScene& scene)
    {
        for (const Transform& root : scene.GetRoots())
            if (root.GetGameObject().GetName() == core::string_ref(kWitness))
                return true;
        return false;
    }

    static inline RunningGame* s_Game;
    CapturedLog log;
};
} // namespace

/// Each by itself: some fifteen times as fast as whole scenes.
TEST_P(DamagedScenesTest, AssetsEndNothing)
{
    SerializedFile scene = MakeScene(GetParam());
    // Leaves the assets: components are recognised by their first field, which names their game
    // object.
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
                    // The remainder keeps a damaged index among the assets. It then makes one
                    // class read the data of another.
                    const int32_t classID = scene.objects[bytes[0] % scene.objects.size()].classID;
                    const NativeTypeRecord& type = *TypeRegistry::FindTypeByPersistentTypeID(classID);
                    // Made and awoken directly, without a file or scene around it, then deleted by
                    // hand because no scene owns it.
                    Object* const asset = Object::Produce(type, type, 0, kMemBaseObject, {});
                    dynamic_array<uint8_t> data;
                    data.assign(bytes.begin() + 1, bytes.end());
                    ReadObjectFromVector(*asset, data, 0);
                    asset->AwakeFromLoad(kAwakeFromFile);
                    DeleteObjectInternal(asset);
                    log.TakeText();
                });
}

TEST_P(DamagedScenesTest, ObjectsEndNothing)
{
    const PatchedFile file(MakeScene(GetParam()));
    // All but the last two objects, which are the witness's and have to stay whole.
    const auto count = uint16_t(file.GetObjectCount() - 2);
    std::vector<std::string> examples;
    // Two bytes for the index, then the object. If the damage hits the index, an object lands in
    // another's place.
    for (uint16_t i = 0; i < count; ++i)
        examples.push_back(std::string(reinterpret_cast<const char*>(&i), sizeof(i)) + std::string(file.GetObject(i)));
    ReadDamaged(
        examples,
        [&](std::span<const uint8_t> bytes)
        {
            // Anything shorter has no complete index. An empty object behind a whole index is
            // still tried.
            uint16_t index;
            if (bytes.size() < sizeof(index))
                return;
            memcpy(&index, bytes.data(), sizeof(index));
            const std::string object(bytes.begin() + sizeof(index), bytes.end());
            Play(file.ExchangeObject(index % count, object));
        },
        kUsualCases);
}

TEST_P(DamagedScenesTest, NumbersEndNothing)
{
    SerializedFile scene = MakeScene(GetParam());
    // Changes the objects of the scene in place, so each call writes the scene with the current
    // damage. The last two are the witness's.
    ReadDamagedNumbers(
        {scene.objects.begin(), scene.objects.end() - 2}, [&] { Play(scene.Bytes()); }, kUsualCases);
}

TEST_P(DamagedScenesTest, OtherLayoutsEndNothing)
{
    SerializedFile scene = MakeScene(GetParam());
    // With type trees the file describes its own layout. Without them the reader would have no way
    // to know that a field is missing or has another type.
    scene.typeTrees = true;
    ReadOtherLayouts(
        {scene.objects.begin(), scene.objects.end() - 2}, [&] { Play(scene.Bytes()); }, kUsualCases);
}

TEST_P(DamagedScenesTest, ContradictionsEndNothing)
{
    SerializedFile scene = MakeScene(GetParam());
    // It gets the whole scene and not only a span of objects, because objects may also vanish or
    // come twice. The count spares the witness.
    ReadContradictions(
        scene, scene.objects.size() - 2, [&] { Play(scene.Bytes()); }, kUsualCases);
}

/// Several objects at a time, which refer to each other.
TEST_P(DamagedScenesTest, NeighboursEndNothing)
{
    const PatchedFile file(MakeScene(GetParam()));
    // Ends where the witness's first object starts, so the damage can't reach it.
    const std::string_view sound = file.GetData(2);
    ReadDamaged(
        {std::string(sound)},
        [&](std::span<const uint8_t> bytes)
        {
            std::string data(bytes.begin(), bytes.end());
            // Longer data would run over the witness. If it is shorter, the rest keeps its old
            // bytes.
            data.resize(std::min(data.size(), sound.size()));
            Play(file.ExchangeData(data));
        },
        kUsualCases);
}

/// Files of all ages that describe their layout.
TEST_P(DamagedScenesTest, WholeFilesEndNothing)
{
    std::vector<std::string> examples;
    // Format versions whose headers and tables differ, so that the branches for older files are
    // damaged as well.
    for (const int version : {9, 12, 15, 17, 22})
    {
        SerializedFile scene = MakeScene(GetParam());
        scene.formatVersion = version;
        scene.typeTrees = true;
        examples.push_back(scene.Bytes());
    }
    ReadDamaged(
        examples,
        [this](std::span<const uint8_t> bytes) {
            // Here the damage may hit the witness or the table that leads to it, so it isn't
            // expected.
            Play({bytes.begin(), bytes.end()}, false);
        },
        kUsualCases);
}
/// What lies beside the scene, for those that have it.
TEST_P(DamagedScenesTest, ResourcesEndNothing)
{
    const char* const name = GetParam().resource;
    if (!name)
        return;
    // Built only to get at the sound bytes of the resource. The scene itself stays sound and
    // refers to it by name.
    DataFolder data;
    AddWhatScenesNeed(data);
    const std::string sound = data.resources.at(name), scene = MakeScene(GetParam()).Bytes();
    ReadDamaged(
        {sound},
        [&](std::span<const uint8_t> bytes)
        {
            s_Game->Write(name, {bytes.begin(), bytes.end()});
            Play(scene);
        },
        kUsualCases);
    // The game is shared with the tests that come after, which need the resource whole.
    s_Game->Write(name, sound);
}

/// Bundles whose things are cloned.
TEST_P(DamagedScenesTest, BundlesEndNothing)
{
    GameData::AssetBundle bundle("bundle");
    const GameObjectRef thing = AddGameObject(bundle.assets, "thing");
    GetParam().fill(bundle.assets, thing);
    std::vector<ObjectRef> needed;
    // Every object is listed as needed by the asset, so that loading it brings in all of them. The
    // 0 stands for the same file.
    for (const StoredObject& object : bundle.assets.objects)
        needed.push_back({0, object.pathID});
    bundle.AddAsset("assets/thing.prefab", thing, needed);
    Archive archive; // not the bundle's own, which refuses components that lack something
    archive.nodes = {{"CAB-bundle", bundle.assets.Bytes(), 4}};
    // Stored blocks aren't compressed, so a changed byte of the archive is a changed byte of an
    // object and not just a block that can't be unpacked.
    archive.blockKinds = {BlockKind::Stored};
    ReadDamaged(
        {archive.Bytes()},
        [this](std::span<const uint8_t> bytes)
        {
            dynamic_array<uint8_t> copy;
            copy.assign(bytes.begin(), bytes.end());
            auto* const operation = NewWithLabel<AssetBundleLoadFromMemoryOperation>(kMemFile, kMemFile, copy, 0);
            // Null if the damaged archive is refused. The operation has to be released in either
            // case.
            if (::AssetBundle* const loaded = operation->LoadNow())
            {
                static const ScriptingClassPtr s_Any =
                    FindScriptingClassOrError("QuarnEngine.CoreModule.dll", "QuarnEngine", "Object");
                // Held by PPtr and not by address, because a clone may be destroyed during the
                // frames below. It then resolves to null and is skipped.
                std::vector<PPtr<Object>> clones;
                for (Object* const asset : LoadAssets(*loaded, loaded->GetAllRange(), s_Any, kAllAssets))
                    if (asset->Is<GameObject>())
                        clones.emplace_back(CloneObject(*asset));
                RunningGame::RunFrames(2);
                for (const PPtr<Object>& clone : clones)
                    if (Object* const left = clone)
                        DestroyObjectHighLevel(left);
                // Takes the loaded originals along. The clones aren't part of the bundle, which is
                // why they are destroyed one by one before.
                UnloadAssetBundle(*loaded, kDestroyLoadedObjects);
            }
            operation->Release();
            log.TakeText();
        },
        kUsualCases);
}
// Runs each test above once for every kind of scene, with the kind's name as the end of the test's
// name.
INSTANTIATE_TEST_SUITE_P(, DamagedScenesTest, testing::ValuesIn(GetSceneKinds().begin(), GetSceneKinds().end()),
                         [](const auto& info) { return std::string(info.param.name); });
