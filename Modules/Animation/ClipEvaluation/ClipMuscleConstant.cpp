/*
 * Makes clip constants and checks that loaded ones are consistent before their numbers are used as
 * offsets. The check walks the stream frame by frame, then compares the sizes of the dense
 * samples, the start and stop values and the reference pose with the number of curves. Human curve
 * numbers are checked last, against the same total.
 */
#include "Modules/Animation/ClipEvaluation/ClipMuscleConstant.h"

#include <algorithm>
#include <span>

ClipMuscleConstant* CreateClipMuscleConstant(Clip* clip, RuntimeAllocator& allocator)
{
    auto* constant = allocator.New<ClipMuscleConstant>();
    constant->m_Clip = clip;
    // IsValidClip demands one entry for each curve, so the size is set here even before the values
    // are known.
    constant->m_ValueArrayDelta.Allocate(clip ? clip->GetCurveCount() : 0, allocator);
    return constant;
}

static bool IsValidStream(const StreamedClip& clip)
{
    constexpr size_t kWordsBeforeKeys = 2, kWordsOfKey = 5; // see StreamedClip
    const std::span<const uint32_t> words(clip.data.begin(), clip.data.size());
    for (size_t frame = 0; frame < words.size();)
    {
        if (words.size() - frame < kWordsBeforeKeys)
            return false;
        const size_t keyCount = words[frame + 1];
        frame += kWordsBeforeKeys;
        // Dividing can't overflow, as keyCount * 5 could in 32 bits. With 12 words left, 12 / 5
        // allows 2 keys and refuses 3.
        if (keyCount > (words.size() - frame) / kWordsOfKey)
            return false;
        for (size_t key = 0; key < keyCount; ++key, frame += kWordsOfKey)
            if (words[frame] >= clip.curveCount)
                return false;
    }
    return true;
}

bool IsValidClip(const ClipMuscleConstant& constant)
{
    const Clip* clip = constant.m_Clip ? &*constant.m_Clip : nullptr;
    if (!clip || !IsValidStream(clip->m_StreamedClip) ||
        clip->m_StreamedClip.curveCount > clip->m_StreamedClip.data.size()) // each has keys
        return false;
    const DenseClip& dense = clip->m_DenseClip;
    // A negative frame count must be refused before the cast makes it huge. With 0 frames and 5
    // curves the product 0 would match an empty array, so the curve count is also compared with
    // the samples.
    if (dense.m_FrameCount < 0 || uint64_t(dense.m_FrameCount) * dense.m_CurveCount != dense.m_SampleArray.size() ||
        dense.m_CurveCount > dense.m_SampleArray.size()) // each has samples
        return false;

    const uint64_t curveCount =
        uint64_t(clip->m_StreamedClip.curveCount) + dense.m_CurveCount + clip->m_ConstantClip.data.size();
    const uint64_t poseSize = constant.m_ValueArrayReferencePose.size();
    return constant.m_ValueArrayDelta.size() == curveCount && (poseSize == 0 || poseSize == curveCount) &&
           std::all_of(std::begin(constant.m_IndexArray), std::end(constant.m_IndexArray),
                       [&](int32_t curve) { return curve >= -1 && curve < int64_t(curveCount); });
}
