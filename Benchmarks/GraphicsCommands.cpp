/*
 * Times small graphics calls that one thread sends to another, first through the client device and
 * its render thread, then through a lock-free queue to a NullGfxDevice. A round ends when the
 * sender has waited for the other side, so carrying out the calls counts as well as sending them.
 */
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"

#include <benchmark/benchmark.h>
#include <readerwriterqueue/readerwriterqueue.h>
#include <thread>

// Calls on their way to the null device on another thread, until the last one is carried out.

static constexpr int kCalls = 100'000;
static constexpr int kCallsInADraw = 8; // the client shows the render thread what there is with each draw

static void CallThroughRenderThread(benchmark::State& state)
{
    InitializeAsyncUploadManager();
    g_GfxThreadingMode = kGfxThreadingModeThreaded;
    GfxDevice* device = CreateClientGfxDevice(kGfxDeviceNull);
    SetGfxDevice(device);
    for (auto _ : state)
    {
        for (int i = 0; i < kCalls; ++i)
        {
            // Of 100,000 calls, 12,500 are draws and the others set a matrix.
            if (i % kCallsInADraw == 0)
                device->DrawProcedural(kPrimitiveTriangles, 3, 1);
            else
                device->SetWorldMatrix(Matrix4x4f::identity);
        }
        device->FinishRendering();
    }
    state.SetItemsProcessed(state.iterations() * kCalls);
    DestroyGfxDevice();
    CleanupAsyncUploadManager();
}
// Real time, because the processor time of this thread would leave out the other one's work.
BENCHMARK(CallThroughRenderThread)->UseRealTime();

static void CallThroughReaderWriterQueue(benchmark::State& state)
{
    struct Call
    {
        // 1 sets the matrix, 2 asks for an answer and 0 ends the reader.
        uint32_t command;
        Matrix4x4f matrix;
    };
    // Room for 65,536 calls at first; enqueue allocates more if the reader falls behind.
    moodycamel::BlockingReaderWriterQueue<Call> queue(8 << 20 >> 7);
    moodycamel::BlockingReaderWriterQueue<int> done;
    std::thread reader(
        [&]
        {
            NullGfxDevice real(kMemGfxDevice);
            GfxDevice& device = real;
            // The comma waits for a call before its command is tested.
            for (Call call; queue.wait_dequeue(call), call.command != 0;)
            {
                if (call.command == 1)
                    device.SetWorldMatrix(call.matrix);
                else
                    done.enqueue(0);
            }
        });
    for (auto _ : state)
    {
        for (int i = 0; i < kCalls; ++i)
            queue.enqueue({1, Matrix4x4f::identity});
        // The queue keeps its order, so the answer means that the matrices before it are done.
        queue.enqueue({2, {}});
        int answer;
        done.wait_dequeue(answer);
    }
    // The reader uses both queues by reference, so it has to end before they go.
    queue.enqueue({0, {}});
    reader.join();
    state.SetItemsProcessed(state.iterations() * kCalls);
}
BENCHMARK(CallThroughReaderWriterQueue)->UseRealTime();
