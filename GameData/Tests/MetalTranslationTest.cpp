#include "GameData/MetalTranslation.h"

#include <gmock/gmock.h>

using namespace GameData;
using testing::HasSubstr;

static std::string TranslateFragment(const std::string& code)
{
    return TranslateToMetal("#ifdef FRAGMENT\nin vec3 normal;\nout vec4 color;\n" + code + "\n#endif\n");
}

TEST(MetalTranslation, TellsLocalVariablesFromWhatIsGlobal)
{
    const std::pair<const char*, const char*> cases[] = {
        {"vec3 normal = normalize(normal), other = normal;", "vec3 normal = normalize(s.normal), other = normal;"},
        {"if (true) { vec4 color = vec4(1); } color.x = 1;", "{ vec4 color = vec4(1); } s.color.x = 1;"},
        {"float s = 1, constant = s; color.x = constant;",
         "float s_ = 1, own_constant = s_; s.color.x = own_constant;"}};
    for (const auto& [glsl, metal] : cases)
        EXPECT_THAT(TranslateFragment(std::string("void main() { ") + glsl + " }"), HasSubstr(metal));
}

TEST(MetalTranslation, BringsFunctionsThatMetalLacks)
{
    for (const std::string name : {"atan", "inversesqrt", "mod", "refract", "textureProj", "lessThanEqual", "tanh"})
        EXPECT_THAT(TranslateFragment("void main() { color = vec4(" + name + "(normal.x, 2)); }"),
                    HasSubstr(" " + name + "("));
    for (const std::string name : {"textureLod", "texelFetch", "textureSize"}) // rays through a volume need them
        EXPECT_THAT(TranslateFragment("uniform sampler3D _Volume;\nvoid main() { " + name + "(_Volume, 0); }"),
                    HasSubstr(" " + name + "(Volume s,"));
}

TEST(MetalTranslation, KernelsWriteVolumes)
{
    const std::string code =
        TranslateKernelToMetal("layout(local_size_x = 4) in;\nlayout(binding = 0) writeonly uniform image3D _Fog;\n"
                               "void main() { imageStore(_Fog, ivec3(gl_GlobalInvocationID), vec4(1)); }\n");
    EXPECT_THAT(code, HasSubstr("texture3d<float, access::write> _Fog [[texture(0)]]"));
    EXPECT_THAT(code, HasSubstr("void imageStore(texture3d<"));
}

TEST(MetalTranslation, PointsHaveSizes)
{
    const std::string code = TranslateToMetal("#ifdef VERTEX\nvoid main() { gl_PointSize = 3.0; }\n#else\n"
                                              "out vec4 color;\nvoid main() { color.xy = gl_PointCoord; }\n#endif\n");
    for (const char* part : {"pointSize [[point_size]]", "s.gl_PointSize = 3.0", "[[point_coord]]"})
        EXPECT_THAT(code, HasSubstr(part));
}

TEST(MetalTranslation, KnowsWhatShadersDeclare)
{
    const std::pair<const char*, const char*> cases[] = {
        {"const float kWide = 2.0, kHalf = kWide / 4.0;\nvoid main() { color.x = kHalf; }",
         "s.color.x = FragmentConstants::kHalf;"},
        {"precision highp float;\nvoid main(void) { mediump float x = 1.0; }", "Main(thread FragmentStage& s)"},
        {"float get(vec2 p);\nvoid main() { color.x = get(normal.xy); }\nfloat get(vec2 p) { return p.x; }",
         "get(thread FragmentStage& s, vec2 p);"},
        {"void turn(inout vec2 p, in float a) { p *= a; }\nvoid main() {}", "s, thread vec2& p, float a)"},
        {"struct Hit { float t; };\nvoid main() { Hit color; color.t = normal.st.y; }", "color.t = s.normal.xy.y;"},
        {"void main() { vec2 a[2] = vec2[2](vec2(1), vec2(2)); }", "vec2 a[2] = {vec2(1), vec2(2)};"},
        {"float glow = 1.0, sum[2];\nvoid main() { glow += sum[0]; }", "{s.glow = 1.0;  s.glow += s.sum[0]; }"},
        {"void turn(inout vec2 p, float a) {}\nvoid main() { vec3 p; turn(p.xz, 1.0); }",
         "vec2 copy0;  vec3 p; (copy0 = p.xz, turn(s, copy0, 1.0), p.xz = copy0); }"},
        {"float step(out float x) {}\nvoid main() { color.x = 2.0 * step(color.y); }",
         "s.color.x = 2.0 * (copy0 = s.color.y, copy1 = step(s, copy0), s.color.y = copy0, copy1); }"},
        {"void main() { vec3 p; if (true) p.xy *= mat2(1.0); p *= 2.0; }",
         "(true) p.xy = p.xy *( Makemat2(1.0)); p *= 2.0; }"},
        {"void main() { vec2 p; if (true) p.x = 1.0; else p *= mat2(1.0); }", "else p = p *( Makemat2(1.0)); }"},
        {"void main() { vec2 p; for (int i = 1; i < 9; i *= 2) p = mat2(1.0) * p; }",
         "i *= 2) p = Makemat2(1.0) * p; }"},
        {"in mat3 turn;\nvoid main() {}", "s.turn[2] = in.turn_2;"},
        {"in vec4 grab;\nvoid main() { color = grab.rgba; }", "s.color = s.own_grab.rgba;"}};
    for (const auto& [glsl, metal] : cases)
        EXPECT_THAT(TranslateFragment(glsl), HasSubstr(metal));
}

TEST(MetalTranslation, RefusesUniformsThatMetalCannotName)
{
    EXPECT_THROW(TranslateFragment("uniform float constant;\nvoid main() {}"), std::runtime_error);
}
