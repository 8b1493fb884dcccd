#include "Modules/VFX/Values/VFXExposedValues.h"

#include "GameData/VisualEffects.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Values/VFXPropertySheet.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
const FastPropertyName kRate("Rate"), kColor("Color"), kPicture("Picture"), kShape("Shape"), kFade("Fade");

/// An effect with a rate of 20, and four other values that its asset says nothing of.
struct VFXExposedValuesTest : testing::Test, ObjectSystem
{
    VFXExposedValuesTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        GameData::StoredObject stored = GameData::VisualEffectAsset("Lanterns");
        GameData::Field& infos = stored["m_Infos"];
        int place = 0;
        const auto expose = [&](FastPropertyName name, VFXValueType type)
        {
            GameData::Field& expression = infos["m_Expressions"]["m_Expressions"].Append();
            expression["op"] = int(kVFXExternalValue);
            expression["valueIndex"] = place;
            expression["data[3]"] = int(type);
            GameData::Field& mapping = infos["m_ExposedExpressions"].Append();
            mapping["nameId"] = name.GetName();
            mapping["index"] = int(infos["m_Expressions"]["m_Expressions"].Size()) - 1;
            place += int(GetVFXValueTypeSize(type));
        };
        expose(kRate, kVFXValueFloat);
        expose(kColor, kVFXValueFloat4);
        expose(kPicture, kVFXValueTexture2D);
        expose(kShape, kVFXValueMesh);
        expose(kFade, kVFXValueCurve);
        GameData::Field& rate = infos["m_PropertySheet"]["m_Float"]["m_Array"].Append();
        rate["m_ExpressionIndex"] = 0;
        rate["m_Value"] = 20;
        ReadStored(asset, stored);
        exposed.InitializeFromAsset(asset);
    }
    ~VFXExposedValuesTest() override { DestroyAllObjects(); }

    template <class T>
    static void Add(VFXField<VFXEntryExposed<T>>& field, FastPropertyName name, const T& value,
                    bool isOverridden = true)
    {
        VFXEntryExposed<T>& entry = field.entries.emplace_back();
        entry.name = name;
        entry.value = value;
        entry.isOverridden = isOverridden;
    }
    template <class T>
    T Get(FastPropertyName name)
    {
        return exposed.values.Get<T>(exposed.rows[exposed.FindIndex(name)].valueIndex);
    }
    int32_t GetObject(FastPropertyName name)
    {
        return exposed.values.GetObjectInstanceID(exposed.rows[exposed.FindIndex(name)].valueIndex);
    }

    CapturedLog log;
    VisualEffectAsset& asset = *MakeObject<VisualEffectAsset>();
    VFXExposedValues exposed;
    VFXPropertySheet sheet;
};
} // namespace

TEST_F(VFXExposedValuesTest, BeginWithThoseOfTheAsset)
{
    EXPECT_EQ(Get<float>(kRate), 20);
    EXPECT_EQ(Get<Vector4f>(kColor), Vector4f(0.10049019F, 0.10049019F, 0.10049019F, 0.10049019F));
    EXPECT_EQ(exposed.values.GetAnimationCurve(exposed.rows[4].valueIndex)->GetKeyCount(), 0u);
    EXPECT_EQ(exposed.FindIndex(FastPropertyName("Weight")), kVFXNoIndex);
    EXPECT_EQ(exposed.Find(kRate, kVFXValueInt32), nullptr);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXExposedValuesTest, TakeWhatSuitsThem)
{
    Texture2D& texture = *Texture2D::Create();
    Add(sheet.floats, kRate, 5.0F);
    Add(sheet.ints, kColor, 1);
    Add(sheet.objects, kPicture, PPtr<Object>(&texture));
    Add(sheet.objects, kShape, PPtr<Object>(&texture)); // no mesh
    exposed.ApplySheet(sheet);
    EXPECT_EQ(Get<float>(kRate), 5);
    EXPECT_TRUE(exposed.rows[0].isOverridden);
    EXPECT_FALSE(exposed.rows[1].isOverridden);
    EXPECT_EQ(GetObject(kPicture), texture.GetInstanceID());
    EXPECT_EQ(GetObject(kShape), 0);
    EXPECT_FALSE(exposed.rows[3].isOverridden);
}

TEST_F(VFXExposedValuesTest, AreKeptByTheSheetWhenSomebodyHasSetThem)
{
    Add(sheet.floats, FastPropertyName("OfAnotherAsset"), 1.0F);
    Add(sheet.floats, kRate, 5.0F);
    exposed.rows[4].isOverridden = true; // by a script
    sheet.CaptureValues(exposed);
    ASSERT_EQ(sheet.floats.entries.size(), 2u);
    EXPECT_EQ(sheet.floats.entries[1].value, 20);
    EXPECT_FALSE(sheet.floats.entries[1].isOverridden);
    EXPECT_TRUE(sheet.vectors4.entries.empty());
    ASSERT_EQ(sheet.curves.entries.size(), 1u);
    EXPECT_EQ(sheet.curves.entries[0].name, kFade);
    EXPECT_TRUE(sheet.curves.entries[0].isOverridden);
}
