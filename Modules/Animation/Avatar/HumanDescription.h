#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

/// How far a bone bends: about x, y and z, in degrees.
struct SkeletonBoneLimit
{
    static const char* GetTypeString() { return "SkeletonBoneLimit"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Min, "m_Min");
        transfer.Transfer(m_Max, "m_Max");
        transfer.Transfer(m_Value, "m_Value");
        transfer.Transfer(m_Length, "m_Length");
        transfer.Transfer(m_Modified, "m_Modified");
        transfer.Align();
    }

    Vector3f m_Min = Vector3f::kZero;
    Vector3f m_Max = Vector3f::kZero;
    Vector3f m_Value = Vector3f::kZero;
    float m_Length = 0;
    bool m_Modified = false; ///< false: the limit doesn't count
};

/// A transform that stands for a bone of the human.
struct HumanBone
{
    static const char* GetTypeString() { return "HumanBone"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_BoneName, "m_BoneName");
        transfer.Transfer(m_HumanName, "m_HumanName");
        transfer.Transfer(m_Limit, "m_Limit");
    }

    core::string m_BoneName;
    core::string m_HumanName; ///< see GetHumanBoneName
    SkeletonBoneLimit m_Limit;
};

/// A transform as it stands at rest.
struct SkeletonBone
{
    static const char* GetTypeString() { return "SkeletonBone"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Name, "m_Name");
        transfer.Transfer(m_ParentName, "m_ParentName");
        transfer.Transfer(m_Position, "m_Position");
        transfer.Transfer(m_Rotation, "m_Rotation");
        transfer.Transfer(m_Scale, "m_Scale");
    }

    core::string m_Name;
    core::string m_ParentName;
    Vector3f m_Position = Vector3f::kZero;
    Quaternionf m_Rotation = Quaternionf::kIdentity;
    Vector3f m_Scale = Vector3f::kOne;
};

/// The description from which an avatar is built, beside the transforms themselves: see AvatarBuilder.h.
struct HumanDescription
{
    static const char* GetTypeString() { return "HumanDescription"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(3);
        transfer.Transfer(m_Human, "m_Human");
        transfer.Transfer(m_Skeleton, "m_Skeleton");
        transfer.Transfer(m_ArmTwist, "m_ArmTwist");
        transfer.Transfer(m_ForeArmTwist, "m_ForeArmTwist");
        transfer.Transfer(m_UpperLegTwist, "m_UpperLegTwist");
        transfer.Transfer(m_LegTwist, "m_LegTwist");
        transfer.Transfer(m_ArmStretch, "m_ArmStretch");
        transfer.Transfer(m_LegStretch, "m_LegStretch");
        transfer.Transfer(m_FeetSpacing, "m_FeetSpacing");
        transfer.Transfer(m_GlobalScale, "m_GlobalScale");
        transfer.Transfer(m_RootMotionBoneName, "m_RootMotionBoneName");
        transfer.Transfer(m_HasTranslationDoF, "m_HasTranslationDoF");
        transfer.Transfer(m_HasExtraRoot, "m_HasExtraRoot");
        transfer.Transfer(m_SkeletonHasParents, "m_SkeletonHasParents");
        transfer.Align();
        if (transfer.IsVersionSmallerOrEqual(1))
            m_SkeletonHasParents = false;
        if (transfer.IsVersionSmallerOrEqual(2))
            m_GlobalScale = 0;
    }

    dynamic_array<HumanBone> m_Human{kMemAnimation};
    dynamic_array<SkeletonBone> m_Skeleton{kMemAnimation}; ///< the first is the root, whatever its name
    float m_ArmTwist = 0.5F;                               ///< from here to the feet's spacing: see Human
    float m_ForeArmTwist = 0.5F;
    float m_UpperLegTwist = 0.5F;
    float m_LegTwist = 0.5F;
    float m_ArmStretch = 0.05F;
    float m_LegStretch = 0.05F;
    float m_FeetSpacing = 0;
    float m_GlobalScale = 1;
    core::string m_RootMotionBoneName; ///< only for avatars that aren't human
    bool m_HasTranslationDoF = false;
    bool m_HasExtraRoot = false;
    bool m_SkeletonHasParents = true; ///< whether the names of parents mean something
};
