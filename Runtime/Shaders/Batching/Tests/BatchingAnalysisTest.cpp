/*
 * Checks the batching analysis by building small shaders from text and comparing the reason, the
 * layouts and the packed bytes that come out. Most tests go through the fixture, which wraps
 * declarations in a complete shader and reads the result of its first subshader. Expected offsets
 * follow from the std140 rules for the blocks in the text. One test damages the stored parameters
 * and runs the analysis again by hand, and the last one tries the layout table on its own, without
 * a shader.
 */
#include "GameData/ShaderSource.h"
#include "Runtime/Shaders/Batching/ConstantBufferLayoutTable.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/Programs/ShaderSubProgram.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"

#include <algorithm>
#include <cstring>

namespace
{
// Make() and Analyze() are static, so tests can call them from lambdas that capture nothing.
struct BatchingAnalysisTest : testing::Test, RenderingSystem
{
    /// A shader whose fragment stage is empty.
    static Shader& Make(const std::string& declarations, const std::string& passes = "#pragma pass\n")
    {
        // Gives each shader a name of its own: Test1, Test2 and so on.
        static int s_Count;
        return AddShader(GameData::ReadShaderSource(
            "#pragma shader Test" + std::to_string(++s_Count) + "\n" +
            "#pragma property _Color color 1 1 1 1\n#pragma property _Cutoff float 0.5\n"
            "#pragma property _Count int -3\n"
            "#pragma property _MainTex texture white\n" +
            passes + declarations +
            "\n#pragma vertex\nvoid main() {}\n#pragma fragment\nout vec4 color;\nvoid main() { color = vec4(1); }\n"));
    }
    static const SubShaderBatching& Analyze(const std::string& declarations,
                                            const std::string& passes = "#pragma pass\n")
    {
        return Make(declarations, passes).GetRuntimeShader()->GetSubShader(0).GetBatching();
    }
};

std::string Block(const char* name, const char* members)
{
    return std::string("layout(std140) uniform ") + name + "\n{\n" + members + "\n};\n";
}
} // namespace

TEST_F(BatchingAnalysisTest, TellsWhatIsWrong)
{
    const std::string matrices = "mat4 quarn_ObjectToWorld;\nmat4 quarn_WorldToObject;\n";
    // An empty property goes with a shader that is fine. Two overlaps need arithmetic.
    // quarn_LODFade comes after two matrices in its group, at 128, so placing it at 0 puts the
    // start of the group at -128. quarn_LightmapST at 0 claims 32 bytes for its group of two
    // vectors, and quarn_RenderingLayer at 16 lies within them. In the last case an integer
    // property is a float in the buffer, which is allowed.
    const struct
    {
        std::string declarations;
        BatchingProblem problem;
        const char* property;
    } cases[] = {
        {Block("QuarnPerDraw", (matrices + "vec4 quarn_LODFade, quarn_WorldTransformParams;").c_str()) +
             Block("QuarnPerMaterial", "vec4 _Color;"),
         kBatchingFine, ""},
        {"uniform mat4 quarn_ObjectToWorld;", kBuiltinInOtherBuffer, "quarn_ObjectToWorld"},
        {"uniform vec4 quarn_SHAr;", kBuiltinInOtherBuffer, "quarn_SHAr"},
        {"uniform vec4 _Color;", kMaterialPropertyInOtherBuffer, "_Color"},
        {Block("Other", "vec4 quarn_LODFade;"), kBuiltinInOtherBuffer, "quarn_LODFade"},
        {Block("QuarnPerDraw", "vec2 quarn_SHAr;"), kBuiltinNotFourWide, "quarn_SHAr"},
        {Block("QuarnPerDraw", "vec4 _Time;"), kBuiltinNotSupported, "_Time"},
        // Its group would begin before the buffer.
        {Block("QuarnPerDraw", "vec4 quarn_LODFade;"), kBuiltinOverlaps, "QuarnPerDraw"},
        // The groups are whole, even if the shader leaves something out.
        {Block("QuarnPerDraw", "vec4 quarn_LightmapST;\nvec4 quarn_RenderingLayer;"), kBuiltinOverlaps, "QuarnPerDraw"},
        {Block("QuarnPerMaterial", "vec4 _Colour;"), kMaterialPropertyNotDeclared, "_Colour"},
        {Block("QuarnPerMaterial", "float _Color;"), kMaterialPropertyTypeDiffers, "_Color"},
        {Block("QuarnPerMaterial", "float _Count;\nvec4 _MainTex_ST;\nvec4 _PassValue;"), kBatchingFine, ""},
    };
    for (const auto& test : cases)
    {
        const SubShaderBatching& result = Analyze(test.declarations);
        EXPECT_EQ(result.problem, test.problem) << test.declarations;
        EXPECT_EQ(result.property, test.property) << test.declarations;
    }
    EXPECT_EQ(Analyze("", "#pragma grab _Behind\n#pragma pass\n").problem, kHasGrabPass);
    // The count is the first number behind the real reasons, so this tests the edge of the message
    // table.
    EXPECT_STREQ(GetBatcherCompatibilityMessage(kBatchingProblemCount), "Unknown compatibility code");
}

TEST_F(BatchingAnalysisTest, ProgramsMustAgree)
{
    // Builds two passes. The second argument goes into the earlier one, which is complete with
    // both stages; the first argument ends up in the later one, which Make() finishes.
    const auto analyze = [](const std::string& first, const std::string& second)
    {
        return Analyze(first, "#pragma keywords _ OTHER\n#pragma pass\n" + second +
                                  "#pragma vertex\nvoid main() {}\n#pragma fragment\nout vec4 color;\nvoid main() { "
                                  "color = vec4(1); }\n#pragma pass\n")
            .problem;
    };
    // 16 bytes for the vector and 4 for the float, which std140 rounds up to 32.
    const std::string color = Block("QuarnPerMaterial", "vec4 _Color;\nfloat _Cutoff;");
    EXPECT_EQ(analyze(color, color), kBatchingFine);
    // 16 bytes against 32.
    EXPECT_EQ(analyze(color, Block("QuarnPerMaterial", "vec4 _Color;")), kMaterialBufferSizeDiffers);
    // Both buffers have 32 bytes, so the sizes agree and the swapped places alone give the reason.
    EXPECT_EQ(analyze(color, Block("QuarnPerMaterial", "float _Cutoff;\nvec4 _Color;")), kMaterialLayoutDiffers);
    // Again 32 bytes, but _Cutoff moves from 16 to 20, which the other program leaves unused. A
    // property must keep its place even when nothing is in the way.
    EXPECT_EQ(analyze(color, Block("QuarnPerMaterial", "vec4 _PassValue;\nfloat _Count, _Cutoff;")),
              kMaterialLayoutDiffers)
        << "in a place that is free";
    EXPECT_EQ(analyze(Block("QuarnPerDraw", "vec4 quarn_RenderingLayer;"),
                      Block("QuarnPerDraw", "vec4 quarn_RenderingLayer;\nvec4 quarn_SHAr;")),
              kBuiltinBufferSizeDiffers);
}

/// Some devices go by what is stored with the programs.
TEST_F(BatchingAnalysisTest, DamagedParametersNeverReachBeyondBuffers)
{
    using Parameters = GpuProgramParameters;
    // A multiple of 16, so that no alignment rule strikes first, and so close to the limit that
    // adding one vector of 16 bytes exceeds INT32_MAX.
    constexpr int32_t kFar = 0x7FFFFFF0;
    enum Buffer
    {
        kObject,
        kMaterial
    };
    const struct
    {
        void (*damage)(Parameters::ConstantBufferParameter& buffer);
        Buffer buffer;
        BatchingProblem problem;
    } cases[] = {
        {[](auto& buffer) { buffer.size = kFar; }, kObject, kBuiltinBufferSizeDiffers},
        {[](auto& buffer) { buffer.size = kFar; }, kMaterial, kMaterialBufferSizeDiffers},
        {[](auto& buffer) { buffer.values.values[0].index = kFar; }, kObject, kBuiltinOutOfBuffer},
        {[](auto& buffer) { buffer.values.values[0].index = kFar; }, kMaterial, kMaterialLayoutDiffers},
        {[](auto& buffer) { buffer.values.values[0].cols = 255; }, kMaterial, kMaterialPropertyTypeDiffers},
    };
    for (const auto& test : cases)
    {
        // Each case needs a new shader, since the damage stays in its parameters.
        Shader& shader =
            Make(Block("QuarnPerDraw", "vec4 quarn_RenderingLayer;") + Block("QuarnPerMaterial", "vec4 _Color;"));
        const SubShader& subShader = shader.GetRuntimeShader()->GetSubShader(0);
        const ShaderProgram& program = *subShader.GetPass(0).GetState().GetProgram(kShaderVertex);
        // Programs hand out their parameters as const; the test writes to them on purpose, in the
        // first variant of the vertex program.
        auto& parameters = const_cast<Parameters&>(*program.GetVariants()[0]->GetParameters());
        const FastPropertyName name(test.buffer == kObject ? "QuarnPerDraw" : "QuarnPerMaterial");
        test.damage(*std::ranges::find(parameters.m_ConstantBuffers, name, &Parameters::ConstantBufferParameter::name));
        ShaderBatching result;
        // Making the shader has already analyzed it while it was intact. This second run sees the
        // damage and updates the subshader, which is why the reason is read from there and not
        // from the local result.
        AnalyzeShaderBatching(shader, result);
        EXPECT_EQ(subShader.GetBatching().problem, test.problem);
        // Holds for rejected layouts as well: a value that is kept must end within the buffer. The
        // sum has 64 bits so that it can't wrap for an index like kFar.
        for (const MaterialBufferMember& value : result.values)
            EXPECT_LE(value.place.index + int64_t(value.GetSize()), result.materialBufferSize);
    }
}

TEST_F(BatchingAnalysisTest, KnowsWherePropertiesLie)
{
    // In std140 the transforms take 64 + 64 + 16 + 16 = 160 bytes, and the lights follow with 16 +
    // 2 * 16 = 48, which makes 208 for the whole buffer.
    Shader& shader = Make(Block("QuarnPerDraw", "mat4 quarn_ObjectToWorld;\nmat4 quarn_WorldToObject;\n"
                                                "vec4 quarn_LODFade;\nvec4 quarn_WorldTransformParams;\n"
                                                "vec4 quarn_LightData;\nvec4 quarn_LightIndices0[2];") +
                          Block("QuarnPerMaterial", "float _Cutoff;\nfloat _Count;\nvec4 _Color;") +
                          "uniform sampler2D _MainTex, quarn_Lightmap;\n");
    const PerDrawLayout& layout = shader.GetRuntimeShader()->GetSubShader(0).GetBatching().perDraw;
    EXPECT_EQ(layout.GetGroupMask(), 1U << kPerDrawTransform | 1U << kPerDrawLights);
    EXPECT_EQ(layout.groups[kPerDrawLights].offset, 160);
    EXPECT_EQ(layout.GetRequiredSize(1 << kPerDrawTransform), 160U);
    EXPECT_EQ(layout.GetRequiredSize(layout.GetGroupMask()), uint32_t(layout.size));

    const ShaderBatching& batching = shader.GetBatching();
    // quarn_Lightmap is missing on purpose: it is no property of the material.
    ASSERT_EQ(batching.textures.size(), 1U);
    EXPECT_EQ(batching.textures[0].name, FastPropertyName("_MainTex"));
    // The floats lie at 0 and 4, and _Color moves up to 16. The check must stop the test on
    // failure, because the array below has room for just these 32 bytes.
    ASSERT_EQ(batching.materialBufferSize, 32);
    Material& material = *Material::CreateMaterial(shader, 0);
    material.SetFloat(FastPropertyName("_Cutoff"), 0.25F);
    material.SetVector(FastPropertyName("_Color"), {1, 2, 3, 4});
    float values[8];
    PackMaterialValues(batching, material.GetProperties(), reinterpret_cast<uint8_t*>(values));
    // _Count was never set, so its default of -3 arrives, converted from integer to float. The two
    // zeros are the gap before _Color; as the array starts uninitialized, they show that packing
    // clears it.
    const float expected[] = {0.25F, -3, 0, 0, 1, 2, 3, 4};
    EXPECT_EQ(memcmp(values, expected, sizeof(values)), 0);
}

TEST_F(BatchingAnalysisTest, FindsOutWhatShadersAskOfInstances)
{
    Shader& shader =
        Make(Block("QuarnWELDInstancing_MaterialPropertyMetadata",
                   "int quarn_WELDInstancingF16_Metadata_Color;\nint quarn_WELDInstancingH4_Metadata_Cut;\n"
                   "int quarn_WELDInstancingF0_Metadata_Main;"));
    EXPECT_NE(log.TakeText().find("quarn_WELDInstancingF0_Metadata_Main\" does not match"), std::string::npos);
    const InstancingMetadata::Layout layout = shader.GetBatching().metadata.GetLayout();
    // Three integers take 12 bytes, rounded up to 16. The refused constant still takes its room in
    // the buffer.
    EXPECT_EQ(layout.bufferSizes[InstancingMetadata::kMaterialProperties], 16);
    EXPECT_EQ(layout.bufferSizes[InstancingMetadata::kUserProperties], 0);
    ASSERT_EQ(layout.constants.size(), 2U);
    // The order of the properties isn't taken for granted. The bool then serves as an index: if
    // _Color is at 0, _Cut is at 1, and the other way round.
    const bool isColorFirst = layout.constants[0].property == FastPropertyName("_Color");
    const InstancingMetadataRecord& cut = layout.constants[isColorFirst];
    EXPECT_EQ(cut.property, FastPropertyName("_Cut"));
    EXPECT_EQ(cut.elementType, InstancingMetadata::kHalf);
    EXPECT_EQ(cut.elementCount, 4);
    // The second integer of the block, hence 4.
    EXPECT_EQ(cut.offset, 4);
}

// The calls build on each other, so their order matters. A refused property leaves no trace: the
// second one fails at 14, where it would cut into the first one's 0 to 16, and can still be placed
// at 16 afterwards. Later, 28 + 8 = 36 would pass the end at 32.
TEST(ConstantBufferLayoutTableTest, PropertiesKeepTheirPlaces)
{
    const FastPropertyName first(1), second(2);
    ConstantBufferLayoutTable table;
    EXPECT_FALSE(table.AddProperty({first, 0, 4}));
    EXPECT_FALSE(table.Init(0));
    EXPECT_TRUE(table.Init(32));
    EXPECT_FALSE(table.Init(16));
    EXPECT_TRUE(table.AddProperty({first, 0, 16}));
    EXPECT_TRUE(table.AddProperty({first, 0, 16}));
    EXPECT_FALSE(table.AddProperty({first, 0, 12}));
    EXPECT_FALSE(table.AddProperty({second, 14, 4}));
    EXPECT_TRUE(table.AddProperty({second, 16, 16}));
    EXPECT_FALSE(table.AddProperty({second, 28, 8}));
    EXPECT_FALSE(table.AddProperty({second, -16, 16})); // out of damaged data
}
