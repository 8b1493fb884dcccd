#include "Modules/Analytics/RemoteSettings/RemoteConfigSettings.h"

#include "Modules/Analytics/RemoteSettings/RemoteConfigRead.h"
#include "Modules/Analytics/Session/AnalyticsService.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/Serialization/ScriptObjectJSON.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gmock/gmock.h>
#include <thread>

namespace
{
constexpr char kAnswer[] = R"({
    "prefs": {"number": 1, "large": 4294967297, "huge": 18446744073709551615, "half": 2.5, "yes": true, "text": "true",
              "list": [1, 2], "mixed": [1, 2.5], "map": {}, "nothing": null,
              "house": {"rooms": 2.9, "height": -3, "name": 5, "isOpen": 1, "doors": [4], "place": {"x": 10, "z": 30},
                        "smoke": {"m_Curve": []}}},
    "other": {"text": "another one", "list": [1, 2.5, true, "four", {"deep": 5}]}})";

struct RemoteSettingsTest : testing::Test, JobThreads, ScriptingSystem
{
    RemoteSettingsTest() { CreateAnalyticsService(); }
    ~RemoteSettingsTest() { DestroyAnalyticsService(); }

    static void Apply(const char* text, bool fromServer = true, int32_t status = 200)
    {
        GetAnalyticsService()->GetRemoteConfigStore().ApplyResponse(text, fromServer, true, status);
    }
    /// Returns what scripts have heard since the last call.
    static std::string TakeTold()
    {
        GetBackgroundJobQueue()->ExecuteMainThreadTasks();
        const ScriptingObjectPtr told = RunScript("Game.RemoteConfiguration", "TakeTold");
        return std::string(ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(told)));
    }
    static std::string Kinds(const RemoteConfigValueMap& map)
    {
        std::string text;
        for (const auto& [key, value] : map)
            text += std::string(key.c_str()) + std::to_string(int(value.kind)) + " ";
        return text;
    }
};
} // namespace

TEST_F(RemoteSettingsTest, ScriptsReadWhatTheServerSays)
{
    RunScript("Game.RemoteConfiguration", "ReadNothing");
    Apply(kAnswer);
    const RemoteConfigValueMap& map = GetAnalyticsService()->GetRemoteConfigStore().GetTopMap();
    EXPECT_EQ(Kinds(*map.GetSafeMap("prefs")),
              "half4 house9 huge3 large2 list7 map9 mixed8 nothing0 number1 text6 yes5 ");
    RunScript("Game.RemoteConfiguration", "ReadValues");
    RunScript("Game.RemoteConfiguration", "FillObjects");
    DestroyAnalyticsService(); // scripts go on
    RunScript("Game.RemoteConfiguration", "ReadNothing");
}

TEST_F(RemoteSettingsTest, ScriptsHearOfChangesOnTheMainThread)
{
    RunScript("Game.RemoteConfiguration", "Listen");
    Apply(kAnswer, false, -1);
    EXPECT_EQ(TakeTold(), "updated, completed 01 -1, ");
    Apply(kAnswer);
    EXPECT_EQ(TakeTold(), "completed 10 200, ");
    Apply(R"({"prefs": {"a": 1}})");
    EXPECT_EQ(TakeTold(), "updated from server, completed 11 200, ");
    Apply(R"({"prefs": 5})");
    EXPECT_EQ(TakeTold(), "completed 11 200, ");
    EXPECT_EQ(GetAnalyticsService()->GetRemoteSettings().GetNumber("a", 7), 7);
    Apply("no JSON");
    GetAnalyticsService()->GetRemoteConfigStore().NotifyBeforeFetch();
    DestroyAnalyticsService(); // what has been queued for it goes, too
    EXPECT_EQ(TakeTold(), "before, ");
}

TEST_F(RemoteSettingsTest, StrangeAnswersDoNoHarm)
{
    RemoteConfigStore& store = GetAnalyticsService()->GetRemoteConfigStore();
    Apply(
        R"({"twice": {"a": 1}, "twice": {"b": 2}, "B": 1e300, "a": -1e300, "b": 1.9e19, "list": [1], "list": [2, 3]})");
    const RemoteConfigValueMap& map = store.GetTopMap();
    EXPECT_EQ(Kinds(map), "B4 a4 b4 list7 twice9 ");
    EXPECT_EQ(Kinds(*map.GetSafeMap("twice")), "a1 b1 ");
    EXPECT_EQ(map.GetSafeNumber("B", 0), -1) << "all bits";
    EXPECT_EQ(map.GetSafeNumber("a", 0), INT64_MIN);
    EXPECT_EQ(uint64_t(map.GetSafeNumber("b", 0)), uint64_t(1.9e19));
    EXPECT_EQ(map.GetSafeArray("list")->size(), 2);

    const std::string deep = R"({"a":)" + std::string(100000, '[') + std::string(100000, ']') + "}";
    Apply(deep.c_str());
    EXPECT_EQ(Kinds(store.GetTopMap()), "a7 ");
    Apply("[1]");
    EXPECT_EQ(store.GetTopMap().size(), 0);
}

TEST_F(RemoteSettingsTest, ScriptsReleaseOnlyTheLockThatTheyHold)
{
    RemoteConfigStore& store = GetAnalyticsService()->GetRemoteConfigStore();
    RemoteConfigSettings settings("prefs");
    settings.Attach(store);
    settings.UseSafeLock();
    settings.UseSafeLock();
    for (int i = 0; i < 3; ++i)
        settings.ReleaseSafeLock();
    const Mutex::AutoLock lock(store.GetLock());
    settings.ReleaseSafeLock();
    bool isFree = true;
    std::thread([&] { isFree = store.GetLock().TryLock(); }).join();
    EXPECT_FALSE(isFree);
}

TEST_F(RemoteSettingsTest, EveryKindOfStoredFieldIsFilled)
{
    // Old forms, without versions
    Apply(R"({"prefs": {"aBool": 2, "aByte": 257, "aLong": -5, "aULong": 18446744073709551615, "mood": 1,
        "layers": {"m_Bits": 32}, "property": {"id": "  -12x"}, "color": 5, "r": 0.5, "matrix": {"e01": 5},
        "hash": {"bytes[1]": 7}, "color32": {"rgba": 4278190335}, "floats": [1.5, "x"], "texts": ["a", 5],
        "places": [{"y": 1}], "segment": {"id": 3, "to": {"x": 4}}, "items": [{"price": 6}, {}],
        "gradient": {"m_NumColorKeys": 1, "key0": {"rgba": 255}}, "bools": 7}})");
    const ScriptingClassPtr scriptClass = FindGameClass("Game.StoredFields");
    const ScriptingObjectPtr object =
        GetAnalyticsService()->GetRemoteSettings().GetAsScriptingObject(scriptClass, nullptr, "");
    const core::string json = ToJson(object, false);
    for (const char* part :
         {R"("aByte":1,"aBool":true)", R"("aLong":-5,"aULong":18446744073709551615)", R"("mood":1)",
          R"("m_Bits":4294901792)", R"("property":{"id":"-12"})", R"("color":{"r":0.5,"g":0.0)", R"("e01":5.0)",
          R"("color32":{"r":255,"g":0,"b":0,"a":255})", R"("floats":[1.5,0.0])", R"("texts":["a",""])",
          R"("places":[{"x":0.0,"y":1.0,"z":0.0}])", R"("segment":{"id":3,"from":{"x":0)", R"("items":[{"price":6,)",
          R"("bools":[])", R"("key1":{"r":1.0,"g":0.0,"b":0.0,"a":1.0})"})
        EXPECT_THAT(json.c_str(), testing::HasSubstr(part));

    Apply(R"({"prefs": {"first": {"rid": 5}, "second": {"id": 6}, "references": {"RefIds": [
        {"rid": 5, "type": {"class": "Node", "ns": "Game", "asm": "Game"}, "data": {"value": 1, "next": {"rid": 6}}},
        {"rid": 6, "type": {"class": "Leaf", "ns": "Game", "asm": "Game"}, "data": {"value": 2, "next": {"rid": 5}}}]}}})");
    const ScriptingObjectPtr graph =
        GetAnalyticsService()->GetRemoteSettings().GetAsScriptingObject(FindGameClass("Game.Graph"), nullptr, "");
    const ScriptingObjectPtr summary = ScriptingInvocation(graph, "Summary").Invoke();
    EXPECT_EQ(ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(summary)), "1 -> 2L -> first,");
}
