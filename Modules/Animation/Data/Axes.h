#pragma once

#include "Modules/Animation/Data/Xform.h"

/// How the three angles of a joint make one rotation.
enum AxesType : uint32_t
{
    kAxesPlain,      ///< tangents of the half angles, side by side
    kAxesTwistFirst, ///< the twist about x turns the other two with it: what the bones of humans use
    kAxesTwistLast,
    kAxesEuler,
};

/// The range of a joint, in radians. A minimum above 0 or a maximum below it says that there is no limit.
struct Limit
{
    static const char* GetTypeString() { return "Limit"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        TransferFloat3(transfer, m_Min, "m_Min");
        TransferFloat3(transfer, m_Max, "m_Max");
    }

    Float4 m_Min = {1, 1, 1, 0};
    Float4 m_Max = {-1, -1, -1, 0};
};

/// The joint of a bone: the frame in which its rotation is measured, and how far it turns. See MuscleSpace.h.
struct Axes
{
    static const char* GetTypeString() { return "Axes"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        TransferFloat4(transfer, m_PreQ, "m_PreQ");
        TransferFloat4(transfer, m_PostQ, "m_PostQ");
        TransferFloat3(transfer, m_Sgn, "m_Sgn");
        transfer.Transfer(m_Limit, "m_Limit");
        transfer.Transfer(m_Length, "m_Length");
        transfer.Transfer(m_Type, "m_Type");
    }

    Float4 m_PreQ = kIdentityRotation;  ///< the joint in the parent's space
    Float4 m_PostQ = kIdentityRotation; ///< the joint in the bone's own space
    Float4 m_Sgn = {1, 1, 1, 0};        ///< -1 where the angle counts the other way round
    Limit m_Limit;
    float m_Length = 1; ///< the bone's length; for a foot, its height above the ground
    uint32_t m_Type = kAxesEuler;
};
static_assert(sizeof(Axes) == 96);
