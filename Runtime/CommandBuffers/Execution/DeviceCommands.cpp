/*
 * Passes matrices, drawing modes, plug-in calls and fences on to the device at their place in the
 * buffer, mostly with a single call. Plug-in blits first resolve their textures through m_State.
 * Read-backs work in two steps: the request is made at once, while its callback is put into
 * m_PendingCallbacks and waits there for TellReadbackCallbacks, so that scripts do not run between
 * commands.
 */
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/CommandBuffers/Execution/CommandBufferExecution.h"
#include "Runtime/GfxDevice/GraphicsFence.h"
#include "Runtime/Graphics/Readback/ScriptReadbackCallback.h"

#include <bit>

// How everything is drawn, and what else the device has to do at this place: plug-ins, fences, read-backs.

using namespace RenderingCommands;

// --- Matrices and modes ---

void CommandBufferExecution::Execute(const SetViewProjectionMatrices& command)
{
    // The projection goes first, because the step after it, SetViewMatrix or the explicit update,
    // has to work with the new one. The shader values follow from both matrices and therefore come
    // last.
    if (command.hasProjection)
        m_Device.SetProjectionMatrix(command.projection);
    if (command.hasView)
        m_Device.SetViewMatrix(command.view);
    else
        m_Device.UpdateViewProjectionMatrix();
    UpdateCameraShaderProperties();
}

void CommandBufferExecution::Execute(const SetGlobalDepthBias& command)
{
    m_Device.SetGlobalDepthBias(command.bias, command.slopeBias);
}

void CommandBufferExecution::Execute(const SetInvertCulling& command)
{
    m_Device.SetUserBackfaceMode(command.invert);
}

void CommandBufferExecution::Execute(const SetSinglePassStereo& command)
{
    m_Device.SetSinglePassStereo(command.mode);
}

void CommandBufferExecution::Execute(const SetInstanceMultiplier& command)
{
    m_Device.SetInstanceMultiplier(command.multiplier);
}

void CommandBufferExecution::Execute(const SetFoveatedRenderingMode& command)
{
    m_Device.SetFoveatedRenderingMode(command.mode);
}

void CommandBufferExecution::Execute(const ConfigureFoveatedRendering& command)
{
    m_Device.ConfigureFoveatedRendering(command.configuration);
}

void CommandBufferExecution::Execute(const SetLateLatchProjectionMatrices& command)
{
    // The tail must hold two matrices, one directly after the other; the command carries no count
    // that could be checked.
    const auto* matrices = reinterpret_cast<const Matrix4x4f*>(RenderingCommandReader::GetTail(command));
    m_Device.SetLateLatchProjectionMatrices({matrices[0], matrices[1]});
}

void CommandBufferExecution::Execute(const MarkLateLatchMatrixShaderPropertyID& command)
{
    m_Device.MarkLateLatchMatrixShaderPropertyID(command.matrix, command.name.index);
}

void CommandBufferExecution::Execute(const UnmarkLateLatchMatrix& command)
{
    m_Device.UnmarkLateLatchMatrix(command.matrix);
}

// --- Plug-ins ---

void CommandBufferExecution::Execute(const IssuePluginEvent& command)
{
    m_Device.ExecutePluginCallback(command.callback, command.eventID);
}

void CommandBufferExecution::Execute(const IssuePluginEventAndData& command)
{
    // Takes the same path as the variant with flags, with 0 in their place.
    m_Device.InsertCustomMarkerCallback(command.callback, uint32_t(command.eventID), 0, command.data, 0);
}

void CommandBufferExecution::Execute(const IssuePluginEventAndDataWithFlags& command)
{
    m_Device.InsertCustomMarkerCallback(command.callback, uint32_t(command.eventID), command.flags, command.data, 0);
}

void CommandBufferExecution::Execute(const IssuePluginCustomBlit& command)
{
    const Texture* const source = m_State.ResolveTexture(command.source, "Plugin Custom Blit Source");
    auto* const destination = dynamic_object_cast<RenderTexture>(
        m_State.ResolveTexture(command.destination, "Plugin Custom Blit Destination"));
    PluginMarkerData data = {.texture = source ? source->GetTextureID() : kNoTextureID,
                             .surface = nullptr,
                             .command = command.command,
                             .parameter = command.parameter,
                             .flags = command.flags};
    // The surface is asked for only once the texture has been created. If that fails, or the
    // destination is the screen or not a render texture, it stays null and the plug-in is still
    // called. A depth-only texture hands over its depth surface instead of colour.
    if (destination && destination->Create())
        data.surface = destination->IsDepthOnly() ? destination->GetDepthSurface() : destination->GetColorSurface();
    m_Device.InsertCustomMarkerCallbackAndData(command.callback, data);
}

void CommandBufferExecution::Execute(const IssuePluginTextureUpdate& command)
{
    // The version, what the plug-in answers, then what it is asked.
    const uint64_t texture = command.texture, userData = command.userData;
    PluginTextureUpdate update = {};
    update.words[0] = command.isSecondVersion;
    // The first version packs both values into one word: texture 3 with user data 5 gives
    // 0x300000005. The texture is widened to 64 bits beforehand, as shifting a 32-bit value by 32
    // is undefined. The second version gives each value a word of its own.
    update.words[2] = command.isSecondVersion ? texture : userData | texture << 32;
    update.words[3] = command.isSecondVersion ? userData : 0;
    m_Device.IssuePluginCustomTextureUpdate(command.callback, update);
}

// --- Fences. Samples are not shown among the device's commands. ---

void CommandBufferExecution::Execute(const BeginSample&) {}

// The header declares an Execute for each kind of command, so samples have bodies too, though
// empty ones.
void CommandBufferExecution::Execute(const EndSample&) {}

void CommandBufferExecution::Execute(const CreateGPUFence& command)
{
    m_Device.CreateGPUFence(command.fence, command.type, command.stage);
}

void CommandBufferExecution::Execute(const WaitOnGPUFence& command)
{
    m_Device.WaitOnGPUFence(command.fence, command.stage);
}

// --- Read-backs ---

namespace
{
// Copies the function and both user values, so that it does not depend on the command when it is
// invoked later.
class NativeCallback final : public AsyncGPUReadbackCallback
{
public:
    explicit NativeCallback(const RequestAsyncReadbackNative& command)
        : m_Callback(command.callback), m_UserData{command.userData[0], command.userData[1]}
    {
    }
    void Invoke(const AsyncGPUReadbackRequest& request) override { m_Callback(request, m_UserData[0], m_UserData[1]); }

private:
    const NativeReadbackCallback m_Callback;
    const uint64_t m_UserData[2];
};

// Null means that the receiver brought no array of its own. Otherwise the pointer leads into the
// command itself, so it is valid only as long as the command is.
const ReadbackNativeArrayData* GetArray(const ReadbackReceiver& receiver)
{
    return receiver.destination.buffer ? &receiver.destination : nullptr;
}
} // namespace

void CommandBufferExecution::Execute(const RequestAsyncReadbackNative& command)
{
    AddCallback(
        AsyncGPUReadbackManager::Get().RequestBuffer(command.buffer, command.bufferSize, command.size, command.offset),
        std::make_unique<NativeCallback>(command));
}

void CommandBufferExecution::AddScriptCallback(const AsyncGPUReadbackRequest& request, const ReadbackReceiver& receiver)
{
    // The request has already been made when this runs, as it is an argument. If the script object
    // has gone, the read-back still takes place, but no callback is queued for it.
    if (const ScriptingObjectPtr callback = m_State.GetCommands().callbacks[receiver.callback].Resolve())
        AddCallback(request, std::make_unique<ScriptReadbackCallback>(callback));
}

void CommandBufferExecution::Execute(const RequestBufferAsyncReadback& command)
{
    AddScriptCallback(AsyncGPUReadbackManager::Get().RequestBuffer(command.buffer, command.bufferSize, command.size,
                                                                   command.offset, GetArray(command.receiver)),
                      command.receiver);
}

void CommandBufferExecution::Execute(const RequestTextureAsyncReadback& command)
{
    // The texture is given by instance ID alone, so built-in types and temporary names do not
    // apply here.
    AddScriptCallback(AsyncGPUReadbackManager::Get().RequestTexture(PPtr<Texture>(command.texture), command.region,
                                                                    command.format, GetArray(command.receiver)),
                      command.receiver);
}

void CommandBufferExecution::Execute(const WaitAllAsyncReadbackRequests&)
{
    // Only sets a flag: nothing is waited for at this place, the commands that follow still run,
    // and repeating the command changes nothing.
    m_WaitsForReadbacks = true;
}
