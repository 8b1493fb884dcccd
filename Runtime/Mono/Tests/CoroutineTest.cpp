#include "Runtime/Mono/Coroutine.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameData/Scene.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
std::string s_Trace;

struct CoroutineTest : testing::Test, ScriptingSystem
{
    CoroutineTest()
    {
        s_Trace.clear();
        scripting_add_internal_call(
            "Game.Walker::Note",
            +[](ScriptingStringPtr text) { s_Trace += std::string(ScriptingStringToCppString(text)) + " "; });
        GetTimeManager().SetCaptureDeltaTime(0.02f);

        GameData::SerializedFile file;
        const GameData::ObjectRef script = file.Add(GameData::MonoScript("Walker", "Game"));
        GameData::AddScriptComponent(file, GameData::AddGameObject(file, "walker"), script, {});
        folder.Write("scene", file.Bytes());
        EXPECT_TRUE(LoadScene("scene"));
        walker = FindGameObject("walker").GetComponent<MonoBehaviour>();
    }

    ScriptingObjectPtr Start(const char* method, ScriptingObjectPtr argument = nullptr)
    {
        return StartCoroutineManaged(*walker, method, argument);
    }
    static std::string Frame()
    {
        GetTimeManager().Update(0);
        while (GetTimeManager().StepFixedTime())
            GetDelayedCallManager().Update(kRunFixedFrameRate);
        GetDelayedCallManager().Update(kRunDynamicFrameRate);
        s_Trace += "| ";
        GetDelayedCallManager().Update(kEndOfFrame);
        return std::exchange(s_Trace, "");
    }

    MonoBehaviour* walker = nullptr;
    CapturedLog log;
};
} // namespace

TEST_F(CoroutineTest, GoOnWhenWhatTheyWaitForIsDone)
{
    Frame();
    Start("Outer");
    std::string frames;
    for (int i = 0; i < 7; ++i)
        frames += Frame();
    EXPECT_EQ(frames, "o1 i1 i2 o2 | | | o3 | o4 | o5 | | ");
    EXPECT_TRUE(walker->GetCoroutines().IsEmpty());

    const ScriptingObjectPtr inner = Start("Inner");
    Start("WaitFor", inner);
    Start("WaitFor", inner);
    EXPECT_EQ(Frame(), "i1 w1 w1 i2 w2 | ");
    EXPECT_EQ(log.TakeText(), "Another coroutine is already waiting for this coroutine!\n"
                              "Currently only one coroutine can wait for another coroutine!\n");
    Start("Hurry", inner);
    EXPECT_EQ(Frame(), "h | ");

    Start("WaitFor", Start("Fail"));
    Frame();
    EXPECT_NE(log.TakeText().find("on purpose"), std::string::npos);
    EXPECT_TRUE(walker->GetCoroutines().IsEmpty());
}

TEST_F(CoroutineTest, StopWithAllThatTheyStarted)
{
    Frame();
    Start("Outer");
    StopCoroutineByName(*walker, "Outer");
    EXPECT_TRUE(walker->GetCoroutines().IsEmpty());
    Start("WaitFor", Start("Outer"));
    Start("Outer");
    walker->GetGameObject().SetActive(false);
    EXPECT_TRUE(walker->GetCoroutines().IsEmpty());
    EXPECT_EQ(Frame(), "o1 i1 o1 i1 w1 o1 i1 | ");
    EXPECT_EQ(Start("Outer"), nullptr);
    EXPECT_EQ(log.GetText(),
              "Coroutine 'Outer' couldn't be started because the the game object 'walker' is inactive!\n");
}
