#include "Runtime/Mono/Serialization/TransferManagedObject.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/RectOffset.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameData/EngineValues.h"
#include "Tests/Support/GameData/Scene.h"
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
        {Int("id", id), PointField("from", id + 1, true, {1, 2}), PointField("to", id + 2, false, {3, id + 0.5f})});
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
        harmonics[i] = i < 16 ? matrix[i] = i + 0.5f : -i;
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
        Float("aFloat", 1.5f),
        Double("aDouble", 2.25),
        String("text", "grün"),
        SInt16("mood", 1),
        Vector2("vector2", {1, 2}, 0x200000),
        Vector2Int("vector2Int", {3, 4}),
        Vector3("vector3", {5, 6, 7}, 0x200000),
        Vector3Int("vector3Int", {8, 9, 10}),
        Vector4("vector4", {11, 12, 13, 14}, 0x200000),
        Quaternion("quaternion", {15, 16, 17, 18}, 0x200000),
        Color("color", {0.25f, 0.5f, 0.75f, 1}, 0x200000),
        Color32("color32", 0x44332211),
        LayerMask("layers", 0x80000021),
        Rect("rect", {19, 20, 21, 22}),
        RectInt("rectInt", {23, 24, 25, 26}),
        Bounds("bounds", {27, 28, 29}, {30, 31, 32}),
        BoundsInt("boundsInt", {33, 34, 35}, {36, 37, 38}),
        Matrix4x4("matrix", matrix),
        SphericalHarmonics("harmonics", harmonics),
        Hash("hash", {39, 40, 41, 42}),
        PropertyName("property", -12),
        AnimationCurve("curve", {{0, 1, 2, 3}, {4, 5, 6, 7, 3, 0.5f, 0.25f}}),
        Gradient("gradient", {.colors = {{0, {1, 0, 0}}, {1, {0, 1, 0}}}, .alphas = {{0, 1}, {1, 0.5f}}, .mode = 1}),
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
            "Game.Listener::Call", +[](ScriptingStringPtr text) { s_Calls += ScriptingStringToCppString(text) + " "; });
        scripting_add_internal_call(
            "QuarnEngine.AnimationCurve::Internal_Create", +[](ScriptingArrayPtr) { return new AnimationCurve; });
        scripting_add_internal_call(
            "QuarnEngine.AnimationCurve::Internal_Destroy", +[](AnimationCurve* curve) { delete curve; });
        scripting_add_internal_call(
            "QuarnEngine.Gradient::Init", +[] { return new Gradient; });
        scripting_add_internal_call(
            "QuarnEngine.Gradient::Cleanup",
            +[](ScriptingObjectPtr wrapper) { delete GetScriptingObjectData<Gradient*>(wrapper); });
        scripting_add_internal_call(
            "QuarnEngine.RectOffset::InternalCreate", +[] { return new RectOffset; });
        scripting_add_internal_call(
            "QuarnEngine.RectOffset::InternalDestroy", +[](RectOffset* offset) { delete offset; });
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
    EXPECT_EQ(WriteStored(owner), StoredBytes(stored));
    ReadStored(owner, stored); // into what is there
    EXPECT_EQ(WriteStored(owner), StoredBytes(stored));
    EXPECT_EQ(log.GetText(), "");
}
