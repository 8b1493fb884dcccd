#include "Modules/Physics2D/PhysicsMaterial2D.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(PhysicsMaterial2D, "Physics2D")

template <class TransferFunction>
void PhysicsMaterial2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Friction, "friction");
    transfer.Transfer(m_Bounciness, "bounciness");
}
IMPLEMENT_OBJECT_TRANSFER(PhysicsMaterial2D)

void PhysicsMaterial2D::Reset()
{
    Super::Reset();
    m_Friction = 0.4F;
    m_Bounciness = 0;
}

/// Limits a coefficient. NaN counts as 0.
static float LimitCoefficient(float value)
{
    constexpr float kHighest = 100000;
    return value > 0 ? value < kHighest ? value : kHighest : 0;
}

void PhysicsMaterial2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_Friction = LimitCoefficient(m_Friction);
    m_Bounciness = LimitCoefficient(m_Bounciness);
}

void PhysicsMaterial2D::SetFriction(float friction)
{
    m_Friction = LimitCoefficient(friction);
    ReportObjectChanged(this);
}

void PhysicsMaterial2D::SetBounciness(float bounciness)
{
    m_Bounciness = LimitCoefficient(bounciness);
    ReportObjectChanged(this);
}
