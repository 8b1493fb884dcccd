#include "Modules/VFX/Values/VFXEventAttribute.h"

#include "GameData/VisualEffects.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct VFXEventAttributeTest : testing::Test, ObjectSystem
{
    VFXEventAttributeTest()
    {
        GameData::StoredObject stored = GameData::VisualEffectAsset("Lanterns");
        GameData::Field& buffer = stored["m_Infos"]["m_CPUBuffers"].Append();
        buffer["capacity"] = 1;
        buffer["stride"] = 5;
        buffer["initialData"]["data"] = std::vector<uint32_t>{0, 0, 0, 0, 0xFFFFFF00};
        const auto add = [&](const char* name, VFXValueType type, uint32_t offset)
        {
            GameData::Field& attribute = buffer["layout"].Append();
            attribute["name"] = name;
            attribute["type"] = int(type);
            attribute["offset"]["element"] = offset;
        };
        add("spawnCount", kVFXValueFloat, 0);
        add("position", kVFXValueFloat3, 1);
        add("alive", kVFXValueBoolean, 4);
        ReadStored(asset, stored);
        attribute->InitFromAsset(asset);
    }
    ~VFXEventAttributeTest() override { attribute->Release(); }

    const FastPropertyName position{"position"}, alive{"alive"}, spawnCount{"spawnCount"};
    VisualEffectAsset& asset = *MakeObject<VisualEffectAsset>();
    VFXEventAttribute* attribute = NewWithLabel<VFXEventAttribute>(kMemDefault, kMemDefault);
};
} // namespace

TEST_F(VFXEventAttributeTest, HasValuesForTheirOwnTypeAlone)
{
    attribute->Set(position, Vector3f(1, 2, 3));
    attribute->Set(position, Vector4f(9, 9, 9, 9));
    EXPECT_EQ(attribute->Get<Vector3f>(position), Vector3f(1, 2, 3));
    EXPECT_EQ(attribute->Get<Vector4f>(position), Vector4f(0, 0, 0, 0));
    EXPECT_FALSE(attribute->Has<int32_t>(spawnCount));
    EXPECT_EQ(attribute->Get<Matrix4x4f>(FastPropertyName("missing")), Matrix4x4f::identity);
    attribute->Set(alive, true);
    EXPECT_EQ(attribute->GetWords()[4], 0xFFFFFF01);
    EXPECT_TRUE(attribute->Get<bool>(alive));
}

TEST_F(VFXEventAttributeTest, MayBelongToASpawnerForAWhile)
{
    VFXCPUBuffer batch;
    batch.Initialize(asset.GetEventAttributeDesc(), false, 3); // three effects
    SharedObjectRef<VFXEventAttribute> ofSpawner(NewWithLabel<VFXEventAttribute>(kMemDefault, kMemDefault));
    ofSpawner->Release();
    ofSpawner->Attach(batch, 2);
    ofSpawner->Set(spawnCount, 4.0F);
    EXPECT_EQ(std::bit_cast<float>(batch.GetWords()[10]), 4);

    attribute->CopyValuesFrom(*ofSpawner);
    EXPECT_EQ(attribute->Get<float>(spawnCount), 4);
    attribute->InitFromEventAttribute(*ofSpawner);
    ofSpawner->Detach(); // a script has kept it
    EXPECT_FALSE(ofSpawner->Has<float>(spawnCount));
    ofSpawner->CopyValuesFrom(*attribute);
    EXPECT_EQ(attribute->Get<float>(spawnCount), 4);
}
