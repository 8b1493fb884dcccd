#include "GameData/ShaderSource.h"
#include "Tests/Support/TemporaryFolder.h"

#include <gmock/gmock.h>

using namespace GameData;

TEST(ShaderSource, MakesEveryVariantOfEveryPass)
{
    const ShaderDescription shader = ReadShaderSource(R"(// A lamp.
#pragma shader Lamps/Oil lamp
#pragma property _Color color 1 0.5
#pragma property _Glow cube black
#pragma state culling Off
#pragma tag QUEUE Transparent
#pragma alternative Weather STORM zWrite On
uniform vec4 _Color;
#pragma vertex
V
#pragma pass Flame
#pragma state culling [_Cull] destBlend OneMinusSrcAlpha stencilRef 7
#pragma tag LIGHTMODE ForwardBase
#pragma keywords _ LIT
#pragma keywords WARM COLD
#pragma fragment
F
#pragma pass
)");
    EXPECT_EQ(shader.name, "Lamps/Oil lamp");
    EXPECT_EQ(shader.tags, (std::map<std::string, std::string>{{"QUEUE", "Transparent"}}));
    ASSERT_EQ(shader.properties.size(), 2u);
    EXPECT_EQ(shader.properties[0].value, (std::array<float, 4>{1, 0.5F, 0, 0}));
    EXPECT_EQ(shader.properties[1].dimension, 4);

    ASSERT_EQ(shader.passes.size(), 2u);
    const ShaderPass& flame = shader.passes[0];
    EXPECT_EQ(flame.state.at("culling").property, "_Cull");
    EXPECT_EQ(flame.state.at("destBlend").value, 10);
    EXPECT_EQ(flame.state.at("stencilRef").value, 7);
    EXPECT_EQ(shader.passes[1].state.at("culling").value, 0);
    ASSERT_EQ(flame.variants.size(), 4u);
    EXPECT_EQ(flame.variants[3].keywords, (std::vector<std::string>{"LIT", "COLD"}));
    EXPECT_EQ(flame.variants[3].code, "#ifdef FRAGMENT\n#version 150\n#define LIT 1\n#define COLD 1\n// A lamp.\n"
                                      "uniform vec4 _Color;\nF\n#endif\n"
                                      "#ifdef VERTEX\n#version 150\n#define LIT 1\n#define COLD 1\n// A lamp.\n"
                                      "uniform vec4 _Color;\nV\n#endif\n");
    EXPECT_EQ(shader.passes[1].variants.size(), 1u);

    ASSERT_EQ(shader.alternatives.size(), 1u);
    const SubShader& storm = shader.alternatives[0];
    EXPECT_EQ(storm.tags, (std::map<std::string, std::string>{{"QUEUE", "Transparent"}, {"Weather", "STORM"}}));
    ASSERT_EQ(storm.passes.size(), 2u);
    EXPECT_EQ(storm.passes[0].state.at("zWrite").value, 1);
    EXPECT_NE(storm.passes[0].variants[3].code.find("#define STORM 1"), std::string::npos);
}

// As Samples/Shaders does: its copies must do in games that lie elsewhere.
TEST(ShaderSource, IncludesTextsOfTheEngineFromEverywhere)
{
    const TemporaryFolder game;
    game.Write("Tint.glsl", "uniform vec4 _Tint;\n");
    const std::string shader = game.Write("Mine.shader", R"(#pragma shader Mine
#pragma pass
#pragma vertex
#pragma include Tint.glsl
void main() { gl_Position = _Tint; }
#pragma fragment
#pragma include ../../Resources/Shaders/Fog.glsl
out vec4 color;
void main() { color = vec4(inFog(vec3(1)), 1); }
)");
    const std::string code = ReadShaderFile(shader).passes.at(0).variants.at(0).code;
    EXPECT_THAT(code, testing::AllOf(testing::HasSubstr("_Tint;"), testing::HasSubstr("vec3 inFog(vec3 color)")));
}

TEST(ShaderSource, SaysWhatItDoesNotUnderstand)
{
    for (const std::string line : {"#pragma culling Off", "#pragma state cull Off", "#pragma state culling Sideways",
                                   "#pragma property _Color colour 1 1 1 1"})
        EXPECT_THAT([&] { ReadShaderSource("#pragma shader Lamp\n" + line); },
                    testing::ThrowsMessage<std::runtime_error>("shader Lamp: what is \"" + line + "\"?"));
}
