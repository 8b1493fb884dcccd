#pragma once

#include "Runtime/Graphics/BatchRendererGroup/BatchRendererGroup.h"
#include "Runtime/ScriptableRendering/Batches/SRPBatcher.h"

/// One command of a batch renderer group. It holds references to everything that the command names, since the script
/// may drop it at any time. The outputs that it came from must live as long.
struct GroupCommand
{
    const Shader& GetShader() const;
    /// Prepares it for the shader of the pass. Main thread only.
    void PrepareMetadata(const Shader& shader) { metadata = batch->metadata->GetBuffers(shader); }
    InstancedDraw GetDraw(bool isLitByMainLight) const;

    const BatchDrawCommand* command;
    const BatchDrawRange* range;
    std::span<const int32_t> instances;
    SharedObjectRef<const BRGMeshRecord> mesh;
    SharedObjectRef<const BRGMaterialRecord> material;
    SharedObjectRef<const BRGBatch> batch;
    GfxBuffer* const* metadata = nullptr; ///< see PrepareMetadata
};

/// Adds the group's commands that can be drawn, once the script's jobs are done. Any thread may call it.
void CollectGroupCommands(const BatchRendererGroupNode& group, dynamic_array<GroupCommand>& commands);

/// Whether batches can't draw with the shader's subshader. The log says once why.
bool ReportSRPBatcherIncompatibility(const GroupCommand& command, const Shader& shader, int32_t subShader);
