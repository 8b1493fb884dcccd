/*
 * Checks a property sheet against values known beforehand: numbers, arrays, textures with the
 * vectors that go with them, hashes, and colours in a linear project. The first test drives a
 * sheet with random calls, mirrors their effect in a plain map, and compares the sheet, a
 * flattened view and a copy with that map. The others set a few properties and read them back by
 * name. Several also read a captured log, because a sheet reports bad input as a message. Device
 * caps and the global sheet outlive a test, so the tests that change them reset them at the end.
 */
#include "Runtime/GfxDevice/ShaderPropertySheet.h"

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/TextureBindingInfo.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/GrabPassRecord.h"
#include "Runtime/Shaders/PropertySheetWithPendingArrays.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <vector>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
struct ShaderPropertySheetTest : testing::Test
{
    ShaderPropertySheetTest() { InitializeCleanupRecord::InitializeAll(); } // names get their numbers
};

// Reads a property as plain floats. The count is in elements, so an array of 3 vectors gives 12
// floats. It starts at 0, so a search that finds nothing and leaves it alone gives an empty list.
std::vector<float> GetFloats(const ShaderPropertySheet& sheet, FastPropertyName name, ShaderPropertyType type)
{
    uint32_t count = 0;
    const auto* values = static_cast<const float*>(sheet.Find(name, type, count));
    return std::vector<float>(values, values + count * (type == kShaderPropVector ? 4 : 1));
}

std::vector<float> GetVector(const ShaderPropertySheet& sheet, const char* name)
{
    return GetFloats(sheet, FastPropertyName(name), kShaderPropVector);
}

// The two vectors are what a sheet stores under the texture's name with "_TexelSize" and "_HDR"
// added.
TextureBindingInfo MakeInfo(uint32_t id, TextureDimension dimension)
{
    return {TextureID(id), dimension, 0, 0, Vector4f(0.5F, 0.25F, 2, 4), Vector4f(5, 1, 0, 1)};
}
} // namespace

TEST_F(ShaderPropertySheetTest, KeepsWhatIsSetInAnyOrder)
{
    CapturedLog log;
    // The fixed seed gives the same calls in each run, so a failing step can be reproduced.
    std::mt19937 random(1);
    // The key holds the type as well as the name, since one name can have a float, a vector and a
    // texture at the same time.
    std::map<std::pair<int, uint32_t>, std::vector<float>> expected;
    ShaderPropertySheet sheet(kMemShader);
    // The vectors of a texture are properties of their own and count as such, so the model needs
    // an entry for each.
    const auto setVectorBeside = [&](uint32_t texture, const char* suffix, std::vector<float> value)
    {
        const std::string name = FastPropertyName(texture).GetName() + std::string(suffix);
        expected[{kShaderPropVector, PropertyNameToID(name.c_str())}] = std::move(value);
    };

    // Few names for many steps, so that the same property is written again and again. The same
    // name may be drawn twice, which only makes the set smaller.
    std::vector<uint32_t> names;
    for (int i = 0; i < 30; ++i)
        names.push_back(PropertyNameToID(("_Random" + std::to_string(random() % 1000)).c_str()));
    for (int step = 0; step < 2000; ++step)
    {
        const uint32_t id = names[random() % names.size()];
        const FastPropertyName name(id);
        const float value = float(step);
        switch (random() % 5)
        {
        case 0:
            sheet.SetFloat(name, value);
            // A single float written to an array replaces the first element and keeps the length:
            // {3, 3, 3} becomes {9, 3, 3} at step 9. A new entry starts empty and gets one
            // element.
            expected[{kShaderPropFloat, id}].resize(std::max<size_t>(1, expected[{kShaderPropFloat, id}].size()));
            expected[{kShaderPropFloat, id}][0] = value;
            break;
        case 1:
        {
            std::vector<float>& array = expected[{kShaderPropFloat, id}];
            // The first write fixes the length at 1 to 4 elements. Later writes take between 1 and
            // that length, so none is too long and the log must stay empty.
            const bool isNew = array.empty();
            if (isNew)
                array.resize(1 + random() % 4);
            const std::vector<float> values(isNew ? array.size() : 1 + random() % array.size(), value);
            sheet.SetArray(name, kShaderPropFloat, values.data(), uint32_t(values.size()));
            // A shorter write replaces only the front of the array; the elements behind it keep
            // their older values.
            std::copy(values.begin(), values.end(), array.begin());
            break;
        }
        case 2:
            sheet.SetVector(name, Vector4f(value, 1, 2, 3));
            expected[{kShaderPropVector, id}] = {value, 1, 2, 3};
            break;
        case 3:
            // Only the first texture under a name brings the neutral scale and offset. A later one
            // must leave them as they were set, so this has to be asked before the texture's own
            // entry is made below.
            if (!expected.contains({kShaderPropTexture, id}))
                setVectorBeside(id, "_ST", {1, 1, 0, 0});
            // One is added so that step 0 does not give the ID 0.
            sheet.SetTextureFromInfo(name, MakeInfo(step + 1, kTexDim2D));
            setVectorBeside(id, "_TexelSize", {0.5F, 0.25F, 2, 4});
            setVectorBeside(id, "_HDR", {5, 1, 0, 1});
            expected[{kShaderPropTexture, id}] = {value + 1};
            break;
        case 4:
            // The model predicts scale and offset only for a name that already has a texture.
            if (!expected.contains({kShaderPropTexture, id}))
                break;
            sheet.SetTextureScaleOffset(name, Vector2f(value, 2), Vector2f(3, 4));
            setVectorBeside(id, "_ST", {value, 2, 3, 4});
            break;
        }
        // Compares at steps 0, 50, 100 and so on up to 1950, which makes 40 comparisons.
        if (step % 50 != 0)
            continue;

        // The view is attached to this memory, which therefore has to outlive it. Being declared
        // first, it is destroyed last.
        std::vector<uint8_t> memory(sheet.GetFlattenedSize());
        sheet.Flatten(memory.data());
        ShaderPropertySheet view(kMemTempAlloc);
        view.AttachFlattened(memory.data());
        ShaderPropertySheet copy(kMemShader);
        copy.CopyPropertiesFrom(view);
        for (const ShaderPropertySheet* each : {&sheet, &view, &copy})
        {
            // The loop below asks only for what is expected; the count catches properties that are
            // there in excess.
            EXPECT_EQ(each->GetPropertyCount(), expected.size());
            for (const auto& [key, values] : expected)
            {
                const auto type = ShaderPropertyType(key.first);
                const FastPropertyName expectedName(key.second);
                uint32_t count;
                if (type != kShaderPropTexture)
                    ASSERT_EQ(GetFloats(*each, expectedName, type), values) << expectedName.GetName();
                else
                    ASSERT_EQ(
                        static_cast<const TexturePropertyBinding*>(each->Find(expectedName, type, count))->textureID,
                        TextureID(values[0]));
            }
        }
    }
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(ShaderPropertySheetTest, ArraysKeepTheirLength)
{
    CapturedLog log;
    ShaderPropertySheet sheet(kMemShader);
    const FastPropertyName floats("_Floats"), vectors("_Vectors");
    const float numbers[4] = {1, 2, 3, 4};
    // The first call fixes the length at 2. The second offers {2, 3, 4}, of which only {2, 3}
    // fits.
    sheet.SetArray(floats, kShaderPropFloat, numbers, 2);
    sheet.SetArray(floats, kShaderPropFloat, numbers + 1, 3);
    EXPECT_THAT(log.TakeText(), HasSubstr("_Floats) exceeds previous array size (3 vs 2). Cap to previous size."));
    EXPECT_THAT(sheet.GetFloatArray(floats), ElementsAre(2, 3));
    // 0x100000 is 1048576, one more than an array may have. Without data the room is still made,
    // with 1048575 elements.
    sheet.SetArray(vectors, kShaderPropVector, nullptr, 0x100000);
    EXPECT_THAT(log.TakeText(), HasSubstr("exceeds maximum allowed array size (1048576). Cap to (1048575)."));
    EXPECT_EQ(sheet.GetVectorArray(vectors).size(), 0xFFFFFu);

    // Out of structures. A name that came without a value has no room yet.
    const struct
    {
        Vector4f vector;
        float number;
    } structures[3] = {{{1, 2, 3, 4}, 5}, {{6, 7, 8, 9}, 10}, {{0, 0, 0, 0}, 11}};
    const FastPropertyName colors("_Colors"), weights("_Weights");
    // Each entry gives a name, a type and the byte offset within a structure of 20 bytes: the
    // vector at 0, the number after it at 16.
    const ShaderPropertySheet::InterleavedArray arrays[] = {
        {weights, kShaderPropFloat, 16}, {colors, kShaderPropVector, 0}, {floats, kShaderPropFloat, 16}};
    // With no structures, the two names become known but get no elements.
    sheet.SetArraysInterleaved(std::span(arrays).first(2), nullptr, 20, 0);
    EXPECT_TRUE(sheet.HasProperty(weights));
    EXPECT_TRUE(sheet.GetFloatArray(weights).empty());
    sheet.SetFloat(weights, 7);
    EXPECT_THAT(sheet.GetFloatArray(weights), ElementsAre(7));
    EXPECT_THAT(sheet.GetFloatArray(floats), ElementsAre(2, 3));
    // Takes _Colors and _Floats. _Colors is still empty and accepts 3 elements. _Floats is fixed
    // at 2, and here an array that is too long is skipped as a whole, not capped as in SetArray.
    sheet.SetArraysInterleaved(std::span(arrays).subspan(1), structures, sizeof(structures[0]), 3);
    EXPECT_THAT(log.TakeText(), HasSubstr("_Floats) exceeds previous array size (3 vs 2). Skipping property."));
    EXPECT_THAT(sheet.GetVectorArray(colors),
                ElementsAre(structures[0].vector, structures[1].vector, structures[2].vector));
}

TEST_F(ShaderPropertySheetTest, RenderLoopsSetTheirArraysAtOnce)
{
    PropertySheetWithPendingArrays properties(kMemShader);
    const FastPropertyName positions("_Positions"), colors("_Colors");
    // The second round shows that the same names can be pending again after a commit, and that the
    // commit replaces the values of the first.
    for (const float value : {1.0F, 2.0F})
    {
        SCOPED_TRACE(value);
        // The call hands out room that the caller fills; the sheet is asked for the values after
        // the commit, which also empties the pending list.
        std::fill_n(properties.AddPendingArray(positions, 2), 2, Vector4f(value, 0, 0, 0));
        std::fill_n(properties.AddPendingArray(colors, 1), 1, Vector4f(0, value, 0, 0));
        EXPECT_EQ(properties.FindPendingArray(positions)[1].x, value);
        properties.CommitPendingArrays();
        EXPECT_TRUE(properties.FindPendingArray(positions).empty());
        EXPECT_EQ(properties.sheet.GetVectorArray(positions)[1], Vector4f(value, 0, 0, 0));
        EXPECT_THAT(properties.sheet.GetVectorArray(colors), ElementsAre(Vector4f(0, value, 0, 0)));
    }

    GrabPassRecordMap records(kMemShader);
    EXPECT_EQ(records.Find(colors), nullptr);
    GrabPassRecord& record = records.FindOrAdd(colors);
    // Adding another record must not move the first one, or the reference taken above would
    // dangle.
    records.FindOrAdd(positions);
    EXPECT_EQ(records.Find(colors), &record);
}

TEST_F(ShaderPropertySheetTest, HashesDependOnTheValuesAlone)
{
    ShaderPropertySheet sheets[2] = {ShaderPropertySheet(kMemShader), ShaderPropertySheet(kMemShader)};
    const FastPropertyName first("_First"), second("_Second");
    sheets[0].SetFloat(first, 1);
    sheets[0].SetVector(second, Vector4f(1, 2, 3, 4));
    sheets[1].SetVector(second, Vector4f(0, 0, 0, 0));
    sheets[1].SetFloat(first, 1);
    // Hashes are computed on request, so both sheets are brought up to date before they are
    // compared. The pair says whether the layouts are equal, then whether the values are.
    const auto compare = [&]
    {
        sheets[0].ComputeHashes();
        sheets[1].ComputeHashes();
        return std::pair(sheets[0].GetLayoutHash() == sheets[1].GetLayoutHash(),
                         sheets[0].GetValueHash() == sheets[1].GetValueHash());
    };
    // Names and types agree though they were set in opposite order; only the vector of _Second
    // differs.
    EXPECT_EQ(compare(), std::pair(true, false));
    sheets[1].SetVector(second, Vector4f(1, 2, 3, 4));
    EXPECT_EQ(compare(), std::pair(true, true));
    // An int under _First changes the layout, and with it both comparisons fail, even though the
    // number is 0.
    sheets[0].SetInt(first, 0);
    EXPECT_EQ(compare(), std::pair(false, false));
    sheets[0].Clear();
    sheets[0].ComputeHashes();
    EXPECT_EQ(sheets[0].GetValueHash(), 0u);
}

TEST_F(ShaderPropertySheetTest, WarnsOfConstantBuffersThatTheDeviceCannotBind)
{
    CapturedLog log;
    GraphicsCaps& caps = GetGraphicsCaps();
    const FastPropertyName name("Buffer");
    // An alignment of 0 allows offset 0 only. With 256, offset 100 is turned down and offset 256
    // is accepted.
    const struct
    {
        bool supported;
        uint32_t alignment, offset;
        const char* warning;
    } cases[] = {{false, 256, 0, "does not support constant buffers."},
                 {true, 0, 16, "does not support binding constant buffers with non-zero offset."},
                 {true, 256, 100, "The offset must be a multiple of"},
                 {true, 256, 256, ""},
                 {true, 0, 0, ""}};
    for (const auto& each : cases)
    {
        caps.m_HasSetConstantBuffer = each.supported;
        caps.m_MinConstantBufferOffsetAlignment = each.alignment;
        ShaderPropertySheet sheet(kMemShader);
        sheet.SetConstantBuffer(name, {GfxBufferID(1), each.offset, 64});
        EXPECT_THAT(log.TakeText(), HasSubstr(each.warning));
        // A buffer that is turned down must not stay in the sheet.
        EXPECT_EQ(sheet.HasProperty(name), each.warning[0] == '\0');
    }
    // The caps are global; without this, later tests would run with those of the last case.
    caps = GraphicsCaps();
}

namespace
{
// Makes the active colour space linear before the test body runs, which is what lets the sheets
// convert the colours they are given.
struct LinearProject : testing::Test, ObjectSystem
{
    LinearProject()
    {
        auto* settings = MakeObject<PlayerSettings>();
        settings->m_ActiveColorSpace = kLinearColorSpace;
        SetManagerPtrInContext(kPlayerSettings, settings);
    }
    ShaderPropertySheet sheet{kMemShader};
};
using ShaderPropertyColorTest = LinearProject;
} // namespace

TEST_F(ShaderPropertyColorTest, ColorsAreKeptLinear)
{
    const FastPropertyName gray("_Gray"), color("_Tint"), plain("_Plain");
    // Pairs of what is set and what is stored, along the sRGB curve. 0.04 lies on its straight
    // part: 0.04 / 12.92 = 0.0030959752. 0.5 gives ((0.5 + 0.055) / 1.055) ^ 2.4 = 0.21404114.
    // Above 1 a plain power is used: 2 ^ 2.2 = 4.5947938.
    for (const auto& [set, stored] :
         std::map<float, float>{{0.5F, 0.21404114F}, {1, 1}, {0.04F, 0.0030959752F}, {2, 4.5947938F}})
    {
        sheet.SetFloat(gray, set, kShaderPropColor);
        EXPECT_FLOAT_EQ(sheet.GetFloatArray(gray)[0], stored);
        // The array holds the stored number, while GetFloat on the found property converts it back
        // to what was set.
        EXPECT_NEAR(sheet.FindProperty(gray, kShaderPropFloat).GetFloat(), set, 1e-5F);
    }
    sheet.SetFloat(gray, 0.5F); // still a colour
    EXPECT_FLOAT_EQ(sheet.GetFloatArray(gray)[0], 0.21404114F);

    // Alpha is not a colour and stays 0.5, while the same number in red becomes 0.21404114.
    sheet.SetVector(color, Vector4f(0.5F, 1, 0, 0.5F), kShaderPropColor);
    EXPECT_THAT(GetVector(sheet, "_Tint"), testing::Pointwise(testing::FloatEq(), {0.21404114F, 1.0F, 0.0F, 0.5F}));
    EXPECT_NEAR(sheet.GetColor(color).r, 0.5F, 1e-5F);
    // The last argument fills the other components only if the property is missing. _Tint exists,
    // so the nines are not used and the new green is converted. _Plain is new, takes 1, 2, 3 from
    // it, and as no colour keeps 0.5.
    sheet.SetVectorComponent(color, 1, 0.5F, Vector4f(9, 9, 9, 9));
    sheet.SetVectorComponent(plain, 3, 0.5F, Vector4f(1, 2, 3, 4));
    EXPECT_FLOAT_EQ(sheet.GetVectorArray(color)[0].y, 0.21404114F);
    EXPECT_THAT(GetVector(sheet, "_Plain"), ElementsAre(1, 2, 3, 0.5F));

    // Halfway from there to white: in light, not in numbers.
    ShaderPropertySheet white(kMemShader), mixed(kMemShader);
    white.SetVector(color, Vector4f(1, 1, 1, 1), kShaderPropColor);
    white.SetVector(FastPropertyName("_Ignored"), Vector4f(1, 1, 1, 1));
    // The first sheet decides which properties there are, so _Ignored is left out. _Plain is
    // missing in the second and is blended with zero: (1, 2, 3, 0.5) becomes (0.5, 1, 1.5, 0.25).
    mixed.LerpProperties(sheet, white, 0.5F);
    EXPECT_EQ(mixed.GetPropertyCount(), 3u);
    EXPECT_NEAR(mixed.GetVectorArray(color)[0].x, (0.21404114F + 1) / 2, 1e-5F);
    EXPECT_NEAR(mixed.GetVectorArray(color)[0].w, 0.75F, 1e-5F);
    EXPECT_THAT(GetVector(mixed, "_Plain"), ElementsAre(0.5F, 1, 1.5F, 0.25F));

    // What is copied is not converted twice.
    mixed.CopyProperty(sheet, color, kShaderPropVector);
    EXPECT_EQ(GetVector(mixed, "_Tint"), GetVector(sheet, "_Tint"));
}

TEST_F(ShaderPropertyColorTest, TexturesBringTheirVectors)
{
    CapturedLog log;
    const FastPropertyName name("_MainTex");
    auto* texture = MakeObject<Texture2D>();
    sheet.SetTextureObject(name, texture);
    // The texture brings two vectors of its own, marked as companions; _MainTex_HDR is one of
    // them.
    EXPECT_EQ(sheet.GetPropertyCount(kShaderPropVector), 2u);
    EXPECT_TRUE(sheet.GetProperty(0, kShaderPropVector).isCompanion);
    EXPECT_THAT(GetVector(sheet, "_MainTex_HDR"), ElementsAre(1, 1, 0, 0));

    // Values next to neutral are snapped in pairs: scale to (1, 1) only if both parts are close to
    // 1, offset to (0, 0) only if both are close to 0. In the first row the offset keeps its tiny
    // x because y is 0.3; in the second the scale keeps 1.0000005 because y is 2.
    const struct
    {
        Vector4f set, kept;
    } cases[] = {{{1.0000005F, 1, 0.0000005F, 0.3F}, {1, 1, 0.0000005F, 0.3F}},
                 {{1.0000005F, 2, 0.0000005F, -0.0000005F}, {1.0000005F, 2, 0, 0}}};
    for (const auto& [set, kept] : cases)
    {
        sheet.SetTextureScaleOffset(name, Vector2f(set.x, set.y), Vector2f(set.z, set.w));
        EXPECT_EQ(sheet.GetVectorArray(FastPropertyName("_MainTex_ST"))[0], kept);
    }
    sheet.SetTextureScaleOffsetComponent(name, 3, 5);
    EXPECT_EQ(GetVector(sheet, "_MainTex_ST")[3], 5);

    ShaderPropertySheet other(kMemShader);
    other.CopyTextureFrom(name, sheet);
    EXPECT_EQ(GetVector(other, "_MainTex_ST"), GetVector(sheet, "_MainTex_ST"));
    // A bare ID brings no vectors, so the three copied with _MainTex remain the only ones.
    other.SetTextureBinding(FastPropertyName("_Alone"), TextureID(5), kTexDim3D);
    EXPECT_EQ(other.GetPropertyCount(kShaderPropVector), 3u);
    other.ClearTextureID(TextureID(5));
    EXPECT_EQ(other.GetTexture(FastPropertyName("_Alone")), nullptr);

    // As a shader declares it.
    ShaderPropertySheet declared(kMemShader);
    SerializedTextureProperty declaration;
    declaration.m_DefaultName = "white";
    declaration.m_TexDim = kTexDim2D;
    declared.AddTextureFromDeclaration(name, &declaration);
    declared.SetTexture(name, nullptr);
    EXPECT_EQ(log.TakeText(), "");
    // The mismatch is reported, yet the texture is stored: a search for 3D below finds ID 7.
    declared.SetTextureFromInfo(name, MakeInfo(7, kTexDim3D));
    EXPECT_THAT(log.TakeText(),
                HasSubstr("Error assigning 3D texture to 2D texture property '_MainTex': Dimensions must match"));

    BuiltinShaderParams builtin;
    builtin.texEnvs[FastPropertyName("white").GetBuiltinIndex()] = {TextureID(9), kTexDim2D};
    // Looks for a texture of the wanted dimension: first the one that is set, then the declared
    // default among the built-in ones. For 2D the 3D texture does not fit and "white" with ID 9
    // steps in; for a cube neither fits.
    const auto find = [&](TextureDimension dimension) {
        return PropertyValueSources{nullptr, &declared, &builtin}.FindTexture(name, dimension).textureID;
    };
    EXPECT_EQ(find(kTexDim3D), TextureID(7));
    EXPECT_EQ(find(kTexDim2D), TextureID(9));
    EXPECT_EQ(find(kTexDimCube), kNoTextureID);
    EXPECT_EQ(FindMaterialTextureValue(declared, name, kTexDim2D, builtin)->textureID, TextureID(9));
    EXPECT_EQ(FindMaterialTextureValue(declared, name, kTexDimCube, builtin), nullptr);
    // This sheet has no declaration for the name, so its texture is returned whatever dimension is
    // asked for.
    EXPECT_EQ(FindMaterialTextureValue(sheet, name, kTexDimCube, builtin)->textureID, texture->GetTextureID());
    other.SetTexture(name, nullptr);
    // Copying an empty texture over a declared one clears the binding but not the default name, so
    // "white" is still found.
    declared.CopyTextureFrom(name, other);
    EXPECT_EQ(find(kTexDim2D), TextureID(9)) << "what is declared stays";

    EXPECT_EQ(ComputeTextureValueHash(nullptr), 0u);
    const uint32_t hash = ComputeTextureValueHash(texture);
    texture->SetUsageMode(1);
    EXPECT_NE(ComputeTextureValueHash(texture), hash);

    // Nobody draws with a texture that is gone.
    ShaderPropertySheet& global = GetGlobalShaderProperties().sheet;
    global.SetTexture(name, texture);
    texture->AddRef();
    // Drops the last reference. The pointer must not be used from here on; only the global sheet's
    // binding is looked at.
    texture->Release();
    EXPECT_EQ(static_cast<const TexturePropertyBinding*>(global.FindProperty(name, kShaderPropTexture).data)->textureID,
              kNoTextureID);
    // The global sheet is shared with other tests and must not keep this name.
    global.Clear();
}
