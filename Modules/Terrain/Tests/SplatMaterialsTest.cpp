#include "Modules/Terrain/Tests/TerrainScene.h"

#include "Runtime/Graphics/RenderTexture.h"

namespace
{
struct SplatMaterialsTest : testing::Test, TerrainScene
{
    SplatMaterialsTest() : TerrainScene(32, 32) {}

    /// The words are pragmas and code.
    static Shader& MakeShader(const std::string& name, const std::string& pragmas)
    {
        return AddShader(GameData::ReadShaderSource("#pragma shader " + name + "\n" + pragmas));
    }
    static std::string MakePass(const std::string& pragmas)
    {
        return "#pragma pass\n" + pragmas + R"(
#pragma vertex
in vec3 in_POSITION0;
void main() { gl_Position = vec4(in_POSITION0, 1); }
#pragma fragment
out vec4 color;
void main() { color = vec4(1, 0.5, 0, 1); }
)";
    }
};

TEST_F(SplatMaterialsTest, ShadersSayWhichBaseMapsThereAre)
{
    MakeShader("Far", MakePass(""));
    std::string passes;
    for (const char* pragmas :
         {"", "#pragma tag Name _NormalMap", "#pragma tag Name _Mask\n#pragma tag Format RG16\n#pragma tag Size 1/2",
          "#pragma tag Name _Mask", "#pragma tag LIGHTMODE Always", "#pragma tag Name _Large\n#pragma tag Size 2",
          "#pragma tag Name _Odd\n#pragma tag Format R5\n#pragma tag Size 2/4",
          "#pragma tag Name _Endless\n#pragma tag Size 1/0", "#pragma tag Name _Text\n#pragma tag Size abc"})
        passes += MakePass(pragmas);
    MakeShader("Gen", passes);
    Shader& ground =
        MakeShader("Ground", "#pragma dependency BaseMapShader Far\n#pragma dependency BaseMapGenShader Gen\n"
                             "#pragma tag SplatCount 6\n" +
                                 MakePass(""));
    const Material* const drawing = Material::CreateMaterial(ground, 0);
    SplatMaterials materials;
    const TerrainShaderSet shaders = SplatMaterials::FindShaders(drawing);
    EXPECT_EQ(shaders.splatsPerPass, 8u);
    EXPECT_EQ(log.TakeText(), "BaseMapGen shader 'Ground': Invalid SplatCount value '6'. Use '8' instead.\n");
    materials.Setup(shaders);
    EXPECT_EQ(log.TakeText(),
              "BaseMapGen shader 'Gen': Duplicate basemap name '_Mask'. Ignoring.\n"
              "BaseMapGen shader 'Gen': Ignoring passes with the LightMode tag specified.\n"
              "BaseMapGen shader 'Gen': Unrecognized basemap '_Odd' format string. Default to RGBA32.\n"
              "BaseMapGen shader 'Gen': Invalid basemap '_Odd' size string. Must be in the form of either 'N' or '1/N' "
              "where 'N' is an integer number. Default to 1.\n");
    materials.UpdatePasses({drawing, {}, {}, {10, 10}});
    materials.GenerateBaseMaps(drawing, 64, false);
    const struct
    {
        const char* name;
        int size;
        GraphicsFormat format;
    } maps[] = {{"_MainTex", 64, kFormatRGBA8_UNorm}, {"_Mask", 32, kFormatRG8_UNorm},
                {"_Large", 128, kFormatRGBA8_UNorm},  {"_Odd", 64, kFormatRGBA8_UNorm},
                {"_Endless", 1, kFormatRGBA8_UNorm},  {"_Text", 64, kFormatRGBA8_UNorm}};
    for (const auto& [name, size, format] : maps)
    {
        const auto* texture =
            static_cast<RenderTexture*>(materials.GetBaseMapProperties()->GetTexture(FastPropertyName(name)));
        ASSERT_TRUE(texture) << name;
        EXPECT_EQ(texture->GetDataWidth(), size) << name;
        EXPECT_EQ(texture->GetColorFormat(), format) << name;
    }
    EXPECT_FALSE(materials.GetBaseMapProperties()->GetTexture(FastPropertyName("_NormalMap")));
    const uint32_t version = materials.GetBaseMapsVersion();
    materials.GenerateBaseMaps(drawing, 64, false);
    EXPECT_EQ(materials.GetBaseMapsVersion(), version);
}

TEST_F(SplatMaterialsTest, KeywordsTellWhatLayersThereAre)
{
    constexpr const char* kKeywords = "#pragma keywords _ _TERRAIN_8_LAYERS _TERRAIN_12_LAYERS\n"
                                      "#pragma keywords _ _NORMALMAP\n#pragma keywords _ _MASKMAP\n";
    MakeShader("More", MakePass(kKeywords));
    Shader& ground = MakeShader("Ground", "#pragma dependency AddPassShader More\n#pragma tag SplatCount 12\n" +
                                              MakePass(kKeywords));
    Material& drawing = *Material::CreateMaterial(ground, 0);
    std::vector<TerrainLayer*> layers;
    for (int i = 0; i < 17; ++i)
        layers.push_back(MakeLayer({1, 1, 1, 1}, 5));
    layers[3]->m_NormalMapTexture = layers[3]->m_DiffuseTexture;
    layers[16]->m_MaskMapTexture = layers[16]->m_DiffuseTexture;
    SplatMaterials materials;
    materials.Setup(SplatMaterials::FindShaders(&drawing));
    const auto getKeywords = [&](size_t pass)
    {
        materials.GetPasses()[pass].SetKeywords(drawing);
        return drawing.GetShaderKeywordsString();
    };
    materials.UpdatePasses({&drawing, layers, {}, {10, 20}});
    ASSERT_EQ(materials.GetPasses().size(), 2u);
    EXPECT_EQ(getKeywords(0), "_NORMALMAP _TERRAIN_12_LAYERS");
    EXPECT_EQ(getKeywords(1), "_MASKMAP _TERRAIN_8_LAYERS");
    materials.UpdatePasses({&drawing, std::span(layers).first(3), {}, {10, 20}});
    ASSERT_EQ(materials.GetPasses().size(), 1u);
    EXPECT_EQ(getKeywords(0), "");
}
} // namespace
