#include "Modules/Animation/Constraints/SingleValueConstraint.h"

void SingleValueConstraint::Reset()
{
    IConstraint::Reset();
    m_AtRest = m_Offset = m_Neutral;
    m_Axes = kAllAxes;
}
