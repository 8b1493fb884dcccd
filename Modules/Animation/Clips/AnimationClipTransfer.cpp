#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Serialize/ObjectTransfer.h"

template <class TransferFunction>
void AnimationClip::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(7);
    transfer.Transfer(m_Legacy, "m_Legacy");
    transfer.Transfer(m_Compressed, "m_Compressed", kMetaNotEditable);
    transfer.Transfer(m_UseHighQualityCurve, "m_UseHighQualityCurve", kMetaNotEditable);
    transfer.Align();
    TransferRotationCurves(transfer);
    transfer.Transfer(m_EulerCurves, "m_EulerCurves", kMetaHidden);
    transfer.Transfer(m_PositionCurves, "m_PositionCurves", kMetaHidden);
    transfer.Transfer(m_ScaleCurves, "m_ScaleCurves", kMetaHidden);
    transfer.Transfer(m_FloatCurves, "m_FloatCurves", kMetaHidden);
    transfer.Transfer(m_PPtrCurves, "m_PPtrCurves", kMetaHidden);
    transfer.Transfer(m_SampleRate, "m_SampleRate");
    transfer.Transfer(m_WrapMode, "m_WrapMode");
    transfer.Transfer(m_Bounds, "m_Bounds");
    if (transfer.IsVersionSmallerOrEqual(4) && !IsHumanMotion())
        RenameRootMotionCurves();
    if (transfer.IsVersionSmallerOrEqual(5))
    {
        constexpr int32_t kLegacyType = 1;
        int32_t type = kLegacyType;
        transfer.Transfer(type, "m_AnimationType");
        m_Legacy = type == kLegacyType;
    }
    if constexpr (!TransferFunction::kIsRemapping)
        TransferMuscleClip(transfer);
    transfer.Transfer(m_ClipBindingConstant, "m_ClipBindingConstant");
    if (transfer.IsVersionSmallerOrEqual(6))
        m_NeedsIntegerCurveFixup = true;
    transfer.Transfer(m_HasGenericRootTransform, "m_HasGenericRootTransform", kMetaNotEditable);
    transfer.Transfer(m_HasMotionFloatCurves, "m_HasMotionFloatCurves", kMetaNotEditable);
    transfer.Align();
    transfer.Transfer(m_Events, "m_Events", kMetaHidden);
}
IMPLEMENT_OBJECT_TRANSFER(AnimationClip)

/// Transfers the curves in one of two forms. The other form is there, too, and empty.
template <class TransferFunction>
void AnimationClip::TransferRotationCurves(TransferFunction& transfer)
{
    if constexpr (!TransferFunction::kIsRemapping)
    {
        dynamic_array<QuaternionCurve> noCurves(kMemTempAlloc);
        transfer.Transfer(m_Compressed ? noCurves : m_RotationCurves, "m_RotationCurves", kMetaHidden);
        if (m_Compressed && transfer.HasFlag(kTransferForUnusedAssets))
            return;
        dynamic_array<CompressedAnimationCurve> compressed(kMemTempAlloc);
        if (TransferFunction::kIsWriting && m_Compressed)
            CompressRotationCurves(compressed);
        transfer.Transfer(compressed, "m_CompressedRotationCurves", kMetaHidden);
        if (!TransferFunction::kIsReading || !m_Compressed || !transfer.DidReadLastField())
            return;
        m_RotationCurves.clear();
        for (const CompressedAnimationCurve& curve : compressed)
            curve.DecompressQuaternionCurve(m_RotationCurves.emplace_back());
    }
}

void AnimationClip::CompressRotationCurves(dynamic_array<CompressedAnimationCurve>& curves) const
{
    bool hasWarned = false;
    for (const QuaternionCurve& record : m_RotationCurves)
    {
        if (!hasWarned && record.curve.GetKeyCount() && record.curve.GetKey(0).time < -0.00001F)
        {
            hasWarned = true;
            SubmitLogFormat(kLog, GetInstanceID(), __FILE__, __LINE__,
                            "Animation Clip %s contains negative time keys. This may cause your animation to look "
                            "wrong, as negative time keys are not supported in compressed animation clips!",
                            GetName());
        }
        curves.emplace_back().CompressQuaternionCurve(record);
    }
}

template <class TransferFunction>
void AnimationClip::TransferMuscleClip(TransferFunction& transfer)
{
    const uint64_t outerUserData = transfer.GetUserData();
    transfer.SetUserData(reinterpret_cast<uint64_t>(static_cast<RuntimeAllocator*>(&m_ClipAllocator)));
    transfer.Transfer(m_MuscleClipSize, "m_MuscleClipSize");
    if constexpr (TransferFunction::kIsTypeTree)
    {
        ClipMuscleConstant example;
        transfer.Transfer(example, "m_MuscleClip");
    }
    else
    {
        const bool hadNone = !m_MuscleClip;
        if (hadNone)
        {
            ReserveForStoredTree(m_ClipAllocator, m_MuscleClipSize, transfer);
            m_MuscleClip = m_ClipAllocator.New<ClipMuscleConstant>();
        }
        transfer.Transfer(*m_MuscleClip, "m_MuscleClip");
        if (TransferFunction::kIsReading && !IsValidClip(*m_MuscleClip))
            ClearMuscleClip();
        if (TransferFunction::kIsWriting && hadNone) // one may still be generated
        {
            m_MuscleClip = nullptr;
            m_ClipAllocator.Reset();
        }
    }
    transfer.SetUserData(outerUserData);
}

/// Before version 5, the body's curves had the names that those of the whole object have now.
void AnimationClip::RenameRootMotionCurves()
{
    for (FloatCurve& curve : m_FloatCurves)
        for (const char* name : {"T.x", "T.y", "T.z", "Q.x", "Q.y", "Q.z", "Q.w"})
            if (IsAnimatorClass(curve.classID.type) && curve.attribute == core::string("Motion") + name)
                curve.attribute = core::string("Root") + name;
}
