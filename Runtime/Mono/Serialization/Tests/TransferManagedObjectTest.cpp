#include "Runtime/Mono/Serialization/TransferManagedObject.h"
#include "GameData/EngineValues.h"
#include "GameData/Scene.h"
#include "Runtime/GUI/GUIStyle.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Serialize/FileBlockCacheReader.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace GameData
{
static Field PointField(const std::string& name, int x, bool flag, std::array<float, 2> place)
{
    return Struct(name, "Point", {SInt16("x", x), UInt8("flag", flag), Vector2("place", place, 0x200000)});
}

static Field SegmentField(const std::string& name, int id)
{
    return Struct(
        name, "Segment",
        {Int("id", id), PointField("from", id + 1, true, {1, 2}), PointField("to", id + 2, false, {3, id + 0.5F})});
}

static Field ItemField(const std::string& name, int price, const std::string& text)
{
    return Struct(name, "Item", {Int("price", price), String("name", text)});
}

static std::vector<Field> AllFields()
{
    std::array<float, 16> matrix;
    std::array<float, 27> harmonics;
    for (int i = 0; i < 27; ++i)
        harmonics[i] = i < 16 ? matrix[i] = i + 0.5F : -i;
    const auto vector3 = [](int i) { return Vector3("data", {float(i), 1, 2}, 0x200000); };
    const auto matrices = [&](int) { return Matrix4x4("data", matrix); };
    const auto curves = [](int time) { return AnimationCurve("data", {{float(time), 2, 3}}); };
    const auto segments = [](int id) { return SegmentField("data", id); };
    const auto items = [](int price) { return ItemField("data", price, price ? "x" + std::to_string(price) : ""); };
    return {
        Int("inherited", 99),
        UInt8("aByte", 200),
        Bool("aBool", true),
        SInt8("anSByte", -3),
        SInt16("aShort", -300),
        UInt16("aUShort", 60000),
        UInt16("aChar", 'q', 0x2000000),
        Int("anInt", -70000),
        UInt("aUInt", 4000000000u),
        SInt64("aLong", -5000000000),
        UInt64("aULong", 1ull << 63),
        Float("aFloat", 1.5F),
        Double("aDouble", 2.25),
        String("text", "grün"),
        SInt16("mood", 1),
        Vector2("vector2", {1, 2}, 0x200000),
        Vector2Int("vector2Int", {3, 4}),
        Vector3("vector3", {5, 6, 7}, 0x200000),
        Vector3Int("vector3Int", {8, 9, 10}),
        Vector4("vector4", {11, 12, 13, 14}, 0x200000),
        Quaternion("quaternion", {15, 16, 17, 18}, 0x200000),
        Color("color", {0.25F, 0.5F, 0.75F, 1}, 0x200000),
        Color32("color32", 0x40999940),
        LayerMask("layers", 0x80000021),
        Rect("rect", {19, 20, 21, 22}),
        RectInt("rectInt", {23, 24, 25, 26}),
        Bounds("bounds", {27, 28, 29}, {30, 31, 32}),
        BoundsInt("boundsInt", {33, 34, 35}, {36, 37, 38}),
        Matrix4x4("matrix", matrix),
        SphericalHarmonics("harmonics", harmonics),
        Hash("hash", {39, 40, 41, 42}),
        PropertyName("property", -12),
        AnimationCurve("curve", {{0, 1, 2, 3}, {4, 5, 6, 7, 3, 0.5F, 0.25F}}),
        Gradient("gradient", {.colors = {{0, {1, 0, 0}}, {1, {0, 1, 0}}}, .alphas = {{0, 1}, {1, 0.5F}}, .mode = 1}),
        RectOffset("offset", {43, 44, 45, 46}),
        Ints("ints", {1, 2, 3}),
        Vector("floats", std::vector<float>{4, 5}, [](float value) { return Float("data", value); }),
        Vector("bools", std::vector<int>{1, 0, 1, 1, 1}, [](int value) { return Bool("data", value); }),
        Vector("shorts", std::vector<int>{-7, 8, 9}, [](int value) { return SInt16("data", value); }),
        Strings("texts", {"a", "", "long enough to need memory of its own"}),
        Vector("places", std::vector<int>{3, 4}, vector3),
        Vector("matrices", std::vector<int>{1}, matrices),
        Vector("curves", std::vector<int>{6, 7}, curves),
        SegmentField("segment", 50),
        ItemField("item", 51, "lamp"),
        Vector("segments", std::vector<int>{60, 70, 80}, segments),
        Vector("items", std::vector<int>{1, 2}, items),
    };
}
} // namespace GameData

namespace
{
std::string s_Calls;

/// Lets a bare script object go where native ones go.
struct ScriptObjectOwner : Object
{
    explicit ScriptObjectOwner(const char* className)
        : Object(kMemBaseObject, {}), scriptClass(ScriptingSystem::FindGameClass(className))
    {
        instance.AcquireStrong(CreateScriptingObjectConstructed(scriptClass));
    }
    ~ScriptObjectOwner() override { instance.Release(); }

    template <class TransferFunction>
    void TransferInstance(TransferFunction& transfer)
    {
        isWhole = TransferManagedObject(transfer, instance.Resolve(), scriptClass, &commands, &references);
    }
    void VirtualTransferStreamedWrite(StreamedBinaryWrite& transfer) override { TransferInstance(transfer); }
    void VirtualTransferStreamedRead(StreamedBinaryRead& transfer) override { TransferInstance(transfer); }
    void VirtualTransferRemapPPtrs(PPtrRemapTransfer& transfer) override { TransferInstance(transfer); }
    void VirtualTransferTypeTree(TypeTreeGenerator& transfer) override
    {
        transfer.BeginTransfer("Base", "MonoBehaviour", this, kMetaNone);
        TransferInstance(transfer);
        transfer.EndTransfer();
    }
    void VirtualTransferSafeRead(SafeBinaryRead& transfer) override
    {
        transfer.BeginTransfer("Base", "MonoBehaviour");
        TransferInstance(transfer);
        transfer.EndTransfer();
    }

    /// Returns how many bytes were read.
    uint64_t Read(CacheReaderBase& source)
    {
        StreamedBinaryRead transfer(0);
        transfer.GetReader().InitRead(source, 0, source.GetFileLength());
        TransferInstance(transfer);
        return transfer.GetReader().End();
    }
    uint64_t ReadBytes(const std::string& bytes)
    {
        MemoryCacheReader source(bytes.data(), bytes.size());
        return Read(source);
    }
    std::string Summary() const
    {
        const ScriptingObjectPtr text = ScriptingInvocation(instance.Resolve(), "Summary").Invoke();
        return std::string(ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(text)));
    }

    ScriptingClassPtr scriptClass;
    ScriptingGCHandle instance;
    CachedClassCommandSet commands;
    std::unique_ptr<ManagedReferenceRegistry> references;
    bool isWhole = false;
};

struct TransferManagedObjectTest : testing::Test, ScriptingSystem
{
    TransferManagedObjectTest()
    {
        s_Calls.clear();
        scripting_add_internal_call(
            "Game.Witness::Call", +[](ScriptingStringPtr text) { s_Calls += ScriptingStringToCppString(text) + " "; });
    }

    /// As the fields of a script would lie in a file.
    GameData::StoredObject Store(std::vector<GameData::Field> fields,
                                 std::vector<GameData::ManagedObject> managedObjects = {})
    {
        const GameData::ObjectRef asset =
            GameData::AddScriptAsset(file, "", {}, std::move(fields), std::move(managedObjects));
        GameData::StoredObject& object = file[asset];
        const auto name = std::find_if(object.fields.begin(), object.fields.end(),
                                       [](const GameData::Field& field) { return field.name == "m_Name"; });
        object.fields.erase(object.fields.begin(), name + 1);
        return object;
    }

    GameData::SerializedFile file;
    CapturedLog log;
};

constexpr char kSummary[] = "grün 1 4.500000 32.000000 -12\n"
                            "60:62/0/60.500000 70:72/0/70.500000 80:82/0/80.500000 x1=1 x2=2 "
                            "a,,long enough to need memory of its own,2 7";
} // namespace

TEST_F(TransferManagedObjectTest, EveryKindOfFieldIsReadWrittenAndDescribed)
{
    const GameData::StoredObject stored = Store(GameData::AllFields());
    ScriptObjectOwner owner("Game.StoredFields");
    EXPECT_EQ(DescribeLayout(owner), DescribeLayout(stored));

    ReadStored(owner, stored);
    EXPECT_EQ(owner.Summary(), kSummary);
    EXPECT_TRUE(WriteStored(owner) == StoredBytes(stored));
    ReadStored(owner, stored); // into what is there
    EXPECT_TRUE(WriteStored(owner) == StoredBytes(stored));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TransferManagedObjectTest, FieldsMayLieAcrossBlocksOfTheFile)
{
    const std::string bytes = StoredBytes(Store(GameData::AllFields()));
    folder.Write("fields", bytes);
    for (const uint64_t blockSize : {4, 20, 64})
    {
        SCOPED_TRACE(blockSize);
        FileBlockCacheReader source(kMemTempAlloc, "fields", blockSize, false);
        ScriptObjectOwner owner("Game.StoredFields");
        EXPECT_EQ(owner.Read(source), bytes.size());
        EXPECT_TRUE(WriteStored(owner) == bytes);
    }
}

TEST_F(TransferManagedObjectTest, OtherLayoutsAreConverted)
{
    const GameData::StoredObject present = Store(GameData::AllFields());
    for (const GameData::ByteOrder order : {GameData::ByteOrder::Little, GameData::ByteOrder::Big})
    {
        // In another order, with numbers of other types, and with a field that is gone since.
        std::vector<GameData::Field> fields = GameData::AllFields();
        std::reverse(fields.begin(), fields.end());
        for (GameData::Field& field : fields)
            if (field.name == "anInt")
                field = GameData::UInt64("anInt", uint64_t(-70000));
            else if (field.name == "aShort")
                field = GameData::Int("aShort", -300);
            else if (field.name == "vector3")
                field.type = "float3";
        fields.insert(fields.begin() + 5, GameData::String("gone", "with the wind"));

        ScriptObjectOwner owner("Game.StoredFields");
        ReadStoredWithTypeTree(owner, Store(std::move(fields)), order);
        EXPECT_EQ(owner.Summary(), kSummary);
        EXPECT_TRUE(WriteStored(owner) == StoredBytes(present));

        // All else stays, and what has become another thing.
        ReadStoredWithTypeTree(owner, Store({GameData::Int("anInt", 4), GameData::Vector2("text", {1, 2})}), order);
        EXPECT_EQ(owner.Summary(), kSummary);
    }
    EXPECT_EQ(log.GetText(), "");
}

// A game's bundles may be older than its scripts.
TEST_F(TransferManagedObjectTest, StructsThatHaveBecomeOthersKeepTheirCommonParts)
{
    for (const GameData::ByteOrder order : {GameData::ByteOrder::Little, GameData::ByteOrder::Big})
    {
        ScriptObjectOwner owner("Game.StoredFields");
        GameData::StoredObject expected = Store(GameData::AllFields());
        ReadStored(owner, expected);
        const auto vector2 = [](int i) { return GameData::Vector2("data", {float(i), 1}); };
        ReadStoredWithTypeTree(owner,
                               Store({GameData::Vector3("vector3Int", {1.5F, 2, 3}), // no number becomes another kind
                                      GameData::Vector("places", std::vector<int>{7, 8, 9}, vector2)}),
                               order);
        expected["places"].Clear();
        for (const float x : {7.0F, 8.0F, 9.0F})
            expected["places"].Append() = {x, 1, 0};
        EXPECT_TRUE(WriteStored(owner) == StoredBytes(expected));
    }
}

TEST_F(TransferManagedObjectTest, MissingObjectsAreWrittenAsNewOnes)
{
    ScriptObjectOwner owner("Game.StoredFields");
    const std::string bytes = WriteStored(owner);
    ScriptObjectOwner copy("Game.StoredFields");
    EXPECT_EQ(copy.ReadBytes(bytes), bytes.size());
    EXPECT_TRUE(WriteStored(copy) == bytes);
    EXPECT_EQ(copy.Summary(), " 0 0.000000 0.000000 0\n0 7");
}

TEST_F(TransferManagedObjectTest, FieldsAreSelectedByTheirAttributesAndTypes)
{
    ScriptObjectOwner owner("Game.SelectedFields");
    EXPECT_EQ(DescribeLayout(owner),
              DescribeLayout(Store({GameData::Int("isPublic", 0), GameData::Int("isPrivateButStored", 0),
                                    GameData::Reference("isEngineObject", "Object", {})})));
    EXPECT_EQ(log.GetText(), "Unsupported enum type 'StoredCount' used for field 'count' in class 'SelectedFields'\n");
}

TEST_F(TransferManagedObjectTest, ObjectsWithinObjectsHaveALimit)
{
    ScriptObjectOwner owner("Game.Deep0");
    const std::string layout = DescribeLayout(owner);
    EXPECT_EQ(std::count(layout.begin(), layout.end(), '\n'), 1 + 12 + 11);
    const std::string text = log.GetText();
    EXPECT_EQ(text.substr(0, text.find('\n')),
              "Serialization depth limit 10 exceeded at 'Game::Deep11.next'. There may be an object composition cycle "
              "in one or more of your serialized classes.");
    EXPECT_NE(text.find("\n11: Game::Deep11.next\n10: Game::Deep10.next\n"), text.npos);
    EXPECT_NE(text.find("\n0: Game::Deep0.next\n"), text.npos);
}

TEST_F(TransferManagedObjectTest, CountsThatCannotBeAreRefused)
{
    const GameData::StoredObject stored = Store(GameData::AllFields());
    const std::string bytes = StoredBytes(stored);
    for (size_t position = 0; position < bytes.size(); position += 4)
    {
        std::string damaged = bytes;
        damaged.replace(position, 4, "\xF0\xFF\xFF\x7F");
        ScriptObjectOwner owner("Game.StoredFields");
        owner.ReadBytes(damaged);
        ReadStored(owner, stored);
        ASSERT_TRUE(WriteStored(owner) == bytes) << position;
    }
}

// --- [SerializeReference] ---

namespace
{
GameData::ManagedObject NodeObject(int64_t id, int value, int64_t next)
{
    return {id, "Node", "Game", "Game", {GameData::Int("value", value), GameData::ManagedReference("next", next)}};
}

std::vector<GameData::Field> GraphFields(int64_t first, int64_t second, const std::vector<int64_t>& others)
{
    return {GameData::ManagedReference("first", first), GameData::ManagedReference("second", second),
            GameData::ManagedReferences("others", "Node", others)};
}
} // namespace

TEST_F(TransferManagedObjectTest, ReferencedObjectsKeepTheirIdentityAndClass)
{
    const GameData::ManagedObject null = {-2, "", "", "", {}};
    GameData::ManagedObject leaf = NodeObject(40, 4, -2);
    leaf.className = "Leaf";
    leaf.fields.push_back(GameData::Int("leaves", 44));
    const GameData::StoredObject stored =
        Store(GraphFields(10, 20, {40, -2, 10}), {null, NodeObject(10, 1, 20), NodeObject(20, 2, 10), leaf});

    ScriptObjectOwner owner("Game.Graph");
    EXPECT_EQ(DescribeLayout(owner), DescribeLayout(stored));
    for (int i = 0; i < 2; ++i) // the second time into the objects that are there
    {
        ReadStored(owner, stored);
        EXPECT_EQ(owner.Summary(), "1 -> 2 -> first, 4L null 1");
        EXPECT_TRUE(WriteStored(owner) == StoredBytes(stored));
    }
    EXPECT_EQ(log.GetText(), "");

    ReadStored(owner, Store(GraphFields(20, 20, {}), {NodeObject(20, 5, 20)})); // forgets the others
    EXPECT_EQ(owner.Summary(), "5 -> 5 -> first,");
    EXPECT_EQ(owner.references->GetRefIds().size(), 1u);
}

TEST_F(TransferManagedObjectTest, ReferencesThatLeadNowhere)
{
    struct
    {
        std::vector<GameData::Field> fields;
        std::vector<GameData::ManagedObject> objects;
        const char* summary; // null: the object is no good
        const char* message;
    } cases[] = {
        {GraphFields(5, -1, {6}),
         {NodeObject(6, 6, -2)},
         "null null 6",
         "The serialized array of [SerializeReference] objects is missing entry for Refid 5\n"},
        {GraphFields(6, 6, {-1, 6}),
         {NodeObject(6, 6, -2)},
         "6 6 ->null null 6",
         "The serialized array of [SerializeReference] objects is missing entry for Refid -1\n"},
        {GraphFields(5, 6, {}),
         {NodeObject(5, 1, 6), {6, "Item", "Game", "Game", {GameData::Int("price", 1), GameData::String("name", "")}}},
         "1 -> null",
         "A stored reference to an object of class 'Item' does not fit its field of class 'Node'\n"
         "A stored reference to an object of class 'Item' does not fit its field of class 'Node'\n"},
        {GraphFields(5, 6, {}),
         {{5, "Gone", "Game", "Game", {}}, NodeObject(6, 1, -2)},
         nullptr,
         "Unknown managed type referenced: Game Game.Gone\n"},
        {GraphFields(5, -2, {}),
         {{5, "IEnumerator", "System.Collections", "mscorlib", {}}},
         nullptr,
         "Unknown managed type referenced: mscorlib System.Collections.IEnumerator\n"},
    };
    for (const auto& each : cases)
    {
        SCOPED_TRACE(&each - cases);
        ScriptObjectOwner owner("Game.Graph");
        owner.ReadBytes(StoredBytes(Store(each.fields, each.objects)));
        EXPECT_EQ(owner.isWhole, each.summary != nullptr);
        EXPECT_EQ(owner.isWhole ? owner.Summary() : "", each.summary ? each.summary : "");
        EXPECT_EQ(log.TakeText(), each.message);
    }
}

TEST_F(TransferManagedObjectTest, OldAndFutureBlocksOfReferences)
{
    const auto write = [](int32_t version, const std::vector<std::array<const char*, 3>>& names)
    {
        GameData::ByteWriter writer;
        writer.U64(1); // first
        writer.U64(0); // second
        writer.U32(0); // others
        writer.U32(version);
        uint32_t value = 30;
        for (const std::array<const char*, 3>& each : names)
        {
            for (const char* name : each)
                GameData::WriteValue(writer, GameData::String("", name));
            if (std::string_view(each[0]) == "Node")
            {
                writer.U32(value++);
                writer.U64(uint64_t(-2));
            }
        }
        return writer.Bytes();
    };
    const std::array<const char*, 3> node = {"Node", "Game", "Game"}, null = {"", "", ""},
                                     end = {"Terminus", "QuarnEngine.DMAT", "FAKE_ASM"};

    ScriptObjectOwner owner("Game.Graph");
    const std::string old = write(1, {node, node, end});
    EXPECT_EQ(owner.ReadBytes(old), old.size());
    EXPECT_EQ(owner.Summary(), "31 30 ->null");
    owner.ReadBytes(write(1, {null, node})); // the end is missing
    EXPECT_EQ(owner.Summary(), "30 -> null");
    EXPECT_EQ(log.TakeText(), "");

    owner.ReadBytes(write(3, {node, node}));
    EXPECT_EQ(owner.Summary(), "30 -> null");
    EXPECT_EQ(log.TakeText(), "The list of [SerializeReference] objects being deserialized is from a more recent "
                              "version of Quarn. This is not supported and objects will be skipped.\n");
}

TEST_F(TransferManagedObjectTest, ScriptsHearOfReadingAndWriting)
{
    const auto witness = [](const char* name, int id)
    { return GameData::Struct(name, "Witness", {GameData::Int("id", id)}); };
    const GameData::StoredObject stored =
        Store({GameData::Int("id", 1), witness("inner", 2), GameData::ManagedReference("shared", 9)},
              {{9, "Witness", "Game", "Game", {GameData::Int("id", 3)}}});
    ScriptObjectOwner owner("Game.Witnesses");
    ReadStored(owner, stored);
    // The inner one is read before the first reference is met; the root comes last.
    EXPECT_EQ(std::exchange(s_Calls, ""), "after2 after3 after1 ");
    EXPECT_TRUE(WriteStored(owner) == StoredBytes(stored));
    EXPECT_EQ(std::exchange(s_Calls, ""), "before1 before2 before3 ");
    constexpr uint64_t kWithoutCallbacks = 0x80;
    WriteStored(owner, kWithoutCallbacks);
    DescribeLayout(owner);
    EXPECT_EQ(s_Calls, "");
}

TEST_F(TransferManagedObjectTest, RareKindsOfFields)
{
    constexpr uint32_t kUnmanaged = 0x8000000;
    const auto buffer = [](const char* name, std::vector<GameData::Field> values)
    {
        GameData::Field element = values[0];
        GameData::Field field = GameData::Sequence(name, "vector", element, std::move(values), kUnmanaged);
        field.aligned = element.width < 4;
        return field;
    };
    const auto number = [](int value) { return GameData::Int("data", value); };
    const auto byte = [](int value) { return GameData::UInt8("data", value); };
    std::vector<GameData::Field> fields = {
        GameData::Struct("buffers", "Buffers",
                         {buffer("ints", {number(1), number(2), number(3), number(4)}),
                          buffer("bytes", {byte(5), byte(6), byte(7)})}),
        GameData::Reference("lazy", "LazyLoadReference`1", {1234, 0}, kUnmanaged),
        GameData::References("lazies", "LazyLoadReference`1", {{5, 0}, {6, 0}}),
        GameData::GUIStyle("style", "box"),
        GameData::Reference("engineObject", "Object", {}),
        GameData::References("engineObjects", "Object", {{}, {}}),
    };
    const GameData::StoredObject stored = Store(fields);

    ScriptObjectOwner owner("Game.RareFields");
    const ScriptingFieldPtr field = scripting_class_get_field_from_name(owner.scriptClass, "style");
    const ScriptingObjectPtr wrapper = *reinterpret_cast<ScriptingObjectPtr*>(
        reinterpret_cast<char*>(owner.instance.Resolve()) + scripting_field_get_offset(field));
    const GUIStyle& style = *GetScriptingObjectData<const GUIStyle*>(wrapper);

    EXPECT_EQ(DescribeLayout(owner), DescribeLayout(stored));
    ReadStored(owner, stored);
    EXPECT_EQ(owner.Summary(), "2 3 4 1234 1");
    EXPECT_EQ(style.m_Name, "box");
    EXPECT_TRUE(WriteStored(owner) == StoredBytes(stored));

    // Buffers of other sizes
    fields[0] = GameData::Struct(
        "buffers", "Buffers",
        {buffer("ints", {number(8), number(9)}), buffer("bytes", {byte(5), byte(6), byte(7), byte(8), byte(9)})});
    ReadStored(owner, Store(fields));
    EXPECT_EQ(owner.Summary(), "9 3 4 1234 2");
}

TEST_F(TransferManagedObjectTest, ReferencesToClassesThatHaveGoneAreNull)
{
    GameData::SerializedFile scene;
    scene.typeTrees = true; // tell where the next object begins
    const GameData::ObjectRef script = scene.Add(GameData::MonoScript("GraphOwner", "Game"));
    GameData::AddScriptComponent(
        scene, GameData::AddGameObject(scene, "lamp"), script,
        {GameData::Struct("graph", "Graph", GraphFields(7, 8, {9})), GameData::Reference("place", "Transform", {}),
         GameData::References("objects", "Object", {})},
        {NodeObject(7, 1, 8), {8, "Gone", "Game", "Game", {GameData::String("name", "since")}}, NodeObject(9, 2, 7)});
    folder.Write("scene", scene.Bytes());
    ASSERT_TRUE(LoadScene("scene"));
    const ScriptingObjectPtr lamp = FindGameObject("lamp").GetComponent<MonoBehaviour>()->GetScriptHost().GetInstance();
    ASSERT_TRUE(lamp);
    const ScriptingObjectPtr text = ScriptingInvocation(lamp, "Summary").Invoke();
    EXPECT_EQ(ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(text)), "1 -> null 2 nowhere");
    EXPECT_EQ(log.TakeText(), "Unknown managed type referenced: Game Game.Gone\n");
}

TEST_F(TransferManagedObjectTest, ScriptsOfAScene)
{
    for (const GameData::ByteOrder order : {GameData::ByteOrder::Little, GameData::ByteOrder::Big})
        for (const bool isOldLayout : {false, true})
        {
            SCOPED_TRACE(isOldLayout);
            GameData::SerializedFile scene;
            scene.typeTrees = true;
            scene.byteOrder = order;
            const GameData::ObjectRef script = scene.Add(GameData::MonoScript("GraphOwner", "Game"));
            const GameData::GameObjectRef lamp = GameData::AddGameObject(scene, "lamp");
            GameData::AddGameObject(scene, "pole");
            std::vector<GameData::ManagedObject> nodes = {NodeObject(7, 1, 8), NodeObject(8, 2, 7)};
            if (isOldLayout)
                for (GameData::ManagedObject& node : nodes)
                    node.fields = {node.fields[1], GameData::String("gone", "since"), node.fields[0]};
            const GameData::ObjectRef component =
                GameData::AddScriptComponent(scene, lamp, script,
                                             {GameData::Struct("graph", "Graph", GraphFields(7, 8, {8})),
                                              GameData::Reference("place", "Transform", lamp.transform),
                                              GameData::References("objects", "Object", {lamp, {}, script})},
                                             nodes);
            const std::string path = "scene" + std::to_string(int(order)) + std::to_string(isOldLayout);
            folder.Write(path, scene.Bytes());
            ASSERT_TRUE(LoadScene(path.c_str()));

            MonoBehaviour& owner = *FindGameObject("lamp").GetComponent<MonoBehaviour>();
            const auto summarize = [&]
            {
                const ScriptingObjectPtr text =
                    ScriptingInvocation(owner.GetScriptHost().GetInstance(), "Summary").Invoke();
                return ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(text));
            };
            EXPECT_EQ(summarize(), "1 -> 2 -> first, 2 at lamp lamp null GraphOwner");
            EXPECT_EQ(DescribeLayout(owner), DescribeLayout(scene[component]));

            struct LampToPole : InstanceIDRemapper
            {
                int32_t Remap(int32_t instanceID, uint32_t) override
                {
                    ++count;
                    return instanceID == FindGameObject("lamp").GetInstanceID() ? FindGameObject("pole").GetInstanceID()
                                                                                : instanceID;
                }
                int count = 0;
            } lampToPole;
            PPtrRemapTransfer remap(0, lampToPole, true, true);
            TransferManagedObject(remap, owner.GetScriptHost().GetInstance(), owner.GetScriptHost().GetClass());
            EXPECT_EQ(lampToPole.count, 4);
            EXPECT_EQ(summarize(), "1 -> 2 -> first, 2 at lamp pole null GraphOwner");
            DestroyObjectImmediate(&FindGameObject("pole"));
            DestroyObjectImmediate(&FindGameObject("lamp"));
        }
    EXPECT_EQ(log.GetText(), "");
}
