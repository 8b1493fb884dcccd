#pragma once

#include "Modules/Animation/Data/HumanPoseMask.h"
#include "Modules/Animation/Data/SkeletonMask.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/String.h"
#include "Runtime/GameCode/NotificationLinks.h"

class Transform;

/// A part of a human that a layer may move, or not.
enum AvatarMaskBodyPart : uint32_t
{
    kMaskRoot,
    kMaskBody,
    kMaskHead,
    kMaskLeftLeg,
    kMaskRightLeg,
    kMaskLeftArm,
    kMaskRightArm,
    kMaskLeftFingers,
    kMaskRightFingers,
    kMaskLeftFootIK,
    kMaskRightFootIK,
    kMaskLeftHandIK,
    kMaskRightHandIK,
    kMaskBodyPartCount
};

struct TransformMaskElement
{
    static const char* GetTypeString() { return "TransformMaskElement"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Path, "m_Path");
        transfer.Transfer(m_Weight, "m_Weight");
    }

    core::string m_Path; ///< from below the root
    float m_Weight = 0;
};

/// Chooses the parts of a character that a layer may animate: of humans, parts of the body; of others, transforms.
/// Tells its users whenever it changes. What cannot be done is logged. Main thread only.
class AvatarMask final : public NamedObject
{
    DECLARE_NATIVE_CLASS(AvatarMask, NamedObject, 319)
    DECLARE_OBJECT_TRANSFER()

public:
    AvatarMask(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;

    bool GetHumanoidBodyPartActive(uint32_t part) const;
    void SetHumanoidBodyPartActive(uint32_t part, bool isActive);
    bool HasFeetIK() const { return IsActive(kMaskLeftFootIK) && IsActive(kMaskRightFootIK); }

    int32_t GetTransformCount() const { return int32_t(m_Elements.size()); }
    void SetTransformCount(int32_t count);
    /// Adds the path of a transform, and if wanted of all below it. Paths may be there twice.
    void AddTransformPath(const Transform& transform, bool recursive);
    void RemoveTransformPath(const Transform& transform, bool recursive);
    core::string GetTransformPath(int32_t index) const;
    void SetTransformPath(int32_t index, const core::string& path);
    float GetTransformWeight(int32_t index) const;
    void SetTransformWeight(int32_t index, float weight);

    // Animators read the mask through these.

    HumanPoseMask GetHumanPoseMask() const;
    /// The mask's transforms, by the hashes of their paths.
    dynamic_array<SkeletonMaskElement> GetSkeletonMask() const;

    NotificationLinks& GetUsers() { return m_Users; }

private:
    bool IsActive(uint32_t part) const { return part < m_Mask.size() && m_Mask[part]; }
    bool CheckIndex(int32_t index) const;
    void NotifyModified();

    dynamic_array<uint32_t> m_Mask{kMemAnimation};
    dynamic_array<TransformMaskElement> m_Elements{kMemAnimation};
    NotificationLinks m_Users{*this};
};
