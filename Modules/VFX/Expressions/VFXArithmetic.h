#pragma once

#include "Modules/VFX/Data/VFXExpression.h"

// Operations on numbers, component by component. `type` is the VFXValueType of the operands and the result: floats may
// be vectors. Operations that don't exist for a type do nothing. The result may lie where an operand does.

/// Evaluates an operation from kVFXSine to kVFXBinaryLog.
void EvaluateUnaryOperation(int32_t op, uint32_t type, const uint32_t* operand, uint32_t* result);
/// Evaluates an operation from kVFXProduct to kVFXArcTangent2.
void EvaluateBinaryOperation(int32_t op, uint32_t type, const uint32_t* first, const uint32_t* second,
                             uint32_t* result);
/// Evaluates kVFXCompare, by the number of the comparison: ==, !=, <, <=, >, >=. Only single numbers can be compared.
bool CompareVFXValues(int32_t comparison, uint32_t type, uint32_t first, uint32_t second);
