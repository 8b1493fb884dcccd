#include "Modules/Animation/Animator/AnimatorBindings.h"

#include "Modules/Animation/Avatar/SkeletonValues.h"
#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <bit>
#include <cmath>

static Transform& GetTransformOf(const BoundCurve& curve)
{
    return static_cast<Transform&>(*curve.target);
}

/// The transforms below a root, by the CRC-32 of the way to them. The first one of a path counts.
class TransformsByPath
{
public:
    explicit TransformsByPath(Transform& root) { Add(root, CRC32Begin(), true); }

    Transform* Find(uint32_t path) const
    {
        const auto found = m_Transforms.find(path);
        return found == m_Transforms.end() ? nullptr : found->second;
    }

private:
    void Add(Transform& transform, uint32_t crc, bool isRoot)
    {
        m_Transforms.insert(isRoot ? 0 : CRC32End(crc), &transform);
        if (!isRoot)
            crc = CRC32Update(crc, "/", 1);
        for (Transform& child : transform.GetChildren())
        {
            const core::string_ref name = child.GetName();
            Add(child, CRC32Update(crc, name.data(), name.size()), false);
        }
    }

    core::hash_map<uint32_t, Transform*> m_Transforms{kMemTempAlloc};
};

// --- Places ---

void BoundTransforms::Watch()
{
    m_Curves.Watch();
    m_TargetCount = m_Curves.GetTargetCount();
    for (const BoundCurve& curve : m_Curves)
        m_Places.push_back({static_cast<Transform*>(curve.target), 0, curve.kind, curve.propertyIndex});
}

bool BoundTransforms::Find(const TransformHierarchy& hierarchy, Place& place)
{
    const TransformAccess access = place.transform->GetTransformAccessUnsynced();
    place.slot = access.index;
    return access.hierarchy == &hierarchy;
}

/// Forgets transforms that were destroyed. New objects may have got their memory by now, and even their slots.
void BoundTransforms::ForgetDestroyed() const
{
    m_TargetCount = m_Curves.GetTargetCount();
    for (size_t i = 0; i < m_Places.size(); ++i)
        m_Places[i].transform = static_cast<Transform*>(m_Curves[i].target);
}

// --- The avatar's transforms ---

/// Finds the root bone of a skinned mesh on the transform, as a node of the avatar's skeleton. Returns -1 when there is
/// none.
static int32_t FindRootBone(const Transform& transform, const AvatarConstant& avatar)
{
    const auto* renderer = transform.GetGameObject().GetComponent<SkinnedMeshRenderer>();
    const Mesh* mesh = renderer ? renderer->GetMesh() : nullptr;
    return mesh ? SkeletonFindNode(*avatar.m_AvatarSkeleton, mesh->GetRootBoneNameHash()) : -1;
}

AvatarTransforms::AvatarTransforms(Transform& root, const AvatarConstant& avatar, bool hasTransformHierarchy)
{
    if (!hasTransformHierarchy && avatar.GetNodeCount())
    {
        // Those that are left lie below the root, under their own names.
        const BlobArray<uint32_t>& names = avatar.m_SkeletonNameIDArray;
        for (Transform& child : root.GetChildren())
        {
            const auto name = std::find(names.begin(), names.end(), HashName(child.GetName()));
            const int32_t node = name == names.end() ? -1 : int32_t(name - names.begin());
            const int32_t rootBone = FindRootBone(child, avatar);
            if (node != -1 || rootBone != -1)
                Add(child, node, rootBone == -1 ? node : rootBone);
        }
    }
    else if (avatar.IsHuman())
    {
        const TransformsByPath transforms(root);
        const Skeleton& skeleton = *avatar.m_AvatarSkeleton;
        dynamic_array<bool> isMoved(skeleton.GetNodeCount(), false, kMemTempAlloc);
        for (int32_t node = avatar.m_HumanSkeletonIndexArray[0]; node != -1; node = skeleton.GetParent(node))
            isMoved[node] = true;
        for (const int32_t node : avatar.m_HumanSkeletonIndexArray)
            if (node != -1)
                isMoved[node] = true;
        for (uint32_t node = 0; node < isMoved.size(); ++node)
            if (Transform* transform = isMoved[node] ? transforms.Find(skeleton.m_ID[node]) : nullptr)
                Add(*transform, int32_t(node), int32_t(node));
    }
    m_Transforms.Watch();
}

void AvatarTransforms::Add(Transform& transform, int32_t node, int32_t poseNode)
{
    m_Transforms.Add({.propertyIndex = uint32_t(node), .target = &transform, .kind = kTransformRotation});
    m_PoseNodes.push_back(poseNode);
}

Transform* AvatarTransforms::GetTransform(int32_t node) const
{
    for (const BoundCurve& curve : m_Transforms.GetCurves())
        if (curve.target && curve.propertyIndex == uint32_t(node))
            return &GetTransformOf(curve);
    return nullptr;
}

bool AvatarTransforms::Contains(const Transform& transform) const
{
    const BoundCurves& curves = m_Transforms.GetCurves();
    return std::any_of(curves.begin(), curves.end(),
                       [&](const BoundCurve& curve) { return curve.target == &transform; });
}

void AvatarTransforms::Write(const SkeletonPose& pose, TransformBatchWriter& writer,
                             const dynamic_array<bool>* scaledNodes) const
{
    m_Transforms.ForEachIn(writer.GetHierarchy(),
                           [&](uint32_t slot, size_t i, uint32_t, uint32_t node)
                           {
                               if (node == 0)
                                   return;
                               const xform& x = pose[m_PoseNodes[i]];
                               writer.SetLocalPosition(slot, x.t);
                               writer.SetLocalRotation(slot, x.q);
                               if (scaledNodes && node < scaledNodes->size() && (*scaledNodes)[node])
                                   writer.SetLocalScale(slot, x.s);
                           });
}

void AvatarTransforms::Read(SkeletonPose& pose) const
{
    for (const BoundCurve& curve : m_Transforms.GetCurves())
    {
        if (!curve.target || curve.propertyIndex >= pose.size())
            continue;
        const xform local = GetLocalXform(GetTransformOf(curve).GetTransformAccess());
        pose[curve.propertyIndex].t = local.t;
        pose[curve.propertyIndex].q = local.q;
    }
}

// --- Binding ---

static Float4& GetTransformValue(ValueArray& values, const BoundCurve& curve)
{
    return curve.kind == kTransformPosition ? values.m_PositionValues[curve.propertyIndex]
           : curve.kind == kTransformScale  ? values.m_ScaleValues[curve.propertyIndex]
                                            : values.m_QuaternionValues[curve.propertyIndex];
}

/// Finds a curve by a test. The next one that somebody looks for mostly stands behind it.
template <class Test>
static const BoundCurve* FindFrom(size_t& next, const BoundCurves& curves, Test isWanted)
{
    for (size_t tried = 0; tried < curves.GetCount(); ++tried)
    {
        const BoundCurve& curve = curves[next++ % curves.GetCount()];
        if (isWanted(curve))
            return &curve;
    }
    return nullptr;
}

/// Knows from an earlier binding where transforms were before they were animated.
class AnimatorBindings::LastTransforms
{
public:
    explicit LastTransforms(const AnimatorBindings* last) : m_Last(last) {}

    /// Returns null when it didn't drive that.
    const Float4* FindDefault(const Object* transform, uint32_t kind)
    {
        if (!m_Last || !transform)
            return nullptr;
        const BoundCurve* curve = FindFrom(m_Next, m_Last->m_Transforms.GetCurves(),
                                           [&](const BoundCurve& candidate)
                                           { return candidate.target == transform && candidate.kind == kind; });
        return curve ? &GetTransformValue(*m_Last->m_DefaultValues, *curve) : nullptr;
    }

private:
    const AnimatorBindings* const m_Last;
    size_t m_Next = 0;
};

class AnimatorBindings::Builder
{
public:
    Builder(AnimatorBindings& bindings, Transform& root, const AvatarConstant& avatar,
            const AnimatorBindingOptions& options)
        : m_Bindings(bindings)
        , m_Clips(*bindings.m_Clips)
        , m_Root(root)
        , m_Avatar(avatar)
        , m_Options(options)
        , m_Transforms(root)
    {
    }

    void Build()
    {
        const uint32_t keptCount = m_Bindings.m_TransformCount = CountTransforms();
        BindProperties();
        BindTransforms(keptCount);
        m_Bindings.m_DefaultValues = CreateValueArray(*m_Bindings.m_Layout, m_Bindings.m_Allocator);
        ReadDefaults(*m_Bindings.m_DefaultValues);
    }

private:
    /// Finds the skeleton's node of a transform. It stands for the transform when that is optimised away.
    int32_t FindNode(uint32_t path) const
    {
        return m_Avatar.m_AvatarSkeleton ? SkeletonFindNode(*m_Avatar.m_AvatarSkeleton, path) : -1;
    }
    Transform* FindTarget(uint32_t path) const
    {
        const int32_t node = m_Options.hasTransformHierarchy ? -1 : FindNode(path);
        if (node > 0)
            for (Transform& child : m_Root.GetChildren())
                if (HashName(child.GetName()) == m_Avatar.m_SkeletonNameIDArray[node])
                    return &child;
        return m_Transforms.Find(path);
    }

    /// Finds the present place of a transform. Returns false when there is none.
    bool GetPresent(uint32_t path, xform& x) const
    {
        if (m_Options.hasTransformHierarchy)
        {
            const Transform* transform = m_Transforms.Find(path);
            if (transform)
                x = GetLocalXform(transform->GetTransformAccess());
            return transform;
        }
        const int32_t node = FindNode(path);
        if (node != -1)
            x = (*m_Avatar.m_AvatarSkeletonPose)[node];
        return node != -1;
    }

    /// Constant ones at the end that change nothing are left out.
    uint32_t CountTransforms() const
    {
        const dynamic_array<TransformBinding>& transforms = m_Clips.transforms;
        if (m_Options.kept && m_Options.kept->GetClips().get() == &m_Clips)
            return m_Options.kept->GetTransformCount();
        if (!m_Options.dropsConstantCurves)
            return uint32_t(transforms.size());
        uint32_t count = m_Clips.animatedTransformCount;
        const float* values = m_Clips.constantTransformValues.data();
        LastTransforms last(m_Options.last);
        for (uint32_t i = count; i < transforms.size(); ++i)
        {
            const uint32_t size = transforms[i].attribute == kTransformRotation ? 4 : 3;
            xform x;
            if (GetPresent(transforms[i].path, x))
            {
                const Float4& present = transforms[i].attribute == kTransformPosition ? x.t
                                        : transforms[i].attribute == kTransformScale  ? x.s
                                                                                      : x.q;
                // What had moved it until now may leave it elsewhere.
                const Float4* known = last.FindDefault(m_Transforms.Find(transforms[i].path), transforms[i].attribute);
                const Float4& unanimated = known ? *known : present;
                const auto isAt = [&](const Float4& place, uint32_t j)
                { return std::fabs(place[j] - values[j]) <= 1e-5F; };
                for (uint32_t j = 0; j < size; ++j)
                    if (!isAt(unanimated, j) || !isAt(present, j))
                        count = i + 1;
            }
            values += size;
        }
        return count;
    }

    void BindProperties()
    {
        for (const auto* list : {&m_Clips.floats, &m_Clips.ints, &m_Clips.objects})
            for (const GenericBinding& binding : *list)
            {
                BoundCurve curve;
                Transform* target = FindTarget(binding.path);
                if (!target || !GenericAnimationBindings::Get().Bind(binding, *target, curve))
                    curve = {};
                m_Bindings.m_Properties.Add(std::move(curve));
            }
        m_Bindings.m_Properties.Watch();
    }

    void BindTransforms(uint32_t keptCount)
    {
        const BlobArray<ValueConstant>& values = m_Clips.values->m_ValueArray;
        const uint32_t firstTransform = values.size() - uint32_t(m_Clips.transforms.size());
        const bool dropsAll = keptCount == m_Clips.animatedTransformCount && keptCount < m_Clips.transforms.size();
        m_Bindings.m_NeedsConstantCurves = !dropsAll;
        m_Bindings.m_Layout = CopyValueArrayConstant(
            *m_Clips.values, dropsAll ? firstTransform + keptCount : values.size(), m_Bindings.m_Allocator);
        m_Bindings.m_SkeletonValues.resize(m_Avatar.GetNodeCount(), {});

        for (uint32_t i = 0; i < keptCount; ++i)
        {
            const TransformBinding& binding = m_Clips.transforms[i];
            const ValueConstant& value = values[firstTransform + i];
            const auto place = [&](ValueTQS& tqs)
            {
                (value.m_Type == kPositionValue     ? tqs.position
                 : value.m_Type == kQuaternionValue ? tqs.quaternion
                                                    : tqs.scale) = int32_t(value.m_Index);
            };
            if (binding.path == 0)
                place(m_Bindings.m_RootValues);
            const int32_t node = FindNode(binding.path);
            if (node != -1)
                place(m_Bindings.m_SkeletonValues[node]);

            Transform* target = m_Options.hasTransformHierarchy ? m_Transforms.Find(binding.path) : nullptr;
            const bool isBone = node > 0 && m_Avatar.IsHuman() && m_Avatar.m_HumanSkeletonReverseIndexArray[node] != -1;
            if (target && !isBone) // the human's pose moves its bones
                m_Bindings.m_Transforms.Add(
                    {.propertyIndex = value.m_Index, .target = target, .kind = binding.attribute});
        }
        m_Bindings.m_Transforms.Watch();
        if (!m_Options.hasTransformHierarchy)
            FindScaledNodes();
    }

    void FindScaledNodes()
    {
        dynamic_array<bool>& isScaled = m_Bindings.m_ScaledNodes;
        isScaled.resize(m_Avatar.GetNodeCount(), false);
        for (uint32_t node = 0; node < isScaled.size(); ++node)
        {
            const int32_t parent = m_Avatar.m_AvatarSkeleton->GetParent(int32_t(node));
            const bool isBone = m_Avatar.IsHuman() && m_Avatar.m_HumanSkeletonReverseIndexArray[node] != -1;
            isScaled[node] =
                !isBone && (m_Bindings.m_SkeletonValues[node].scale != -1 || (parent != -1 && isScaled[parent]));
        }
    }

    void ReadDefaults(ValueArray& values) const
    {
        if (m_Options.hasTransformHierarchy)
        {
            for (const BoundCurve& curve : m_Bindings.m_Transforms.GetCurves())
            {
                const xform x = GetLocalXform(GetTransformOf(curve).GetTransformAccess());
                GetTransformValue(values, curve) = curve.kind == kTransformPosition ? x.t
                                                   : curve.kind == kTransformScale  ? x.s
                                                                                    : x.q;
            }
        }
        else if (m_Avatar.m_AvatarSkeletonPose)
        {
            SkeletonPoseToValues(*m_Avatar.m_AvatarSkeletonPose, m_Bindings.GetSkeletonValues(), values);
            ReadRoot(values); // the object may stand elsewhere by now
        }
        const BoundCurve* curve = m_Bindings.m_Properties.begin();
        for (float& value : values.m_FloatValues)
            value = curve->target ? GetFloatValue(*curve++) : (++curve, 0);
        for (uint32_t i = 0; i < values.m_IntValues.size(); ++i, ++curve)
        {
            if (!curve->target)
                continue;
            const bool isObject = i >= m_Clips.ints.size();
            values.m_IntValues[i] = isObject ? GetObjectValue(*curve)
                                    : !curve->binding && curve->kind == kDiscreteIntField
                                        ? std::bit_cast<int32_t>(GetFloatValue(*curve))
                                        : int32_t(GetFloatValue(*curve));
        }
    }

    void ReadRoot(ValueArray& values) const
    {
        const ValueTQS& indices = m_Bindings.m_RootValues;
        const xform root = GetLocalXform(m_Root.GetTransformAccess());
        if (indices.position != -1)
            values.m_PositionValues[indices.position] = root.t;
        if (indices.quaternion != -1)
            values.m_QuaternionValues[indices.quaternion] = root.q;
        if (indices.scale != -1)
            values.m_ScaleValues[indices.scale] = root.s;
    }

    AnimatorBindings& m_Bindings;
    const ClipBindingSet& m_Clips;
    Transform& m_Root;
    const AvatarConstant& m_Avatar;
    const AnimatorBindingOptions m_Options;
    const TransformsByPath m_Transforms;
};

AnimatorBindings::AnimatorBindings(std::shared_ptr<const ClipBindingSet> clips, Transform& root,
                                   const AvatarConstant& avatar, const AnimatorBindingOptions& options)
    : m_Clips(std::move(clips))
{
    Builder(*this, root, avatar, options).Build();
}

void AnimatorBindings::TakeDefaultValues(const AnimatorBindings& last)
{
    LastTransforms transforms(&last);
    for (const BoundCurve& curve : m_Transforms.GetCurves())
        if (const Float4* value = transforms.FindDefault(curve.target, curve.kind))
            GetTransformValue(*m_DefaultValues, curve) = *value;

    ValueArray& values = *m_DefaultValues;
    const ValueArray& known = *last.m_DefaultValues;
    size_t next = 0;
    for (size_t i = 0; i < m_Properties.GetCount(); ++i)
    {
        const BoundCurve& curve = m_Properties[i];
        const auto isSame = [&](const BoundCurve& other)
        {
            return other.target && other.target == curve.target && other.binding == curve.binding &&
                   other.kind == curve.kind && other.propertyIndex == curve.propertyIndex && other.value == curve.value;
        };
        const BoundCurve* found = FindFrom(next, last.m_Properties, isSame);
        if (!found)
            continue;
        const size_t place = found - last.m_Properties.begin();
        const size_t floatCount = values.m_FloatValues.size(), knownFloatCount = known.m_FloatValues.size();
        if (i < floatCount && place < knownFloatCount)
            values.m_FloatValues[i] = known.m_FloatValues[place];
        else if (i >= floatCount && place >= knownFloatCount)
            values.m_IntValues[i - floatCount] = known.m_IntValues[place - knownFloatCount];
    }
}

void AnimatorBindings::TakeDefaultValues(const KeptDefaultValues& original) const
{
    ValueArray& values = *m_DefaultValues;
    const auto find = [](auto& list, int32_t index) { return index == -1 ? nullptr : &list[index]; };
    Float4* position = find(values.m_PositionValues, m_RootValues.position);
    Float4* rotation = find(values.m_QuaternionValues, m_RootValues.quaternion);
    const Float4 place = position ? *position : Float4(), turn = rotation ? *rotation : Float4();
    ValueArrayCopy(original.GetValues(), values);
    if (position)
        *position = place;
    if (rotation)
        *rotation = turn;
}

AnimatorBindings::~AnimatorBindings()
{
    DestroyValueArray(m_DefaultValues, m_Allocator);
    DestroyValueArrayConstant(m_Layout, m_Allocator);
}

// --- Writing ---

template <class Write>
void AnimatorBindings::WriteProperties(size_t first, size_t count, Write write) const
{
    Object* changed = nullptr;
    const auto notify = [&]
    {
        if (changed)
            NotifyBoundTargetChanged(*changed);
    };
    for (size_t i = 0; i < count; ++i)
    {
        const BoundCurve& curve = m_Properties[first + i];
        Object* target = curve.target;
        if (!target || !write(curve, i) || target == changed)
            continue;
        notify();
        changed = target;
    }
    notify();
}

void AnimatorBindings::WriteProperties(const ValueArray& values) const
{
    const size_t floatCount = m_Clips->floats.size(), intCount = m_Clips->ints.size();
    WriteProperties(0, floatCount,
                    [&](const BoundCurve& curve, size_t i) { return SetFloatValue(curve, values.m_FloatValues[i]); });
    WriteProperties(floatCount + intCount, m_Clips->objects.size(),
                    [&](const BoundCurve& curve, size_t i)
                    { return SetObjectValue(curve, values.m_IntValues[intCount + i]); });
    // These switch game objects on, which then have everything else already.
    WriteProperties(floatCount, intCount,
                    [&](const BoundCurve& curve, size_t i)
                    {
                        const int32_t value = values.m_IntValues[i];
                        return !curve.binding && curve.kind == kDiscreteIntField ? SetIntValue(curve, value)
                                                                                 : SetFloatValue(curve, float(value));
                    });
}

static bool WriteTransformValue(const TransformAccess& transform, uint32_t kind, uint32_t index,
                                const ValueArray& values, const TransformWriteOptions& options)
{
    if (kind == kTransformPosition)
        return transform.SetLocalPosition(ToVector(values.m_PositionValues[index]), options);
    if (kind == kTransformScale)
        return transform.SetLocalScale(ToVector(values.m_ScaleValues[index]), options);
    return transform.SetLocalRotation(ToQuaternion(QuatNormalizeSafe(values.m_QuaternionValues[index])), options);
}

void AnimatorBindings::WriteTransforms(const ValueArray& values, const Transform* excluded,
                                       TransformBatchWriter& writer) const
{
    const Float4 *const positions = values.m_PositionValues.data(), *const rotations = values.m_QuaternionValues.data(),
                        *const scales = values.m_ScaleValues.data();
    m_Transforms.ForEachIn(writer.GetHierarchy(),
                           [&](uint32_t slot, size_t, uint32_t kind, uint32_t index)
                           {
                               if (writer.GetHierarchy().transformPointers[slot] == excluded)
                                   return;
                               if (kind == kTransformPosition)
                                   writer.SetLocalPosition(slot, positions[index]);
                               else if (kind == kTransformScale)
                                   writer.SetLocalScale(slot, scales[index]);
                               else
                                   writer.SetLocalRotation(slot, rotations[index]);
                           });
}

bool AnimatorBindings::WriteRoot(const ValueArray& values, const TransformAccess& root, bool movesItself,
                                 const TransformWriteOptions& options) const
{
    const auto write = [&](uint32_t kind, int32_t index)
    { return index != -1 && WriteTransformValue(root, kind, uint32_t(index), values, options); };
    bool hasChanged = write(kTransformScale, m_RootValues.scale);
    if (!movesItself)
    {
        hasChanged |= write(kTransformPosition, m_RootValues.position);
        hasChanged |= write(kTransformRotation, m_RootValues.quaternion);
    }
    return hasChanged;
}

void AnimatorBindings::GetMaterialRenderers(dynamic_array<int32_t>& renderers) const
{
    m_Properties.ListMaterialRenderers(renderers);
}

// --- Kept values ---

KeptDefaultValues::KeptDefaultValues(const AnimatorBindings& bindings)
    : m_Clips(bindings.GetClips())
    , m_TransformCount(bindings.GetTransformCount())
    , m_Values(CreateValueArray(bindings.GetLayout(), m_Allocator))
{
    ValueArrayCopy(bindings.GetDefaultValues(), *m_Values);
}
