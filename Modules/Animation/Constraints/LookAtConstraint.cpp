#include "Modules/Animation/Constraints/LookAtConstraint.h"

#include "Modules/Animation/Constraints/ConstraintAnimationBinding.h"
#include "Modules/Animation/Constraints/ConstraintEvaluation.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(LookAtConstraint, "Animation", {.initialize = &RegisterLookAtConstraintBinding})

template <class TransferFunction>
void LookAtConstraint::Transfer(TransferFunction& transfer)
{
    TransferValues(transfer, "m_RotationAtRest", "m_RotationOffset");
    transfer.Transfer(m_Roll, "m_Roll");
    transfer.Transfer(m_WorldUpObject, "m_WorldUpObject");
    transfer.Transfer(m_UseUpObject, "m_UseUpObject");
    transfer.Align();
    TransferActiveAndSources(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(LookAtConstraint)

void LookAtConstraint::Reset()
{
    SingleValueConstraint::Reset();
    m_Roll = 0;
    m_WorldUpObject = nullptr;
    m_UseUpObject = false;
}

Vector3f LookAtConstraint::GetUpVector() const
{
    const float radians = m_Roll / 360 * 2 * kPi;
    return RotateVectorByQuat(EulerToQuaternion(Vector3f(0, 0, radians)), Vector3f::kYAxis);
}

void LookAtConstraint::Describe(ConstraintComponentData& data) const
{
    data.kind = kAimConstraint;
    data.weight = GetWeight(); // beyond 1 it turns further than to its sources
    data.rotationAtRest = GetConstraintRotation(m_AtRest);
    data.rotationOffset = GetConstraintRotation(m_Offset);
    data.rotationAxes = kAllAxes;
    data.aimVector = Vector3f::kZAxis;
    data.upVector = GetUpVector();
    data.worldUpType = m_UseUpObject ? kWorldUpIsTowardsObject : kWorldUpIsUp;
    data.worldUpReference = m_WorldUpObject;
}
