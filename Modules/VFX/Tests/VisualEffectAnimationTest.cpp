#include "GameData/StoredEffect.h"
#include "Modules/VFX/Tests/EffectSystem.h"
#include "Modules/VFX/Values/VisualEffectAnimationBinding.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

using GameData::StoredEffect;

namespace
{
/// Drives single values, as a clip would.
struct VisualEffectAnimationTest : testing::Test, EffectSystem, AnimationModuleInterface
{
    VisualEffectAnimationTest()
    {
        SetAnimationModuleInterface(this);
        RegisterVFXAnimationBinding();
        const std::pair<const char*, VFXValueType> values[] = {
            {"Position", kVFXValueFloat3}, {"Count", kVFXValueInt32},        {"Total", kVFXValueUint32},
            {"On", kVFXValueBoolean},      {"Ramp", kVFXValueColorGradient}, {"Picture", kVFXValueTexture2D}};
        StoredEffect stored;
        for (const auto& [name, type] : values)
            StoredEffect::Map(stored.infos["m_ExposedExpressions"], name, stored.AddExpression(type));
        effect = &MakeEffect(MakeAsset(stored.stored));
    }
    ~VisualEffectAnimationTest() override { SetAnimationModuleInterface(nullptr); }

    void RegisterCustomBinding(const NativeTypeRecord&, uint32_t index, const AnimationBindingInterface& made) override
    {
        EXPECT_EQ(index, 38u);
        binding = &made;
    }

    const NativeTypeRecord* Bind(const char* attribute, BoundCurve& curve, bool isObject = false)
    {
        GenericBinding generic;
        curve.target = effect;
        return binding->GenerateBinding(attribute, isObject, generic)
                   ? binding->BindValue(*effect, generic, curve.propertyIndex)
                   : nullptr;
    }
    float Set(const char* attribute, float value)
    {
        BoundCurve curve;
        EXPECT_TRUE(Bind(attribute, curve)) << attribute;
        binding->SetFloatValue(curve, value);
        return binding->GetFloatValue(curve);
    }

    const AnimationBindingInterface* binding = nullptr;
    VisualEffect* effect;
};
} // namespace

TEST_F(VisualEffectAnimationTest, SetsValues)
{
    const struct
    {
        const char* attribute;
        float value, expected;
    } cases[] = {{"Vector3.Position.y", 2.5F, 2.5F},
                 {"float.Position.z", 3, 3},
                 {"int.Count", 2.5F, 3},
                 {"int.Count", -2.5F, -2},
                 {"uint.Total", 7.2F, 7},
                 {"bool.On", 0.0005F, 0},
                 {"bool.On", -0.002F, 1}};
    for (const auto& [attribute, value, expected] : cases)
        EXPECT_EQ(Set(attribute, value), expected) << attribute;
    EXPECT_EQ(effect->GetValueStore().Get<Vector2f>(1), Vector2f(2.5F, 3));
    EXPECT_TRUE(effect->GetExposedValues().rows[0].isOverridden);
    Set("uint.Total", 3e9F);
    EXPECT_EQ(effect->GetValueStore().Get<uint32_t>(effect->GetExposedValues().rows[2].valueIndex), 3000000000u);

    Texture2D& picture = *Texture2D::Create();
    BoundCurve curve;
    EXPECT_EQ(Bind("Object.Picture", curve, true), &Texture::GetClassType());
    binding->SetPPtrValue(curve, picture.GetInstanceID());
    EXPECT_EQ(binding->GetPPtrValue(curve), picture.GetInstanceID());
    EXPECT_EQ(binding->GetFloatValue(curve), 0);

    // As games have always had it, whoever binds a gradient has set it.
    EXPECT_FALSE(Bind("float.Ramp", curve));
    EXPECT_TRUE(effect->GetExposedValues().rows[4].isOverridden);
    for (const char* attribute : {"Object.Picture", "float.Picture", "float.Nothing", "Position"})
        EXPECT_FALSE(Bind(attribute, curve)) << attribute;

    GenericBinding generic;
    generic.attribute = 0xFFFFFFFF;
    EXPECT_FALSE(binding->BindValue(*effect, generic, curve.propertyIndex));
}

TEST_F(VisualEffectAnimationTest, KnowsWhereValuesAreStored)
{
    Set("Vector3.Position.y", 1);
    Set("int.Count", 1);
    WriteStored(*effect); // takes over the present values
    const std::pair<const char*, const char*> cases[] = {
        {"Vector3.Position.y", "m_PropertySheet.m_Vector3f.m_Array.Array.data[0].m_Value.y"},
        {"int.Count", "m_PropertySheet.m_Int.m_Array.Array.data[0].m_Value"}};
    for (const auto& [attribute, path] : cases)
    {
        BoundCurve curve;
        Bind(attribute, curve);
        EXPECT_STREQ(binding->AttributeToPropertyPath(curve).c_str(), path);
        EXPECT_STREQ(binding->PropertyPathToAttribute(*effect, path).c_str(), attribute);
    }
    for (const char* path :
         {"m_PropertySheet.m_Int.m_Array.Array.data[1].m_Value", "m_PropertySheet.m_Int.m_Array.Array.data[0", "m_X"})
        EXPECT_TRUE(binding->PropertyPathToAttribute(*effect, path).empty()) << path;
    EXPECT_STREQ(binding->PropertyPathToAttribute(*effect, "m_Enabled").c_str(), "m_Enabled");
}
