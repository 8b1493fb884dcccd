#include "Tests/Support/GameData/MetalTranslation.h"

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
    for (const std::string name : {"atan", "inversesqrt", "mod"})
        EXPECT_THAT(TranslateFragment("void main() { color = vec4(" + name + "(normal.x, 2)); }"),
                    HasSubstr(" " + name + "("));
}

TEST(MetalTranslation, RefusesUniformsThatMetalCannotName)
{
    EXPECT_THROW(TranslateFragment("uniform float constant;\nvoid main() {}"), std::runtime_error);
}
