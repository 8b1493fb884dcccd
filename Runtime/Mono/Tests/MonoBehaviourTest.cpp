#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameData/Scene.h"
#include "Tests/Support/ScriptingSystem.h"

#include <functional>
#include <gtest/gtest.h>
#include <map>

namespace
{
std::string s_Trace;
/// What a script does in one of its methods: by "name.Method".
std::map<std::string, std::function<void()>> s_Actions;

/// Every method of the script "Game.Tracer" ends here.
void OnTracerCall(ScriptingObjectPtr receiver, ScriptingStringPtr method)
{
    const std::string event =
        GetCachedPtrFromScriptingWrapper(receiver)->GetName() + ("." + std::string(ScriptingStringToCppString(method)));
    s_Trace += event + " ";
    if (const auto action = s_Actions.find(event); action != s_Actions.end())
        action->second();
}

struct MonoBehaviourTest : testing::Test, ScriptingSystem
{
    MonoBehaviourTest()
    {
        s_Trace.clear();
        s_Actions.clear();
        scripting_add_internal_call("Game.Tracer::Call", &OnTracerCall);
        GetTimeManager().SetCaptureDeltaTime(0.02f);
    }

    void Add(const char* name, bool isActive = true, bool isEnabled = true, GameData::GameObjectRef parent = {})
    {
        const GameData::GameObjectRef added =
            GameData::AddGameObject(file, name, {.parent = parent, .isActive = isActive});
        const GameData::ObjectRef component =
            GameData::AddScriptComponent(file, added, script, {GameData::Int("number", 0)});
        file[component]["m_Enabled"] = isEnabled;
    }
    void LoadScene()
    {
        file.typeTrees = true;
        folder.Write("scene", file.Bytes());
        ASSERT_TRUE(GameObjectSystem::LoadScene("scene"));
    }
    static void Frame()
    {
        GetTimeManager().Update(0);
        GetDelayedCallManager().Update(kRunStartupFrame);
        GetBehaviourManager().Update();
        GetDelayedCallManager().Update(kRunDynamicFrameRate);
        GetLateBehaviourManager().Update();
    }
    static MonoBehaviour& Find(const char* name) { return *FindGameObject(name).GetComponent<MonoBehaviour>(); }
    static std::string TakeTrace() { return std::exchange(s_Trace, ""); }

    GameData::SerializedFile file;
    GameData::ObjectRef script = file.Add(GameData::MonoScript("Tracer", "Game"));
    CapturedLog log;
};
} // namespace

TEST_F(MonoBehaviourTest, LivesItsLifeInOrder)
{
    Add("a");
    Add("off", false);
    Add("idle", true, false);
    LoadScene();
    EXPECT_EQ(TakeTrace(), "a.Awake a.OnEnable idle.Awake ");
    Frame();
    EXPECT_EQ(TakeTrace(), "a.Start a.Update a.LateUpdate ");
    Find("idle").SetEnabled(true);
    EXPECT_EQ(TakeTrace(), "idle.OnEnable ");
    Frame();
    EXPECT_EQ(TakeTrace(), "idle.Start a.Update idle.Update a.LateUpdate idle.LateUpdate ");

    FindGameObject("a").SetActive(false);
    FindGameObject("a").SetActive(true);
    EXPECT_EQ(TakeTrace(), "a.OnDisable a.OnEnable ");
    Frame();
    EXPECT_EQ(TakeTrace(), "idle.Update a.Update idle.LateUpdate a.LateUpdate ");

    for (const char* name : {"a", "off"}) // who never was awake hears nothing
        DestroyObjectImmediate(&FindGameObject(name));
    EXPECT_EQ(TakeTrace(), "a.OnDisable a.OnDestroy ");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(MonoBehaviourTest, ScriptsMayInterfereAtAnyPoint)
{
    for (const char* name : {"shy", "gone", "late", "end"})
        Add(name);
    s_Actions["shy.Awake"] = [] { Find("shy").SetEnabled(false); };
    s_Actions["gone.OnEnable"] = [] { DestroyObjectImmediate(&FindGameObject("gone")); };
    s_Actions["late.Start"] = [] { DestroyObjectImmediate(&Find("late")); };
    s_Actions["end.Update"] = [] { FindGameObject("end").SetActive(false); };
    LoadScene();
    EXPECT_EQ(TakeTrace(), "shy.Awake shy.OnDisable gone.Awake gone.OnEnable gone.OnDisable gone.OnDestroy "
                           "late.Awake late.OnEnable end.Awake end.OnEnable ");
    Frame();
    Frame();
    EXPECT_EQ(TakeTrace(), "late.Start late.OnDisable late.OnDestroy end.Start end.Update end.OnDisable ");
    EXPECT_EQ(log.GetText(), "");
}
