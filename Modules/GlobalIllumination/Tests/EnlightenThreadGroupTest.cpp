/*
 * Checks that a thread group runs each task on its worker until the task has no more to do or is
 * cancelled, through repeated starts and stops.
 */
#include "Modules/GlobalIllumination/EnlightenThreadGroup.h"

#include "Runtime/Allocator/Allocate.h"

#include <gtest/gtest.h>

TEST(EnlightenThreadGroupTest, EachThreadRunsItsTaskUntilThereIsNoMore)
{
    struct CountingTask : Enlighten::ITask
    {
        uint32_t Run(uint32_t worker) override
        {
            lastWorker = worker;
            // True asks for another run, so a task left alone runs three times.
            return ++runCount < 3;
        }
        int runCount = 0;
        uint32_t lastWorker = 0;
    };
    struct Cancel : Enlighten::ICancelQuery
    {
        bool IsCancelled() override { return true; }
    } cancel;

    auto* group = NewWithLabel<EnlightenThreadGroup>(kMemGI, 3U);
    group->Stop();
    for (int start = 0; start < 2; ++start)
    {
        group->Start();
        group->Start();
        for (int i = 0; i < 200; ++i)
        {
            CountingTask tasks[3];
            Enlighten::TaskRecord records[] = {
                {&tasks[0], nullptr, 0}, {&tasks[1], &cancel, 1}, {&tasks[2], nullptr, 2}};
            // The tasks are on the stack, so Execute may return only when the threads have
            // finished with them.
            group->Execute(records);
            ASSERT_EQ(tasks[0].runCount, 3);
            // The query says yes from the start, yet one run happens: it is asked after a run.
            ASSERT_EQ(tasks[1].runCount, 1) << "cancelled";
            ASSERT_EQ(tasks[2].runCount, 3);
            ASSERT_EQ(tasks[2].lastWorker, 2U);
        }
        group->Stop();
        group->Stop();
    }
    // Released while running, so Release must end the threads itself.
    group->Start();
    group->Release();
}
