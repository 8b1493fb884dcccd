#include "Runtime/Mono/Serialization/ScriptObjectJSON.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct ScriptObjectJSONTest : testing::Test, ScriptingSystem
{
    /// What is wrong with the text, or nothing.
    static std::string ReadInto(ScriptingObjectPtr& object, const char* className, core::string_ref text)
    {
        ScriptingExceptionPtr exception = nullptr;
        object = FromJson(text, object, FindGameClass(className), exception);
        if (!exception)
            return "";
        CapturedLog log;
        LogScriptingException(exception, 0);
        return log.GetText();
    }
    static std::string Summary(ScriptingObjectPtr object)
    {
        const ScriptingObjectPtr text = ScriptingInvocation(object, "Summary").Invoke();
        return std::string(ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(text)));
    }
};
} // namespace

TEST_F(ScriptObjectJSONTest, EveryKindOfFieldIsReadAndWritten)
{
    const char* const kMembers[] = {
        R"("inherited":99)",
        R"("aBool":true)",
        R"("aChar":65)",
        R"("aLong":-5000000000)",
        R"("aULong":9223372036854775808)",
        R"("aFloat":0.10000000149011612)",
        R"("text":"grün")",
        R"("mood":1)",
        R"("vector3Int":{"x":1,"y":2,"z":3})",
        R"("color32":{"r":1,"g":2,"b":3,"a":4})",
        R"("layers":{"serializedVersion":"2","m_Bits":4294901792})",
        R"("bounds":{"m_Center":{"x":1.0,"y":2.0,"z":3.0},"m_Extent":{"x":4.0,"y":5.0,"z":6.0}})",
        R"("hash":{"serializedVersion":"2","Hash":"0123456789abcdef0123456789abcdef"})",
        R"("property":{"id":"42"})",
        R"("curve":{"serializedVersion":"2","m_Curve":[{"serializedVersion":"3","time":1.0,"value":2.0,"inSlope":3.0,)"
        R"("outSlope":4.0,"weightedMode":0,"inWeight":0.5,"outWeight":0.25}],"m_PreInfinity":1,"m_PostInfinity":2,)"
        R"("m_RotationOrder":4})",
        R"("offset":{"m_Left":1,"m_Right":2,"m_Top":3,"m_Bottom":4})",
        R"("ints":[1,2,3])",
        R"("floats":[1.5])",
        R"("bools":[true,false])",
        R"("texts":["a",""])",
        R"("places":[{"x":1.0,"y":2.0,"z":3.0}])",
        R"("segment":{"id":7,"from":{"x":1,"flag":0,"place":{"x":0.0,"y":0.0}},)"
        R"("to":{"x":2,"flag":3,"place":{"x":0.0,"y":4.0}}})",
        R"("item":{"price":6,"name":"lamp"})",
        R"("items":[{"price":7,"name":"x"},{"price":5,"name":"thing"}])",
    };
    std::string text;
    for (const char* member : kMembers)
        text += (text.empty() ? "{" : ",") + std::string(member);
    text += "}";

    ScriptingObjectPtr object = nullptr;
    ASSERT_EQ(ReadInto(object, "Game.StoredFields", text.c_str()), "");
    const core::string written = ToJson(object, false);
    for (const char* member : kMembers)
        EXPECT_TRUE(written.contains(member)) << member;

    // What has no member stays, null empties arrays, and older forms are understood.
    ReadInto(object, "Game.StoredFields",
             R"({"ints":null,"floats":[4,5],"layers":{"serializedVersion":"1","m_Bits":32},"item":{"price":8},)"
             R"("segments":[{"id":1},{}]})");
    const core::string changed = ToJson(object, false);
    for (const char* member : {R"("ints":[])", R"("floats":[4.0,5.0])", R"("m_Bits":4294901792)", R"("text":"grün")",
                               R"("item":{"price":8,"name":"lamp"})", R"("segments":[{"id":1,)"})
        EXPECT_TRUE(changed.contains(member)) << member;
}

TEST_F(ScriptObjectJSONTest, ObjectsByReferenceAreThereOnce)
{
    const struct
    {
        const char* text;
        const char* summary;
        const char* log;
    } cases[] = {
        {R"({"first":{"rid":5},"second":{"rid":6},"others":[{"rid":5},{"rid":-2}],"references":{"version":2,"RefIds":[)"
         R"({"rid":5,"type":{"class":"Node","ns":"Game","asm":"Game"},"data":{"value":1,"next":{"rid":6}}},)"
         R"({"rid":6,"type":{"class":"Leaf","ns":"Game","asm":"Game"},"data":{"value":2,"next":{"rid":5}}}]}})",
         "1 -> 2L -> first, 1 null", ""},
        {R"({"first":{"id":1},"second":{"rid":0},"references":{"version":1,)"
         R"("00000000":{"type":{"class":"","ns":"","asm":""},"data":{}},)"
         R"("00000001":{"type":{"class":"Node","ns":"Game","asm":"Game"},"data":{"value":3}},)"
         R"("00000002":{"type":{"class":"Terminus","ns":"QuarnEngine.DMAT","asm":"FAKE_ASM"}}}})",
         "3 -> null", ""},
        {R"({"first":{"rid":5},"references":{"version":3}})", "null null",
         "The list of [SerializeReference] objects being deserialized is from a more recent version of Quarn. This is "
         "not supported and objects will be skipped.\n"},
        {R"({"first":{"rid":5},"second":{"rid":6},"references":{"RefIds":[)"
         R"({"rid":5,"type":{"class":"Ghost","ns":"Game","asm":"Game"},"data":{}},)"
         R"({"rid":6,"type":{"class":"Node","ns":"Game","asm":"Game"},"data":{"value":2,"next":{"rid":5}}}]}})",
         "null 2 -> first,", "Unknown managed type referenced: Game Game.Ghost\n"},
        {R"({"first":{"rid":5},"second":{"rid":6},"references":{"RefIds":[)"
         R"({"rid":5,"type":{"class":"List`1","ns":"System.Collections.Generic","asm":"mscorlib"},"data":{}},)"
         R"({"rid":6,"type":{"class":"Node","ns":"Game","asm":"Game"},"data":{"value":2}}]}})",
         "null 2 -> first,", "Cannot create an object for class List`1 that is not yet fully instantiated!\n"},
    };
    for (const auto& test : cases)
    {
        CapturedLog log;
        ScriptingObjectPtr object = nullptr;
        EXPECT_EQ(ReadInto(object, "Game.Graph", test.text), "");
        EXPECT_EQ(Summary(object), test.summary);
        EXPECT_EQ(log.GetText(), test.log);

        ScriptingObjectPtr copy = nullptr;
        ReadInto(copy, "Game.Graph", ToJson(object, true));
        EXPECT_EQ(Summary(copy), Summary(object));
    }

    ScriptingObjectPtr object = nullptr;
    ReadInto(object, "Game.Graph", cases[0].text);
    EXPECT_TRUE(ToJson(object, false).contains(R"({"first":{"rid":1000},"second":{"rid":1001},)"));
}

TEST_F(ScriptObjectJSONTest, SaysWhyATextIsRefused)
{
    for (const auto& [text, error] : {std::pair("[1,2]", "JSON must represent an object type."),
                                      std::pair("", "JSON parse error: The document is empty."),
                                      std::pair("{", "JSON parse error: Missing a name for object member.")})
    {
        ScriptingObjectPtr object = nullptr;
        EXPECT_NE(ReadInto(object, "Game.Graph", text).find(error), std::string::npos) << text;
        EXPECT_FALSE(object);
    }
}

TEST_F(ScriptObjectJSONTest, ScriptsSaveTheirGames)
{
    RunScript("Game.Node", "Save");
}
