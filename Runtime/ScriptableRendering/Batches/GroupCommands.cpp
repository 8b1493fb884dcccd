/*
 * Turns the draw commands that culling has output for a batch renderer group into records of their
 * own, and those into instanced draws. CollectGroupCommands looks up the mesh, material and batch
 * of a command within a read scope and takes references to them, so that later steps no longer ask
 * the group. PrepareMetadata has to come before GetDraw, which passes on the metadata pointer as
 * it stands, even null. ReportSRPBatcherIncompatibility tells whether a subshader rules batches
 * out.
 */
#include "Runtime/ScriptableRendering/Batches/GroupCommands.h"

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

const Shader& GroupCommand::GetShader() const
{
    // The shader isn't tested here, since CollectGroupCommands leaves out materials without one.
    return *material->data->shader;
}

InstancedDraw GroupCommand::GetDraw(bool isLitByMainLight) const
{
    /// The flags as shaders know them.
    enum Flags : uint32_t
    {
        kMirrored = 1,
        kHasNoMotionHistory = 2,
        kHasCameraMotion = 4,
        kLitByMainLight = 16
    };
    // Needed twice: as a bit for the shader, and as a field of the draw, from which SRPBatcher
    // marks the batch as mirrored.
    const bool isMirrored = (command->flags & BatchDrawCommand::kMirrored) != 0;
    uint32_t flags = 0;
    // A mirrored command, lit by the main light, in a range with kMotionVectorsCamera gets 1 | 4 |
    // 16 = 21. The two motion bits exclude each other, as a range has one mode.
    const auto set = [&flags](Flags flag, bool isSet) { flags |= isSet ? uint32_t(flag) : 0; };
    set(kMirrored, isMirrored);
    set(kHasNoMotionHistory, range->motionMode == kMotionVectorsForceNone);
    set(kHasCameraMotion, range->motionMode == kMotionVectorsCamera);
    set(kLitByMainLight, isLitByMainLight);
    return {.mesh = mesh->data,
            .subMesh = command->subMesh,
            .instances = instances,
            .flags = flags,
            .isMirrored = isMirrored,
            .isCrossFading = (command->flags & BatchDrawCommand::kCrossFades) != 0,
            .metadata = metadata,
            .buffer = batch->window.buffer,
            .offset = batch->window.offset,
            .size = batch->window.size};
}

void CollectGroupCommands(const BatchRendererGroupNode& node, dynamic_array<GroupCommand>& commands)
{
    const BatchCullingOutput& output = node.outputs->GetOutput(node.group);
    const BatchRendererGroup::ReadScope scope; // after the script's jobs, which may change the group
    const BatchRendererGroup* const group = scope.Find(node.group, node.serialNumber);
    if (!group || !output.commands || !output.ranges)
        return;
    for (uint32_t i = 0; i < output.rangeCount; ++i)
    {
        const BatchDrawRange& range = output.ranges[i];
        // Both ends are cut to the commands that exist. Of 10 commands, a range from 8 with 5
        // gives 8 to 10, and a range from 12 gives 10 to 10, which is empty. As first is at most
        // commandCount, the subtraction can't wrap.
        const uint32_t first = std::min(range.firstCommand, output.commandCount);
        const uint32_t end = first + std::min(range.commandCount, output.commandCount - first);
        for (uint32_t j = first; j < end; ++j)
        {
            const BatchDrawCommand& command = output.commands[j];
            const BRGMeshRecord* const mesh = group->GetMeshRecord(command.mesh);
            const BRGMaterialRecord* const material = group->GetMaterialRecord(command.material);
            const BRGBatch* const batch = group->FindBatch(command.batch);
            // The start is tested before it is subtracted, and nothing is added, so large numbers
            // can't wrap around. With 100 visible instances, 10 from 90 on pass, but 11 don't.
            const bool hasInstances = output.visibleInstances && command.instanceCount > 0 &&
                                      command.firstInstance <= output.visibleInstanceCount &&
                                      command.instanceCount <= output.visibleInstanceCount - command.firstInstance;
            // The null tests stand before the uses of each pointer. A command that fails is
            // skipped alone; the rest of its range goes on.
            if (!mesh || !mesh->hasBuffers || !mesh->data.CanBeDrawn() || !material || !material->data->shader ||
                !material->data->shader->IsSupported() || !batch || !hasInstances)
                continue;
            commands.push_back({&command, &range,
                                std::span(output.visibleInstances + command.firstInstance, command.instanceCount),
                                SharedObjectRef(mesh), SharedObjectRef(material), SharedObjectRef(batch)});
        }
    }
}

static const char* GetObjectName(int32_t instanceID)
{
    const auto* const object = static_cast<const NamedObject*>(Object::IDToPointerThreadSafe(instanceID));
    return object ? object->GetName() : "<null>";
}

bool ReportSRPBatcherIncompatibility(const GroupCommand& command, const Shader& shader, int32_t subShader)
{
    const SubShaderBatching& batching = shader.GetRuntimeShader()->GetSubShader(uint32_t(subShader)).GetBatching();
    if (batching.IsCompatible())
        return false;
    // A subshader whose batching was not initialized is turned down as well, but without a
    // message.
    if (batching.problem != kBatchingNotInitialized)
        LogStringOnce(
            core::Format("A BatchDrawCommand is using a pass from the shader \"%s\" that is not SRP Batcher "
                         "compatible. Reason: \"%s\" (%s)\nThis is not supported when rendering with a "
                         "BatchRendererGroup (or Tessaly Graphics). MaterialID: %u (\"%s\"), MeshID: %u (\"%s\"), "
                         "BatchID: %u.",
                         shader.GetName(), GetBatcherCompatibilityMessage(batching.problem),
                         "<Variable name only available in the Editor>", command.command->material,
                         GetObjectName(command.material->instanceID), command.command->mesh,
                         GetObjectName(command.mesh->instanceID), command.command->batch),
            kError);
    return true;
}
