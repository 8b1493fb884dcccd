/*
 * Keeps a switch for each body part of a human and a weight for each listed transform path, and
 * turns them into the bit mask and the hashed list that GetHumanPoseMask and GetSkeletonMask
 * return. Changes made through the methods end in NotifyModified, which tells the registered users
 * that the mask is different now. Loading sends the users the same message on its own.
 */
#include "Modules/Animation/Avatar/AvatarMask.h"

#include "Modules/Animation/Clips/Motion.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformPath.h"

#include <algorithm>

static void RegisterOldMaskNames()
{
    RegisterAllowNameConversion("AvatarMask", "elements", "m_Elements");
    RegisterAllowNameConversion("TransformMaskElement", "path", "m_Path");
    RegisterAllowNameConversion("TransformMaskElement", "weight", "m_Weight");
}
REGISTER_NATIVE_CLASS(AvatarMask, "Animation", {.initialize = &RegisterOldMaskNames})

AvatarMask::AvatarMask(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    m_Mask.resize(kMaskBodyPartCount, 1);
}

template <class TransferFunction>
void AvatarMask::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Mask, "m_Mask");
    transfer.Transfer(m_Elements, "m_Elements");
}
IMPLEMENT_OBJECT_TRANSFER(AvatarMask)

void AvatarMask::MainThreadCleanup()
{
    m_Users.Clear();
    Super::MainThreadCleanup();
}

void AvatarMask::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // Loading fills the fields without going through the setters, so the users have to be told
    // here.
    m_Users.SendMessage(kOnDidModifyMotion);
}

void AvatarMask::Reset()
{
    Super::Reset();
    // resize gives the value 1 to new entries only. Without the clear, a part that was switched
    // off would stay off.
    m_Mask.clear();
    m_Mask.resize(kMaskBodyPartCount, 1);
    m_Elements.clear();
}

// Call this after the fields have changed, not before, so that a user who reads the mask in
// response finds the new values.
void AvatarMask::NotifyModified()
{
    m_Users.SendMessage(kOnDidModifyMotion);
    ReportObjectChanged(this);
}

// --- Humans ---

bool AvatarMask::GetHumanoidBodyPartActive(uint32_t part) const
{
    if (part >= kMaskBodyPartCount)
        LogError("Invalid BodyPart Index");
    return IsActive(part);
}

void AvatarMask::SetHumanoidBodyPartActive(uint32_t part, bool isActive)
{
    if (part >= kMaskBodyPartCount)
        return LogError("Invalid BodyPart Index");
    if (IsActive(part) == isActive)
        return;
    // The missing entries become 0, so switching on one part doesn't switch on its new neighbours.
    // Taking the larger size keeps a longer list from being cut.
    m_Mask.resize(std::max<size_t>(m_Mask.size(), kMaskBodyPartCount), 0); // stored ones may be shorter
    m_Mask[part] = isActive;
    NotifyModified();
}

HumanPoseMask AvatarMask::GetHumanPoseMask() const
{
    struct Bits
    {
        AvatarMaskBodyPart part;
        uint32_t first, last;
    };
    // The ranges include both ends, and a part may have several: kMaskBody sets bits 1 to 9 and 62
    // to 64, twelve in all. Together the ranges cover bits 0 to 82 without a gap or an overlap,
    // and they must keep to the bit order of HumanPoseMask.
    static constexpr Bits kBits[] = {
        {kMaskRoot, 0, 0},          {kMaskBody, 1, 9},          {kMaskBody, 62, 64},         {kMaskHead, 10, 21},
        {kMaskHead, 65, 66},        {kMaskLeftLeg, 22, 29},     {kMaskLeftLeg, 67, 70},      {kMaskRightLeg, 30, 37},
        {kMaskRightLeg, 71, 74},    {kMaskLeftArm, 38, 46},     {kMaskLeftArm, 75, 78},      {kMaskRightArm, 47, 55},
        {kMaskRightArm, 79, 82},    {kMaskLeftFingers, 60, 60}, {kMaskRightFingers, 61, 61}, {kMaskLeftFootIK, 56, 56},
        {kMaskRightFootIK, 57, 57}, {kMaskLeftHandIK, 58, 58},  {kMaskRightHandIK, 59, 59}};
    HumanPoseMask mask;
    for (const Bits& bits : kBits)
        if (IsActive(bits.part))
            for (uint32_t bit = bits.first; bit <= bits.last; ++bit)
                mask.Set(bit);
    return mask;
}

// --- Transforms ---

void AvatarMask::SetTransformCount(int32_t count)
{
    // A negative count empties the list. A smaller one drops elements from the end, and a larger
    // one appends default elements whose paths are still to be set.
    count = std::max(count, 0);
    if (count == GetTransformCount())
        return;
    m_Elements.resize(count);
    NotifyModified();
}

// Adds a transform before its children, depth first, with a weight of 1. Paths that are already
// listed are not looked for, so adding the same transform twice lists it twice.
static void AddPaths(const Transform& transform, const core::string& path, bool recursive,
                     dynamic_array<TransformMaskElement>& elements)
{
    elements.push_back({path, 1});
    if (!recursive)
        return;
    for (const Transform& child : transform.GetChildren())
    {
        core::string childPath = path;
        AppendTransformPath(childPath, child.GetName());
        AddPaths(child, childPath, true, elements);
    }
}

void AvatarMask::AddTransformPath(const Transform& transform, bool recursive)
{
    AddPaths(transform, CalculateTransformPath(transform, &transform.GetRoot()), recursive, m_Elements);
    NotifyModified();
}

void AvatarMask::RemoveTransformPath(const Transform& transform, bool recursive)
{
    const core::string path = CalculateTransformPath(transform, &transform.GetRoot());
    const auto isMeant = [&](const TransformMaskElement& element)
    { return recursive ? element.m_Path.starts_with(path) : element.m_Path == path; };
    // A path that is listed more than once loses all its entries. The indices of later elements
    // shift down, so an index obtained earlier may now mean another element.
    erase_if(m_Elements, isMeant);
    NotifyModified();
}

// Logs an error for a bad index and leaves the answer to the caller: the getters then return an
// empty path or a weight of 0, and the setters change nothing.
bool AvatarMask::CheckIndex(int32_t index) const
{
    const bool isValid = index >= 0 && index < GetTransformCount();
    if (!isValid)
        LogError("Invalid Transform Index");
    return isValid;
}

core::string AvatarMask::GetTransformPath(int32_t index) const
{
    return CheckIndex(index) ? m_Elements[index].m_Path : core::string();
}

void AvatarMask::SetTransformPath(int32_t index, const core::string& path)
{
    if (!CheckIndex(index) || m_Elements[index].m_Path == path)
        return;
    m_Elements[index].m_Path = path;
    NotifyModified();
}

float AvatarMask::GetTransformWeight(int32_t index) const
{
    return CheckIndex(index) ? m_Elements[index].m_Weight : 0;
}

void AvatarMask::SetTransformWeight(int32_t index, float weight)
{
    // The index is checked first, because the comparison after it already reads the element.
    // Setting the same weight again sends no message.
    if (!CheckIndex(index) || m_Elements[index].m_Weight == weight)
        return;
    m_Elements[index].m_Weight = weight;
    NotifyModified();
}

// The result keeps the order and number of m_Elements, so duplicates stay in it. It is a copy,
// which later changes to this mask don't reach.
dynamic_array<SkeletonMaskElement> AvatarMask::GetSkeletonMask() const
{
    dynamic_array<SkeletonMaskElement> mask(kMemAnimation);
    for (const TransformMaskElement& element : m_Elements)
        mask.push_back({HashName(element.m_Path), element.m_Weight});
    return mask;
}
