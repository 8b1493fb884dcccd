/*
 * Tests the text handling for shader sources: cutting the blocks of one stage out of a combined
 * source, and splitting uniform names into array, index and struct member.
 */
#include "Runtime/GfxDevice/ShaderSourceParsing.h"

#include <gtest/gtest.h>

TEST(ShaderSourceParsingTest, SplitsASourceIntoItsStages)
{
    // Blocks of the same name are joined, and a nested #if keeps its own #endif. The line break
    // after a block's #endif is dropped from the remainder. VERTEXFOO is another name, and a block
    // that is never closed stays in the remainder.
    const struct
    {
        const char* source;
        const char* vertex;
        const char* remainder;
    } cases[] = {
        {"a\n#ifdef VERTEX\nv1\n#if X\nv2\n#endif\n#endif\nb\n#ifdef VERTEX\nv3\n#endif\nc",
         "\nv1\n#if X\nv2\n#endif\n\nv3\n", "a\nb\nc"},
        {"#ifdef VERTEXFOO\nx\n#endif\n#ifdef VERTEX", "", "#ifdef VERTEXFOO\nx\n#endif\n#ifdef VERTEX"},
        {"#ifdef VERTEX v #endif", " v ", ""},
        {"#ifdef VERTEX\nv\n#endif\n#ifdef VERTEX\n#if Y\n#endif", "\nv\n", "#ifdef VERTEX\n#if Y\n#endif"},
    };
    for (const auto& [source, vertex, remainder] : cases)
    {
        core::string out, rest;
        ExtractIfdefBlocks(out, "VERTEX", source, &rest);
        EXPECT_EQ(out, vertex) << source;
        EXPECT_EQ(rest, remainder) << source;
    }
}

TEST(ShaderSourceParsingTest, TakesUniformNamesApart)
{
    bool isIndexed;
    // Either an index in the name or a size above 1 makes an array; the flag reports the index
    // alone and may be left out.
    EXPECT_TRUE(IsArrayUniformName("color[0]", 1, &isIndexed));
    EXPECT_TRUE(isIndexed);
    EXPECT_TRUE(IsArrayUniformName("color", 2, &isIndexed));
    EXPECT_FALSE(isIndexed);
    EXPECT_FALSE(IsArrayUniformName("color", 1));

    // Results are struct name, index, member name and error, joined by spaces. A name without a
    // dot is simply no member and gives no error. A struct without an index counts as element 0.
    const struct
    {
        const char* name;
        bool isMember;
        const char* result;
    } cases[] = {
        {"lights[3].color", true, "lights 3 color "},
        {"lights[0].color", true, "lights 0 color "},
        {"bonesArray.weight", true, "bonesArray 0 weight "},
        {"color", false, " -1  "},
        {"lights[x].color", true, " -1  array index of struct parameter 'lights[x].color' cannot be recognized"},
        {"lights[].color", true, " -1  array index of struct parameter 'lights[].color' cannot be recognized"},
        {"a].b", true, " -1  array index of struct parameter 'a].b' cannot be recognized"},
        {"a[1].b[2].c", true, " -1  struct parameter 'a[1].b[2].c' has nested arrays"},
    };
    for (const auto& [name, isMember, result] : cases)
    {
        core::string structName, memberName, error;
        // Rows that fail expect the index to be still -1.
        int32_t index = -1;
        EXPECT_EQ(ParseStructMemberName(name, structName, memberName, index, error), isMember) << name;
        EXPECT_EQ(structName + " " + std::to_string(index).c_str() + " " + memberName + " " + error, result);
    }
}
