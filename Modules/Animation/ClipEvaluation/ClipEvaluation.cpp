/*
 * Computes all values of a clip at a time, in the order streamed, dense, constant.
 * CreateClipMemory sets up the state of one player, EvaluateClip is then called for each time, and
 * DestroyClipMemory ends it. The memory remembers for each streamed curve its current key and when
 * that began, so playing forwards reads only the frames passed since the last call. Dense and
 * constant curves need no such state.
 */
#include "Modules/Animation/ClipEvaluation/ClipEvaluation.h"

#include "Runtime/Math/Float4.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

static constexpr uint32_t kWordsPerKey = 5; // see StreamedClip
static constexpr float kBeforeAll = -std::numeric_limits<float>::infinity();

// The count may be smaller than the clip's own, which cuts off constant curves at the end: with 7
// streamed, 8 dense and 8 constant ones, a count of 20 leaves 5. It must cover at least the
// streamed and dense curves, or the unsigned subtraction wraps around.
ClipMemory* CreateClipMemoryForCount(const Clip& clip, uint32_t curveCount, RuntimeAllocator& allocator)
{
    auto* memory = allocator.New<ClipMemory>();
    const uint32_t streamed = clip.m_StreamedClip.curveCount;
    *memory = {.keys = nullptr,
               .starts = nullptr,
               .curveCount = streamed,
               .hasAllKeys = false,
               .constantCount = curveCount - streamed - clip.m_DenseClip.m_CurveCount,
               .time = kBeforeAll};
    if (streamed)
    {
        // One allocation holds both arrays, the keys first and the starts behind them.
        // DestroyClipMemory therefore releases only the keys.
        memory->keys = static_cast<uint32_t*>(allocator.Allocate(streamed * 2 * sizeof(uint32_t), alignof(uint32_t)));
        memory->starts = reinterpret_cast<float*>(memory->keys + streamed);
        std::fill_n(memory->keys, streamed, ClipMemory::kNoKey);
        std::fill_n(memory->starts, streamed, 0.0F);
    }
    return memory;
}

ClipMemory* CreateClipMemory(const Clip& clip, RuntimeAllocator& allocator)
{
    return CreateClipMemoryForCount(clip, clip.GetCurveCount(), allocator);
}

void DestroyClipMemory(ClipMemory* memory, RuntimeAllocator& allocator)
{
    if (!memory)
        return;
    allocator.Delete(memory->keys);
    allocator.Delete(memory);
}

static void SeekStreamedClip(const StreamedClip& clip, ClipMemory& memory, float time)
{
    // Going back replays the stream from its first frame. Old keys are not cleared but
    // overwritten, which relies on the first frame having a key for each curve, as
    // StreamedClipBuilder writes it.
    if (!(time >= memory.time)) // time goes backwards, or was NaN
        memory.cursor = 0;
    memory.time = time;

    const uint32_t* const words = clip.data.data();
    const uint32_t size = clip.data.size();
    uint32_t frame = memory.cursor;
    while (frame < size)
    {
        const float frameTime = std::bit_cast<float>(words[frame]);
        if (!(time >= frameTime))
            break;
        // A frame at word 0 with 3 keys ends at 2 + 3 * 5 = 17, where the next one starts.
        const uint32_t end = frame + 2 + words[frame + 1] * kWordsPerKey;
        for (frame += 2; frame < end; frame += kWordsPerKey)
        {
            // Remembers the word after the curve's number, where its four coefficients begin.
            memory.keys[words[frame]] = frame + 1;
            memory.starts[words[frame]] = frameTime;
        }
    }
    memory.cursor = frame;
    if (!memory.hasAllKeys)
        memory.hasAllKeys = std::find(memory.keys, memory.keys + memory.curveCount, ClipMemory::kNoKey) ==
                            memory.keys + memory.curveCount;
}

static Float4 EvaluateSegments(Float4 t, Float4 a, Float4 b, Float4 c, Float4 d)
{
    // Of a staircase only the last coefficient counts. It may be the bits of a whole number, and must stay.
    const Float4 change = ((a * t + b) * t + c) * t;
    // Bits of a small whole number are a subnormal float, which an addition may flush to zero,
    // even if it adds nothing.
    return change != 0 ? change + d : d;
}

static void EvaluateStreamedClip(const StreamedClip& clip, ClipMemory& memory, float time, float* values)
{
    if (time != memory.time)
        SeekStreamedClip(clip, memory, time);
    const auto* const words = reinterpret_cast<const float*>(clip.data.data());
    const uint32_t count = memory.curveCount;
    uint32_t i = 0;
    // Four curves at once are loaded without a look at kNoKey, so this needs a key for each curve.
    // Of 10 curves, 8 are done here and 2 in the loop below.
    for (; memory.hasAllKeys && i + 4 <= count; i += 4)
    {
        const uint32_t* const keys = memory.keys + i;
        const Float4 first = LoadFloat4(words + keys[0]), second = LoadFloat4(words + keys[1]),
                     third = LoadFloat4(words + keys[2]), fourth = LoadFloat4(words + keys[3]);
        // Turns four rows of a, b, c, d into one row for each coefficient: ab holds a1 a2 b1 b2
        // and ab2 holds a3 a4 b3 b4, from which come a1 to a4 and b1 to b4.
        const Float4 ab = Shuffle<0, 4, 1, 5>(first, second), cd = Shuffle<2, 6, 3, 7>(first, second),
                     ab2 = Shuffle<0, 4, 1, 5>(third, fourth), cd2 = Shuffle<2, 6, 3, 7>(third, fourth);
        StoreFloat4(values + i, EvaluateSegments(time - LoadFloat4(memory.starts + i), Shuffle<0, 1, 4, 5>(ab, ab2),
                                                 Shuffle<2, 3, 6, 7>(ab, ab2), Shuffle<0, 1, 4, 5>(cd, cd2),
                                                 Shuffle<2, 3, 6, 7>(cd, cd2)));
    }
    for (; i < count; ++i)
    {
        const uint32_t key = memory.keys[i];
        if (key == ClipMemory::kNoKey)
        {
            values[i] = 0;
            continue;
        }
        const Float4 coefficients = LoadFloat4(words + key);
        values[i] = EvaluateSegments(Splat(time - memory.starts[i]), Splat(coefficients[0]), Splat(coefficients[1]),
                                     Splat(coefficients[2]), Splat(coefficients[3]))[0];
    }
}

static void EvaluateDenseClip(const DenseClip& clip, float time, float* values)
{
    const uint32_t count = clip.m_CurveCount;
    if (clip.m_FrameCount <= 0)
    {
        std::fill_n(values, count, 0.0F);
        return;
    }
    const float last = float(clip.m_FrameCount - 1);
    // With a start of 0 and 30 frames a second, time 0.05 is place 1.5, halfway between frames 1
    // and 2.
    const float place = (time - clip.m_BeginTime) * clip.m_SampleRate;
    const float whole = std::trunc(place);
    const float fraction = place - whole;
    // Just before the first frame it goes on backwards; farther out, on both sides, it stands still.
    const auto getFrame = [&](float frame)
    { return clip.m_SampleArray.data() + size_t(frame > 0 ? std::min(frame, last) : 0) * count; };
    const float* const from = getFrame(whole);
    // Place -0.5 truncates to zero, so frames 0 and 1 are used with a fraction of -0.5: samples 2
    // and 4 give 1. At -1.5 both are frame 0, and past the end both are the last, so the fraction
    // has no effect.
    const float* const to = getFrame(whole < 0 ? 0 : whole + 1);
    for (uint32_t i = 0; i < count; ++i)
        values[i] = from[i] + (to[i] - from[i]) * fraction;
}

void EvaluateClip(const Clip& clip, ClipMemory& memory, float time, float* values)
{
    if (memory.curveCount)
        EvaluateStreamedClip(clip.m_StreamedClip, memory, time, values);
    values += memory.curveCount;
    if (clip.m_DenseClip.m_CurveCount)
        EvaluateDenseClip(clip.m_DenseClip, time, values);
    values += clip.m_DenseClip.m_CurveCount;
    // The count comes from the memory, not from the clip, so a memory made for fewer curves also
    // writes fewer values.
    std::copy_n(clip.m_ConstantClip.data.begin(), memory.constantCount, values);
}
