/*
 * Tests how a VisualEffectAsset is read and what it works out from its data. Each test edits the
 * stored fields, calls Read to load them into the same asset again, and then asks the asset. Edits
 * add up within a test, so a later check sees all earlier ones unless the fields were cleared.
 * Data of another version or with places out of range must leave an asset without systems, and the
 * log tells which errors were reported.
 */
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "GameData/VisualEffects.h"
#include "Modules/VFX/Data/VFXValueContainer.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct VisualEffectAssetTest : testing::Test, ObjectSystem
{
    VisualEffectAssetTest() { GetGraphicsCaps() = GraphicsCaps(); }

    void Read() { ReadStored(asset, stored); }
    // The expression's number is its position in the list, so the order of calls matters to
    // operands that refer to earlier ones. Data that isn't given is zero.
    GameData::Field& AddExpression(int32_t op, int32_t valueIndex, std::array<int32_t, 4> data = {})
    {
        GameData::Field& expression = infos["m_Expressions"]["m_Expressions"].Append();
        expression["op"] = op;
        expression["valueIndex"] = valueIndex;
        for (int i = 0; i < 4; ++i)
            expression["data[" + std::to_string(i) + "]"] = data[size_t(i)];
        return expression;
    }
    GameData::Field& AddSystem(VFXSystemType type, uint32_t layer = kVFXNoIndex)
    {
        GameData::Field& system = stored["m_Systems"].Append();
        system["type"] = type;
        system["layer"] = layer;
        return system;
    }

    CapturedLog log;
    // Must come before infos, which refers to a field inside it. The damage test assigns to the
    // whole object and goes on using infos, so the assignment has to leave that field in place.
    GameData::StoredObject stored = GameData::VisualEffectAsset("Lanterns");
    GameData::Field& infos = stored["m_Infos"];
    VisualEffectAsset& asset = *MakeObject<VisualEffectAsset>();
};
} // namespace

TEST_F(VisualEffectAssetTest, IsStoredWhole)
{
    // First with the lists as they come, to tell a wrong layout from a fault in reading elements.
    ReadStored(asset, stored);
    EXPECT_EQ(DescribeLayout(asset), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(asset), StoredBytes(stored));

    // With something in each list
    GameData::Field& expression = AddExpression(kVFXExternalValue, 0, {0, 0, 0, kVFXValueFloat});
    expression["op"] = int(kVFXExternalValue);
    GameData::Field& value = infos["m_PropertySheet"]["m_Float"]["m_Array"].Append();
    value["m_ExpressionIndex"] = 0;
    value["m_Value"] = 2.5F;
    infos["m_ExposedExpressions"].Append()["nameId"] = "Rate";
    infos["m_ExposedExpressions"][0]["index"] = 0;
    infos["m_Buffers"].Append()["stride"] = 4;
    infos["m_TemporaryBuffers"].Append()["frameCount"] = 2;
    infos["m_CPUBuffers"].Append()["stride"] = 1;
    infos["m_Events"].Append()["playSystems"] = std::vector<uint32_t>{0, 1};
    GameData::Field& task = AddSystem(kVFXSystemParticle, 3)["tasks"].Append();
    task["type"] = int(kVFXTaskQuadOutput);
    GameData::Field& temporary = task["temporaryBuffers"].Append();
    temporary["mapping"]["nameId"] = "trace";
    temporary["mapping"]["index"] = 0;
    temporary["perCameraBuffer"] = true;
    Read();
    EXPECT_EQ(log.GetText(), "");
    // Comparing the bytes catches any field that is skipped, read in the wrong order or changed on
    // the way.
    EXPECT_EQ(WriteStored(asset), StoredBytes(stored));
    EXPECT_EQ(asset.GetSystems()[0].tasks[0].temporaryBuffers[0].mapping.name, FastPropertyName("trace"));
    EXPECT_EQ(asset.GetInfo().propertySheet.floats.entries[0].value, 2.5F);

    // No time runs backwards.
    infos["m_PreWarmDeltaTime"] = -1.0F;
    Read();
    // A negative step is raised to 0 on reading.
    EXPECT_EQ(asset.GetInfo().preWarmDeltaTime, 0);
}

TEST_F(VisualEffectAssetTest, IsEmptyUnlessItsVersionIsRight)
{
    AddSystem(kVFXSystemSpawner);
    Read();
    EXPECT_EQ(asset.GetSystems().size(), 1u);
    // Version 0 empties the asset silently, while 34 also asks for a rebuild. The system counted
    // before shows that the stored version is accepted otherwise.
    infos["m_RuntimeVersion"] = 0;
    Read();
    EXPECT_EQ(asset.GetSystems().size(), 0u);
    EXPECT_EQ(log.TakeText(), "");
    infos["m_RuntimeVersion"] = 34;
    Read();
    EXPECT_EQ(asset.GetSystems().size(), 0u);
    EXPECT_EQ(log.TakeText(), "The VisualEffectAsset (Lanterns) was compiled with an outdated version of the Visual "
                              "Effect Graph. It needs to be rebuilt.\n");
}

TEST_F(VisualEffectAssetTest, IsEmptyWhenSomethingLiesWhereThereIsNoRoom)
{
    const GameData::StoredObject sound = stored;
    using Damage = void (*)(VisualEffectAssetTest & test);
    // Each entry breaks one rule about places, and any one of them must empty the whole asset.
    const Damage damages[] = {
        [](VisualEffectAssetTest& test) {
            // The operand is at 1, but there is nothing behind this first expression.
            test.AddExpression(kVFXSine, 0, {1, 0, 0, kVFXValueFloat});
        },
        [](VisualEffectAssetTest& test) { test.AddExpression(kVFXEffectTime, -1); },
        [](VisualEffectAssetTest& test) { test.AddExpression(kVFXEffectTime, 0x7FFFFFFF); },
        [](VisualEffectAssetTest& test)
        {
            // The time at 0 is a single word, too little for the matrix that the second expression
            // wants to read there.
            test.AddExpression(kVFXEffectTime, 0);
            test.AddExpression(kVFXMatrixTranspose, 1, {0});
        },
        [](VisualEffectAssetTest& test)
        {
            test.AddExpression(kVFXEffectTime, 0);
            test.AddExpression(kVFXVectorComponent, 1, {0, 0, 1});
        },
        [](VisualEffectAssetTest& test) { test.infos["m_ExposedExpressions"].Append()["index"] = 0; },
        [](VisualEffectAssetTest& test)
        { test.AddSystem(kVFXSystemParticle)["tasks"].Append()["buffers"].Append()["index"] = 500; },
        [](VisualEffectAssetTest& test)
        {
            // Three words of an attribute end at word 3 at the earliest, past the record's stride
            // of 2.
            GameData::Field& attribute = test.infos["m_CPUBuffers"].Append()["layout"].Append();
            attribute["type"] = int(kVFXValueFloat3);
            test.infos["m_CPUBuffers"][0]["stride"] = 2;
        },
    };
    for (const Damage damage : damages)
    {
        // Undoes the damage of the round before, so that each is tested alone.
        stored = sound;
        // Without this system, a count of 0 below would prove nothing.
        AddSystem(kVFXSystemSpawner);
        damage(*this);
        Read();
        EXPECT_EQ(asset.GetSystems().size(), 0u) << &damage - damages;
        EXPECT_EQ(log.TakeText(), "The VisualEffectAsset (Lanterns) is damaged: it can't be played.\n");
    }
}

TEST_F(VisualEffectAssetTest, MakesNoRoomForWhatHasNoValue)
{
    AddExpression(kVFXEffectTime, 0);
    AddExpression(kVFXNoOperation, -1);
    // The count of operations is the first number that isn't one. Its huge value index must not
    // make room either.
    AddExpression(kVFXOperationCount, 1 << 30);
    Read();
    EXPECT_EQ(asset.GetExpressions().expressions.size(), 3u);
    // Only the time needs a word. Taking the last value index at face value would give over a
    // billion.
    EXPECT_EQ(ComputeValueWordCount(asset.GetExpressions()), 1u);
    EXPECT_EQ(log.GetText(), "Invalid operation type: 152\n");
    EXPECT_EQ(asset.GetExpressions().expressions[2].op, kVFXNoOperation) << "else every frame would tell it again";
}

TEST_F(VisualEffectAssetTest, TellsWhereItsEffectsMayBeUpdated)
{
    const auto mode = [this]
    {
        Read();
        return asset.GetParallelUpdateMode();
    };
    // An expression that needs only the effect's own values leaves the asset free for any thread;
    // the camera's matrix, added next, ties it to the main thread.
    AddExpression(kVFXHashedRandom, 0, {0});
    EXPECT_EQ(mode(), VisualEffectAsset::kAnyThread);
    AddExpression(kVFXCameraMatrix, 1);
    EXPECT_EQ(mode(), VisualEffectAsset::kMainThreadOnly);
    // Removes the camera's matrix, which would otherwise decide all the answers below.
    infos["m_Expressions"]["m_Expressions"].Clear();

    // The buffer must exist, since a task that refers to a missing one makes the asset damaged and
    // empty.
    infos["m_Buffers"].Append();
    GameData::Field& buffer = AddSystem(kVFXSystemParticle)["tasks"].Append()["buffers"].Append();
    buffer["index"] = 0;
    // Only a name that begins with eventListOut counts. Here the words stand further back, so the
    // task may run anywhere.
    buffer["nameId"] = "my eventListOut";
    EXPECT_EQ(mode(), VisualEffectAsset::kAnyThread);
    buffer["nameId"] = "eventListOut0";
    EXPECT_EQ(mode(), VisualEffectAsset::kMainThreadOnly);
    // The event list would keep the asset on the main thread and hide what the spawner's tasks
    // change.
    stored["m_Systems"].Clear();

    AddSystem(kVFXSystemSpawner)["tasks"].Append()["type"] = int(kVFXTaskConstantRate);
    EXPECT_EQ(mode(), VisualEffectAsset::kAnyThread);
    // A task that calls a script needs the main thread, unlike one with a constant rate.
    stored["m_Systems"][0]["tasks"][0]["type"] = int(kVFXTaskScriptCallback);
    EXPECT_EQ(mode(), VisualEffectAsset::kMainThreadOnly);
}

TEST_F(VisualEffectAssetTest, CountsLayers)
{
    const auto count = [this]
    {
        Read();
        return asset.GetLayerCount();
    };
    EXPECT_EQ(count(), 0u);
    // A mesh without a layer adds none, but a particle system without one still counts as one
    // layer.
    AddSystem(kVFXSystemMesh);
    EXPECT_EQ(count(), 0u);
    AddSystem(kVFXSystemParticle);
    EXPECT_EQ(count(), 1u);
    AddSystem(kVFXSystemParticle, 3);
    // The count is the highest layer plus one, 3 + 1 = 4, even though no system uses layers 1 and
    // 2.
    EXPECT_EQ(count(), 4u);
}

TEST_F(VisualEffectAssetTest, TellsHowManyEffectsShareABatch)
{
    const auto capacity = [this](int32_t mode)
    {
        infos["m_InstancingMode"] = mode;
        Read();
        return asset.GetInstancingCapacity();
    };
    EXPECT_EQ(capacity(kVFXInstancingAutomatic), 2352u);
    // A large buffer for each effect lowers the automatic capacity, here from 2352 to 62.
    GameData::Field& buffer = infos["m_Buffers"].Append();
    buffer["size"] = 1000;
    buffer["stride"] = 16;
    EXPECT_EQ(capacity(kVFXInstancingAutomatic), 62u);
    // A custom capacity is taken as stored, though it is above the 62 of the automatic mode.
    EXPECT_EQ(capacity(kVFXInstancingCustomCapacity), 64u);
    EXPECT_EQ(capacity(kVFXInstancingDisabled), 1u);
    // An unknown mode is treated like disabled instancing: each effect has a batch to itself.
    EXPECT_EQ(capacity(7), 1u);
    // A reason against instancing outweighs the mode, so even a custom capacity becomes 1.
    infos["m_InstancingDisabledReason"] = 2;
    EXPECT_EQ(capacity(kVFXInstancingCustomCapacity), 1u);
}

TEST_F(VisualEffectAssetTest, EventsHaveAttributesOfItsFirstBuffer)
{
    // One record of two words, of which only the first has initial data. The default event
    // attributes must have both words, 7 and 0, as well as the layout to find them by name.
    GameData::Field& buffer = infos["m_CPUBuffers"].Append();
    buffer["capacity"] = 1;
    buffer["stride"] = 2;
    buffer["initialData"]["data"] = std::vector<uint32_t>{7}; // the rest is zero
    GameData::Field& attribute = buffer["layout"].Append();
    attribute["name"] = "size";
    attribute["type"] = int(kVFXValueUint32);
    Read();
    const VFXCPUBuffer& attributes = asset.GetDefaultEventAttribute();
    EXPECT_EQ(attributes.FindAttribute(FastPropertyName("size"))->type, kVFXValueUint32);
    EXPECT_EQ(attributes.GetWords(), (dynamic_array<uint32_t>{7, 0}));
}
