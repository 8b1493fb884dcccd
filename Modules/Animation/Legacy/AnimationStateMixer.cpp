#include "Modules/Animation/Legacy/AnimationStateMixer.h"

#include "Modules/Animation/Binding/LegacyPropertyBinding.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/StateCurves.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/ShaderPropertySheet.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformBatchWriter.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

#include <algorithm>
#include <optional>

static constexpr float kDegreesToRadians = 0.017453292F;

/// Writes the transforms that curves are bound to, and tells of each hierarchy's changes once.
class TransformWriter
{
public:
    /// `slots` keeps where each curve's transform was found: asking it takes long.
    TransformWriter(const BoundCurves& curves, std::span<uint32_t> slots, const Transform& root, bool animatesPhysics)
        : m_Curves(curves)
        , m_Slots(slots)
        , m_Root(root.GetTransformAccessUnsynced())
        , m_Options{.addedSystems = animatesPhysics
                                        ? TransformChangeDispatch::Get().GetSystemMaskForInterests(kInterestAnimation)
                                        : 0}
    {
    }
    ~TransformWriter() { Flush(); }

    /// The value is a vector or a rotation, as the curve's kind has it.
    void Write(uint32_t curve, const Vector3f& value)
    {
        const uint32_t slot = Open(curve);
        if (m_Curves[curve].kind == kTransformPosition)
            m_Writer->SetLocalPosition(slot, LoadFloat3(value.GetPtr()));
        else
            m_Writer->SetLocalScale(slot, LoadFloat3(value.GetPtr()));
    }
    void Write(uint32_t curve, const Quaternionf& value)
    {
        m_Writer->SetLocalRotation(Open(curve), LoadFloat4(value.GetPtr()));
    }

    template <class T>
    T Read(uint32_t curve)
    {
        const uint32_t slot = Open(curve);
        const TransformAccess access{m_Hierarchy, slot};
        if constexpr (std::is_same_v<T, Quaternionf>)
            return access.GetLocalRotation();
        else
            return m_Curves[curve].kind == kTransformPosition ? access.GetLocalPosition() : access.GetLocalScale();
    }

private:
    uint32_t Open(uint32_t curve)
    {
        const Object* target = m_Curves[curve].target;
        uint32_t& slot = m_Slots[curve];
        if (m_Hierarchy && slot < m_Hierarchy->capacity && m_Hierarchy->transformPointers[slot] == target) [[likely]]
            return slot;
        auto& transform = static_cast<Transform&>(*m_Curves[curve].target);
        const TransformAccess access = transform.GetTransformAccessUnsynced();
        if (access.hierarchy != m_Hierarchy)
        {
            Flush();
            access.hierarchy->CompleteJobs();
            m_Hierarchy = access.hierarchy;
            m_Transform = &transform;
            m_Writer.emplace(access.hierarchy == m_Root.hierarchy ? m_Root : TransformAccess{access.hierarchy, 0},
                             m_Options);
        }
        return slot = access.index;
    }

    void Flush()
    {
        if (m_Writer && m_Writer->MarkChanges())
            m_Transform->PrepareHierarchyForChanges();
        m_Writer.reset();
    }

    const BoundCurves& m_Curves;
    const std::span<uint32_t> m_Slots;
    const TransformAccess m_Root;
    const TransformWriteOptions m_Options;
    TransformHierarchy* m_Hierarchy = nullptr;
    Transform* m_Transform = nullptr; // one of the hierarchy's
    std::optional<TransformBatchWriter> m_Writer;
};

// --- Binding ---

/// The different values that the curves of all clips drive, by type.
class AnimationStateMixer::Keys
{
public:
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
        return std::get<KeyList<T>>(m_Keys).indices.find(key)->second;
    }

private:
    struct Hash
    {
        uint32_t operator()(const Key& key) const
        {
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

void AnimationStateMixer::Bind(const AnimationStateList& states, Transform& root)
{
    Unbind();
    Keys keys;
    for (const auto& state : states)
        if (const AnimationClip* clip = state->GetClip())
            Keys::ForEachCurve(*clip, [&](const auto& curve, const Keys::Key& key) { keys.Add(curve, key); });

    m_Curves = std::make_unique<BoundCurves>();
    const auto bindAll = [&](const dynamic_array<Keys::Key>& list)
    {
        for (const Keys::Key& key : list)
        {
            BoundCurve curve;
            const core::string path(key.path, kMemTempAlloc), attribute(key.attribute, kMemTempAlloc);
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
    m_Slots.assign(m_Curves->GetCount(), 0);
    m_Root = &root;

    for (const auto& state : states)
    {
        StateCurves& played = state->GetCurves();
        std::get<0>(played).assign(keys.GetKeys<Quaternionf>().size(), {});
        std::get<1>(played).assign(keys.GetKeys<Vector3f>().size(), {});
        std::get<2>(played).assign(keys.GetKeys<float>().size(), {});
        const AnimationClip* clip = state->GetClip();
        if (!clip)
            continue;
        const AnimationState& owner = state->GetOriginal() ? *state->GetOriginal() : *state;
        Keys::ForEachCurve(*clip,
                           [&]<class T>(const AnimationCurveTpl<T>& curve, const Keys::Key& key)
                           {
                               const uint32_t index = keys.GetIndex(curve, key);
                               const BoundCurve& bound = (*m_Curves)[GetFirst<T>() + index];
                               const bool isMixed = key.type != &Transform::GetClassType() || !bound.target ||
                                                    owner.ShouldMixTransform(static_cast<Transform&>(*bound.target));
                               if (bound.target && isMixed && curve.IsValid())
                                   std::get<dynamic_array<PlayedCurve<T>>>(played)[index].curve = &curve;
                           });
    }

    constexpr uint32_t kMaterialPropertyBinding = 22;
    const AnimationBindingInterface* materials =
        GenericAnimationBindings::Get().GetCustomBinding(kMaterialPropertyBinding);
    const Object* last = nullptr;
    for (const BoundCurve& curve : *m_Curves)
        if (materials && curve.binding == materials && std::exchange(last, curve.target) != curve.target)
            m_MaterialRenderers.push_back(curve.target->GetInstanceID());
}

void AnimationStateMixer::Unbind()
{
    if (m_IsWriting)
        m_UnbindsAfterWriting = true;
    else
        m_Curves = nullptr;
}

void AnimationStateMixer::ReleaseMaterialProperties()
{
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

/// Of those who drive a value, how much each counts. Together they make 1.
static void ComputeLayerWeights(std::span<AnimationState* const> states, std::span<float> weights)
{
    float remaining = 1, total = 0;
    for (size_t first = 0, end; first < states.size(); first = end)
    {
        float sum = 0;
        for (end = first; end < states.size() && states[end]->GetLayer() == states[first]->GetLayer(); ++end)
            sum += states[end]->GetWeight();
        const float scale = remaining / std::max(sum, 1.0F);
        for (size_t i = first; i < end; ++i)
            total += weights[i] = states[i]->GetWeight() * scale;
        remaining = std::max(0.0F, remaining - sum * remaining);
    }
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
        write(first + value, played, drivers, weights);
    }
}

static Quaternionf GetRotation(const AnimationCurveVec3& curve, const Vector3f& degrees)
{
    return EulerToQuaternion(degrees * kDegreesToRadians, RotationOrder(curve.GetRotationOrder()));
}

/// Along the shorter way.
static void Accumulate(Quaternionf& sum, const Quaternionf& rotation, float weight)
{
    const Float4 before = LoadFloat4(sum.GetPtr()), added = LoadFloat4(rotation.GetPtr());
    StoreFloat4(sum.GetPtr(), before + added * (TransformMath::Dot(before, added) < 0 ? -weight : weight));
}

void AnimationStateMixer::BlendPose(ActiveStates states, TransformWriter& writer)
{
    ForEachValue<Quaternionf>(states,
                              [&](uint32_t index, const auto& played, const auto& drivers, const auto& weights)
                              {
                                  Quaternionf sum(0, 0, 0, 0);
                                  for (size_t i = 0; i < played.size(); ++i)
                                      Accumulate(sum, played[i]->Evaluate(drivers[i]->GetWrappedTime()), weights[i]);
                                  writer.Write(index, sum);
                              });
    ForEachValue<Vector3f>(states,
                           [&](uint32_t index, const auto& played, const auto& drivers, const auto& weights)
                           {
                               const BoundCurve& curve = (*m_Curves)[index];
                               Quaternionf rotation(0, 0, 0, 0);
                               Vector3f vector = Vector3f::kZero;
                               for (size_t i = 0; i < played.size(); ++i)
                               {
                                   const Vector3f value = played[i]->Evaluate(drivers[i]->GetWrappedTime());
                                   if (curve.kind == kTransformEuler)
                                       Accumulate(rotation, GetRotation(*played[i]->curve, value), weights[i]);
                                   else
                                       vector += value * weights[i];
                               }
                               if (curve.kind == kTransformEuler)
                                   writer.Write(index, rotation);
                               else
                                   writer.Write(index, vector);
                           });
}

void AnimationStateMixer::BlendProperties(ActiveStates states)
{
    m_Values.clear();
    ForEachValue<float>(states,
                        [&](uint32_t index, const auto& played, const auto& drivers, const auto& weights)
                        {
                            float value = 0;
                            if ((*m_Curves)[index].kind == kDiscreteIntField && !(*m_Curves)[index].binding)
                            {
                                // Its bits are a whole number: the heaviest state has it alone.
                                const size_t heaviest =
                                    std::max_element(weights.begin(), weights.begin() + played.size()) -
                                    weights.begin();
                                value = played[heaviest]->Evaluate(drivers[heaviest]->GetWrappedTime());
                            }
                            else
                            {
                                for (size_t i = 0; i < played.size(); ++i)
                                    value += played[i]->Evaluate(drivers[i]->GetWrappedTime()) * weights[i];
                            }
                            m_Values.push_back({index, value});
                        });
}

// --- Additive states: what has changed since their first key comes on top ---

static Vector4f Pack(const Vector3f& vector)
{
    return Vector4f(vector, 0);
}
static Vector4f Pack(const Quaternionf& q)
{
    return Vector4f(q.x, q.y, q.z, q.w);
}

static void AddChange(Vector3f& value, const Vector3f& reference, const Vector3f& now, float weight)
{
    value += (now - reference) * weight;
}
static void AddChange(Quaternionf& value, const Quaternionf& reference, const Quaternionf& now, float weight)
{
    Quaternionf change = Conjugate(reference) * now;
    if (change.w < 0)
        change = -change;
    value = NormalizeSafe(value * NormalizeSafe(Quaternionf::kIdentity + (change - Quaternionf::kIdentity) * weight));
}

/// `convert` makes a Value, as the transform has it, from a value of the curves.
template <class Value, class Played, class Convert>
void AnimationStateMixer::AddChanges(uint32_t index, ActiveStates states, const Played& played, Convert convert,
                                     TransformWriter& writer)
{
    const BoundCurve& target = (*m_Curves)[index];
    Value current = writer.Read<Value>(index);
    AdditiveResult& last = m_AdditiveResults[uint64_t(uint32_t(target.target->GetInstanceID())) << 32 | target.kind];
    if (Pack(current) == last.after) // nobody has written it since
        std::copy_n(last.before.GetPtr(), sizeof(Value) / sizeof(float), current.GetPtr());
    last.before = Pack(current);
    for (size_t i = 0; i < states.size(); ++i)
    {
        const auto& curve = *played[i]->curve;
        AddChange(current, convert(curve, curve.GetKey(0).value),
                  convert(curve, played[i]->Evaluate(states[i]->GetWrappedTime())),
                  std::min(states[i]->GetWeight(), 1.0F));
    }
    writer.Write(index, current);
    last.after = Pack(writer.Read<Value>(index));
}

static constexpr auto kAsItIs = [](const auto&, const auto& value) { return value; };

void AnimationStateMixer::AddPose(ActiveStates states, TransformWriter& writer)
{
    ForEachValue<Quaternionf>(states, [&](uint32_t index, const auto& played, const auto& drivers, const auto&)
                              { AddChanges<Quaternionf>(index, drivers, played, kAsItIs, writer); });
    ForEachValue<Vector3f>(states,
                           [&](uint32_t index, const auto& played, const auto& drivers, const auto&)
                           {
                               if ((*m_Curves)[index].kind == kTransformEuler)
                                   AddChanges<Quaternionf>(index, drivers, played, &GetRotation, writer);
                               else
                                   AddChanges<Vector3f>(index, drivers, played, kAsItIs, writer);
                           });
}

void AnimationStateMixer::WritePose(const AnimationStateList& states, bool animatesPhysics)
{
    dynamic_array<AnimationState*> blended(kMemTempAlloc), added(kMemTempAlloc);
    for (const auto& state : states)
    {
        if (state->Counts() && state->GetBlendMode() == kBlendStates)
            blended.push_back(state.get());
        else if (state->Counts() && state->GetBlendMode() == kAddState)
            added.push_back(state.get());
    }
    TransformWriter writer(*m_Curves, {m_Slots.data(), m_Slots.size()}, *m_Root, animatesPhysics);
    BlendPose(blended, writer);
    AddPose(added, writer);
    BlendProperties(blended);
}

void AnimationStateMixer::WriteProperties()
{
    m_IsWriting = true;
    Object* written = nullptr; // must still be told
    for (const PropertyValue& value : m_Values)
    {
        if (m_Curves->IsStale())
            break;
        const BoundCurve& curve = (*m_Curves)[value.curve];
        SetFloatValue(curve, value.value);
        if (!NeedsNotification(curve) || curve.target == written)
            continue;
        if (written)
            NotifyBoundTargetChanged(*written);
        written = curve.target;
    }
    if (written && !m_Curves->IsStale())
        NotifyBoundTargetChanged(*written);
    m_IsWriting = false;
    if (std::exchange(m_UnbindsAfterWriting, false))
        Unbind();
}
