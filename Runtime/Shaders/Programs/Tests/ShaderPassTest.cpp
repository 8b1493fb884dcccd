/*
 * Stores small GLSL shaders as game data, loads them and draws with them on an offscreen device,
 * to see which variant runs and what it shows. Load reads and wakes the shader, Apply turns
 * keyword names into a set and applies the first pass with the fixture's two property sheets, and
 * Draw adds a clear, a triangle and the reading of one pixel. The cube test draws from a vertex
 * buffer instead, after setting matrices, light and material.
 */
#include "GameData/Shader.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/StoredObjects.h"

#include <thread>

namespace
{
using Pixel = OffscreenDevice::Pixel;

struct ShaderPassTest : testing::Test, ObjectSystem
{
    ShaderPassTest() { InitializeBuiltinTextures(); }
    ~ShaderPassTest()
    {
        DestroyAllObjects();
        Shader::ReleaseErrorRuntimeShader();
        ResetBuiltinTextures();
    }

    static Shader& Load(const GameData::StoredObject& stored)
    {
        Shader& shader = *MakeObject<Shader>();
        ReadStored(shader, stored);
        // This half of loading runs on another thread, and join waits for it, since AwakeFromLoad
        // must not start before it has ended.
        std::thread([&] { shader.AwakeFromLoadThreaded(); }).join(); // as files are loaded
        shader.AwakeFromLoad(kAwakeFromFile);
        return shader;
    }
    static ShaderPass& GetPass(Shader& shader) { return shader.GetRuntimeShader()->GetActiveSubShader().GetPass(0); }

    uint32_t Apply(Shader& shader, const char* keywords = "")
    {
        ShaderKeywordSet asked;
        asked.FromString(shader.GetKeywordSpace(), keywords);
        return GetPass(shader).ApplyPass(
            {.properties = material, .globalProperties = everybody, .keywords = asked, .shader = &shader});
    }

    /// What a triangle over the whole image shows.
    Pixel Draw(Shader& shader, const char* keywords)
    {
        // Opaque black is what stays when the pass can't be applied, so a failed draw can't be
        // taken for the red, green or blue that the tests expect.
        offscreen.device.Clear(kGfxClearAll, {0, 0, 0, 1}, 1, 0);
        if (Apply(shader, keywords) != ShaderPass::kCannotBeApplied)
            offscreen.device.DrawProcedural(kPrimitiveTriangles, 3, 1);
        return offscreen.GetPixel(5, 5);
    }

    OffscreenDevice offscreen{128, 128};
    ShaderPropertySheet material{kMemMaterial};
    GlobalShaderProperties everybody{kMemShader};
};

/// Fills the image with a colour.
std::string Fill(const std::string& color, const std::string& declarations = "")
{
    // gl_VertexID gives the corners (-1, -1), (-1, 3) and (3, -1), a triangle that covers the
    // whole square from -1 to 1 without a vertex buffer. The declarations go after the fragment
    // part's #version line, which GLSL wants first.
    return R"(#ifdef VERTEX
#version 150
void main() { gl_Position = vec4(gl_VertexID == 2 ? 3 : -1, gl_VertexID == 1 ? 3 : -1, 0, 1); }
#endif
#ifdef FRAGMENT
#version 150
)" + declarations +
           "out vec4 color;\nvoid main() { color = " + color + "; }\n#endif\n";
}

GameData::StoredObject MakeFilling(std::vector<GameData::ShaderVariant> variants)
{
    return GameData::Shader(
        {.name = "Fill", .passes = {{.name = "Main", .state = {{"culling", {0}}}, .variants = std::move(variants)}}});
}

TEST_F(ShaderPassTest, DrawsALitCube)
{
    const std::string code = R"(#ifdef VERTEX
#version 150
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec3 n;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    n = mat3(quarn_ObjectToWorld) * in_NORMAL0;
    uv = in_TEXCOORD0;
}
#endif
#ifdef FRAGMENT
#version 150
uniform sampler2D _MainTex;
uniform vec4 _Color, _WorldSpaceLightPos0, _LightColor0;
in vec3 n;
in vec2 uv;
out vec4 color;
void main()
{
    float shade = mod(floor(uv.x * 4) + floor(uv.y * 4), 2) * 0.3 + 0.7;
    color = texture(_MainTex, uv) * _Color;
    color.rgb *= _LightColor0.rgb * shade * max(dot(normalize(n), _WorldSpaceLightPos0.xyz), 0.0);
}
#endif
)";
    Shader& shader = Load(GameData::Shader(
        {.name = "Lit",
         .properties = {{.name = "_MainTex", .kind = GameData::ShaderProperty::Texture, .texture = "white"},
                        {.name = "_Color", .kind = GameData::ShaderProperty::Color, .value = {1, 1, 1, 1}}},
         .passes = {{.name = "Main", .tags = {{"LIGHTMODE", "ForwardBase"}}, .variants = {{{}, code}}}}}));
    ASSERT_TRUE(shader.IsSupported());

    // Each side from its lower left corner, clockwise for those who look at it.
    struct Vertex
    {
        Vector3f position;
        Vector3f normal;
        float uv[2];
    };
    std::vector<Vertex> vertices;
    const auto addSide = [&](const Vector3f& normal, const Vector3f& up)
    {
        // For the normal (0, 0, -1) and up (0, 1, 0) this gives (1, 0, 0). The corner x = 0, y = 0
        // then lies at (-0.5, -0.5, -0.5), the lower left for someone looking along z.
        const Vector3f right = Cross(normal, up);
        for (const auto& [x, y] :
             {std::pair(0, 0), std::pair(0, 1), std::pair(1, 1), std::pair(0, 0), std::pair(1, 1), std::pair(1, 0)})
            vertices.push_back(
                {(normal + right * float(2 * x - 1) + up * float(2 * y - 1)) * 0.5F, normal, {float(x), float(y)}});
    };
    // Three sides for each sign and six vertices for each side make 36. The sides along y need
    // another up, as the cross product of parallel vectors is zero.
    for (const float sign : {-1.0F, 1.0F})
    {
        addSide({0, 0, sign}, {0, 1, 0});
        addSide({sign, 0, 0}, {0, 1, 0});
        addSide({0, sign, 0}, {0, 0, 1});
    }
    GfxBuffer* const buffer = offscreen.device.CreateBuffer(
        {.size = vertices.size() * sizeof(Vertex), .stride = sizeof(Vertex), .target = kGfxBufferVertex});
    offscreen.device.UpdateBuffer(buffer, vertices.data(), 0);
    VertexChannelLayout layout = {};
    // The three channels share one stream in the order of Vertex's fields, so both have to change
    // together.
    BuildSingleStreamChannels(layout, 1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTexCoord0);

    Matrix4x4f matrix;
    matrix.SetPerspective(40, 1, 0.3F, 10);
    offscreen.device.SetProjectionMatrix(matrix);
    // The scale turns world z into view -z, and the translation puts the cube's centre 2.5 units
    // in front, within the projection's range from 0.3 to 10.
    matrix.SetTRS({0, 0, -2.5F}, EulerToQuaternion({0.6F, 0, 0}), {1, 1, -1}); // cameras look along z
    offscreen.device.SetViewMatrix(matrix);
    matrix.SetTRS({0, 0, 0}, EulerToQuaternion({0, 0.7F, 0}), {1, 1, 1});
    BuiltinShaderParams& builtin = offscreen.device.GetBuiltinParams();
    builtin.SetVector(kShaderVecWorldSpaceLightPos0, {0.4F, 0.8F, -0.45F, 0});
    builtin.SetVector(kShaderVecLightColor0, {1, 0.9F, 0.7F, 1});
    // The defaults bring in the white _MainTex. They also hold _Color, so the copy has to come
    // before the test's own colour or it would overwrite it.
    material.CopyPropertiesFrom(shader.GetRuntimeShader()->GetDefaultProperties());
    material.SetVector(FastPropertyName("_Color"), {0.5F, 0.8F, 1, 1});

    EXPECT_EQ(Apply(shader), 1U << kChannelPosition | 1U << kChannelNormal | 1U << kChannelTexCoord0);
    offscreen.device.SetWorldMatrix(matrix);
    const DrawBuffersRange range = {.vertexCount = uint32_t(vertices.size())};
    offscreen.device.DrawBuffersWithArgs(nullptr, 0, &buffer, nullptr, 1, &range, 1,
                                         offscreen.device.GetVertexDeclarationForLayout(layout));
    EXPECT_TRUE(offscreen.Shows("LitCube"));
    offscreen.device.DeleteBuffer(buffer);
}

TEST_F(ShaderPassTest, TheBestVariantThatWorksDraws)
{
    CapturedLog log;
    // For "B", the variant with A and B would need A too, so the one without keywords draws. For
    // "A B C", two matching keywords beat the single C.
    Shader& shader = Load(MakeFilling({{{}, Fill("vec4(1, 0, 0, 1)")},
                                       {{"A"}, Fill("vec4(0, 1, 0, 1)")},
                                       {{"A", "B"}, Fill("vec4(0, 0, 1, 1)")},
                                       {{"C"}, Fill("not GLSL")}}));
    EXPECT_EQ(Draw(shader, ""), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(Draw(shader, "B"), (Pixel{255, 0, 0, 255})) << "nobody wants more than there was asked for";
    EXPECT_EQ(Draw(shader, "A"), (Pixel{0, 255, 0, 255}));
    EXPECT_EQ(Draw(shader, "A B C"), (Pixel{0, 0, 255, 255}));
    // "C" asks for code that isn't GLSL, so the variant without keywords steps in. The second
    // round checks that this still holds once the failure has happened.
    for (int time = 0; time < 2; ++time)
        EXPECT_EQ(Draw(shader, "C"), (Pixel{255, 0, 0, 255})) << "the right one is broken";
    EXPECT_EQ(GetPass(shader).GetState().GetProgram(kShaderVertex)->GetVariants().size(), 3U);
    EXPECT_TRUE(shader.IsSupported());
}

TEST_F(ShaderPassTest, ProgramsLearnOfDynamicKeywordsAsNumbers)
{
    GameData::StoredObject stored = MakeFilling({{{"A", "B"}, Fill("vec4(A, B, 0, 1)", "uniform int A, B;\n")}});
    // Has to be set before Load, which reads the stored data. There is one byte for each of the
    // two keywords. The single variant then draws though just one of A and B is asked for, with 1
    // in that uniform and 0 in the other.
    stored["m_ParsedForm"]["m_KeywordFlags"] = std::string(2, char(2));
    Shader& shader = Load(stored);
    EXPECT_EQ(Draw(shader, "A"), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(Draw(shader, "B"), (Pixel{0, 255, 0, 255}));
}
} // namespace
