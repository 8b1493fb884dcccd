#pragma once

#include "Modules/VFX/Gpu/VFXShaderValues.h"

class Material;
class VisualEffect;
class VisualEffectAsset;
struct VFXMapping;
struct VFXTaskDesc;

// How the kernels of a task get the values of an effect's expressions. For those that draw see VFXTaskProperties.h.

/// Tells where the value of an expression lies.
struct VFXValueReference
{
    VFXValueReference(VisualEffect& effect, uint32_t expressionIndex);

    const VFXValueContainer& values;
    uint32_t index;
    uint32_t type;
};

/// Finds the value of an expression, if there is one of that type. Else kVFXNoIndex.
uint32_t FindTypedValue(const VisualEffectAsset& asset, uint32_t expressionIndex, VFXValueType type);

void VFXSetComputeValue(const VFXComputeTarget& target, const VFXValueReference& value);
/// Packs a value for an image of a constant buffer: see AppendConstantWords.
void VFXPackConstantValue(dynamic_array<uint32_t>& buffer, const VFXValueReference& value);
/// Equal values have equal hashes. Any thread.
uint32_t VFXHashValue(uint32_t hash, const VFXValueReference& value);

// Main thread only. They are for the first kernel of the task's shader.

/// All that the task names. Buffers that there aren't are left out.
void SetKernelValues(RenderingCommandBuffer& commands, const VFXTaskDesc& task, VisualEffect& effect, bool isPerCamera);
void SetKernelValues(RenderingCommandBuffer& commands, const VFXTaskDesc& task, VisualEffect& effect,
                     const dynamic_array<VFXMapping>& values);

/// The material, compute shader or script of the task. Null when it is something else. Main thread only.
template <class T>
T* GetTaskProcessor(const VFXTaskDesc& task);

/// A copy of the task's material, or a new one for its shader. Null without either.
Material* CreateTaskMaterial(const VFXTaskDesc& task);
