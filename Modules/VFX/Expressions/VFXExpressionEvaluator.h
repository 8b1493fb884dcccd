#pragma once

#include "Modules/VFX/Data/VFXExpression.h"
#include "Modules/VFX/Data/VFXValueContainer.h"
#include "Modules/VFX/Manager/VFXUpdateContext.h"

class VFXBakedCurveTexture;
class VFXSpawnerState;

/// The data that expressions read besides other expressions.
struct VFXEvaluationInputs
{
    const VFXStepParameters& step;
    const VFXCameraRecord& camera;
    VFXBakedCurveTexture* bakedCurves = nullptr;   ///< of the effect's batch, if it has one
    const VFXSpawnerState* spawnerState = nullptr; ///< while a spawner evaluates its own
};

/// Computes the expressions from `first` on, up to `end` or to the last, and writes their results among the values.
/// Called on the thread that updates the effect.
void EvaluateExpressions(const VFXExpressionContainer& expressions, VFXValueContainer& values, uint32_t first,
                         uint32_t end, const VFXEvaluationInputs& inputs);

/// Prepares meshes and skinned mesh renderers for expressions that read them on other threads, or that lead shaders to
/// their buffers. Called on the main thread, once a frame before any expression of the effect.
void PrepareExpressionObjects(const VFXExpressionContainer& expressions, VFXValueContainer& values, uint32_t frame);
