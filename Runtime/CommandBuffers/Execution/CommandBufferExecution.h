#pragma once

#include "Runtime/CommandBuffers/Execution/CommandBufferState.h"
#include "Runtime/Graphics/RenderTextures/SavedRenderTargets.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"

#include <memory>

class SharedMaterialData;
struct DrawMeshData;
struct GlobalShaderProperties;

/// Carries out the commands of a buffer, one after the other:
///
///     CommandBufferExecution(buffer, nodes, options).Run();
///
/// There is an Execute for each kind, in the source file of its subject.
class CommandBufferExecution
{
public:
    CommandBufferExecution(const RenderingCommandBuffer& buffer, RenderNodeQueue& nodes,
                           const CommandBufferOptions& options);
    void Run();

private:
#define COMMAND(name, text, traits) void Execute(const RenderingCommands::name& command);
    RENDERING_COMMANDS(COMMAND)
#undef COMMAND

    // CommandBufferExecution.cpp

    void CheckQueue(uint32_t traits, uint32_t previousKind) const;
    void RestoreDeviceState();
    /// Tells shaders the other values that follow from the matrices.
    void UpdateCameraShaderProperties();
    /// Call it last: the callbacks may run scripts.
    void TellReadbackCallbacks();

    // DrawCommands.cpp

    struct AppliedPass
    {
        uint32_t channels; ///< ShaderChannel bits that it reads of each vertex
        const SharedMaterialData& material;
        ShaderVariants variants;
    };
    /// Lets `draw` draw with each pass that can be applied.
    template <class Draw>
    void DrawWithPasses(uint32_t material, int32_t pass, const Draw& draw);
    void ApplyProperties(uint32_t properties);
    const DrawMeshData* FindMesh(uint32_t draw) const;
    void DrawProcedurally(const RenderingCommands::DrawProcedural& command, GfxBufferID indexBuffer);
    void DrawIndirect(const RenderingCommands::DrawProceduralIndirect& command, GfxBufferID indexBuffer);
    template <class Command, class Draw>
    void DrawProceduralInstances(const Command& command, const Draw& draw);

    // TargetCommands.cpp. These return false when there is no such texture; null is the back buffer.

    bool FindTarget(const RenderingCommands::TextureSlot& slot, const char* command, RenderTexture*& texture) const;
    struct Targets;
    void SetTargets(const Targets& targets);

    // TextureCommands.cpp

    bool FindReadTexture(const RenderingCommands::TextureSlot& slot, const char* command, Texture*& texture) const;

    // DeviceCommands.cpp

    void AddScriptCallback(const AsyncGPUReadbackRequest& request, const RenderingCommands::ReadbackReceiver& receiver);
    void AddCallback(const AsyncGPUReadbackRequest& request, std::unique_ptr<AsyncGPUReadbackCallback> callback)
    {
        m_PendingCallbacks.push_back({request, std::move(callback)});
    }

    struct SavedDeviceState
    {
        explicit SavedDeviceState(GfxDevice& device);

        float depthBias;
        float slopeDepthBias;
        const bool hasScissor;
        const RectInt scissor;
        const Matrix4x4f world;
        const Matrix4x4f view;
        const Matrix4x4f projection;
        const SavedRenderTargets targets;
    };
    struct PendingCallback
    {
        AsyncGPUReadbackRequest request;
        std::unique_ptr<AsyncGPUReadbackCallback> callback;
    };

    GfxDevice& m_Device;
    GlobalShaderProperties& m_Globals;
    RenderNodeQueue& m_Nodes;
    const CommandBufferOptions m_Options;
    const uint32_t m_ExecutionFlags;
    CommandBufferState m_State;
    const SavedDeviceState m_Saved;

    uint32_t m_Kind = kRenderingCommandCount; ///< of the present command
    bool m_HasChangedTargets = false;
    bool m_HasChangedScissor = false;
    /// A texture whose shadows are sampled in another way while the buffer runs.
    struct ShadowTexture
    {
        int32_t instanceID;
        TextureFilterMode filterMode; ///< the texture's own
    };
    dynamic_array<ShadowTexture> m_ShadowTextures{kMemTempAlloc};
    dynamic_array<PendingCallback> m_PendingCallbacks;
    bool m_WaitsForReadbacks = false;
};
