#include "GameData/Preprocessor.h"

#include <gmock/gmock.h>

using namespace GameData;

TEST(Preprocessor, FollowsConditions)
{
    const std::pair<const char*, bool> cases[] = {{"LEVEL > 1 && !defined(SIMPLE)", true},
                                                  {"defined SIMPLE || LEVEL == 1", false},
                                                  {"(LEVEL + 2) * 2 >= 8 // both", true},
                                                  {"UNKNOWN", false},
                                                  {"HALF(4) - 2", false}};
    for (const auto& [condition, isTrue] : cases)
        EXPECT_EQ(Preprocess("#define LEVEL 2\n#define HALF(x) (x / 2)\n  # if " + std::string(condition) +
                                 "\nyes\n#else\nno\n#endif\n",
                             {"FRAGMENT"}),
                  isTrue ? "yes\n" : "no\n")
            << condition;
    for (const char* const unbalanced : {"#ifdef A\nb", "#if 1\n#endif\n#endif", "#else\n"})
        EXPECT_THROW(Preprocess(unbalanced, {}), std::runtime_error) << unbalanced;
}

TEST(Preprocessor, ExpandsMacros)
{
    const std::pair<const char*, const char*> cases[] = {
        {"#define sq(x) ((x) * (x))\nsq(sq(a)) sq;", "((((a) * (a))) * (((a) * (a)))) sq;"},
        {"#define blend(a, b) \\\n  mix(a, b, 0.5)\nblend(f(1, 2),\n3)", "mix(f(1, 2), \n3, 0.5)"},
        {"/* not\nmore */ #define PI 3.14\nPI\n#undef PI\nPI", "3.14\nPI"},
        {"#define color color.rgb\ncolor", "color.rgb"}};
    for (const auto& [code, text] : cases)
        EXPECT_EQ(Preprocess(code, {}), std::string(text) + "\n");
}
