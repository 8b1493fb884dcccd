#pragma once

#include "Modules/Animation/Avatar/AvatarConstant.h"
#include "Modules/Animation/Avatar/HumanDescription.h"
#include "Modules/Animation/Data/AnimationBlobAllocator.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/GameCode/NotificationLinks.h"

/// The message of an avatar to its users when its data have changed or gone.
inline MessageIdentifier kOnDidModifyAvatar("OnDidModifyAvatar");

/// Tells animators how the transforms below them belong together: see AvatarConstant. Comes from stored data, or from
/// BuildAvatar.
///
/// Main thread only. Jobs read the constant; users that have bound an avatar release it when they hear of a change.
class Avatar final : public NamedObject
{
    DECLARE_NATIVE_CLASS(Avatar, NamedObject, 90)
    DECLARE_OBJECT_TRANSFER()

public:
    /// Finds a path by its CRC-32.
    using PathTable = core::hash_map<uint32_t, core::string>;

    Avatar(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    /// The avatar's data, or null when there are none to use.
    const AvatarConstant* GetAvatarConstant() const { return m_Avatar; }
    /// Sets the data, of which the avatar keeps copies.
    void SetAvatarConstant(const AvatarConstant& constant, const PathTable& paths, const HumanDescription& description);
    const PathTable& GetTOS() const { return m_TOS; }
    const HumanDescription& GetHumanDescription() const { return m_HumanDescription; }

    bool IsValid() const { return m_Avatar != nullptr; }
    bool IsHuman() const { return m_Avatar && m_Avatar->IsHuman(); }
    bool HasRootMotion() const { return m_Avatar && m_Avatar->HasRootMotionBone(); }
    float GetHumanScale() const { return IsHuman() ? m_Avatar->m_Human->m_Scale : 1; }
    float GetFeetBottomHeight(bool left) const;

    // Scripts read and change humans through these. Numbers that don't exist have no effect.

    /// The axes of a bone. The count includes the fingers' bones. Null when there are none.
    const Axes* FindAxes(int32_t bone) const;
    /// Limits a muscle, in degrees. The count includes the fingers' muscles.
    void SetMuscleMinMax(int32_t muscle, float min, float max);
    /// Sets one of the twists, the stretches and the feet's spacing, by its number.
    void SetParameter(int32_t index, float value);

    NotificationLinks& GetUsers() { return m_Users; }

private:
    template <class TransferFunction>
    void TransferAvatar(TransferFunction& transfer);

    AnimationBlobAllocator m_Allocator;
    AvatarConstant* m_Avatar = nullptr; // in the allocator's blocks
    uint32_t m_AvatarSize = 0;
    PathTable m_TOS;
    HumanDescription m_HumanDescription;
    NotificationLinks m_Users{*this};
};
