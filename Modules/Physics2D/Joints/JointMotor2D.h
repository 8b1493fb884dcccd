#pragma once

#include "Modules/Physics2D/Joints/Joint2D.h"

/// How a motor drives a joint, and how hard it may push. Scripts have the same struct.
struct JointMotor2D
{
    static const char* GetTypeString() { return "JointMotor2D"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_MotorSpeed, "m_MotorSpeed");
        transfer.Transfer(m_MaximumMotorForce, "m_MaximumMotorForce");
    }
    void Limit()
    {
        LimitSetting2D(m_MotorSpeed, -kLargestSetting2D);
        LimitSetting2D(m_MaximumMotorForce, 0);
    }
    bool operator==(const JointMotor2D&) const = default;

    float m_MotorSpeed = 0; ///< in degrees per second, or units when it slides
    float m_MaximumMotorForce = 10000;
};
