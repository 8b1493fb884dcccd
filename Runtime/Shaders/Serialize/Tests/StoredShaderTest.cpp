#include "Runtime/Shaders/Serialize/SerializedShader.h"

#include "GameData/Shader.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/TestClass.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>

using GameData::Field;
using GameData::StoredObject;

TEST_CLASS(StoredShader, Shader, 5330)

namespace
{
using StoredShaderTest = struct : testing::Test, ObjectSystem
{
};

StoredObject MakeShader()
{
    const std::string text = "uniform vec4 _Color;\n";
    return GameData::Shader({.name = "Lamp",
                             .properties = {{.name = "_MainTex", .kind = GameData::ShaderProperty::Texture}},
                             .tags = {{"Shape", "Round"}, {"Size", "Large"}},
                             .passes = {{.name = "Main",
                                         .tags = {{"Mood", "Dark"}},
                                         .state = {{"culling", {2, "_Cull"}}},
                                         .variants = {{{}, text}, {{"GLOW", "FOG"}, text}}}},
                             .fallback = "Diffuse"});
}

/// How copies of it are written: without the programs.
StoredObject WithoutPrograms(StoredObject stored)
{
    for (const char* list : {"platforms", "offsets", "compressedLengths", "decompressedLengths", "stageCounts"})
        stored[list].Clear();
    stored["compressedBlob"] = "";
    stored["m_ShaderIsBaked"] = true;
    return stored;
}

std::string Reread(const StoredObject& stored, bool withTypeTree)
{
    auto* shader = MakeObject<StoredShader>();
    if (withTypeTree)
        ReadStoredWithTypeTree(*shader, stored, GameData::ByteOrder::Big);
    else
        ReadStored(*shader, stored);
    return WriteStored(*shader);
}

Field& FirstPass(StoredObject& shader)
{
    return shader["m_ParsedForm"]["m_SubShaders"][size_t(0)]["m_Passes"][size_t(0)];
}

/// In values and in the layouts of sequences.
void ChangeRecords(Field& field, std::string_view type, const std::function<void(Field&)>& change)
{
    for (Field& child : field.children)
        ChangeRecords(child, type, change);
    for (Field& element : field.elements)
        ChangeRecords(element, type, change);
    if (field.type == type)
        change(field);
}

/// For older layouts, which have other fields in its place.
void Replace(Field& record, std::string_view name, const std::vector<Field>& others)
{
    const auto place = std::find_if(record.children.begin(), record.children.end(),
                                    [name](const Field& child) { return child.name == name; });
    record.children.insert(record.children.erase(place), others.begin(), others.end());
}

Field Rename(Field field, std::string name)
{
    field.name = std::move(name);
    return field;
}

/// With a variant in the layout that has its parameters with it, which a copy of a shader keeps.
StoredObject MakeShaderWithParameters()
{
    StoredObject shader = MakeShader();
    Field& pass = FirstPass(shader);
    Field& variant = pass["progVertex"]["m_SubPrograms"].Append();
    variant["m_BlobIndex"] = 3;
    variant["m_KeywordIndices"] = std::vector<int>{0, 1};
    variant["m_ShaderHardwareTier"] = -1;
    variant["m_ShaderRequirements"] = 0xFF;
    Field& channel = variant["m_Channels"]["m_Channels"].Append();
    channel["source"] = 3;
    channel["target"] = 4;
    variant["m_Channels"]["m_SourceMap"] = 1 << 3;
    Field& color = variant["m_Parameters"]["m_VectorParams"].Append();
    color["m_Dim"] = 4;
    Field& buffer = variant["m_Parameters"]["m_ConstantBuffers"].Append();
    buffer["m_NameIndex"] = 1;
    buffer["m_MatrixParams"].Append()["m_NameIndex"] = 0;
    Field& names = pass["m_NameIndices"];
    for (const char* name : {"Globals", "_Color"})
        names.Append()["first"] = name;
    names[size_t(0)]["second"] = 1;
    return shader;
}
} // namespace

TEST_F(StoredShaderTest, IsReadAndWrittenAsItLies)
{
    const StoredObject stored = MakeShaderWithParameters();
    EXPECT_EQ(DescribeLayout(*MakeObject<StoredShader>()), DescribeLayout(stored));
    for (const bool withTypeTree : {false, true})
        EXPECT_EQ(Reread(stored, withTypeTree), StoredBytes(WithoutPrograms(stored)));

    StoredObject filled = stored;
    FillWithDistinctValues(filled);
    EXPECT_EQ(Reread(filled, false), Reread(filled, true));
}

TEST_F(StoredShaderTest, OldLayoutsAreConverted)
{
    const StoredObject present = MakeShaderWithParameters();
    const struct
    {
        const char* what;
        const char* type;
        std::function<void(Field&)> makeOld;
        std::function<void(Field& oldPass, Field& expectedPass)> setValues = [](Field&, Field&) {};
    } cases[] = {
        {"global and local keywords of variants", "SerializedSubProgram",
         [](Field& variant)
         {
             variant.version = 4;
             const Field indices = variant["m_KeywordIndices"];
             Replace(variant, indices.name,
                     {Rename(indices, "m_GlobalKeywordIndices"), Rename(indices, "m_LocalKeywordIndices")});
         },
         [](Field& old, Field&)
         {
             Field& variant = old["progVertex"]["m_SubPrograms"][size_t(0)];
             variant["m_GlobalKeywordIndices"] = std::vector<int>{0};
             variant["m_LocalKeywordIndices"] = std::vector<int>{1};
         }},
        {"parameters without a record of their own", "SerializedSubProgram",
         [](Field& variant)
         {
             variant.version = 2;
             Replace(variant, "m_Parameters", std::vector<Field>(variant["m_Parameters"].children));
         }},
        {"one keyword mask for a pass", "SerializedPass",
         [](Field& pass)
         {
             pass.version = 1;
             pass.children.push_back(pass["progVertex"]["m_SerializedKeywordStateMask"]);
         },
         [](Field&, Field& expected)
         {
             for (const char* program : {"progFragment", "progGeometry", "progHull", "progDomain", "progRayTracing"})
                 expected[program]["m_SerializedKeywordStateMask"] = std::vector<int>{0, 1};
         }},
        {"one blend state for all targets", "SerializedShaderState",
         [](Field& state)
         {
             state.version = 1;
             Replace(state, "rtBlend0", std::vector<Field>(state["rtBlend0"].children));
             for (int i = 1; i < 8; ++i)
                 Replace(state, "rtBlend" + std::to_string(i), {});
         },
         [](Field& old, Field& expected)
         {
             old["m_State"]["srcBlend"]["val"] = 5;
             expected["m_State"]["rtBlend0"]["srcBlend"]["val"] = 5;
         }},
        {"the tangent behind all other channels", "SerializedPass",
         [](Field& pass) { Replace(pass, "m_HasProceduralInstancingVariant", {}); },
         [](Field& old, Field& expected)
         {
             const auto set = [](Field& pass, int mask, int source, int target)
             {
                 Field& channels = pass["progVertex"]["m_SubPrograms"][size_t(0)]["m_Channels"];
                 channels["m_SourceMap"] = mask;
                 channels["m_Channels"][size_t(0)]["source"] = source;
                 channels["m_Channels"][size_t(0)]["target"] = target;
             };
             set(old, 1 << 7 | 1 << 2 | 1, 7, 2);
             set(expected, 1 << 2 | 1 << 3 | 1, 2, 1);
         }}};
    for (const auto& [what, type, makeOld, setValues] : cases)
    {
        StoredObject old = present, expected = present;
        for (Field& field : old.fields)
            ChangeRecords(field, type, makeOld);
        setValues(FirstPass(old), FirstPass(expected));
        EXPECT_EQ(Reread(old, true), StoredBytes(WithoutPrograms(expected))) << what;
    }
}

// --- Names and keywords ---

TEST(SerializedShaderTest, NumbersOfDamagedShadersLeadNowhere)
{
    SerializedShader shader;
    shader.m_KeywordNames = {core::string("A"), core::string("B"), core::string("A"), core::string("C")};
    shader.m_KeywordFlags = {SerializedShader::kKeywordNotOverridable, SerializedShader::kKeywordDynamic};
    SerializedPass& pass = shader.m_SubShaders.emplace_back().m_Passes.emplace_back();
    SerializedProgram& program = pass.m_Programs[kShaderVertex];
    program.m_PlayerSubPrograms.emplace_back().emplace_back().m_KeywordIndices = {2, 3, 4, 40000};

    LocalKeywordSpace space(kMemShader);
    shader.ResolveNamesAndKeywords(space);
    EXPECT_EQ(space.GetKeywordCount(), 3u);
    EXPECT_FALSE(space.GetOverridableKeywords().IsEnabled(0));
    EXPECT_TRUE(space.GetDynamicKeywords().IsEnabled(1));
    EXPECT_EQ(program.m_PlayerSubPrograms[0][0].m_Keywords.ToString(space, ShaderKeywordSet::kInSpaceOrder), "A C");
}

TEST(SerializedShaderTest, OldShadersNameTheirKeywordsLikeParameters)
{
    SerializedShader shader;
    shader.m_HasKeywordNames = false;
    SerializedPass& pass = shader.m_SubShaders.emplace_back().m_Passes.emplace_back();
    pass.m_NameIndices = {{"GLOW", 7}, {"LOCAL", 8}, {"_Color", 9}};
    SerializedProgram& program = pass.m_Programs[kShaderVertex];
    SerializedSubProgram& variant = program.m_SubPrograms.emplace_back();
    variant.m_KeywordIndices = {7, 8, 100};
    variant.m_GlobalKeywordIndexCount = 1;
    VectorParameter& color = variant.m_Parameters.m_VectorParams.emplace_back();
    color.m_NameIndex = 9;

    LocalKeywordSpace space(kMemShader);
    shader.ResolveNamesAndKeywords(space);
    EXPECT_EQ(color.m_Name, "_Color");
    EXPECT_EQ(variant.m_Keywords.ToString(space, ShaderKeywordSet::kSorted), "GLOW LOCAL");
    EXPECT_TRUE(space.GetOverridableKeywords().IsEnabled(space.Find("GLOW")));
    EXPECT_FALSE(space.GetOverridableKeywords().IsEnabled(space.Find("LOCAL")));
    EXPECT_EQ(program.m_KeywordStateMask.Count(), space.GetKeywordCount());
    EXPECT_EQ(variant.m_Keywords.GetBitCount(), space.GetKeywordCount());
}
