/*
 * Plays a recorded command stream back on the graphics device. An execution saves the device's
 * state when it is constructed; Run then hands each command to the Execute overload for its type,
 * puts the state back unless told otherwise, and passes on the read-back callbacks last.
 * ExecuteCommandBufferNow wraps this for scripts with a node queue of its own, while
 * ValidateCommandBufferForRenderPass only inspects a buffer and runs nothing.
 */
#include "Runtime/CommandBuffers/Execution/CommandBufferExecution.h"

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Modules/VirtualTexturingModuleInterface.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <utility>

// The frame around the commands.

void ExecuteCommandBuffer(const RenderingCommandBuffer& buffer, RenderNodeQueue& nodes,
                          const CommandBufferOptions& options)
{
    if (!buffer.IsEmpty())
        CommandBufferExecution(buffer, nodes, options).Run();
    // Kept apart from the command stream, so even a buffer without commands may have some. They
    // follow after all commands.
    TextureStackCompletions* const tiles = buffer.GetTextureStackCompletions();
    if (tiles && IsVirtualTexturingEnabled())
        GetVirtualTexturingModuleInterface()->ExecuteCompletionList(*tiles);
}

void ExecuteCommandBufferNow(const RenderingCommandBuffer& buffer, uint32_t queue)
{
    if (buffer.IsEmpty() && !buffer.GetTextureStackCompletions())
        return;
    UpdateAllRenderers();
    RenderNodeQueue nodes(kMemTempJobAlloc);
    ExecuteCommandBuffer(buffer, nodes, {.queue = queue});
}

CommandBufferExecution::SavedDeviceState::SavedDeviceState(GfxDevice& device)
    : hasScissor(device.IsScissorEnabled())
    , scissor(device.GetScissorRect())
    , world(device.GetWorldMatrix())
    , view(device.GetViewMatrix())
    , projection(device.GetProjectionMatrix())
    , targets(device)
{
    device.GetGlobalDepthBias(depthBias, slopeDepthBias);
}

// m_Saved reads from m_Device, and members are initialized in the order of their declaration, not
// of this list, so m_Device has to be declared before it.
CommandBufferExecution::CommandBufferExecution(const RenderingCommandBuffer& buffer, RenderNodeQueue& nodes,
                                               const CommandBufferOptions& options)
    : m_Device(*GetGfxDevice())
    , m_Globals(GetGlobalShaderProperties())
    , m_Nodes(nodes)
    , m_Options(options)
    , m_ExecutionFlags(buffer.GetExecutionFlags())
    , m_State(buffer, nodes, options)
    , m_Saved(m_Device)
{
}

void CommandBufferExecution::Run()
{
    const bool setStencilState = std::exchange(m_Globals.setsStencilState, true);
    m_Device.SetExecutionQueue(m_Options.queue);
    // This only logs; the commands still run on the chosen queue.
    if (m_Options.queue != kGraphicsQueue && !(m_ExecutionFlags & kCommandBufferAsyncCompute))
        LogStringOnce(core::Format("CommandBuffer '%s' is being executed on an async compute queue but does not have "
                                   "the CommandBufferExecutionFlag AsyncCompute. Use "
                                   "CommandBuffer.SetExecutionFlags() to fix this.",
                                   m_State.GetBufferName().c_str()),
                      kError);

    RenderingCommandReader reader(m_State.GetCommands().stream);
    while (reader.HasMore())
    {
        // Taken before the callback overwrites m_Kind, so that messages can name the command
        // before the failing one.
        const uint32_t previousKind = m_Kind;
        const bool isKnown = reader.Read(
            [&]<class Command>(const Command& command)
            {
                using Info = RenderingCommandInfo<Command>;
                m_Kind = Info::kKind;
                Execute(command);
                CheckQueue(Info::kTraits, previousKind);
            });
        if (!isKnown)
        {
            LogStringOnce(core::Format("Unknown RenderingCommandBuffer command: %d (previous command: %s) in %s",
                                       int(reader.GetKind()), GetRenderingCommandName(previousKind),
                                       m_State.GetBufferName().c_str()),
                          kError);
            // The rest of the stream is given up, but by break rather than return, so that the
            // queue and the state are still put back.
            break;
        }
    }

    // Comes before the restoring, so that its device calls are made on the graphics queue again.
    if (m_Options.queue != kGraphicsQueue)
        m_Device.SetExecutionQueue(kGraphicsQueue);
    // A caller that keeps the state also keeps setsStencilState at true.
    if (!m_Options.keepsDeviceState)
    {
        RestoreDeviceState();
        m_Globals.setsStencilState = setStencilState;
    }
    TellReadbackCallbacks();
}

void CommandBufferExecution::CheckQueue(uint32_t traits, uint32_t previousKind) const
{
    // Called after Execute, so an unsuitable command has already been carried out when it is
    // reported.
    if (m_Options.queue != kGraphicsQueue && !(traits & kAnyQueue))
        LogStringOnce(core::Format("Command buffer %s contains at least one command (command type: %s) that is not "
                                   "suitable to be executed in async compute: (previous command: %s)",
                                   m_State.GetBufferName().c_str(), GetRenderingCommandName(m_Kind),
                                   GetRenderingCommandName(previousKind)),
                      kError);
}

void CommandBufferExecution::RestoreDeviceState()
{
    // Textures are remembered by instance ID, because one may have been destroyed since; the
    // lookup then gives null and it is skipped. Only the filter mode was saved, while the sampling
    // mode always returns to comparing depths.
    for (const ShadowTexture& changed : m_ShadowTextures)
        if (RenderTexture* texture = PPtr<RenderTexture>(changed.instanceID))
        {
            texture->SetShadowSamplingMode(kShadowSamplingCompareDepths);
            texture->SetFilterMode(changed.filterMode);
        }
    if (m_HasChangedTargets)
        m_Saved.targets.Restore();
    m_Device.SetGlobalDepthBias(m_Saved.depthBias, m_Saved.slopeDepthBias);
    // If the scissor was off before, it is switched off again instead of getting the old
    // rectangle.
    if (m_HasChangedScissor && m_Saved.hasScissor)
        m_Device.SetScissorRect(m_Saved.scissor);
    else if (m_HasChangedScissor)
        m_Device.DisableScissor();
    m_Device.SetProjectionMatrix(m_Saved.projection);
    m_Device.SetViewMatrix(m_Saved.view);
    m_Device.SetWorldMatrix(m_Saved.world);
    // Has to follow the matrices, since the frustum planes are derived from them.
    UpdateCameraShaderProperties();
}

void CommandBufferExecution::UpdateCameraShaderProperties()
{
    UpdateDeviceFrustumPlanes(m_Device);
    SetupBillboardParams(m_Device, m_Globals);
}

void CommandBufferExecution::TellReadbackCallbacks()
{
    AsyncGPUReadbackManager& manager = AsyncGPUReadbackManager::Get();
    for (PendingCallback& pending : m_PendingCallbacks)
        manager.SetCallback(pending.request, std::move(pending.callback));
    // Waiting comes after the callbacks are set, so that requests which finish meanwhile already
    // have theirs.
    if (m_WaitsForReadbacks)
        manager.WaitAllRequests();
}

// --- Render passes ---

bool ValidateCommandBufferForRenderPass(const RenderingCommandBuffer& buffer, bool isInsideRenderPass, bool hasCamera)
{
    const RecordedCommands& commands = buffer.GetCommands();
    const char* const name = buffer.GetName().c_str();
    bool isValid = true;
    // Goes by kind, not by command, so a kind recorded ten times is reported once. Outside a
    // render pass the loop doesn't start.
    for (uint32_t kind = kRenderingCommandCount; isInsideRenderPass && kind-- > 0;)
    {
        if (!commands.outsideRenderPass[kind])
            continue;
        isValid = false;
        LogStringOnce(core::Format("The rendering command %s is not supported inside a renderpass (CommandBuffer "
                                   "%s)",
                                   GetRenderingCommandName(kind), name),
                      kWarning);
    }
    if (hasCamera)
        return isValid;
    const auto check = [=]<class Command>(const Command& command)
    {
        // Other commands have no desc, so the test must be dropped at compile time. One side is
        // enough: -1 by 512 is reported.
        if constexpr (std::is_same_v<Command, RenderingCommands::GetTemporaryRT>)
            if (command.desc.width <= 0 || command.desc.height <= 0)
                LogStringOnce(core::Format("Attempting to get Camera relative temporary RenderTexture (width || height "
                                           "<= 0) via a CommandBuffer %s in a Sriptable Render Pipeline.",
                                           name),
                              kError);
    };
    // Read both checks a command and moves on, so the body is empty. What is found here is logged
    // but doesn't change the result.
    for (RenderingCommandReader reader(commands.stream); reader.HasMore() && reader.Read(check);)
    {
    }
    return isValid;
}
