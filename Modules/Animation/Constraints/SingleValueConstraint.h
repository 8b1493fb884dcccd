#pragma once

#include "Modules/Animation/Constraints/IConstraint.h"

/// The base of constraints of the position, the rotation or the scale alone. Rotations are Euler angles in degrees.
class SingleValueConstraint : public IConstraint
{
public:
    void Reset() override;

    const Vector3f& GetAtRest() const { return m_AtRest; }
    void SetAtRest(const Vector3f& value) { Store(m_AtRest, value); }
    /// The offset that is added to what the sources ask for.
    const Vector3f& GetOffset() const { return m_Offset; }
    void SetOffset(const Vector3f& offset) { Store(m_Offset, offset); }
    uint32_t GetAxes() const { return m_Axes; }
    void SetAxes(uint32_t axes) { Store(m_Axes, ConstraintAxes(axes & kAllAxes)); }

protected:
    SingleValueConstraint(MemLabelId label, ObjectCreationMode mode, const Vector3f& neutral = Vector3f::kZero)
        : IConstraint(label, mode, true), m_AtRest(neutral), m_Offset(neutral), m_Neutral(neutral)
    {
    }

    template <class TransferFunction>
    void TransferValues(TransferFunction& transfer, const char* atRest, const char* offset)
    {
        TransferWeight(transfer);
        transfer.Transfer(m_AtRest, atRest);
        transfer.Transfer(m_Offset, offset);
    }

    Vector3f m_AtRest;
    Vector3f m_Offset;
    ConstraintAxes m_Axes = kAllAxes;

private:
    const Vector3f m_Neutral;
};
