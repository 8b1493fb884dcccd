#include "Modules/Animation/Clip/ClipEvaluation.h"

#include <bit>
#include <cmath>
#include <limits>

static constexpr float kBeforeAll = -std::numeric_limits<float>::infinity();

ClipMemory* CreateClipMemoryForCount(const Clip& clip, uint32_t curveCount, RuntimeAllocator& allocator)
{
    auto* memory = allocator.New<ClipMemory>();
    const uint32_t streamed = clip.m_StreamedClip.curveCount;
    *memory = {.segments = nullptr,
               .curveCount = streamed,
               .constantCount = curveCount - streamed - clip.m_DenseClip.m_CurveCount,
               .time = kBeforeAll};
    if (streamed)
    {
        memory->segments = static_cast<float*>(allocator.Allocate(streamed * 5 * sizeof(float), alignof(float)));
        std::fill_n(memory->segments, streamed * 5, 0.0F);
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
    allocator.Delete(memory->segments);
    allocator.Delete(memory);
}

static void SeekStreamedClip(const StreamedClip& clip, ClipMemory& memory, float time)
{
    if (!(time >= memory.time)) // back, or the last time was no number
        memory.cursor = 0;
    memory.time = time;

    const uint32_t* const words = clip.data.data();
    const uint32_t size = clip.data.size(), count = memory.curveCount;
    uint32_t frame = memory.cursor;
    while (frame < size)
    {
        const float frameTime = std::bit_cast<float>(words[frame]);
        if (!(time >= frameTime))
            break;
        const uint32_t keyCount = words[frame + 1];
        const uint32_t* key = words + frame + 2;
        for (uint32_t i = 0; i < keyCount; ++i, key += 5)
        {
            float* segment = memory.segments + key[0];
            *segment = frameTime;
            for (int j = 1; j <= 4; ++j)
                *(segment += count) = std::bit_cast<float>(key[j]);
        }
        frame += 2 + keyCount * 5;
    }
    memory.cursor = frame;
}

static void EvaluateStreamedClip(const StreamedClip& clip, ClipMemory& memory, float time, float* values)
{
    if (time != memory.time)
        SeekStreamedClip(clip, memory, time);
    const uint32_t count = memory.curveCount;
    const float *const start = memory.segments, *const a = start + count, *const b = a + count, *const c = b + count,
                       *const d = c + count;
    for (uint32_t i = 0; i < count; ++i)
    {
        // Of a staircase only the last coefficient counts. It may be the bits of a whole number, and must stay.
        const float t = time - start[i];
        const float change = ((a[i] * t + b[i]) * t + c[i]) * t;
        values[i] = change != 0 ? change + d[i] : d[i];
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
    const float place = (time - clip.m_BeginTime) * clip.m_SampleRate;
    const float whole = std::trunc(place);
    const float fraction = place - whole;
    // Just before the first frame it goes on backwards; farther out, on both sides, it stands still.
    const auto getFrame = [&](float frame)
    { return clip.m_SampleArray.data() + size_t(frame > 0 ? std::min(frame, last) : 0) * count; };
    const float* const from = getFrame(whole);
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
    std::copy_n(clip.m_ConstantClip.data.begin(), memory.constantCount, values);
}
