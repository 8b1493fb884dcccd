#include "Modules/VFX/Expressions/VFXExpressionEvaluator.h"

// Provisional: nothing is computed. Values stay as assets, components and scripts have set them.
void EvaluateExpressions(const VFXExpressionContainer&, VFXValueContainer&, uint32_t, uint32_t,
                         const VFXEvaluationInputs&)
{
}
