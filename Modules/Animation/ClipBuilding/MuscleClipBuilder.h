#pragma once

#include "Modules/Animation/ClipEvaluation/ClipMuscleConstant.h"
#include "Modules/Animation/Clips/ClipBindingConstant.h"
#include "Modules/Animation/Clips/CurveRecords.h"
#include "Runtime/Core/DynamicArray.h"

#include <variant>

/// Makes of curves with keys what animators play. Each curve goes where it takes the least: what never changes is one
/// value, what has keys at nearly every frame is sampled, the rest keeps its keys.
///
///     MuscleClipBuilder builder(clip.GetRange(), clip.GetSampleRate(), false);
///     builder.AddCurve(curve, binding); ...
///     ClipMuscleConstant* constant = builder.Build(bindings, allocator);
///
/// The curves must live until then.
class MuscleClipBuilder
{
public:
    /// With high quality, the builder samples nothing.
    MuscleClipBuilder(std::pair<float, float> range, float sampleRate, bool highQuality)
        : m_Range(range), m_SampleRate(sampleRate), m_HighQuality(highQuality)
    {
    }

    /// Adds a curve. Weighted keys are not possible. A curve without keys, or with endless times, is left out.
    template <class T>
    void AddCurve(const AnimationCurveTpl<T>& curve, const GenericBinding& binding);
    void AddCurve(const dynamic_array<PPtrKeyframe>& keys, const GenericBinding& binding);
    bool IsEmpty() const;

    ClipMuscleConstant* Build(AnimationClipBindingConstant& bindings, RuntimeAllocator& allocator) const;

private:
    enum Store
    {
        kStreamed,
        kDense,
        kConstant,
        kStoreCount
    };
    using Source = std::variant<const AnimationCurve*, const AnimationCurveVec3*, const AnimationCurveQuat*,
                                const dynamic_array<PPtrKeyframe>*>;
    struct Curve
    {
        Source source;
        GenericBinding binding;
        uint32_t first; ///< the first of its numbers, among those of its store
    };
    struct Curves
    {
        dynamic_array<Curve> list{kMemTempAlloc};
        uint32_t count = 0; ///< how many numbers there are
    };

    void Add(Store store, Source source, const GenericBinding& binding, uint32_t count);
    template <class T>
    Store ChooseStore(const AnimationCurveTpl<T>& curve, bool isIntCurve) const;
    void BuildStreamed(StreamedClip& clip, AnimationClipBindingConstant& bindings, RuntimeAllocator& allocator) const;
    void BuildDense(DenseClip& clip, RuntimeAllocator& allocator) const;
    void BuildConstant(ConstantClip& clip, RuntimeAllocator& allocator) const;

    std::pair<float, float> m_Range;
    float m_SampleRate;
    bool m_HighQuality;
    Curves m_Stores[kStoreCount];
};
