#include "Modules/Animation/Avatar/Avatar.h"

#include "Modules/Animation/Human/HumanMuscles.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(Avatar, "Animation", {.initialize = &RegisterOldAvatarNames})

Avatar::Avatar(MemLabelId label, ObjectCreationMode mode) : Super(label, mode), m_Allocator(4096, label) {}

template <class TransferFunction>
void Avatar::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    if constexpr (!TransferFunction::kIsRemapping)
    {
        TransferAvatar(transfer);
        transfer.Transfer(m_TOS, "m_TOS");
        transfer.Transfer(m_HumanDescription, "m_HumanDescription");
    }
}
IMPLEMENT_OBJECT_TRANSFER(Avatar)

template <class TransferFunction>
void Avatar::TransferAvatar(TransferFunction& transfer)
{
    const uint64_t outerUserData = transfer.GetUserData();
    transfer.SetUserData(reinterpret_cast<uint64_t>(static_cast<RuntimeAllocator*>(&m_Allocator)));
    transfer.Transfer(m_AvatarSize, "m_AvatarSize");
    if constexpr (TransferFunction::kIsTypeTree)
    {
        AvatarConstant example;
        transfer.Transfer(example, "m_Avatar");
    }
    else
    {
        if (!m_Avatar)
        {
            ReserveForStoredTree(m_Allocator, m_AvatarSize, transfer);
            m_Avatar = m_Allocator.New<AvatarConstant>();
        }
        transfer.Transfer(*m_Avatar, "m_Avatar");
        if (TransferFunction::kIsReading && !PrepareAvatar(*m_Avatar, m_Allocator))
        {
            m_Avatar = nullptr;
            m_Allocator.Reset();
        }
    }
    transfer.SetUserData(outerUserData);
}

void Avatar::MainThreadCleanup()
{
    m_Users.SendMessage(kOnDidModifyAvatar);
    m_Users.Clear();
    Super::MainThreadCleanup();
}

void Avatar::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    m_Users.SendMessage(kOnDidModifyAvatar);
}

void Avatar::SetAvatarConstant(const AvatarConstant& constant, const PathTable& paths,
                               const HumanDescription& description)
{
    m_Allocator.Reset();
    m_Avatar = CopyAvatar(constant, m_Allocator, &m_AvatarSize);
    m_TOS = paths;
    m_HumanDescription = description;
    m_Users.SendMessage(kOnDidModifyAvatar);
}

// --- Humans ---

float Avatar::GetFeetBottomHeight(bool left) const
{
    return IsHuman() ? HumanGetFootHeight(*m_Avatar->m_Human, left) : 0;
}

const Axes* Avatar::FindAxes(int32_t bone) const
{
    const int32_t node = IsHuman() ? m_Avatar->m_Human->FindNode(bone) : -1;
    return node < 0 ? nullptr : m_Avatar->m_Human->m_Skeleton->GetAxes(node);
}

void Avatar::SetMuscleMinMax(int32_t muscle, float min, float max)
{
    const int32_t bone = BoneFromMuscle(muscle);
    auto* axes = const_cast<Axes*>(FindAxes(bone));
    if (!axes)
        return;
    for (int32_t axis = 0; axis < 3; ++axis)
        if (MuscleFromBone(bone, axis) == muscle)
        {
            axes->m_Limit.m_Min[axis] = min * kDegreesToRadians;
            axes->m_Limit.m_Max[axis] = max * kDegreesToRadians;
        }
}

void Avatar::SetParameter(int32_t index, float value)
{
    static constexpr float Human::*kParameters[] = {
        &Human::m_ArmTwist,   &Human::m_ForeArmTwist, &Human::m_UpperLegTwist, &Human::m_LegTwist,
        &Human::m_ArmStretch, &Human::m_LegStretch,   &Human::m_FeetSpacing};
    if (IsHuman() && index >= 0 && index < int32_t(std::size(kParameters)))
        *m_Avatar->m_Human.*kParameters[index] = value;
}
