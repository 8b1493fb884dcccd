/*
 * Plays the clips of a list of animation states onto transforms and other properties, as one
 * weighted mix. Bind gathers the distinct values that the clips drive, resolves each to a target
 * below the root, and gives every state a curve table with the same numbering: quaternions first,
 * then vectors, then numbers. WritePose samples those tables, writes transforms at once through
 * the TransformWriter, and leaves the numbers in m_Values. WriteProperties sets these later, as a
 * step of its own. So Bind comes before WritePose, and WritePose before WriteProperties.
 */
#include "Modules/Animation/Legacy/AnimationStateMixer.h"

#include "Modules/Animation/Binding/LegacyPropertyBinding.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Legacy/StateCurves.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformBatchWriter.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

#include <algorithm>
#include <optional>

/// Writes the animated transforms, and tells of each hierarchy's changes once.
class AnimationStateMixer::TransformWriter
{
public:
    TransformWriter(dynamic_array<AnimatedTransform>& transforms, const Transform& root, bool animatesPhysics)
        : m_Transforms(transforms)
        , m_Root(root.GetTransformAccessUnsynced())
        , m_Options{.addedSystems = animatesPhysics
                                        ? TransformChangeDispatch::Get().GetSystemMaskForInterests(kInterestAnimation)
                                        : 0}
    {
    }

    /// Returns whether the root's hierarchy has changed.
    bool Finish()
    {
        // The last hierarchy is still open here. This must be the final call: m_Writer is empty
        // afterwards while m_Hierarchy stays set, so Open would take its short way and Write would
        // find no writer.
        Flush();
        return m_HasRootChanged;
    }

    /// The value is a vector or a rotation, as the kind has it.
    void Write(uint32_t index, Float4 value)
    {
        // All kinds but position and scale are taken as rotations, so Euler angles must have gone
        // through ToPose before.
        const AnimatedTransform& target = Open(index);
        if (target.kind == kTransformPosition)
            m_Writer->SetLocalPosition(target.slot, value);
        else if (target.kind == kTransformScale)
            m_Writer->SetLocalScale(target.slot, value);
        else
            m_Writer->SetLocalRotation(target.slot, value);
    }
    Float4 Read(uint32_t index)
    {
        const AnimatedTransform& target = Open(index);
        // AddPose counts on this returning what Write has just stored, although the changes have
        // not been flushed yet.
        const xform local = GetLocalXform({m_Hierarchy, target.slot});
        return target.kind == kTransformPosition ? local.t : target.kind == kTransformScale ? local.s : local.q;
    }

private:
    const AnimatedTransform& Open(uint32_t index)
    {
        AnimatedTransform& target = m_Transforms[index];
        // The slot is a remembered guess. It holds if the open hierarchy still has this very
        // transform there. The capacity is compared first because the slot may stem from another,
        // larger hierarchy.
        if (m_Hierarchy && target.slot < m_Hierarchy->capacity &&
            m_Hierarchy->transformPointers[target.slot] == target.transform) [[likely]]
            return target;
        const TransformAccess access = target.transform->GetTransformAccessUnsynced();
        if (access.hierarchy != m_Hierarchy)
        {
            // Must run before the two members change, as it reports the changes of the hierarchy
            // that is being left.
            Flush();
            access.hierarchy->CompleteJobs();
            m_Hierarchy = access.hierarchy;
            m_Transform = target.transform;
            m_Writer.emplace(access.hierarchy == m_Root.hierarchy ? m_Root : TransformAccess{access.hierarchy, 0},
                             m_Options);
        }
        target.slot = access.index;
        return target;
    }

    void Flush()
    {
        if (m_Writer && m_Writer->MarkChanges())
        {
            // Changes in the root's hierarchy are not announced here but handed to the caller
            // through Finish.
            if (m_Hierarchy == m_Root.hierarchy)
                m_HasRootChanged = true;
            else
                m_Transform->PrepareHierarchyForChanges();
        }
        m_Writer.reset();
    }

    // Refers to the mixer's own list, so slots that Open has looked up still serve in the next
    // frame.
    dynamic_array<AnimatedTransform>& m_Transforms;
    const TransformAccess m_Root;
    const TransformWriteOptions m_Options;
    TransformHierarchy* m_Hierarchy = nullptr;
    Transform* m_Transform = nullptr; // any transform of the hierarchy
    std::optional<TransformBatchWriter> m_Writer;
    bool m_HasRootChanged = false;
};

// --- Binding ---

/// The different values that the curves of all clips drive, by type.
class AnimationStateMixer::Keys
{
public:
    // Two clips that animate the same attribute at the same path share a key and are thus blended
    // into one value. The strings are not copied: a Keys object must not outlive the clips it was
    // filled from.
    struct Key
    {
        bool operator==(const Key&) const = default;

        core::string_ref path;
        core::string_ref attribute;
        const NativeTypeRecord* type;
        int32_t scriptID;
    };

    /// Tells each curve of the clip, with its key.
    template <class Visit>
    static void ForEachCurve(const AnimationClip& clip, Visit visit)
    {
        const auto visitTransforms = [&](const auto& records, core::string_ref attribute)
        {
            for (const auto& record : records)
                visit(record.curve, Key{record.path, attribute, &Transform::GetClassType(), 0});
        };
        visitTransforms(clip.GetRotationCurves(), "m_LocalRotation");
        visitTransforms(clip.GetEulerCurves(), "m_LocalEuler");
        visitTransforms(clip.GetPositionCurves(), "m_LocalPosition");
        visitTransforms(clip.GetScaleCurves(), "m_LocalScale");
        for (const FloatCurve& record : clip.GetFloatCurves())
            visit(record.curve, Key{record.path, record.attribute, record.classID.type, record.script.GetInstanceID()});
    }

    template <class T>
    void Add(const AnimationCurveTpl<T>&, const Key& key)
    {
        // The curve serves just to pick the list by its type. A key gets the list's size as its
        // index and is appended only if it is new, so the index is its place in the list.
        auto& keys = std::get<KeyList<T>>(m_Keys);
        if (keys.indices.try_emplace(key, uint32_t(keys.list.size())).second)
            keys.list.push_back(key);
    }
    template <class T>
    const dynamic_array<Key>& GetKeys() const
    {
        return std::get<KeyList<T>>(m_Keys).list;
    }
    template <class T>
    uint32_t GetIndex(const AnimationCurveTpl<T>&, const Key& key) const
    {
        // There is no check for a missing key: only keys that went through Add before may be asked
        // for.
        return std::get<KeyList<T>>(m_Keys).indices.find(key)->second;
    }

private:
    struct Hash
    {
        uint32_t operator()(const Key& key) const
        {
            // Type and script are left out. Keys that differ in them alone share a hash and are
            // told apart by the comparison.
            return core::hash<core::string_ref>()(key.path) ^ core::HashFnv1a(key.attribute);
        }
    };
    template <class T>
    struct KeyList
    {
        dynamic_array<Key> list;
        core::hash_map<Key, uint32_t, Hash> indices;
    };
    std::tuple<KeyList<Quaternionf>, KeyList<Vector3f>, KeyList<float>> m_Keys;
};

// Works in two passes over the same clips: the first collects the keys, the second enters each
// state's curves under the indices found. A key met in the second pass but not in the first would
// break GetIndex.
void AnimationStateMixer::Bind(const AnimationStateList& states, Transform& root)
{
    Unbind();
    Keys keys;
    for (const auto& state : states)
        if (const AnimationClip* clip = state->GetClipToPlay())
            Keys::ForEachCurve(*clip, [&](const auto& curve, const Keys::Key& key) { keys.Add(curve, key); });

    m_Curves = std::make_unique<BoundCurves>();
    // Returns the count so far, which is where the next type begins. With 2 rotation, 3 vector and
    // 4 number keys, m_FirstVector becomes 2, m_FirstNumber 5, and the count ends at 9.
    const auto bindAll = [&](const dynamic_array<Keys::Key>& list)
    {
        for (const Keys::Key& key : list)
        {
            BoundCurve curve;
            const core::string path(key.path, kMemTempAlloc), attribute(key.attribute, kMemTempAlloc);
            // A property that can't be bound still takes its place, as an empty curve. Leaving it
            // out would shift all indices behind it.
            if (!BindLegacyProperty({path, key.type, attribute, key.scriptID}, root, curve))
                curve = {};
            m_Curves->Add(std::move(curve));
        }
        return uint32_t(m_Curves->GetCount());
    };
    m_FirstVector = bindAll(keys.GetKeys<Quaternionf>());
    m_FirstNumber = bindAll(keys.GetKeys<Vector3f>());
    bindAll(keys.GetKeys<float>());
    m_Curves->Watch();
    m_Transforms.clear();
    // Runs parallel to the first m_FirstNumber bound curves. The cast holds since these keys all
    // have the Transform type. The pointer is null for an unbound one, and the slot 0 is just a
    // first guess for Open.
    for (uint32_t i = 0; i < m_FirstNumber; ++i)
        m_Transforms.push_back({static_cast<Transform*>((*m_Curves)[i].target), 0, (*m_Curves)[i].kind});

    for (const auto& state : states)
    {
        StateCurves& played = state->GetCurves();
        // Done for states without a clip too, so that no pointers into an earlier clip stay behind
        // and each table has one entry per key.
        std::get<0>(played).assign(keys.GetKeys<Quaternionf>().size(), {});
        std::get<1>(played).assign(keys.GetKeys<Vector3f>().size(), {});
        std::get<2>(played).assign(keys.GetKeys<float>().size(), {});
        const AnimationClip* clip = state->GetClipToPlay();
        if (!clip)
            continue;
        // A copy follows the mixing transforms of its original, not its own.
        const AnimationState& owner = state->GetOriginal() ? *state->GetOriginal() : *state;
        Keys::ForEachCurve(*clip,
                           [&]<class T>(const AnimationCurveTpl<T>& curve, const Keys::Key& key)
                           {
                               const uint32_t index = keys.GetIndex(curve, key);
                               const BoundCurve& bound = (*m_Curves)[GetFirst<T>() + index];
                               // The restriction concerns transforms alone; other properties are
                               // always mixed. The test for a missing target must come before the
                               // cast, which dereferences it.
                               const bool isMixed = key.type != &Transform::GetClassType() || !bound.target ||
                                                    owner.ShouldMixTransform(static_cast<Transform&>(*bound.target));
                               // Entries without a target stay null, and ForEachValue passes over
                               // them, so a null transform never reaches the writer. The pointer
                               // leads into the clip: when its curves change, a new Bind is needed
                               // before the next sampling.
                               if (bound.target && isMixed && curve.IsValid())
                                   std::get<dynamic_array<PlayedCurve<T>>>(played)[index].curve = &curve;
                           });
    }

    m_Curves->ListMaterialRenderers(m_MaterialRenderers);
}

void AnimationStateMixer::Unbind()
{
    // WriteProperties is walking through m_Curves and may call code that ends up here. Freeing
    // them now would pull them from under its loop.
    if (m_IsWriting)
        m_UnbindsAfterWriting = true;
    else
        m_Curves = nullptr;
}

void AnimationStateMixer::ReleaseMaterialProperties()
{
    // The renderers are kept by ID, so one that is no longer loaded is skipped. The list outlasts
    // Unbind, and this may therefore be called after it.
    for (const int32_t id : m_MaterialRenderers)
        if (auto* renderer = dynamic_object_cast<Renderer>(Object::FindLoaded(id)))
            renderer->SetPropertyBlock(nullptr);
    m_MaterialRenderers.clear_dealloc();
}

template <class T>
uint32_t AnimationStateMixer::GetFirst() const
{
    return std::is_same_v<T, Quaternionf> ? 0 : std::is_same_v<T, Vector3f> ? m_FirstVector : m_FirstNumber;
}

template <class T>
uint32_t AnimationStateMixer::GetEnd() const
{
    return std::is_same_v<T, Quaternionf> ? m_FirstVector
           : std::is_same_v<T, Vector3f>  ? m_FirstNumber
                                          : uint32_t(m_Curves->GetCount());
}

// --- Blending ---

/// Computes how much each state counts among those that drive a value. The weights make 1 together.
static void ComputeLayerWeights(std::span<AnimationState* const> states, std::span<float> weights)
{
    // Expects states of one layer side by side, with the layers that go first in front. Example:
    // weight 0.25 in the upper layer, 1 and 1 in the lower. The upper state gets 0.25 and leaves
    // 0.75; the lower scale is 0.75 / 2, so both get 0.375.
    float remaining = 1, total = 0;
    for (size_t first = 0, end; first < states.size(); first = end)
    {
        float sum = 0;
        for (end = first; end < states.size() && states[end]->GetLayer() == states[first]->GetLayer(); ++end)
            sum += states[end]->GetWeight();
        // A layer whose weights sum to less than 1 keeps them as they are and leaves the rest to
        // those below. Above 1, its states share what remained.
        const float scale = remaining / std::max(sum, 1.0F);
        for (size_t i = first; i < end; ++i)
            total += weights[i] = states[i]->GetWeight() * scale;
        // A sum above 1 would make this negative; such a layer leaves nothing.
        remaining = std::max(0.0F, remaining - sum * remaining);
    }
    // Spreads what no layer has claimed: a lone state with weight 0.5 gets 1. The total is above 0
    // because WritePose passes on only states that count, whose weights exceed 0.0001.
    for (float& weight : weights)
        weight /= total;
}

/// Calls write(curve's index, played curves, states, weights) for every value that a state drives.
template <class T, class Write>
void AnimationStateMixer::ForEachValue(ActiveStates states, Write write)
{
    using Played = PlayedCurve<T>;
    dynamic_array<AnimationState*> drivers(kMemTempAlloc), lastDrivers(kMemTempAlloc);
    dynamic_array<Played*> curves(states.size(), nullptr, kMemTempAlloc), played(kMemTempAlloc);
    dynamic_array<float> weights(states.size(), 0, kMemTempAlloc);
    for (size_t i = 0; i < states.size(); ++i)
        curves[i] = std::get<dynamic_array<Played>>(states[i]->GetCurves()).data();

    const uint32_t first = GetFirst<T>(), count = GetEnd<T>() - first;
    for (uint32_t value = 0; value < count; ++value)
    {
        drivers.clear();
        played.clear();
        for (size_t i = 0; i < states.size(); ++i)
        {
            // A state without a curve for this value takes no share in it, so the others make up
            // the full weight among themselves.
            if (!curves[i][value].curve)
                continue;
            drivers.push_back(states[i]);
            played.push_back(&curves[i][value]);
        }
        if (drivers.empty())
            continue;
        if (!(drivers == lastDrivers)) // mostly the same as for the value before
        {
            ComputeLayerWeights(drivers, std::span(weights.data(), drivers.size()));
            lastDrivers = drivers;
        }
        // The weights array is as long as the states; only its first played.size() entries belong
        // to this value.
        write(first + value, played, drivers, weights);
    }
}

static bool IsRotation(uint32_t kind)
{
    return kind == kTransformRotation || kind == kTransformEuler;
}

/// Turns a curve's value into one that the transform can take. Curves may hold Euler angles.
template <class T>
static Float4 ToPose(const AnimationCurveTpl<T>& curve, uint32_t kind, Float4 value)
{
    if (kind != kTransformEuler)
        return value;
    // Angles are evaluated as angles and converted afterwards, so all blending of rotations works
    // on quaternions.
    return ToLanes(EulerToQuaternion(ToVector(value) * kDegreesToRadians, RotationOrder(curve.GetRotationOrder())));
}

template <class T>
void AnimationStateMixer::BlendPose(ActiveStates states, TransformWriter& writer)
{
    ForEachValue<T>(states,
                    [&](uint32_t index, const auto& played, const auto& drivers, const auto& weights)
                    {
                        const uint32_t kind = m_Transforms[index].kind;
                        Float4 sum{};
                        for (size_t i = 0; i < played.size(); ++i)
                        {
                            const Float4 value =
                                ToPose(*played[i]->curve, kind, played[i]->Evaluate(drivers[i]->GetWrappedTime()));
                            // A quaternion and its negative are the same rotation, but would
                            // cancel out in a sum. Aligning brings each value to the side of the
                            // sum so far.
                            sum += (IsRotation(kind) ? QuatAlign(sum, value) : value) * weights[i];
                        }
                        writer.Write(index, sum);
                    });
}

void AnimationStateMixer::BlendProperties(ActiveStates states)
{
    m_Values.clear();
    ForEachValue<float>(states,
                        [&](uint32_t index, const auto& played, const auto& drivers, const auto& weights)
                        {
                            float value = 0;
                            // Mixing two such bit patterns by weight would give an unrelated
                            // number. The search stops at played.size(), since later entries may
                            // be left from another value; of equal weights, the first state wins.
                            if ((*m_Curves)[index].kind == kDiscreteIntField && !(*m_Curves)[index].binding)
                            {
                                // Its bits are a whole number: the heaviest state has it alone.
                                const size_t heaviest =
                                    std::max_element(weights.begin(), weights.begin() + played.size()) -
                                    weights.begin();
                                value = played[heaviest]->Evaluate(drivers[heaviest]->GetWrappedTime())[0];
                            }
                            else
                            {
                                for (size_t i = 0; i < played.size(); ++i)
                                    value += played[i]->Evaluate(drivers[i]->GetWrappedTime())[0] * weights[i];
                            }
                            m_Values.push_back({index, value});
                        });
}

// --- Additive states: what has changed since their first key comes on top ---

static Float4 AddChange(Float4 value, Float4 reference, Float4 now, float weight, bool isRotation)
{
    // With value 5, reference 1, now 3 and weight 0.5, the result is 6.
    if (!isRotation)
        return value + (now - reference) * weight;
    // The rotation that leads from the reference to now, on the identity's side, so that the part
    // taken of it goes the short way round.
    const Float4 change = QuatAlign(kIdentityRotation, QuatMul(QuatConjugate(reference), now));
    // A straight blend from the identity, which shortens the quaternion and so needs the
    // normalizing below. Weight 0 leaves the value as it is; half of a 90 degree turn gives 45
    // degrees.
    const Float4 part = kIdentityRotation + (change - kIdentityRotation) * weight;
    return QuatNormalizeSafe(QuatMul(value, QuatNormalizeSafe(part)));
}

template <class T>
void AnimationStateMixer::AddPose(ActiveStates states, TransformWriter& writer)
{
    ForEachValue<T>(states,
                    [&](uint32_t index, const auto& played, const auto& drivers, const auto&)
                    {
                        const auto& [transform, slot, kind] = m_Transforms[index];
                        // Results are kept by transform and kind, not by index, because indices
                        // may change with each Bind.
                        const uint64_t id = uint64_t(uint32_t(transform->GetInstanceID())) << 32 | kind;
                        AdditiveResult& last = m_AdditiveResults[id];
                        Float4 value = writer.Read(index);
                        // Without this, the change would pile up each frame. With base 5 and
                        // change 1, the first frame writes 6; the next reads 6, goes back to 5 and
                        // writes 6 again. If a blended state or a script has put another value
                        // there, that is the new base.
                        if (GetSetLanes(value != last.after) == 0) // nobody has written it since
                            value = last.before;
                        last.before = value;
                        for (size_t i = 0; i < played.size(); ++i)
                        {
                            const auto& curve = *played[i]->curve;
                            // The reference is the first key, so the curve must have one. Each
                            // state adds its change by its own weight, capped at 1; the shares
                            // that ForEachValue computes are not used, as additive states don't
                            // compete.
                            value = AddChange(value, ToPose(curve, kind, ToLanes(curve.GetKey(0).value)),
                                              ToPose(curve, kind, played[i]->Evaluate(drivers[i]->GetWrappedTime())),
                                              std::min(drivers[i]->GetWeight(), 1.0F), IsRotation(kind));
                        }
                        writer.Write(index, value);
                        // Read back because the comparison in the next frame is exact and has to
                        // be with what the transform really holds.
                        last.after = writer.Read(index);
                    });
}

bool AnimationStateMixer::DrivesOnly(const TransformHierarchy& hierarchy)
{
    // A single number curve, even an unbound one, makes this false. Transforms that were not found
    // don't matter, as nothing is written to them. Slots that are out of date are renewed on the
    // way.
    return m_FirstNumber == m_Curves->GetCount() &&
           std::all_of(m_Transforms.begin(), m_Transforms.end(),
                       [&](AnimatedTransform& animated)
                       {
                           const auto& [transform, slot, kind] = animated;
                           if (!transform ||
                               (slot < hierarchy.capacity && hierarchy.transformPointers[slot] == transform))
                               return true;
                           const TransformAccess access = transform->GetTransformAccessUnsynced();
                           animated.slot = access.index;
                           return access.hierarchy == &hierarchy;
                       });
}

// Needs bound curves, and states in the order that ComputeLayerWeights expects, which both lists
// keep. The additive passes must follow the blended ones, since they read the pose these have just
// written. Additive states have no effect on properties.
bool AnimationStateMixer::WritePose(const AnimationStateList& states, const Transform& root, bool animatesPhysics)
{
    dynamic_array<AnimationState*> blended(kMemTempAlloc), added(kMemTempAlloc);
    for (const auto& state : states)
    {
        if (state->Counts() && state->GetBlendMode() == kBlendStates)
            blended.push_back(state.get());
        else if (state->Counts() && state->GetBlendMode() == kAddState)
            added.push_back(state.get());
    }
    TransformWriter writer(m_Transforms, root, animatesPhysics);
    BlendPose<Quaternionf>(blended, writer);
    BlendPose<Vector3f>(blended, writer);
    AddPose<Quaternionf>(added, writer);
    AddPose<Vector3f>(added, writer);
    BlendProperties(blended);
    return writer.Finish();
}

void AnimationStateMixer::WriteProperties()
{
    m_IsWriting = true;
    Object* written = nullptr; // has been written, and must still be told
    for (const PropertyValue& value : m_Values)
    {
        // Setting a value or telling an object may make the bindings dirty. The remaining values
        // are then dropped, as their targets may no longer be right.
        if (m_Curves->IsDirty())
            break;
        const BoundCurve& curve = (*m_Curves)[value.curve];
        SetFloatValue(curve, value.value);
        // Tells an object once for a run of its values. For A, A, B, both values of A are set,
        // then B's, then A is told; B is told after the loop.
        if (!NeedsNotification(curve) || curve.target == written)
            continue;
        if (written)
            NotifyBoundTargetChanged(*written);
        written = curve.target;
    }
    if (written && !m_Curves->IsDirty())
        NotifyBoundTargetChanged(*written);
    m_IsWriting = false;
    // m_IsWriting has to be false by now, or Unbind would merely put itself off again.
    if (std::exchange(m_UnbindsAfterWriting, false))
        Unbind();
}
