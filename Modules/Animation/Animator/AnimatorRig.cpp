#include "Modules/Animation/Animator/AnimatorRig.h"

#include "Modules/Animation/Avatar/SkeletonValues.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Playables/AnimationLayerMixerPlayable.h"
#include "Modules/Animation/Streams/AnimationStream.h"
#include "Runtime/Transform/Transform.h"

#include <atomic>
#include <cstring>

/// Outputs that are put together before they are shown.
struct AnimatorRig::Mix
{
    Mix(const ValueArrayConstant& layout, bool isHuman) : current(layout, isHuman), sum(layout, isHuman) {}

    AnimationNodeOutput current;
    AnimationNodeOutput sum;
};

static const AvatarConstant& GetEmptyAvatar()
{
    static const AvatarConstant s_Avatar;
    return s_Avatar;
}

AnimatorRig::AnimatorRig(Transform& animated, Transform& root, const AvatarConstant* constant,
                         bool hasTransformHierarchy)
    : animated(animated)
    , root(root)
    , hasTransformHierarchy(hasTransformHierarchy)
    , avatar(constant ? *constant : GetEmptyAvatar())
    , transforms(root, avatar.constant, hasTransformHierarchy)
{
    RefreshAccess();
    ReadRoot();
    if (avatar.constant.m_AvatarSkeletonPose)
        SkeletonPoseCopy(*avatar.constant.m_AvatarSkeletonPose, avatar.pose);
    if (!hasTransformHierarchy)
    {
        m_Global = CreateSkeletonPose(avatar.constant.GetNodeCount(), m_Allocator);
        m_GlobalMatrices.resize(m_Global->size(), Matrix4x4f::identity);
        UpdateGlobalPose();
    }
    else if (avatar.constant.IsHuman())
    {
        m_DefaultPose = CreateSkeletonPose(avatar.constant.GetNodeCount(), m_Allocator);
        transforms.Read(*m_DefaultPose);
    }
}

AnimatorRig::~AnimatorRig()
{
    Unbind();
    DestroySkeletonPose(m_DefaultPose, m_Allocator);
    DestroySkeletonPose(m_Global, m_Allocator);
}

void AnimatorRig::Bind(std::shared_ptr<const ClipBindingSet> clips, bool dropsConstantCurves,
                       const KeptDefaultValues* kept, const AnimatorBindings* last)
{
    Unbind();
    m_Bindings =
        std::make_unique<AnimatorBindings>(std::move(clips), root, avatar.constant,
                                           AnimatorBindingOptions{.hasTransformHierarchy = hasTransformHierarchy,
                                                                  .dropsConstantCurves = dropsConstantCurves,
                                                                  .kept = kept,
                                                                  .last = last});
    avatar.SetLayout(m_Bindings->GetLayout());
    m_Shown = CreateValueArray(m_Bindings->GetLayout(), m_Allocator);
    SetDefaultValues(m_Bindings->GetDefaultValues());
    if (last)
        m_Bindings->TakeDefaultValues(*last);

    static std::atomic<uint32_t> s_LastVersion{AnimationStream::kNoVersion};
    context.version = ++s_LastVersion;
    context.layout = &m_Bindings->GetLayout();
    context.defaultValues = &m_Bindings->GetDefaultValues();
    context.avatar = &avatar.constant;
    context.clips = m_Bindings->GetClips().get();
    context.skeletonValues = m_Bindings->GetSkeletonValues();
    context.rootValues = m_Bindings->GetRootValues();
    context.needsConstantCurves = m_Bindings->NeedsConstantCurves();
}

void AnimatorRig::SetDefaultValues(const ValueArray& values)
{
    ValueArray& defaults = m_Bindings->GetDefaultValues();
    if (&values != &defaults)
        return ValueArrayCopy(values, defaults); // the shown values stay
    ValueArrayCopy(defaults, avatar.output->values);
    ValueArrayCopy(defaults, *m_Shown);
}

std::unique_ptr<AnimatorBindings> AnimatorRig::Unbind()
{
    context.version = 0;
    DestroyValueArray(std::exchange(m_Shown, nullptr), m_Allocator);
    m_Mix = nullptr;
    avatar.output = nullptr;
    return std::move(m_Bindings);
}

void AnimatorRig::RefreshAccess()
{
    context.transform = animated.GetTransformAccess();
}

xform AnimatorRig::GetRoot() const
{
    return GetWorldXform(context.transform);
}

// --- The passes ---

template <class Pass>
void AnimatorRig::Process(std::span<const AnimatorSource> sources, AnimationPassInput& input, Pass pass)
{
    AnimationNodeOutput& output = *avatar.output;
    input.previousValues = m_Shown;
    if (sources.size() == 1 && sources[0].weight == 1)
        return pass.Evaluate(*sources[0].playable, output);

    if (!m_Mix)
        m_Mix = std::make_unique<Mix>(*context.layout, context.avatar->IsHuman());
    const auto reset = [&](AnimationNodeOutput& mixed)
    {
        ValueArrayCopy(*context.defaultValues, mixed.values);
        pass.Clear(mixed);
    };
    const auto blend = [&](AnimationNodeOutput& layer, AnimationNodeOutput& result, float weight) {
        pass.Blend(LayerBlend{context, input, nullptr, true, weight}, layer, result);
    };
    reset(m_Mix->sum);
    bool isFirst = true;
    for (const AnimatorSource& source : sources)
    {
        reset(m_Mix->current);
        if (source.buildsOnOthers)
            m_Mix->current.CopyFrom(m_Mix->sum);
        pass.Evaluate(*source.playable, m_Mix->current);
        // It would still have a say in how the feet stand.
        if (source.weight == 0)
            continue;
        if (std::exchange(isFirst, false)) // nobody else has a say in what it leaves out
            m_Mix->current.humanParts = FullHumanPoseMask();
        blend(m_Mix->current, m_Mix->sum, source.weight);
        input.previousValues = &m_Mix->sum.values;
    }
    blend(m_Mix->sum, output, 1);
}

void AnimatorRig::ProcessRootMotion(std::span<const AnimatorSource> sources, AnimationPassInput input)
{
    struct Pass
    {
        void Clear(AnimationNodeOutput& output) const
        {
            ValueArrayMaskClear(output.mask);
            output.ResetMotion();
            output.hasRootMotion = false;
        }
        void Evaluate(AnimationPlayable& source, AnimationNodeOutput& output) const
        {
            source.ProcessRootMotion(context, input, output);
        }
        void Blend(const LayerBlend& layer, AnimationNodeOutput& source, AnimationNodeOutput& output) const
        {
            layer.BlendRootMotion(source, output);
        }

        const AnimatorEvaluationContext& context;
        const AnimationPassInput& input;
    };
    AnimationNodeOutput& output = *avatar.output;
    const Pass pass{context, input};
    pass.Clear(output);
    ValueArrayCopyTQS(context.rootValues, *context.defaultValues, output.values);
    Process(sources, input, pass);
    output.motion.deltaTime = input.deltaTime;
    ValueArrayCopyTQS(context.rootValues, output.values, *m_Shown);
}

void AnimatorRig::ProcessAnimation(std::span<const AnimatorSource> sources, AnimationPassInput input)
{
    struct Pass
    {
        void Clear(AnimationNodeOutput& output) const
        {
            ValueArrayMaskClear(output.mask);
            output.ResetHuman();
            ValueArrayCopyTQS(context.rootValues, shown, output.values);
        }
        void Evaluate(AnimationPlayable& source, AnimationNodeOutput& output) const
        {
            source.ProcessAnimation(context, input, output);
        }
        void Blend(const LayerBlend& layer, AnimationNodeOutput& source, AnimationNodeOutput& output) const
        {
            layer.BlendAnimation(source, output);
        }

        const AnimatorEvaluationContext& context;
        const AnimationPassInput& input;
        const ValueArray& shown;
    };
    AnimationNodeOutput& output = *avatar.output;
    const Pass pass{context, input, *m_Shown};
    // What nobody drives goes back to how it was; where the object stands is known already.
    ValueArrayCopy(*context.defaultValues, output.values);
    pass.Clear(output);
    Process(sources, input, pass);
    ValueArrayCopyTQS(context.rootValues, *m_Shown, output.values);
    ValueArrayCopy(output.values, *m_Shown);
}

// --- Transforms ---

void AnimatorRig::UpdateGlobalPose()
{
    for (uint32_t node = 1; node < m_Global->size(); ++node)
    {
        const int32_t parent = avatar.constant.m_AvatarSkeleton->GetParent(int32_t(node));
        const xform& local = avatar.pose[node];
        Matrix4x4f matrix;
        matrix.SetTRS(ToVector(local.t), ToQuaternion(local.q), ToVector(local.s));
        MultiplyMatrices3x4(m_GlobalMatrices[parent], matrix, m_GlobalMatrices[node]);
        (*m_Global)[node] = (*m_Global)[parent] * local;
        (*m_Global)[node].t = ToLanes(m_GlobalMatrices[node].GetPosition());
    }
}

/// The matrix's scale along the axes of that rotation. For a skewed matrix, three numbers can only come near to it.
static Float4 GetScale(const Matrix4x4f& matrix, Float4 rotation)
{
    Matrix3x3f axes;
    QuaternionToMatrix(ToQuaternion(rotation), axes);
    Float4 scale{};
    for (int i = 0; i < 3; ++i)
        scale[i] = Dot(axes.GetColumn(i), matrix.GetAxis(i));
    return scale;
}

bool AnimatorRig::WriteTransforms(const TransformWriteOptions& options)
{
    if (!hasTransformHierarchy)
        return WriteExposedTransforms(options);
    TransformBatchWriter writer(context.transform, options);
    if (avatar.constant.IsHuman())
        transforms.Write(avatar.pose, writer);
    m_Bindings->WriteTransforms(avatar.output->values, &root, writer);
    return writer.MarkChanges();
}

/// Writes the exposed transforms. They lie directly below the object, wherever their bones are in the skeleton.
bool AnimatorRig::WriteExposedTransforms(const TransformWriteOptions& options)
{
    if (!avatar.constant.m_AvatarSkeleton)
        return false;
    ValuesToSkeletonPose(avatar.constant, context.skeletonValues, avatar.output->values, avatar.pose);
    UpdateGlobalPose();
    const dynamic_array<bool>& scaledNodes = m_Bindings->GetScaledNodes();
    for (uint32_t node = 0; node < scaledNodes.size(); ++node)
        if (scaledNodes[node])
            (*m_Global)[node].s = GetScale(m_GlobalMatrices[node], (*m_Global)[node].q);
    TransformBatchWriter writer(context.transform, options);
    transforms.Write(*m_Global, writer, &scaledNodes);
    return writer.MarkChanges();
}

bool AnimatorRig::WriteRoot(const TransformWriteOptions& options) const
{
    const xform& to = avatar.memory.avatarX;
    const xform from = GetRoot();
    // On the way through its parents a place that is the same would become another one, by and by.
    if (std::memcmp(&from.t, &to.t, 12) == 0 && std::memcmp(&from.q, &to.q, 16) == 0)
        return false;
    return context.transform.SetPositionAndRotation(ToVector(to.t), ToQuaternion(QuatNormalizeSafe(to.q)), options);
}

void AnimatorRig::WriteDefaultValues(bool keepsRoot, const TransformWriteOptions& options)
{
    const ValueArray& defaults = m_Bindings->GetDefaultValues();
    m_Bindings->WriteProperties(defaults);

    RefreshAccess();
    TransformBatchWriter writer(context.transform, options);
    if (m_DefaultPose)
        transforms.Write(*m_DefaultPose, writer);
    m_Bindings->WriteTransforms(defaults, keepsRoot ? &animated : nullptr, writer);
    if (writer.MarkChanges())
        animated.PrepareHierarchyForChanges();
}
