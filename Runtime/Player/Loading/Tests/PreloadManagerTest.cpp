#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Player/Loading/PreloadManagerOperation.h"
#include "Tests/Support/GameObjectSystem.h"

#include <functional>
#include <gtest/gtest.h>

namespace
{
/// Notes what is done with it: "p" performed, "i" integrated.
class Step final : public PreloadManagerOperation
{
public:
    struct Options
    {
        int32_t priority = 0;
        bool allowActivation = true;
        bool tracksIntegration = false;
        bool mayPerformDuringIntegration = true;
        bool mayContinue = true;
        bool mustComplete = false;
        std::function<void()> perform;
        std::function<void()> slice; ///< once
        std::function<void()> integrate;
    };

    Step(const char* name, Options options)
        : PreloadManagerOperation(kMemDefault), m_Name(name), m_Options(std::move(options))
    {
        SetPriority(m_Options.priority);
        ++s_LivingCount;
    }

    void Perform() override
    {
        Note("p");
        if (m_Options.perform)
            m_Options.perform();
    }
    bool IntegrateTimeSliced(float) override
    {
        if (const auto slice = std::exchange(m_Options.slice, nullptr))
            slice();
        return true;
    }
    void IntegrateMainThread() override
    {
        if (m_Options.integrate)
            m_Options.integrate();
        Note("i");
    }
    bool GetAllowSceneActivation() const override { return m_Options.allowActivation; }
    void SetAllowSceneActivation(bool allow) override { m_Options.allowActivation = allow; }
    bool TracksPendingIntegration() const override { return m_Options.tracksIntegration; }
    bool MayPerformDuringPendingIntegration() const override { return m_Options.mayPerformDuringIntegration; }
    bool MayContinueBeforeIntegration() const override { return m_Options.mayContinue; }
    bool MustCompleteNextFrame() const override { return m_Options.mustComplete; }

    static inline std::atomic<int> s_LivingCount;
    static std::string TakeTrace()
    {
        Mutex::AutoLock lock(s_Mutex);
        return std::exchange(s_Trace, "");
    }

private:
    ~Step() override { --s_LivingCount; }
    void Note(const char* event)
    {
        Mutex::AutoLock lock(s_Mutex);
        s_Trace += event + m_Name + " ";
    }

    static inline Mutex s_Mutex;
    static inline std::string s_Trace;

    std::string m_Name;
    Step::Options m_Options;
};

struct PreloadManagerTest : testing::Test, GameObjectSystem
{
    /// The manager's reference alone keeps it.
    Step* Add(const char* name, Step::Options options = {})
    {
        Step* step = NewWithLabel<Step>(kMemDefault, name, std::move(options));
        manager.AddToQueue(*step);
        step->Release();
        return step;
    }

    PreloadManager manager;
    Semaphore signal;
};
} // namespace

TEST_F(PreloadManagerTest, RunsOperationsByPriority)
{
    Add("low");
    Add("high", {.priority = 5});
    Add("late");
    EXPECT_TRUE(manager.IsLoadingOrQueued());
    manager.WaitForAllAsyncOperationsToComplete();
    EXPECT_FALSE(manager.IsLoadingOrQueued());

    const std::string trace = Step::TakeTrace();
    for (const char* name : {"phigh", "plow", "plate"})
        EXPECT_NE(trace.find(name), std::string::npos);
    EXPECT_LT(trace.find("phigh"), trace.find("plow"));
    EXPECT_LT(trace.find("ihigh"), trace.find("ilow"));
    EXPECT_LT(trace.find("ilow"), trace.find("ilate"));
}

TEST_F(PreloadManagerTest, OperationsWaitForWhatTheyMustNotDisturb)
{
    Step* held =
        Add("scene", {.allowActivation = false, .tracksIntegration = true, .perform = [&] { signal.Signal(); }});
    Add("unload", {.mayPerformDuringIntegration = false, .mayContinue = false});
    Add("next");
    manager.UpdatePreloading();
    signal.WaitForSignal();
    for (int i = 0; i < 5; ++i)
    {
        Thread::Sleep(0.0005);
        manager.UpdatePreloading();
    }
    EXPECT_EQ(Step::TakeTrace(), "pscene ");
    held->SetAllowSceneActivation(true);
    manager.WaitForAllAsyncOperationsToComplete();
    EXPECT_EQ(Step::TakeTrace(), "iscene punload iunload pnext inext ");
}

TEST_F(PreloadManagerTest, AnIntegrationMayWaitForOthers)
{
    Add("outer", {.tracksIntegration = true,
                  .mayContinue = false,
                  .integrate = [&]
                  {
                      Add("inner", {.mayPerformDuringIntegration = false});
                      manager.WaitForAllAsyncOperationsToComplete();
                      manager.SetThreadPriority(1);
                  }});
    manager.WaitForAllAsyncOperationsToComplete();
    EXPECT_EQ(Step::TakeTrace(), "pouter pinner iinner iouter ");
    EXPECT_EQ(manager.GetThreadPriority(), 1);
}

TEST_F(PreloadManagerTest, ObjectsThatAwakeMayWaitForTheirOwnOperation)
{
    const auto wait = [&]
    {
        Add("inner");
        manager.WaitForAllAsyncOperationsToComplete();
        EXPECT_FALSE(manager.IsLoadingOrQueued());
    };
    Add("outer", {.slice = wait});
    manager.WaitForAllAsyncOperationsToComplete();
    EXPECT_EQ(Step::s_LivingCount, 0);
    EXPECT_NE(Step::TakeTrace().find("iouter "), std::string::npos);
}

TEST_F(PreloadManagerTest, AnEndlessChainOfLoadsIsInterrupted)
{
    int count = 0;
    std::function<void()> addNext = [&]
    {
        ++count;
        Add("next", {.mustComplete = true, .integrate = addNext});
    };
    Add("first", {.integrate = addNext});
    Add("last");
    manager.WaitForAllOfThisFrame();
    EXPECT_GT(count, 2);
    EXPECT_NE(Step::TakeTrace().find("ilast "), std::string::npos);

    const int before = count;
    manager.UpdatePreloading();
    EXPECT_GT(count, before);
    addNext = [] {};
    manager.Stop();
    Step::TakeTrace();
}

TEST_F(PreloadManagerTest, StopFinishesWhatHasBegun)
{
    Semaphore stopping;
    Add("busy", {.allowActivation = false,
                 .perform = [&]
                 {
                     signal.Signal();
                     stopping.WaitForSignal();
                     Thread::Sleep(0.005);
                 }});
    Add("waiting", {.priority = -1});
    manager.UpdatePreloading();
    signal.WaitForSignal();
    stopping.Signal();
    manager.Stop();
    EXPECT_EQ(Step::TakeTrace(), "pbusy ibusy ");
    EXPECT_EQ(Step::s_LivingCount, 0); // the other one is dropped

    Add("again", {.perform = [&] { signal.Signal(); },
                  .integrate =
                      [&]
                  {
                      Add("last"); // in a scene that awakes while the player quits
                      manager.WaitForAllAsyncOperationsToComplete();
                  }});
    manager.UpdatePreloading();
    signal.WaitForSignal();
    manager.Stop();
    EXPECT_EQ(Step::TakeTrace(), "pagain plast ilast iagain ");
}
