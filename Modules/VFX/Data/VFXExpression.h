#pragma once

#include "Modules/VFX/Data/VFXValueType.h"
#include "Runtime/Core/DynamicArray.h"

/// The operations of expressions. Vectors of any length, and integers, share those on numbers.
enum VFXOperation : int32_t
{
    kVFXNoOperation,
    kVFXExternalValue, ///< set by the asset, a component or a script
    kVFXMakeVector2,
    kVFXMakeVector3,
    kVFXMakeVector4,
    kVFXVectorComponent,
    kVFXEffectDeltaTime,
    kVFXEffectTime,
    kVFXEffectSeed,
    kVFXEffectLocalToWorld,
    kVFXEffectWorldToLocal,
    kVFXEffectFrameIndex,
    kVFXEffectPlayRate,
    kVFXEffectStepDelta,
    kVFXSettingsMaxDeltaTime,
    kVFXSettingsFixedTimeStep,
    kVFXClockDelta,
    kVFXClockUnscaledDelta,
    kVFXClockSmoothedDelta,
    kVFXClockTime,
    kVFXClockUnscaledTime,
    kVFXClockTimeSinceLevelLoad,
    kVFXClockScale,

    // These have one operand.
    kVFXSine,
    kVFXCosine,
    kVFXTangent,
    kVFXArcSine,
    kVFXArcCosine,
    kVFXArcTangent,
    kVFXAbsolute,
    kVFXSignum,
    kVFXClampUnit,
    kVFXCeiling,
    kVFXNearest,
    kVFXFraction,
    kVFXFloorValue,
    kVFXBinaryLog,
    // These have two operands.
    kVFXProduct,
    kVFXQuotient,
    kVFXSum,
    kVFXDifference,
    kVFXMinimum,
    kVFXMaximum,
    kVFXPower,
    kVFXArcTangent2,

    kVFXComposeMatrix,
    kVFXMatrixInverse,
    kVFXAffineInverse,
    kVFXMatrixTranspose,
    kVFXMatrixTranslation,
    kVFXMatrixEulerAngles,
    kVFXMatrixAxisScale,
    kVFXMatrixProduct,
    kVFXApplyToPoint,
    kVFXApplyToDirection,
    kVFXApplyToNormal,
    kVFXApplyToVector4,
    kVFXMatrixFromAxes,
    kVFXMatrixFromColumns,
    kVFXMatrixColumnXYZ,
    kVFXMatrixColumnXYZW,

    kVFXEvaluateCurve,
    kVFXEvaluateGradient,
    kVFXMeshVertex1,
    kVFXMeshVertex2,
    kVFXMeshVertex3,
    kVFXMeshVertex4,
    kVFXMeshVertexColor,
    kVFXMeshIndexAt,
    kVFXMeshVertexBufferRef,
    kVFXSkinnedVertexBufferRef,
    kVFXMeshIndexBufferRef,
    kVFXSkinnedRendererMesh,
    kVFXSkinnedRootMatrix,
    kVFXCurveToTexture,
    kVFXGradientToTexture,

    kVFXShiftLeft,
    kVFXShiftRight,
    kVFXBitsOr,
    kVFXBitsAnd,
    kVFXBitsXor,
    kVFXBitsNot,
    kVFXUintAsFloat,
    kVFXIntAsFloat,
    kVFXFloatAsUint,
    kVFXIntAsUint,
    kVFXFloatAsInt,
    kVFXUintAsInt,
    kVFXIntAsBool,
    kVFXUintAsBool,
    kVFXFloatAsBool,
    kVFXBoolAsInt,
    kVFXBoolAsUint,
    kVFXBoolAsFloat,
    kVFXColorToHueSatVal,
    kVFXHueSatValToColor,
    kVFXCompare,
    kVFXSelect,
    kVFXNextRandom,
    kVFXHashedRandom,

    kVFXCameraMatrix,
    kVFXCameraVerticalFov,
    kVFXCameraNear,
    kVFXCameraFar,
    kVFXCameraAspect,
    kVFXCameraTargetSize,
    kVFXCameraBufferArguments,
    kVFXCameraLensOffset,
    kVFXCameraBufferTexture,
    kVFXCameraOrthographic,
    kVFXCameraOrthoSize,
    kVFXBoolAnd,
    kVFXBoolOr,
    kVFXBoolNot,

    // These give a noise with its derivatives, or its curl alone.
    kVFXNoiseValue1D,
    kVFXNoiseValue2D,
    kVFXNoiseValue3D,
    kVFXCurlValue2D,
    kVFXCurlValue3D,
    kVFXNoisePerlin1D,
    kVFXNoisePerlin2D,
    kVFXNoisePerlin3D,
    kVFXCurlPerlin2D,
    kVFXCurlPerlin3D,
    kVFXNoiseCellular1D,
    kVFXNoiseCellular2D,
    kVFXNoiseCellular3D,
    kVFXCurlCellular2D,
    kVFXCurlCellular3D,
    kVFXNoiseCellBlend2D,

    kVFXMeshVertexTotal,
    kVFXMeshChannelWordOffset,
    kVFXMeshChannelPacked,
    kVFXMeshStreamWordStride,
    kVFXMeshIndexTotal,
    kVFXMeshIndexWidth,
    kVFXBufferElementStride,
    kVFXBufferElementCount,
    kVFXTextureSizeX,
    kVFXTextureSizeY,
    kVFXTextureSizeZ,

    kVFXReadEventAttribute,
    kVFXSpawnerNewLoop,
    kVFXSpawnerLoopState,
    kVFXSpawnerSpawnCount,
    kVFXSpawnerDeltaTime,
    kVFXSpawnerTotalTime,
    kVFXSpawnerDelayBefore,
    kVFXSpawnerLoopDuration,
    kVFXSpawnerDelayAfter,
    kVFXSpawnerLoopIndex,
    kVFXSpawnerLoopCount,
    kVFXOperationCount
};
static_assert(kVFXOperationCount == 152, "assets hold the numbers");

/// A step of an effect's computations. Its operands are other expressions before it, by their index, or constants.
struct Expression
{
    static const char* GetTypeString() { return "Expression"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(op, "op");
        transfer.Transfer(valueIndex, "valueIndex");
        transfer.Transfer(data[0], "data[0]");
        transfer.Transfer(data[1], "data[1]");
        transfer.Transfer(data[2], "data[2]");
        transfer.Transfer(data[3], "data[3]");
    }

    int32_t op = kVFXNoOperation;
    int32_t valueIndex = -1; ///< of the result's first word among the values of an effect
    int32_t data[4] = {};
};

/// All expressions of an effect, in the order in which they are evaluated.
struct VFXExpressionContainer
{
    static const char* GetTypeString() { return "VFXExpressionContainer"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(expressions, "m_Expressions");
        transfer.Transfer(maxCommonExpressionsIndex, "m_MaxCommonExpressionsIndex");
        transfer.Transfer(constantBakeCurveCount, "m_ConstantBakeCurveCount");
        transfer.Transfer(constantBakeGradientCount, "m_ConstantBakeGradientCount");
        transfer.Transfer(dynamicBakeCurveCount, "m_DynamicBakeCurveCount");
        transfer.Transfer(dynamicBakeGradientCount, "m_DynamicBakeGradientCount");
        transfer.Transfer(needsLocalToWorld, "m_NeedsLocalToWorld");
        transfer.Transfer(needsWorldToLocal, "m_NeedsWorldToLocal");
        transfer.Transfer(needsMainCamera, "m_NeedsMainCamera");
        transfer.Align();
        transfer.Transfer(neededMainCameraBuffers, "m_NeededMainCameraBuffers");
    }

    void Clear() { *this = VFXExpressionContainer(); }
    /// Whether operands and results lie where there is room for them. What scripts can change is tested later.
    bool IsSound() const;
    /// Leaves out expressions that nobody can evaluate. That is logged once, not in every frame.
    void LeaveOutUnknown();

    dynamic_array<Expression> expressions;
    uint32_t maxCommonExpressionsIndex = kVFXNoIndex; ///< spawners evaluate those from here on
    // The numbers of curves and gradients that shaders read from the batch's texture: those of all effects together,
    // and those of each.
    uint32_t constantBakeCurveCount = 0;
    uint32_t constantBakeGradientCount = 0;
    uint32_t dynamicBakeCurveCount = 0;
    uint32_t dynamicBakeGradientCount = 0;
    bool needsLocalToWorld = false;
    bool needsWorldToLocal = false;
    bool needsMainCamera = false;
    int32_t neededMainCameraBuffers = 0; ///< a bit for each kind: 1, 2, 4
};

/// The type of an expression's result. It is kVFXValueNone, with an error in the log, for an unknown operation.
uint32_t GetExpressionValueType(const Expression& expression);
/// The number of words that the values of all expressions take.
uint32_t ComputeValueWordCount(const VFXExpressionContainer& expressions);
