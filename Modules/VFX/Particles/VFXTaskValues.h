#pragma once

#include "Modules/VFX/Gpu/VFXShaderValues.h"

class Material;
class VisualEffect;
class VisualEffectAsset;
struct VFXMapping;
struct VFXTaskDesc;

// These hand the values of an effect's expressions to the kernels of a task. For tasks that draw see
// VFXTaskProperties.h.

/// Tells where the value of an expression lies.
struct VFXValueReference
{
    VFXValueReference(VisualEffect& effect, uint32_t expressionIndex);

    const VFXValueContainer& values;
    uint32_t index;
    uint32_t type;
};

/// Finds the value of an expression, if there is one of that type. Otherwise returns kVFXNoIndex.
uint32_t FindTypedValue(const VisualEffectAsset& asset, uint32_t expressionIndex, VFXValueType type);

void VFXSetComputeValue(const VFXComputeTarget& target, const VFXValueReference& value);
/// Packs a value for an image of a constant buffer: see AppendConstantWords.
void VFXPackConstantValue(dynamic_array<uint32_t>& buffer, const VFXValueReference& value);
/// Adds a value to a hash. Equal values have equal hashes. Any thread.
uint32_t VFXHashValue(uint32_t hash, const VFXValueReference& value);

// Only the main thread may call these. They are for the first kernel of the task's shader.

/// Sets everything that the task names. Missing buffers are left out.
void SetKernelValues(RenderingCommandBuffer& commands, const VFXTaskDesc& task, VisualEffect& effect, bool isPerCamera);
void SetKernelValues(RenderingCommandBuffer& commands, const VFXTaskDesc& task, VisualEffect& effect,
                     const dynamic_array<VFXMapping>& values);

/// The material, compute shader or script of the task. Null when it is something else. Main thread only.
template <class T>
T* GetTaskProcessor(const VFXTaskDesc& task);

/// Makes a copy of the task's material, or a new one for its shader. Returns null without either.
Material* CreateTaskMaterial(const VFXTaskDesc& task);
