/*
 * Sorts animation curves into three stores and writes each store into its own part of a clip.
 * AddCurve picks a store with ChooseStore, and Add notes the curve there with the place of its
 * first number. Build then writes the streamed, dense and constant parts and lists the bindings in
 * that same order, so a curve's place in the clip follows from the bindings before it. The stores
 * hold pointers, and the keys are read again during Build.
 */
#include "Modules/Animation/ClipBuilding/MuscleClipBuilder.h"

#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/ClipBuilding/StreamedClipBuilder.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

namespace
{
// Holds only for types made of floats alone, without padding: 1 for a float, 3 for a Vector3f, 4
// for a Quaternionf.
template <class T>
constexpr uint32_t kNumberCount = sizeof(T) / sizeof(float);

template <class T>
const float* GetNumbers(const T& value)
{
    return reinterpret_cast<const float*>(&value);
}

template <class T>
bool IsFinite(const T& value)
{
    return std::all_of(GetNumbers(value), GetNumbers(value) + kNumberCount<T>,
                       [](float number) { return std::isfinite(number); });
}

/// Whether the value as a whole is nearly zero, whatever its single numbers are.
template <class T>
bool IsZero(const T& value)
{
    float squaredLength = 0;
    for (uint32_t i = 0; i < kNumberCount<T>; ++i)
        squaredLength += GetNumbers(value)[i] * GetNumbers(value)[i];
    // An infinite or NaN number fails this comparison, so an infinite slope is never taken for
    // zero.
    return squaredLength <= 1e-12F;
}
template <class T>
bool IsSameValue(const T& a, const T& b)
{
    return IsZero(a - b);
}
bool IsSameValue(const Quaternionf& a, const Quaternionf& b)
{
    // A quaternion and its negative are the same rotation, so keys that differ only in sign count
    // as one value.
    return IsZero(a - b) || IsZero(a + b);
}

/// The slopes of whole numbers are those of steps.
template <class T>
bool IsConstantCurve(const dynamic_array<KeyframeTpl<T>>& keys, bool isIntCurve)
{
    // Whole numbers are compared exactly. Where their bits sit in a float, 1 and 2 are about
    // 1.4e-45 and 2.8e-45, and the tolerance would take them for equal.
    return std::all_of(keys.begin(), keys.end(),
                       [&](const KeyframeTpl<T>& key)
                       {
                           return isIntCurve ? key.value == keys[0].value
                                             : IsSameValue(key.value, keys[0].value) && IsZero(key.inSlope) &&
                                                   IsZero(key.outSlope);
                       });
}
} // namespace

template <class T>
auto MuscleClipBuilder::ChooseStore(const AnimationCurveTpl<T>& curve, bool isIntCurve) const -> Store
{
    const dynamic_array<KeyframeTpl<T>>& keys = curve.GetKeys();
    // Comes before the test of m_HighQuality, so a curve that never changes is stored as one value
    // even then.
    if (IsConstantCurve(keys, isIntCurve))
        return kConstant;
    // An infinite slope marks a step. Sampling would smear it over a frame, since
    // EvaluateDenseClip blends linearly between samples.
    const auto hasStep = [](const KeyframeTpl<T>& key) { return !IsFinite(key.inSlope) || !IsFinite(key.outSlope); };
    if (m_HighQuality || hasStep(keys[0]))
        return kStreamed;

    // Bytes of samples against bytes of keys.
    constexpr float kSampleSize = 4 * kNumberCount<T>, kKeySize = 12 + 16 * kNumberCount<T>;
    // A float curve of 1 second at 30 frames costs 30 * 4 = 120 bytes as samples. Four keys cost 4
    // * 28 = 112, so it stays keyed; five cost 140, so it may be sampled.
    const float duration = keys.back().time - keys.front().time;
    if (duration * m_SampleRate * kSampleSize > float(keys.size()) * kKeySize)
        return kStreamed;
    // The first key was tested above. Keys closer than a frame could fall between samples and be
    // lost: at 30 frames a second, a gap of 0.02 is about 0.013 too short. The slack of 0.0005
    // lets rounded times of neighbouring frames pass.
    for (size_t i = 1; i < keys.size(); ++i)
        if (hasStep(keys[i]) || std::abs(keys[i].time - keys[i - 1].time) - 1 / m_SampleRate < -0.0005F)
            return kStreamed;
    return kDense;
}

void MuscleClipBuilder::Add(Store store, Source source, const GenericBinding& binding, uint32_t count)
{
    Curves& curves = m_Stores[store];
    // The count before adding is the place of the first number: a vector and then a float in an
    // empty store get 0 and 3, and the count ends at 4.
    curves.list.push_back({source, binding, curves.count});
    curves.count += count;
}

template <class T>
void MuscleClipBuilder::AddCurve(const AnimationCurveTpl<T>& curve, const GenericBinding& binding)
{
    if (std::is_same_v<T, float> && binding.typeID == Transform::kPersistentTypeID)
        LogWarning("Cannot bind generic curve on Transform component, only position, rotation and scale curve are "
                   "supported.");
    else if (curve.IsValid())
        Add(ChooseStore(curve, binding.isIntCurve), &curve, binding, kNumberCount<T>);
}
// The template's body is visible only in this file, so others can link just these three kinds of
// curve.
template void MuscleClipBuilder::AddCurve(const AnimationCurve&, const GenericBinding&);
template void MuscleClipBuilder::AddCurve(const AnimationCurveVec3&, const GenericBinding&);
template void MuscleClipBuilder::AddCurve(const AnimationCurveQuat&, const GenericBinding&);

void MuscleClipBuilder::AddCurve(const dynamic_array<PPtrKeyframe>& keys, const GenericBinding& binding)
{
    // Each reference becomes one number that must not be blended, so these curves skip ChooseStore
    // and are always streamed.
    if (!keys.empty() && binding.typeID != Transform::kPersistentTypeID)
        Add(kStreamed, &keys, binding, 1);
}

bool MuscleClipBuilder::IsEmpty() const
{
    return std::all_of(std::begin(m_Stores), std::end(m_Stores),
                       [](const Curves& curves) { return curves.list.empty(); });
}

// --- Building ---

void MuscleClipBuilder::BuildStreamed(StreamedClip& clip, AnimationClipBindingConstant& bindings,
                                      RuntimeAllocator& allocator) const
{
    StreamedClipBuilder builder;
    // The mapping grows over all reference curves: with two keys each, the first curve gets the
    // values 0 and 1, the second 2 and 3. An object that occurs twice gets two entries.
    const auto addReferences = [&](uint32_t first, const dynamic_array<PPtrKeyframe>& keys)
    {
        // Their values are places in the list of objects.
        dynamic_array<float> times(kMemTempAlloc), values(kMemTempAlloc);
        for (const PPtrKeyframe& key : keys)
        {
            times.push_back(key.time);
            values.push_back(float(bindings.pptrCurveMapping.size()));
            bindings.pptrCurveMapping.push_back(key.value);
        }
        // AddSteps copies the numbers into keys of its own, so the temporary arrays may go
        // afterwards.
        builder.AddSteps(first, times.data(), values.data(), keys.size());
    };
    const Curves& curves = m_Stores[kStreamed];
    for (const Curve& curve : curves.list)
        std::visit(
            [&](auto* source)
            {
                if constexpr (requires { source->GetKeys(); })
                    builder.AddCurve(curve.first, *source);
                else
                    addReferences(curve.first, *source);
            },
            curve.source);
    builder.Build(clip, curves.count, allocator);
}

void MuscleClipBuilder::BuildDense(DenseClip& clip, RuntimeAllocator& allocator) const
{
    const Curves& curves = m_Stores[kDense];
    const auto [start, stop] = m_Range;
    const float frames = (stop - start) * m_SampleRate;
    // Rounds up, and a whole count gains a frame too: for 0 to 1 at 30, the sum 30 + 0.99999994
    // becomes 31 as a float, which gives 32 frames. An empty or reversed range still gets 2.
    clip.m_FrameCount = std::max(int32_t(frames >= 0 ? frames + 0.99999994F : frames) + 1, 2);
    clip.m_CurveCount = curves.count;
    clip.m_SampleRate = m_SampleRate;
    clip.m_BeginTime = start;
    clip.m_SampleArray.Allocate(uint32_t(clip.m_FrameCount) * curves.count, allocator);
    for (const Curve& curve : curves.list)
        std::visit(
            [&](auto* source)
            {
                // Lists of references have no GetKeys and are passed over here; they go only to
                // the streamed store.
                if constexpr (requires { source->GetKeys(); })
                    for (int32_t frame = 0; frame < clip.m_FrameCount; ++frame)
                    {
                        const auto value = source->Evaluate(float(frame) / m_SampleRate + start);
                        // Numbers lie frame by frame: with 8 in a frame, number 3 of frame 2 is at
                        // 2 * 8 + 3 = 19.
                        std::copy_n(GetNumbers(value), kNumberCount<std::decay_t<decltype(value)>>,
                                    clip.m_SampleArray.data() + size_t(frame) * curves.count + curve.first);
                    }
            },
            curve.source);
}

void MuscleClipBuilder::BuildConstant(ConstantClip& clip, RuntimeAllocator& allocator) const
{
    const Curves& curves = m_Stores[kConstant];
    clip.data.Allocate(curves.count, allocator);
    for (const Curve& curve : curves.list)
        std::visit(
            [&](auto* source)
            {
                if constexpr (requires { source->GetKeys(); })
                {
                    const auto& value = source->GetKey(0).value;
                    std::copy_n(GetNumbers(value), kNumberCount<std::decay_t<decltype(value)>>,
                                clip.data.data() + curve.first);
                }
            },
            curve.source);
}

ClipMuscleConstant* MuscleClipBuilder::Build(AnimationClipBindingConstant& bindings, RuntimeAllocator& allocator) const
{
    // Must come first, because BuildStreamed already adds to pptrCurveMapping.
    bindings.Clear();
    auto* clip = allocator.New<Clip>();
    BuildStreamed(clip->m_StreamedClip, bindings, allocator);
    BuildDense(clip->m_DenseClip, allocator);
    BuildConstant(clip->m_ConstantClip, allocator);
    ClipMuscleConstant* constant = CreateClipMuscleConstant(clip, allocator);

    // Turns a place within a store into one within the clip. With 7 streamed and 8 dense numbers,
    // number 3 of the constant store is 7 + 8 + 3 = 18. The order of Store must stay the order in
    // which EvaluateClip writes its values.
    uint32_t offset = 0;
    for (const Curves& curves : m_Stores)
    {
        for (const Curve& curve : curves.list)
        {
            bindings.genericBindings.push_back(curve.binding);
            if (GenericBindingIsAnimatorParameter(curve.binding))
                constant->m_IndexArray[curve.binding.attribute] = int32_t(offset + curve.first);
        }
        offset += curves.count;
    }
    return constant;
}
