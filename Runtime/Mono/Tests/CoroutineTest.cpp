/*
 * Checks how script coroutines start, wait for each other, stop and release what they held. Script
 * methods write short words into one shared trace, and a helper plays a frame by hand and returns
 * the trace, so that expected strings show in which frame each step ran. The last test lets random
 * behaviours interfere with each other from within their own coroutine steps, while hooks around
 * the runtime's handle functions count what is taken and given back. That count is meaningful only
 * if the hooks go in after the fixture's own behaviour is gone and all is cleaned up before it is
 * read.
 */
#include "Runtime/Mono/Coroutine.h"
#include "GameData/Scene.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/AsyncOperation.h"
#include "Runtime/Player/AsyncOperationWrapper.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
// Global because the internal calls are plain function pointers and cannot capture the fixture.
std::string s_Trace;

struct CoroutineTest : testing::Test, ScriptingSystem
{
    CoroutineTest()
    {
        // The trace outlives a test, so what the last one left must go.
        s_Trace.clear();
        scripting_add_internal_call(
            "Game.Walker::Note",
            +[](ScriptingStringPtr text) { s_Trace += std::string(ScriptingStringToCppString(text)) + " "; });
        // Each frame lasts 0.02 seconds whatever the clock says, so waits come out as the same
        // number of frames in each run.
        GetTimeManager().SetCaptureDeltaTime(0.02F);

        GameData::SerializedFile file;
        const GameData::ObjectRef script = file.Add(GameData::MonoScript("Walker", "Game"));
        GameData::AddScriptComponent(file, GameData::AddGameObject(file, "walker"), script, {});
        folder.Write("scene", file.Bytes());
        EXPECT_TRUE(LoadScene("scene"));
        walker = FindGameObject("walker").GetComponent<MonoBehaviour>();
    }

    // The first step runs inside this call: "o1 i1" is in the trace even when the coroutine is
    // stopped before the next frame.
    ScriptingObjectPtr Start(const char* method, ScriptingObjectPtr argument = nullptr)
    {
        return StartCoroutineManaged(*walker, method, argument);
    }
    // Plays one frame and returns its trace. The bar is written before the end of the frame, so a
    // word after it was either written then or, when frames are joined, belongs to the next frame.
    static std::string Frame()
    {
        GetTimeManager().Update(0);
        // A frame may hold no fixed step or several, so the calls run once for each step that is
        // due.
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
    // The first group also holds what ran in Start, since nobody took the trace in between. Seven
    // frames give seven bars, and empty groups are frames spent waiting.
    EXPECT_EQ(frames, "o1 i1 i2 o2 | | | o3 | o4 | o5 | | ");
    EXPECT_TRUE(walker->GetCoroutines().IsEmpty());

    const ScriptingObjectPtr inner = Start("Inner");
    Start("WaitFor", inner);
    Start("WaitFor", inner);
    // Both waiters write w1, but only one w2 follows: the one that was refused does not go on when
    // Inner does.
    EXPECT_EQ(Frame(), "i1 w1 w1 i2 w2 | ");
    EXPECT_EQ(log.TakeText(), "Another coroutine is already waiting for this coroutine!\n"
                              "Currently only one coroutine can wait for another coroutine!\n");
    Start("Hurry", inner);
    EXPECT_EQ(Frame(), "h | ");

    // The inner coroutine throws. The one that waits for it must not stay behind in the list for
    // ever, which the empty list below proves.
    Start("WaitFor", Start("Fail"));
    Frame();
    EXPECT_NE(log.TakeText().find("on purpose"), std::string::npos);
    EXPECT_TRUE(walker->GetCoroutines().IsEmpty());
}

TEST_F(CoroutineTest, StopWithAllThatTheyStarted)
{
    Frame();
    Start("Outer");
    // Inner has already run its first step here, so the empty list shows that it was stopped along
    // with Outer.
    StopCoroutineByName(*walker, "Outer");
    EXPECT_TRUE(walker->GetCoroutines().IsEmpty());
    Start("WaitFor", Start("Outer"));
    Start("Outer");
    walker->GetGameObject().SetActive(false);
    EXPECT_TRUE(walker->GetCoroutines().IsEmpty());
    // The argument of WaitFor is started first, hence "o1 i1 w1" in the middle. Nothing follows
    // the last i1, since whatever was stopped must not take another step in this frame.
    EXPECT_EQ(Frame(), "o1 i1 o1 i1 w1 o1 i1 | ");
    EXPECT_EQ(Start("Outer"), nullptr);
    EXPECT_EQ(log.GetText(),
              "Coroutine 'Outer' couldn't be started because the the game object 'walker' is inactive!\n");
}

TEST_F(CoroutineTest, MayBeStoppedWhenTheyAreOver)
{
    // The script object stores a pointer to the native record, which scripts can pass back at any
    // time.
    const auto getRecord = [](ScriptingObjectPtr coroutine) { return GetScriptingObjectData<Coroutine*>(coroutine); };
    Frame();
    const ScriptingObjectPtr ended = Start("Inner"), stopped = Start("Inner");
    // One record is over because it was stopped, the other because it ran to its end in the frame
    // below; both ways are tried.
    StopCoroutineRecord(*walker, getRecord(stopped));
    Frame();
    EXPECT_TRUE(walker->GetCoroutines().IsEmpty());
    for (const ScriptingObjectPtr over : {ended, stopped})
    {
        // Stopping again must do no harm. The record must also keep its memory while the script
        // object points at it, or else stopping an old coroutine would hit a new one at the same
        // address.
        StopCoroutineRecord(*walker, getRecord(over));
        EXPECT_NE(getRecord(Start("Inner")), getRecord(over)) << "its memory went to the next one";
    }
}

namespace
{
// Handles made minus handles freed, strong and weak together, while a HandleCounter exists.
int s_HandleCount;
// The real functions, kept at namespace scope because their replacements capture nothing and must
// still reach them.
decltype(trenox_gchandle_new) s_NewHandle;
decltype(trenox_gchandle_new_weakref) s_NewWeakHandle;
decltype(trenox_gchandle_free) s_FreeHandle;

// Replaces the runtime's handle functions for its lifetime. Handles made earlier but freed
// meanwhile would pull the count below zero, so create it when none of those are left to free.
struct HandleCounter
{
    HandleCounter()
    {
        s_HandleCount = 0;
        s_NewHandle = std::exchange(trenox_gchandle_new,
                                    [](TrenoxObject* object, bool isPinned)
                                    {
                                        ++s_HandleCount;
                                        return s_NewHandle(object, isPinned);
                                    });
        s_NewWeakHandle = std::exchange(trenox_gchandle_new_weakref,
                                        [](TrenoxObject* object, bool trackResurrection)
                                        {
                                            ++s_HandleCount;
                                            return s_NewWeakHandle(object, trackResurrection);
                                        });
        s_FreeHandle = std::exchange(trenox_gchandle_free,
                                     [](uint32_t handle)
                                     {
                                         --s_HandleCount;
                                         s_FreeHandle(handle);
                                     });
    }
    ~HandleCounter()
    {
        trenox_gchandle_new = s_NewHandle;
        trenox_gchandle_new_weakref = s_NewWeakHandle;
        trenox_gchandle_free = s_FreeHandle;
    }
};

// An operation that is done when the test says so, which lets it end at any point of a coroutine's
// life.
struct Errand : AsyncOperation
{
    using AsyncOperation::AsyncOperation;

    bool IsDone() const override { return isDone; }
    float GetProgress() const override { return 0; }
    void Finish()
    {
        // Set before the event, so that whoever is woken by it and asks already finds the
        // operation done. Releasing comes last, as the object may be gone after that.
        isDone = true;
        InvokeCompletionEvent();
        Release();
    }

    bool isDone = false;
};

/// Coroutines of a few behaviours wait for all kinds of things, and stop each other at any point.
struct Wanderers
{
    MonoBehaviour* PickWalker()
    {
        const dynamic_array<MonoBehaviour*> walkers = FindAllObjects<MonoBehaviour>();
        return walkers.empty() ? nullptr : walkers[random() % walkers.size()];
    }
    // Picks evenly in one pass without knowing the length: the first is taken for certain, the
    // second replaces it with chance 1/2, the third with 1/3, which leaves each of three with 1/3.
    // Returns null if there are none.
    Coroutine* PickCoroutine(MonoBehaviour& walker)
    {
        Coroutine* picked = nullptr;
        uint32_t count = 0;
        for (Coroutine& coroutine : walker.GetCoroutines())
            if (random() % ++count == 0)
                picked = &coroutine;
        return picked;
    }
    static ScriptingObjectPtr Wander(MonoBehaviour& walker)
    {
        return ScriptingInvocation(walker.GetScriptHost().GetInstance(), "Wander").Invoke();
    }

    /// Scripts may keep what stands for a coroutine.
    ScriptingObjectPtr Remember(ScriptingObjectPtr coroutine)
    {
        // The slot is emptied first in any case, so a null coroutine simply forgets an old one.
        // Strong handles keep script objects of coroutines that are long over, which Interfere and
        // Next then use again.
        ScriptingGCHandle& handle = known[random() % std::size(known)];
        handle.ReleaseAndClear();
        if (coroutine)
            handle.AcquireStrong(coroutine);
        return coroutine;
    }

    // Does one random thing to a random behaviour. Half of the sixteen cases do nothing, so that
    // coroutines also get to run on undisturbed.
    void Interfere()
    {
        MonoBehaviour* walker = PickWalker();
        if (!walker)
            return;
        switch (random() % 16)
        {
        case 0:
            StopCoroutineByName(*walker, "Wander");
            break;
        case 1:
            // Picks again for the behaviour to stop it on, so it may be one that never ran this
            // coroutine. An empty slot falls through to the other branch, where the pick may be
            // null.
            if (const ScriptingObjectPtr coroutine = known[random() % std::size(known)].Resolve();
                random() % 2 && coroutine)
                StopCoroutineRecord(*PickWalker(), GetScriptingObjectData<Coroutine*>(coroutine)); // it may be over
            else
                StopCoroutineRecord(*PickWalker(), PickCoroutine(*walker));
            break;
        case 2:
            if (const Coroutine* coroutine = PickCoroutine(*walker))
                StopCoroutineFromEnumerator(*walker, coroutine->GetEnumerator());
            break;
        case 3:
            // Switches on three times out of four, or soon hardly any behaviour could start a
            // coroutine.
            walker->GetGameObject().SetActive(random() % 4 != 0);
            break;
        case 4:
            random() % 2 ? walker->StopAllCoroutines() : DestroyObjectImmediate(walker);
            break;
        case 5:
            if (!errands.empty())
            {
                // Taken out of the list before it finishes: a coroutine woken by Finish may come
                // back through Next and change the list.
                std::swap(errands[random() % errands.size()], errands.back());
                Errand* errand = errands.back();
                errands.pop_back();
                errand->Finish();
            }
            break;
        case 6:
        case 7:
            Remember(StartCoroutineManaged(*walker, "Wander", nullptr));
            break;
        default:
            break;
        }
    }

    // One step of the script's Wander. Returning false ends the coroutine; otherwise `next` is
    // what it waits for.
    bool Next(ScriptingObjectPtr script, ScriptingObjectPtr& next)
    {
        const CoreScriptingClasses& classes = GetCoreScriptingClasses();
        // Interfere can start coroutines whose first step lands here before it returns. Depths 1
        // to 3 interfere and the fourth does not, which bounds that recursion.
        if (++depth < 4)
            Interfere();
        --depth;
        // Looked up only now, because Interfere may have destroyed this very behaviour; it is null
        // then, and the cases below check for that.
        auto* walker = static_cast<MonoBehaviour*>(GetCachedPtrFromScriptingWrapper(script));
        switch (random() % 10)
        {
        case 0:
            next = scripting_object_new(classes.WaitForSeconds);
            // Waits of 0, 0.02, 0.04 or 0.06 seconds, which is up to three frames of the fixture's
            // length.
            GetScriptingObjectData<float>(next) = float(random() % 4) / 50;
            break;
        case 1:
            next = scripting_object_new(random() % 2 ? classes.WaitForFixedUpdate : classes.WaitForEndOfFrame);
            break;
        case 2:
        case 3:
            if (walker && depth < 4)
                next = Wander(*walker);
            break;
        case 4:
            if (MonoBehaviour* other = depth < 4 ? PickWalker() : nullptr)
                next = Remember(StartCoroutineFromEnumerator(*other, Wander(*other)));
            break;
        case 5:
            // May be null, a coroutine that is over, or one that another already waits for.
            next = known[random() % std::size(known)].Resolve();
            break;
        case 6:
            if (errands.empty() || random() % 2)
            {
                errands.push_back(NewWithLabel<Errand>(kMemDefault, kMemDefault));
                errands.back()->Retain(); // for its script object
                CreateAsyncOperationWrapper(errands.back());
            }
            next = errands[random() % errands.size()]->GetScriptingObject();
            break;
        case 7:
            if (walker)
                next = ScriptingInvocation(walker->GetScriptHost().GetInstance(), "Fail").Invoke();
            break;
        case 8:
            return false;
        default:
            break;
        }
        return true;
    }

    // A fixed seed repeats the same choices, so that a failure can be repeated too.
    std::mt19937 random{7};
    std::vector<Errand*> errands;
    ScriptingGCHandle known[8];
    int depth = 0;
};
Wanderers* s_Wanderers;
} // namespace

TEST_F(CoroutineTest, NothingIsLeftOfThem)
{
    const ScriptingClassPtr walkerClass = walker->GetScriptClass();
    // The fixture's behaviour took its handles before counting began, so it has to go first.
    DestroyObjectImmediate(&walker->GetGameObject());
    HandleCounter counter;
    Wanderers wanderers;
    s_Wanderers = &wanderers;
    scripting_add_internal_call(
        "Game.Walker::Next",
        +[](ScriptingObjectPtr script, ScriptingObjectPtr* next) -> bool { return s_Wanderers->Next(script, *next); });
    for (int frame = 0; frame < 300; ++frame)
    {
        // Adds 75 behaviours over the 300 frames, to make up for those that get destroyed.
        if (frame % 4 == 0)
            CreateActiveGameObjectWithComponents("walker", {"Transform"})
                ->AddComponentInternal(&MonoBehaviour::GetClassType(), walkerClass);
        for (int i = 0; i < 4; ++i)
            wanderers.Interfere();
        Frame();
        log.TakeText();
    }
    // The behaviours go first, and their coroutines with them, so that finishing the errands below
    // wakes nobody who would start something new.
    for (MonoBehaviour* each : FindAllObjects<MonoBehaviour>())
        DestroyObjectImmediate(each);
    for (ScriptingGCHandle& handle : wanderers.known)
        handle.ReleaseAndClear();
    for (Errand* errand : wanderers.errands)
        errand->Finish();
    EXPECT_EQ(s_HandleCount, 0);
}
