/*
 * Keeps returned blocks in one list per size class, so that a later read can do without a fresh
 * allocation. AcquireBlock pops a block from its list or allocates one, and the deleter of the
 * shared pointer hands it back through ReleaseBlock. The first idle block gets a timer started on
 * the main thread. Its Sweep ages the lists, frees what has lain too long and drops the timer once
 * nothing is idle.
 */
#include "Modules/Video/AVFoundation/VideoReadBuffers.h"

#include "Host/RunLoop.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <atomic>
#include <bit>

namespace
{
constexpr int kClassCount = 8; // each has blocks twice as large as the one before
static_assert(VideoReadBuffers::kMinBlockSize << (kClassCount - 1) == VideoReadBuffers::kMaxBlockSize);

struct IdleBlock
{
    void* memory;
    uint32_t age; // in sweeps
};

struct SizeClass
{
    Mutex mutex;
    // Blocks join and leave at the back, so ages never rise from front to back, and Free can stop
    // at the first block it has to keep.
    dynamic_array<IdleBlock> idle{kMemVideo}; // the oldest first
};
SizeClass s_Classes[kClassCount];
std::atomic<uint32_t> s_IdleCount{0};
Host::RunLoop::Registration s_SweepTimer; // main thread

int GetClass(uint64_t size)
{
    // Rounds up to a class: 128 KiB gives 0, one byte more gives 1, and 300000 gives bit_width(2)
    // = 2, a block of 512 KiB. The size must not exceed kMaxBlockSize, which gives 7, the last
    // index of s_Classes.
    return std::bit_width((std::max(size, VideoReadBuffers::kMinBlockSize) - 1) / VideoReadBuffers::kMinBlockSize);
}

void UpdateSweepTimer()
{
    if (s_IdleCount == 0)
        s_SweepTimer.reset();
    else if (!s_SweepTimer)
        s_SweepTimer = Host::RunLoop::GetMain().AddTimer(1, &VideoReadBuffers::Sweep);
}

void ReleaseBlock(void* memory, int sizeClass)
{
    {
        const Mutex::AutoLock lock(s_Classes[sizeClass].mutex);
        s_Classes[sizeClass].idle.push_back({memory, 0});
    }
    // The last holder may let go on any thread, but s_SweepTimer belongs to the main thread, so
    // the update is posted there.
    if (++s_IdleCount == 1)
        Host::RunLoop::GetMain().Post(&UpdateSweepTimer);
}

/// Frees the oldest, as long as `isOld` says so of their age and of how many there are.
template <class IsOld>
void Free(SizeClass& sizeClass, const IsOld& isOld)
{
    const Mutex::AutoLock lock(sizeClass.mutex);
    dynamic_array<IdleBlock>& idle = sizeClass.idle;
    size_t count = 0;
    // The count shrinks as blocks go, which raises the limit: of 20 released together, the third
    // sweep finds age 2 and frees twelve, as the eight left need an age above 2.
    while (count < idle.size() && isOld(idle[count].age, uint32_t(idle.size() - count)))
        FreeWithLabel(idle[count++].memory, kMemVideo);
    idle.erase(idle.begin(), idle.begin() + count);
    for (IdleBlock& block : idle)
        ++block.age;
    s_IdleCount -= uint32_t(count);
}

void FreeAll(void*)
{
    for (SizeClass& sizeClass : s_Classes)
    {
        Free(sizeClass, [](uint32_t, uint32_t) { return true; });
        sizeClass.idle.clear_dealloc();
    }
    s_SweepTimer.reset();
}
const InitializeCleanupRecord s_Cleanup(nullptr, &FreeAll);
} // namespace

std::shared_ptr<uint8_t> VideoReadBuffers::AcquireBlock(uint64_t size)
{
    const int index = GetClass(size);
    SizeClass& sizeClass = s_Classes[index];
    void* memory = nullptr;
    {
        const Mutex::AutoLock lock(sizeClass.mutex);
        if (!sizeClass.idle.empty())
        {
            memory = sizeClass.idle.back().memory;
            sizeClass.idle.pop_back();
            --s_IdleCount;
        }
    }
    if (!memory)
        memory = AllocateWithLabel(kMinBlockSize << index, 16, kMemVideo);
    if (!memory)
        return nullptr;
    // The deleter carries the index, so the block returns to the class it was allocated for,
    // whatever size was asked for.
    return {static_cast<uint8_t*>(memory), [index](uint8_t* block) { ReleaseBlock(block, index); }};
}

uint32_t VideoReadBuffers::GetIdleCount()
{
    return s_IdleCount;
}

void VideoReadBuffers::Sweep()
{
    // The more there are, the sooner they go: after 2 seconds where there are ten, after 10 where there is one.
    for (SizeClass& sizeClass : s_Classes)
        Free(sizeClass, [](uint32_t age, uint32_t count) { return age > (count < 10 ? 10 - count : 1); });
    UpdateSweepTimer();
}
