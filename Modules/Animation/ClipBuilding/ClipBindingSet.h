#pragma once

#include "Modules/Animation/ClipEvaluation/ClipCurveIndexMap.h"
#include "Modules/Animation/Data/ValueArray.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

#include <memory>
#include <span>

class AnimationClip;

/// Tells what one clip of a set drives.
struct ClipCurveMap
{
    AnimationClip* clip = nullptr;
    /// How many curves must be evaluated. The curves behind these are constant in all clips, or drive nothing.
    uint32_t evaluatedCurveCount = 0;
    ClipCurveIndexMap curves;                             ///< empty for a clip that cannot be played
    const dynamic_array<PPtr<Object>>* objects = nullptr; ///< what the curves of references mean
};

/// A transform's property, by the path of the transform.
struct TransformBinding
{
    uint32_t path;
    uint32_t attribute; ///< a position, rotation or scale: an AnimatedPropertyKind
};

/// All that several clips animate together, each property once. Poses that they make lie in value arrays of one layout,
/// and can be mixed:
///
///     const auto set = BuildClipBindingSet(clips);
///     ValueArray* pose = CreateValueArray(*set->values, allocator);
///
/// Immutable. The clips and their data must live as long.
struct ClipBindingSet
{
    ClipBindingSet() = default;
    ClipBindingSet(const ClipBindingSet&) = delete;
    ~ClipBindingSet() { DestroyValueArrayConstant(values, allocator); }

    // All lists are in the order of their values.
    dynamic_array<GenericBinding> floats;
    dynamic_array<GenericBinding> ints;
    dynamic_array<GenericBinding> objects; ///< their values are ints, behind those of `ints`
    dynamic_array<TransformBinding> transforms;
    /// The number of transforms that move in any clip. They come first. All others have a single value, in all clips
    /// that drive them.
    uint32_t animatedTransformCount = 0;
    dynamic_array<float> constantTransformValues; ///< of the other transforms: three values each, four for rotations

    dynamic_array<ClipCurveMap> clips; ///< in the order in which they were given
    HeapRuntimeAllocator allocator{kMemAnimation};
    ValueArrayConstant* values = nullptr; ///< floats, ints, objects, then transforms
    int32_t gravityWeight = -1;           ///< the place of the float of this name in the layout
    bool hasRootMotion = false;           ///< in any of the clips
};

/// Finds all that the clips drive together. Clips may be null. `others` are values that are animated by something else.
std::unique_ptr<ClipBindingSet> BuildClipBindingSet(std::span<AnimationClip* const> clips,
                                                    std::span<const GenericBinding> others = {});
std::unique_ptr<ClipBindingSet> BuildClipBindingSet(std::span<const PPtr<AnimationClip>> clips);

/// Whether two clips, each by its binding, drive one value.
bool DriveSameValue(const GenericBinding& a, const GenericBinding& b);
