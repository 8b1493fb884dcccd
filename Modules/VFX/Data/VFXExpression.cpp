/*
 * Describes what expressions take and return, and checks a container of them against that
 * description. A table with one row per operation gives the type of the result and the sizes of
 * the operands; where these vary, the type is in the expression's data[3]. GetWordCount() combines
 * the table with the sizes of value types, and both the checks and ComputeValueWordCount() build
 * on it. VFXExpressionContainer::IsSound() tests operands, result places and texture places, while
 * LeaveOutUnknown() turns operations without a row into kVFXNoOperation. Nothing is evaluated
 * here.
 */
#include "Modules/VFX/Data/VFXExpression.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

// Looks up how many words a value of the type takes. A type that is out of range, or whose entry
// is 0, is logged and gives kVFXNoIndex, so callers must handle that result before they use it as
// a size. Negative numbers from an expression's data arrive here as large unsigned ones and fail
// the range test.
uint32_t GetVFXValueTypeSize(uint32_t type)
{
    // Indexed by the number of the value type, so the entries must keep the order of the types.
    // Type 3 takes 3 words, type 13 takes 16.
    constexpr uint8_t kSizes[kVFXValueTypeCount] = {0, 1, 2, 3, 4, 1, 1, 1, 1, 1, 1, 1, 1, 16, 1, 1, 1, 0, 1, 4, 1};
    if (type < kVFXValueTypeCount && kSizes[type] != 0)
        return kSizes[type];
    LogError("Invalid value type: %d", type);
    return kVFXNoIndex;
}

namespace
{
/// Stands for an operand of any type. The last word of the operation's data tells the type.
constexpr uint8_t kAny = 0xFF;

// What IsSound() and GetExpressionValueType() need to know of an operation. An operand's position
// here is its position in Expression::data, where the index of another expression stands. As
// data[3] holds the type for kAny, such operations have at most three operands.
struct OperationInfo
{
    uint8_t result;               ///< a VFXValueType
    // These are minimum sizes: an operand with more words is accepted, too.
    uint8_t operandSizes[4] = {}; ///< in words. 0: no operand, but a constant or nothing
};

// The row number is the operation's number, so rows must follow the order of VFXOperation; the
// names at the right are just a help for the reader. A row missing at the end would be filled with
// zeros without a compile error. For example, kVFXApplyToPoint expects 16 words from the
// expression in data[0] and 3 from that in data[1], and returns a kVFXValueFloat3. In kVFXSelect,
// data[0] is a one-word operand, and data[1] and data[2] have the type in data[3].
constexpr OperationInfo kOperations[kVFXOperationCount] = {
    {kVFXValueNone},                    // kVFXNoOperation
    {kAny},                             // kVFXExternalValue
    {kVFXValueFloat2, {1, 1}},          // kVFXMakeVector2
    {kVFXValueFloat3, {1, 1, 1}},       // kVFXMakeVector3
    {kVFXValueFloat4, {1, 1, 1, 1}},    // kVFXMakeVector4
    {kVFXValueFloat, {1}},              // kVFXVectorComponent
    {kVFXValueFloat},                   // kVFXEffectDeltaTime
    {kVFXValueFloat},                   // kVFXEffectTime
    {kVFXValueUint32},                  // kVFXEffectSeed
    {kVFXValueMatrix4x4},               // kVFXEffectLocalToWorld
    {kVFXValueMatrix4x4},               // kVFXEffectWorldToLocal
    {kVFXValueUint32},                  // kVFXEffectFrameIndex
    {kVFXValueFloat},                   // kVFXEffectPlayRate
    {kVFXValueFloat},                   // kVFXEffectStepDelta
    {kVFXValueFloat},                   // kVFXSettingsMaxDeltaTime
    {kVFXValueFloat},                   // kVFXSettingsFixedTimeStep
    {kVFXValueFloat},                   // kVFXClockDelta
    {kVFXValueFloat},                   // kVFXClockUnscaledDelta
    {kVFXValueFloat},                   // kVFXClockSmoothedDelta
    {kVFXValueFloat},                   // kVFXClockTime
    {kVFXValueFloat},                   // kVFXClockUnscaledTime
    {kVFXValueFloat},                   // kVFXClockTimeSinceLevelLoad
    {kVFXValueFloat},                   // kVFXClockScale
    {kAny, {kAny}},                     // kVFXSine
    {kAny, {kAny}},                     // kVFXCosine
    {kAny, {kAny}},                     // kVFXTangent
    {kAny, {kAny}},                     // kVFXArcSine
    {kAny, {kAny}},                     // kVFXArcCosine
    {kAny, {kAny}},                     // kVFXArcTangent
    {kAny, {kAny}},                     // kVFXAbsolute
    {kAny, {kAny}},                     // kVFXSignum
    {kAny, {kAny}},                     // kVFXClampUnit
    {kAny, {kAny}},                     // kVFXCeiling
    {kAny, {kAny}},                     // kVFXNearest
    {kAny, {kAny}},                     // kVFXFraction
    {kAny, {kAny}},                     // kVFXFloorValue
    {kAny, {kAny}},                     // kVFXBinaryLog
    {kAny, {kAny, kAny}},               // kVFXProduct
    {kAny, {kAny, kAny}},               // kVFXQuotient
    {kAny, {kAny, kAny}},               // kVFXSum
    {kAny, {kAny, kAny}},               // kVFXDifference
    {kAny, {kAny, kAny}},               // kVFXMinimum
    {kAny, {kAny, kAny}},               // kVFXMaximum
    {kAny, {kAny, kAny}},               // kVFXPower
    {kAny, {kAny, kAny}},               // kVFXArcTangent2
    {kVFXValueMatrix4x4, {3, 3, 3}},    // kVFXComposeMatrix
    {kVFXValueMatrix4x4, {16}},         // kVFXMatrixInverse
    {kVFXValueMatrix4x4, {16}},         // kVFXAffineInverse
    {kVFXValueMatrix4x4, {16}},         // kVFXMatrixTranspose
    {kVFXValueFloat3, {16}},            // kVFXMatrixTranslation
    {kVFXValueFloat3, {16}},            // kVFXMatrixEulerAngles
    {kVFXValueFloat3, {16}},            // kVFXMatrixAxisScale
    {kVFXValueMatrix4x4, {16, 16}},     // kVFXMatrixProduct
    {kVFXValueFloat3, {16, 3}},         // kVFXApplyToPoint
    {kVFXValueFloat3, {16, 3}},         // kVFXApplyToDirection
    {kVFXValueFloat3, {16, 3}},         // kVFXApplyToNormal
    {kVFXValueFloat4, {16, 4}},         // kVFXApplyToVector4
    {kVFXValueMatrix4x4, {3, 3, 3, 3}}, // kVFXMatrixFromAxes
    {kVFXValueMatrix4x4, {4, 4, 4, 4}}, // kVFXMatrixFromColumns
    {kVFXValueFloat3, {16, 1}},         // kVFXMatrixColumnXYZ
    {kVFXValueFloat4, {16, 1}},         // kVFXMatrixColumnXYZW
    {kVFXValueFloat, {1, 1}},           // kVFXEvaluateCurve
    {kVFXValueFloat4, {1, 1}},          // kVFXEvaluateGradient
    {kVFXValueFloat, {1, 1, 1}},        // kVFXMeshVertex1
    {kVFXValueFloat2, {1, 1, 1}},       // kVFXMeshVertex2
    {kVFXValueFloat3, {1, 1, 1}},       // kVFXMeshVertex3
    {kVFXValueFloat4, {1, 1, 1}},       // kVFXMeshVertex4
    {kVFXValueFloat4, {1, 1, 1}},       // kVFXMeshVertexColor
    {kVFXValueUint32, {1, 1, 1}},       // kVFXMeshIndexAt
    {kVFXValueGraphicsBuffer, {1, 1}},  // kVFXMeshVertexBufferRef
    {kVFXValueGraphicsBuffer, {1, 1}},  // kVFXSkinnedVertexBufferRef
    {kVFXValueGraphicsBuffer, {1}},     // kVFXMeshIndexBufferRef
    {kVFXValueMesh, {1}},               // kVFXSkinnedRendererMesh
    {kVFXValueMatrix4x4, {1}},          // kVFXSkinnedRootMatrix
    {kVFXValueFloat4, {1}},             // kVFXCurveToTexture
    {kVFXValueFloat3, {1}},             // kVFXGradientToTexture
    {kVFXValueUint32, {kAny, kAny}},    // kVFXShiftLeft
    {kVFXValueUint32, {kAny, kAny}},    // kVFXShiftRight
    {kVFXValueUint32, {kAny, kAny}},    // kVFXBitsOr
    {kVFXValueUint32, {kAny, kAny}},    // kVFXBitsAnd
    {kVFXValueUint32, {kAny, kAny}},    // kVFXBitsXor
    {kVFXValueUint32, {kAny}},          // kVFXBitsNot
    {kVFXValueFloat, {1}},              // kVFXUintAsFloat
    {kVFXValueFloat, {1}},              // kVFXIntAsFloat
    {kVFXValueUint32, {1}},             // kVFXFloatAsUint
    {kVFXValueUint32, {1}},             // kVFXIntAsUint
    {kVFXValueInt32, {1}},              // kVFXFloatAsInt
    {kVFXValueInt32, {1}},              // kVFXUintAsInt
    {kVFXValueBoolean, {1}},            // kVFXIntAsBool
    {kVFXValueBoolean, {1}},            // kVFXUintAsBool
    {kVFXValueBoolean, {1}},            // kVFXFloatAsBool
    {kVFXValueInt32, {1}},              // kVFXBoolAsInt
    {kVFXValueUint32, {1}},             // kVFXBoolAsUint
    {kVFXValueFloat, {1}},              // kVFXBoolAsFloat
    {kVFXValueFloat3, {3}},             // kVFXColorToHueSatVal
    {kVFXValueFloat3, {3}},             // kVFXHueSatValToColor
    {kVFXValueBoolean, {1, 1}},         // kVFXCompare
    {kAny, {1, kAny, kAny}},            // kVFXSelect
    {kVFXValueFloat},                   // kVFXNextRandom
    {kVFXValueFloat, {1}},              // kVFXHashedRandom
    {kVFXValueMatrix4x4},               // kVFXCameraMatrix
    {kVFXValueFloat},                   // kVFXCameraVerticalFov
    {kVFXValueFloat},                   // kVFXCameraNear
    {kVFXValueFloat},                   // kVFXCameraFar
    {kVFXValueFloat},                   // kVFXCameraAspect
    {kVFXValueFloat2},                  // kVFXCameraTargetSize
    {kVFXValueFloat2},                  // kVFXCameraBufferArguments
    {kVFXValueFloat2},                  // kVFXCameraLensOffset
    {kVFXValueCameraBuffer},            // kVFXCameraBufferTexture
    {kVFXValueBoolean},                 // kVFXCameraOrthographic
    {kVFXValueFloat},                   // kVFXCameraOrthoSize
    {kVFXValueBoolean, {1, 1}},         // kVFXBoolAnd
    {kVFXValueBoolean, {1, 1}},         // kVFXBoolOr
    {kVFXValueBoolean, {1}},            // kVFXBoolNot
    {kVFXValueFloat2, {1, 3, 1}},       // kVFXNoiseValue1D
    {kVFXValueFloat3, {2, 3, 1}},       // kVFXNoiseValue2D
    {kVFXValueFloat4, {3, 3, 1}},       // kVFXNoiseValue3D
    {kVFXValueFloat2, {2, 3, 1}},       // kVFXCurlValue2D
    {kVFXValueFloat3, {3, 3, 1}},       // kVFXCurlValue3D
    {kVFXValueFloat2, {1, 3, 1}},       // kVFXNoisePerlin1D
    {kVFXValueFloat3, {2, 3, 1}},       // kVFXNoisePerlin2D
    {kVFXValueFloat4, {3, 3, 1}},       // kVFXNoisePerlin3D
    {kVFXValueFloat2, {2, 3, 1}},       // kVFXCurlPerlin2D
    {kVFXValueFloat3, {3, 3, 1}},       // kVFXCurlPerlin3D
    {kVFXValueFloat2, {1, 3, 1}},       // kVFXNoiseCellular1D
    {kVFXValueFloat3, {2, 3, 1}},       // kVFXNoiseCellular2D
    {kVFXValueFloat4, {3, 3, 1}},       // kVFXNoiseCellular3D
    {kVFXValueFloat2, {2, 3, 1}},       // kVFXCurlCellular2D
    {kVFXValueFloat3, {3, 3, 1}},       // kVFXCurlCellular3D
    {kVFXValueFloat, {2, 3}},           // kVFXNoiseCellBlend2D
    {kVFXValueUint32, {1}},             // kVFXMeshVertexTotal
    {kVFXValueUint32, {1, 1}},          // kVFXMeshChannelWordOffset
    {kVFXValueUint32, {1, 1}},          // kVFXMeshChannelPacked
    {kVFXValueUint32, {1, 1}},          // kVFXMeshStreamWordStride
    {kVFXValueUint32, {1}},             // kVFXMeshIndexTotal
    {kVFXValueUint32, {1}},             // kVFXMeshIndexWidth
    {kVFXValueUint32, {4}},             // kVFXBufferElementStride
    {kVFXValueUint32, {4}},             // kVFXBufferElementCount
    {kVFXValueUint32, {1}},             // kVFXTextureSizeX
    {kVFXValueUint32, {1}},             // kVFXTextureSizeY
    {kVFXValueUint32, {1}},             // kVFXTextureSizeZ
    {kAny},                             // kVFXReadEventAttribute
    {kVFXValueBoolean},                 // kVFXSpawnerNewLoop
    {kVFXValueUint32},                  // kVFXSpawnerLoopState
    {kVFXValueFloat},                   // kVFXSpawnerSpawnCount
    {kVFXValueFloat},                   // kVFXSpawnerDeltaTime
    {kVFXValueFloat},                   // kVFXSpawnerTotalTime
    {kVFXValueFloat},                   // kVFXSpawnerDelayBefore
    {kVFXValueFloat},                   // kVFXSpawnerLoopDuration
    {kVFXValueFloat},                   // kVFXSpawnerDelayAfter
    {kVFXValueInt32},                   // kVFXSpawnerLoopIndex
    {kVFXValueInt32},                   // kVFXSpawnerLoopCount
};

// Must hold before kOperations is indexed. `op` is signed and comes from stored data, so both ends
// are tested. kVFXNoOperation counts as not known, as it has no value.
bool IsKnown(const Expression& expression)
{
    return expression.op > kVFXNoOperation && expression.op < kVFXOperationCount;
}

/// Returns the size of the expression's value, or 0 if it has none.
uint32_t GetWordCount(const Expression& expression)
{
    // The test comes first because GetExpressionValueType() logs an error for operations that
    // aren't known, and kVFXNoOperation is a normal entry in the list.
    const uint32_t size = IsKnown(expression) ? GetVFXValueTypeSize(GetExpressionValueType(expression)) : 0;
    // A type from data[3] may be invalid. Turning kVFXNoIndex into 0 lets callers compare and add
    // sizes without a special case.
    return size == kVFXNoIndex ? 0 : size;
}

/// A limit for the size of an effect's values. No effect comes near it.
constexpr uint32_t kMaxValueWords = 1 << 20;

// Tests one expression against its row: first the place of its result, then its operands, then
// rules that the table can't express. The order matters, since the later tests read operands
// through indices that the loop has checked.
bool IsSound(const Expression& expression, const dynamic_array<Expression>& expressions)
{
    if (!IsKnown(expression))
        return true; // unknown operations are skipped
    const OperationInfo& info = kOperations[expression.op];
    const uint32_t size = GetWordCount(expression);
    // The size is subtracted from the limit instead of added to the index, so nothing can
    // overflow. A matrix of 16 words may begin at 1048560 at the latest, as 1048560 + 16 is the
    // limit of 1048576.
    if (size == 0 || expression.valueIndex < 0 || uint32_t(expression.valueIndex) > kMaxValueWords - size)
        return false;
    for (int i = 0; i < 4; ++i)
    {
        // 0 marks an entry of `data` that is no operand. It may hold a constant, such as the
        // component number of kVFXVectorComponent, and must not be taken for an index.
        uint32_t needed = info.operandSizes[i];
        if (needed == 0)
            continue;
        // For an invalid type this gives kVFXNoIndex, which no operand's size reaches, so the
        // expression is rejected. That matters for operations on bits: their result type is fixed,
        // so the size test above doesn't look at data[3].
        if (needed == kAny)
            needed = GetVFXValueTypeSize(uint32_t(expression.data[3]));
        // As an unsigned number, a negative index becomes a large one, and the single comparison
        // below catches both ends.
        const uint32_t operand = uint32_t(expression.data[i]);
        // An operand with an unknown operation has 0 words, so an expression that depends on one
        // is not sound, although the unknown one itself passes.
        if (operand >= expressions.size() || GetWordCount(expressions[operand]) < needed)
            return false;
    }
    // Operations on bits return one word: whatever their type, their operands must have that size, too.
    if (expression.op >= kVFXShiftLeft && expression.op <= kVFXBitsNot)
        return GetVFXValueTypeSize(uint32_t(expression.data[3])) == 1;
    // The row asks for one word at least, so the component is compared with the operand's real
    // size here. For an operand of three words, data[2] may be 0, 1 or 2. Reading data[0] as an
    // index is possible because the loop has tested it.
    if (expression.op == kVFXVectorComponent)
        return uint32_t(expression.data[2]) < GetWordCount(expressions[expression.data[0]]);
    return true;
}
} // namespace

uint32_t GetExpressionValueType(const Expression& expression)
{
    if (!IsKnown(expression))
    {
        LogError("Invalid operation type: %d", expression.op);
        return kVFXValueNone;
    }
    const uint8_t type = kOperations[expression.op].result;
    // The number from data[3] is passed on untested. GetVFXValueTypeSize() is what rejects an
    // invalid one.
    return type == kAny ? uint32_t(expression.data[3]) : type;
}

// Takes the furthest end of a value, not the sum of sizes, so values may share words or leave
// gaps. Three words at 0 and sixteen at 4 give 20. The container should have passed IsSound()
// before: that test keeps negative and huge indices out of the addition.
uint32_t ComputeValueWordCount(const VFXExpressionContainer& expressions)
{
    uint32_t count = 0;
    for (const Expression& expression : expressions.expressions)
        if (const uint32_t size = GetWordCount(expression)) // without a value, the index means nothing
            count = std::max(count, uint32_t(expression.valueIndex) + size);
    return count;
}

// An empty container is sound. The search ends at the first expression that fails, and the result
// doesn't tell which one it was.
bool VFXExpressionContainer::IsSound() const
{
    // For the two operations that refer to the batch's texture, data[3] is a place among the
    // curves or the gradients, not a type or an operand. The table has no entry for it, so it is
    // tested here, where the container's counts are at hand.
    const auto isBakedInPlace = [this](const Expression& expression)
    {
        const uint64_t place = uint32_t(expression.data[3]);
        // Constant and dynamic curves are numbered together: with 2 constant and 3 dynamic ones,
        // places 0 to 4 are valid. The sum has 64 bits, so large counts from a file can't wrap
        // around.
        if (expression.op == kVFXCurveToTexture)
            return place < uint64_t(constantBakeCurveCount) + dynamicBakeCurveCount;
        // Operations other than the two pass without a look at `place`, which may be anything for
        // them.
        return expression.op != kVFXGradientToTexture ||
               place < uint64_t(constantBakeGradientCount) + dynamicBakeGradientCount;
    };
    // The `::` is needed because the member function hides the free one of the same name.
    return std::all_of(expressions.begin(), expressions.end(),
                       [&](const Expression& expression)
                       { return ::IsSound(expression, expressions) && isBakedInPlace(expression); });
}

// Expressions are overwritten in place, not erased, because operands refer to others by index and
// maxCommonExpressionsIndex is a position in the same list. Erasing one would shift those behind
// it.
void VFXExpressionContainer::LeaveOutUnknown()
{
    for (Expression& expression : expressions)
        if (expression.op != kVFXNoOperation && !IsKnown(expression))
        {
            LogError("Invalid operation type: %d", expression.op);
            // From now on the entry counts as empty, so a second call skips it and logs nothing.
            // Its other fields stay, but GetWordCount() gives 0 for it, so its valueIndex is no
            // longer used.
            expression.op = kVFXNoOperation;
        }
}
