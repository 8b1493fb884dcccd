/*
 * Loads files put together in memory and checks what becomes of them: values, references between
 * files, messages, damaged bytes and loading on two threads at once. Card serves as the object for
 * much of this; it counts how many are made and notes which are awakened, and its m_Next leads to
 * another card that is loaded when it is followed. Where timing matters, a listener in
 * LoadProgress holds the loading thread back inside an object while the main thread asks its
 * questions. The last tests turn to bare SerializedFiles and to hierarchies with scripts.
 */
#include "Runtime/Serialize/PersistentManager.h"
#include "GameData/ByteWriter.h"
#include "GameData/Scene.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/SerializedFile.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

#include <thread>

namespace
{
// A plain string, which relies on AwakeFromLoad running on one thread at a time. The fixture
// empties it before each test.
std::string s_Awakened;
// Atomic, because cards are made on the loading thread as well as on the main one. The fixture
// does not reset it; the test that counts does.
std::atomic<int> s_Created;

class Card : public NamedObject
{
    DECLARE_NATIVE_CLASS(Card, NamedObject, 5161)
    DECLARE_OBJECT_TRANSFER()

public:
    Card(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) { ++s_Created; }

    void Reset() override { m_Value = -1; }
    void AwakeFromLoad(AwakeFromLoadMode) override { s_Awakened += std::string(GetName()) + " "; }

    int32_t m_Value = 0;
    PPtr<Card> m_Next;
    dynamic_array<PPtr<Object>> m_Others;
};

template <class TransferFunction>
void Card::Transfer(TransferFunction& transfer)
{
    // The same order as the fields in MakeCard; a file without type trees has nothing else to go
    // by.
    Super::Transfer(transfer);
    transfer.Transfer(m_Value, "m_Value");
    transfer.Transfer(m_Next, "m_Next");
    transfer.Transfer(m_Others, "m_Others");
}
IMPLEMENT_OBJECT_TRANSFER(Card)
REGISTER_NATIVE_CLASS(Card, "Test")

GameData::StoredObject MakeCard(const std::string& name, int32_t value, GameData::ObjectRef next, int64_t pathID = 0)
{
    using namespace GameData;
    // The number has to be the one in DECLARE_NATIVE_CLASS. With pathID 0, cards are numbered from
    // 1 in the order they are added, which the references in the tests rely on.
    return {.classID = 5161,
            .className = "Card",
            .fields = {String("m_Name", name, 0x80001), Int("m_Value", value), Reference("m_Next", "Card", next),
                       References("m_Others", "Object", {next, {}})},
            .pathID = pathID};
}

struct PersistentManagerTest : testing::Test, LoadingSystem
{
    PersistentManagerTest() { s_Awakened.clear(); }

    // The conversion from PPtr to pointer does the loading, and gives null if the object cannot be
    // had.
    static Card* Load(const char* file, int64_t pathID)
    {
        return PPtr<Card>(GetPersistentManager()->GetInstanceIDFromPathAndFileID(file, pathID));
    }
};
} // namespace

TEST_F(PersistentManagerTest, LoadsWhatIsDereferenced)
{
    struct Case
    {
        int version;
        GameData::ByteOrder order;
        bool typeTrees;
    };
    std::vector<Case> cases = {{22, GameData::ByteOrder::Little, false}};
    for (int version = 2; version <= 22; ++version)
        for (const GameData::ByteOrder order : {GameData::ByteOrder::Little, GameData::ByteOrder::Big})
            cases.push_back({version, order, true});
    // Version 3 does not tell where padding lies: the texts need none.
    int number = 0;
    for (const Case& test : cases)
    {
        SCOPED_TRACE(test.version);
        const std::string here = "a" + std::to_string(++number), there = "b" + std::to_string(number);
        GameData::SerializedFile file, other;
        for (GameData::SerializedFile* each : {&file, &other})
        {
            each->formatVersion = test.version;
            each->byteOrder = test.order;
            each->typeTrees = test.typeTrees;
        }
        // In a reference, 0 means the file itself and other numbers its externals: "ones" leads to
        // "twos" in the same file, and that to "five" in the other one.
        const int32_t external = file.AddExternal(there);
        file.Add(MakeCard("ones", 7, {0, 2}));
        file.Add(MakeCard("twos", 8, {external, 5}));
        other.Add(MakeCard("five", 9, {}, 5));
        folder.Write(here, file.Bytes());
        folder.Write(there, other.Bytes());

        CapturedLog log;
        const Card* card = Load(here.c_str(), 1);
        ASSERT_TRUE(card) << log.GetText();
        EXPECT_STREQ(card->GetName(), "ones");
        EXPECT_EQ(card->m_Value, 7);
        EXPECT_TRUE(card->IsPersistent());
        ASSERT_TRUE(card->m_Next);
        EXPECT_STREQ(card->m_Next->GetName(), "twos");
        ASSERT_TRUE(card->m_Next->m_Next);
        EXPECT_EQ(card->m_Next->m_Next->m_Value, 9);
        EXPECT_TRUE(card->m_Next->m_Next->m_Next.IsNull());
        EXPECT_EQ(card->m_Others.size(), 2u);
        EXPECT_EQ(log.GetText(), "");
    }
}

TEST_F(PersistentManagerTest, LoadsAFileOnAnotherThreadWhileTheMainThreadGoesOn)
{
    GameData::SerializedFile file;
    // A ring: card 300 leads back to card 1, since 300 % 300 + 1 = 1.
    for (int i = 1; i <= 300; ++i)
        file.Add(MakeCard("card", i, {0, i % 300 + 1}));
    folder.Write("level0", file.Bytes());
    folder.Write("assets", file.Bytes());
    Card* asset = Load("assets", 1);

    dynamic_array<int32_t> instanceIDs;
    AwakeFromLoadQueue loaded;
    float fraction = 0;
    std::thread loader(
        [&]
        {
            LoadProgress progress;
            progress.progress = &fraction;
            LoadingTurn::AutoLock turn(
                GetPersistentManager()->GetLoadingTurn()); // or others would integrate the objects
            EXPECT_TRUE(GetPersistentManager()->LoadFileCompletelyThreaded("level0", nullptr, &instanceIDs,
                                                                           kPreallocateInstanceIDs, progress));
            // Within the same turn, so that the objects go into the test's own queue and stay
            // there until the main thread takes them.
            GetPersistentManager()->ExtractAwakeFromLoadQueue(loaded);
        });
    // Each step loads the next card of the other file while level0 is being read, until the ring
    // closes.
    for (Card* next = asset->m_Next; next != asset; next = next->m_Next)
        ASSERT_TRUE(next);
    loader.join();
    EXPECT_EQ(fraction, 1);
    ASSERT_EQ(instanceIDs.size(), 300u);
    EXPECT_FALSE(Object::FindLoaded(instanceIDs[0])) << "before it is integrated";

    // Until these two calls, made on the main thread, the cards exist but cannot be found by their
    // IDs.
    loaded.RegisterLoadedObjects();
    loaded.PersistentManagerAwakeFromLoad();
    Card* first = PPtr<Card>(instanceIDs[0]);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->m_Next.GetInstanceID(), instanceIDs[1]);
    EXPECT_FALSE(first->IsPersistent());
}

TEST_F(PersistentManagerTest, TwoThreadsNeverLoadTheSameObjectTwice)
{
    constexpr int kCount = 400;
    int number = 0;
    // Each size divides 400, so the last batch ends exactly at the end of the list.
    for (const int batchSize : {1, 20, kCount})
    {
        SCOPED_TRACE(batchSize);
        GameData::SerializedFile file;
        for (int i = 1; i <= kCount; ++i)
            file.Add(MakeCard("card", i, {0, i % kCount + 1}));
        const std::string name = "assets" + std::to_string(++number);
        folder.Write(name, file.Bytes());
        dynamic_array<int32_t> instanceIDs;
        GetPersistentManager()->GetInstanceIDsAtPath(name.c_str(), instanceIDs);

        s_Created = 0;
        std::thread loader(
            [&]
            {
                for (int i = 0; i < kCount; i += batchSize)
                {
                    LoadProgress progress;
                    GetPersistentManager()->LoadObjectsThreaded(&instanceIDs[i], batchSize, progress);
                }
            });
        for (int i = 0; i < kCount; ++i)
        {
            // 7 and 400 have no common divisor, so i * 7 % 400 hits every card once, in leaps: 0,
            // 7, 14 and on to 399, then 6, 13 and so on.
            const Card* card = PPtr<Card>(instanceIDs[i * 7 % kCount]);
            ASSERT_TRUE(card);
            EXPECT_EQ(card->m_Value, i * 7 % kCount + 1);
        }
        loader.join();
        // Each card was made once; a second copy, even one thrown away again, would raise the
        // number.
        EXPECT_EQ(s_Created, kCount);
    }
}

/// A batch that takes its time until the main thread has what it wants.
class SlowBatch
{
public:
    // Returns once the first object has reached Linger, so the batch is under way by then. The
    // thread goes on using instanceIDs, which must outlive this object.
    explicit SlowBatch(const dynamic_array<int32_t>& instanceIDs)
        : m_Thread(
              [&]
              {
                  LoadProgress progress;
                  progress.listeners.push_back({&SlowBatch::Linger, this});
                  GetPersistentManager()->LoadObjectsThreaded(instanceIDs.data(), instanceIDs.size(), progress);
                  m_IsThrough = true;
              })
    {
        m_HasBegun.WaitForSignal();
    }
    bool IsThrough() const { return m_IsThrough; }
    ~SlowBatch()
    {
        // Ends the naps, so that the join does not wait 2 ms for each remaining object.
        m_IsInHurry = true;
        m_Thread.join();
        GetPersistentManager()->IntegrateAllThreadedObjects(); // until then, the queue has them
    }

private:
    // Runs on the loading thread for the objects of the batch. It signals each time, but the
    // constructor waits for the first signal alone.
    static void Linger(Object&, void* userData)
    {
        auto& self = *static_cast<SlowBatch*>(userData);
        self.m_HasBegun.Signal();
        if (!self.m_IsInHurry)
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }

    Semaphore m_HasBegun;
    std::atomic<bool> m_IsInHurry{false}, m_IsThrough{false};
    // Comes last, because members are initialised in this order and the thread uses the others at
    // once.
    std::thread m_Thread;
};

TEST_F(PersistentManagerTest, TheMainThreadReadsBetweenTheObjectsOfABatch)
{
    GameData::SerializedFile file;
    // With 2 ms for each, the batch lasts at least six seconds unless it is hurried, far longer
    // than the main thread should need for its four cards.
    for (int i = 1; i <= 3000; ++i)
        file.Add(MakeCard("card", i, {0, i % 3000 + 1}));
    folder.Write("a", file.Bytes());
    folder.Write("b", file.Bytes());
    dynamic_array<int32_t> instanceIDs;
    GetPersistentManager()->GetInstanceIDsAtPath("a", instanceIDs);

    SlowBatch batch(instanceIDs);
    // First a file the batch does not touch, then the one it is in the middle of. Card 2998 is
    // close to the end, where the batch has not come yet.
    for (const char* name : {"b", "a"})
    {
        SCOPED_TRACE(name);
        const Card* card = Load(name, 2998);
        ASSERT_TRUE(card);
        EXPECT_EQ(card->m_Value, 2998);
        ASSERT_TRUE(card->m_Next);
        EXPECT_EQ(card->m_Next->m_Value, 2999);
    }
    EXPECT_FALSE(batch.IsThrough());
    EXPECT_EQ(s_Awakened, "card card card card ") << "the others wait for their time";
}

TEST_F(PersistentManagerTest, AnswersQuestionsWhileAFileIsRead)
{
    GameData::SerializedFile file;
    for (int i = 1; i <= 3; ++i)
        file.Add(MakeCard("card", i, {}));
    for (const char* name : {"a", "b", "level0"})
        folder.Write(name, file.Bytes());
    PersistentManager& manager = *GetPersistentManager();
    const PPtr<Card> gone = Load("a", 1);
    // The PPtr outlives its object and serves to ask for something deleted during the load.
    DeleteObjectInternal(gone);
    Card* card = Load("a", 2);

    struct Loader
    {
        Semaphore isLoading, isAnswered;
        // Holds the loading thread inside an object until the main thread has its answers. The
        // time limit turns a deadlock into a failure.
        static void Wait(Object&, void* userData)
        {
            Loader& self = *static_cast<Loader*>(userData);
            self.isLoading.Signal();
            EXPECT_TRUE(self.isAnswered.WaitForSignal(5000));
        }
    } loader;
    dynamic_array<int64_t> pathIDs(1, 1);
    std::thread thread(
        [&]
        {
            LoadProgress progress;
            progress.listeners.push_back({&Loader::Wait, &loader});
            EXPECT_TRUE(
                manager.LoadFileCompletelyThreaded("level0", &pathIDs, nullptr, kPreallocateInstanceIDs, progress));
        });
    loader.isLoading.WaitForSignal();
    // From here to the signal the loader stands still, so none of these calls may wait for it.
    // File b is not loaded at first, and its object's type is still told without reading the
    // object.
    EXPECT_FALSE(gone);
    EXPECT_TRUE(manager.IsStreamLoaded("a"));
    EXPECT_FALSE(manager.IsStreamLoaded("b"));
    const int32_t stored = manager.GetInstanceIDFromPathAndFileID("b", 3);
    EXPECT_TRUE(manager.IsObjectAvailable(stored));
    EXPECT_EQ(manager.GetSerializedType(stored), &Card::GetClassType());
    DeleteObjectInternal(card);
    loader.isAnswered.Signal();
    thread.join();
    EXPECT_TRUE(PPtr<Card>(stored));
}

TEST_F(PersistentManagerTest, DestroyedObjectsStayAwayUntilTheFileIsForgotten)
{
    GameData::SerializedFile file;
    file.Add(MakeCard("one", 1, {}));
    folder.Write("a", file.Bytes());
    DeleteObjectInternal(Load("a", 1));
    EXPECT_FALSE(Load("a", 1));
    // The manager remembers that the object was deleted until the file is unloaded; then the same
    // path ID loads afresh.
    GetPersistentManager()->UnloadStream("a", true);
    EXPECT_TRUE(Load("a", 1));
}

TEST_F(PersistentManagerTest, SaysWhyAFileIsRefused)
{
    GameData::SerializedFile file;
    file.Add(MakeCard("one", 1, {}));
    GameData::SerializedFile tooOld = file;
    tooOld.engineVersion = "2025.1.0f1";
    std::string tooNew = file.Bytes();
    // The version is stored big-endian in bytes 8 to 11, so this is its lowest byte and makes it
    // 23.
    tooNew[11] = 23;

    const struct
    {
        const char* name;
        std::string bytes;
        std::string message;
    } cases[] = {
        {"empty", "",
         "Error loading the file '%s'. File is either empty or corrupted, please verify the file contents.\n"},
        {"short", std::string(47, 'x'), "Unknown error occurred while loading '%s'.\n"},
        {"new", tooNew,
         "Failed to load '%s'. File may be corrupted or was serialized with a newer version of Quarn.\n"},
        {"old", tooOld.Bytes(),
         "Invalid serialized file version. File: \"%s\". Expected version: 2026.4.0f1. Actual version: 2025.1.0f1.\n"
         "Unknown error occurred while loading '%s'.\n"},
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE(test.name);
        folder.Write(test.name, test.bytes);
        std::string expected = test.message;
        const core::string path = ResolvePath(test.name);
        // Puts the path in for each %s, of which "old" has two. The search starts at the front
        // each time, so the path must not contain %s itself.
        for (size_t place; (place = expected.find("%s")) != std::string::npos;)
            expected.replace(place, 2, path.c_str());
        CapturedLog log;
        for (int64_t pathID = 1; pathID <= 3; ++pathID)
            EXPECT_FALSE(Load(test.name, pathID));
        EXPECT_EQ(log.GetText(), expected); // once
    }
    // Writing the file anew lifts the refusal. A missing file, unlike an empty one, is no reason
    // for a message.
    folder.Write("empty", file.Bytes());
    EXPECT_TRUE(Load("empty", 1));
    CapturedLog log;
    EXPECT_FALSE(Load("missing", 1));
    EXPECT_EQ(log.GetText(), "");
}

// No byte of a file may be trusted: any of them wrong, or the rest missing, ends in a refusal or in other values.
TEST_F(PersistentManagerTest, SurvivesDamagedFiles)
{
    int number = 0;
    for (const int version : {22, 17, 14, 9, 5})
    {
        GameData::SerializedFile file;
        file.formatVersion = version;
        file.typeTrees = version != 22;
        file.AddExternal("other");
        file.Add(MakeCard("one", 1, {0, 2}));
        file.Add(MakeCard("two", 2, {0, 1}));
        const std::string bytes = file.Bytes();
        // Takes each of the first 64 bytes, then every second one, from 128 on every third and so
        // on, which keeps the number of files small.
        for (size_t i = 0; i < bytes.size(); i += 1 + i / 64)
        {
            std::string wrong = bytes;
            wrong[i] = char(~wrong[i]);
            for (const std::string& damaged : {wrong, bytes.substr(0, i)})
            {
                const std::string name = "damaged" + std::to_string(++number);
                folder.Write(name, damaged);
                CapturedLog log;
                // Neither the result nor the log is looked at: the test is passed by getting
                // through.
                GetPersistentManager()->LoadFileCompletely(name.c_str());
            }
        }
    }
}

TEST_F(PersistentManagerTest, NamesFilesWhoseObjectsDoNotFit)
{
    GameData::SerializedFile file;
    GameData::StoredObject card = MakeCard("one", 1, {});
    // Card does not read this field, so the stored object is longer than what the class takes. It
    // loads all the same, with a message that names the file.
    card.fields.push_back(GameData::Int("unknown", 1));
    file.Add(std::move(card));
    folder.Write("other build", file.Bytes());
    const CapturedLog log;
    EXPECT_TRUE(Load("other build", 1));
    EXPECT_NE(log.GetText().find(" bytes)\nIt lies in " + ResolvePath("other build") + "\n"), std::string::npos)
        << log.GetText();
}

SerializedFileLoadError Open(SerializedFile& file, const std::string& bytes)
{
    return file.InitializeRead(
        {.path = "test", .reader = std::make_unique<MemoryCacheReader>(bytes.data(), bytes.size())});
}

// Each object looks for its type, and for one of another class: minutes, were they to walk through them all.
TEST_F(PersistentManagerTest, OpensOldFilesOfManyTypesQuickly)
{
    constexpr int kCount = 300000, kCard = 5161, kUnknownClass = 30000;
    GameData::ByteWriter metadata;
    metadata.Text(GameData::kEngineVersion);
    metadata.U32(2); // the platform
    metadata.U8(0);  // no type trees
    metadata.U32(kCount + 1);
    // The type the objects need comes last, behind 300000 others, the worst case for a search from
    // the front.
    for (int i = 0; i <= kCount; ++i)
    {
        metadata.U32(i < kCount ? 1000000 + i : kCard);
        metadata.Raw(std::string(16, '\0'));
    }
    metadata.U32(kCount);
    for (int i = 0; i < kCount; ++i)
    {
        metadata.Align();
        metadata.U64(i + 1);
        metadata.U64(0); // no data
        metadata.U32(kCard);
        metadata.U16(kUnknownClass);
        metadata.U16(-1);
        metadata.U8(1); // stripped
    }
    metadata.U32(0);
    metadata.U32(0);
    metadata.U8(0);

    GameData::ByteWriter bytes(GameData::ByteOrder::Big);
    const size_t size = 20 + metadata.Size();
    // The 20 bytes of the header are five words. The data begins where the file ends, as the
    // objects have none.
    for (const size_t word : {metadata.Size(), size, size_t(15), size, size_t(0)})
        bytes.U32(word);
    bytes.Raw(metadata.Bytes());

    SerializedFile file(kMemSerialization);
    ASSERT_EQ(Open(file, bytes.Bytes()), kSerializedFileNoError);
    // The 300001 stored types and one more for the unknown class, which all the objects share; it
    // stands at the end, at index 300001.
    EXPECT_EQ(file.GetTypes().size(), kCount + 2u);
    EXPECT_EQ(file.GetObjects().size(), size_t(kCount));
    for (const ObjectInfo& object : file.GetObjects())
        ASSERT_EQ(object.typeIndex, kCount + 1u);
}

TEST_F(PersistentManagerTest, FindsScriptsInsideTheObjectsOfTheOldestFiles)
{
    GameData::SerializedFile stored;
    stored.formatVersion = 9;
    // m_Script and path together make up the reference {1, script}. The field before them means
    // that it cannot be found at the very start of the data.
    const int32_t scripts[] = {7, 8, 7};
    for (const int32_t script : scripts)
        stored.Add(
            {.classID = 114,
             .className = "MonoBehaviour",
             .fields = {GameData::Int("before", 5), GameData::Int("m_Script", 1), GameData::Int("path", script)}});
    const std::string bytes = stored.Bytes();
    SerializedFile file(kMemSerialization);
    ASSERT_EQ(Open(file, bytes), kSerializedFileNoError);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(file.GetScriptOfObject(i + 1), (LocalSerializedObjectIdentifier{1, scripts[i]}));
}

struct ScriptLoadingTest : testing::Test, ScriptingSystem
{
};

// Whichever part of a hierarchy the loading thread has in its hands, and whichever the main thread asks for.
TEST_F(ScriptLoadingTest, HierarchiesAreNeverHalfRead)
{
    for (int first = 0; first < 4; ++first)
        for (int wanted = 0; wanted < 4; ++wanted)
        {
            GameData::SerializedFile file;
            const GameData::GameObjectRef parent = GameData::AddGameObject(file, "parent");
            GameData::AddGameObject(file, "child", {.parent = parent});
            const std::string name = "prefab" + std::to_string(4 * first + wanted);
            folder.Write(name, file.Bytes());
            dynamic_array<int32_t> instanceIDs;
            GetPersistentManager()->GetInstanceIDsAtPath(name.c_str(), instanceIDs);
            ASSERT_EQ(instanceIDs.size(), 4u);
            // Brings the object at index first to the front, so that the loading thread begins
            // with it.
            std::rotate(instanceIDs.begin(), instanceIDs.begin() + first, instanceIDs.end());

            // Declared after instanceIDs and so destroyed before it at the end of each round, when
            // the thread is joined.
            SlowBatch batch(instanceIDs);
            ASSERT_TRUE(PPtr<Object>(instanceIDs[wanted]));
            for (const int32_t instanceID : instanceIDs)
                if (const auto* object =
                        dynamic_object_cast<GameObject>(static_cast<Object*>(PPtr<Object>(instanceID))))
                {
                    const Transform* transform = object->GetTransform();
                    ASSERT_TRUE(transform);
                    // The bool serves as the count: one child for the parent, none for the child.
                    EXPECT_EQ(transform->GetChildCount(), core::string_ref(object->GetName()) == "parent");
                }
        }
}

// Each would want its script to be read first, for ever.
TEST_F(ScriptLoadingTest, ScriptComponentsAreNoScripts)
{
    GameData::SerializedFile file;
    const GameData::GameObjectRef owner = GameData::AddGameObject(file, "owner");
    // Path IDs are needed before the components exist, as each names the other as its script;
    // afterwards each component gets its reserved one.
    const GameData::ObjectRef first = file.Reserve(), second = file.Reserve();
    for (const auto& [component, script] : {std::pair(first, second), std::pair(second, first)})
    {
        const GameData::ObjectRef added = GameData::AddScriptComponent(file, owner, script, {});
        file[added].pathID = component.pathID;
    }
    folder.Write("level0", file.Bytes());
    CapturedLog log;
    EXPECT_TRUE(GetPersistentManager()->LoadFileCompletely("level0"));
}
