#pragma once

#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"

class RenderNodeQueue;

/// A texture that a command buffer has borrowed, and the shader property under whose name it is known.
struct TemporaryRenderTexture
{
    FastPropertyName name;
    RenderTexture* texture;
};
/// Gives the textures back.
void ReleaseTemporaryTextureList(dynamic_array<TemporaryRenderTexture>& textures);

struct CommandBufferOptions
{
    uint32_t queue = kGraphicsQueue;
    bool keepsDeviceState = false; ///< as the commands have left it; else it is put back
    /// The textures that several buffers in a row have borrowed. With null, the buffer gives back its own at the end.
    dynamic_array<TemporaryRenderTexture>* temporaryTextures = nullptr;
    RenderTexture* cameraTarget = nullptr; ///< instead of the present camera's
};

/// Carries out what the buffer has recorded, on the calling thread's graphics device. What it draws is added to the
/// nodes. Those who wait for read-backs hear of them once the buffer has run, so that no script can disturb it. Main
/// thread only.
void ExecuteCommandBuffer(const RenderingCommandBuffer& buffer, RenderNodeQueue& nodes,
                          const CommandBufferOptions& options = {});

/// Runs the buffer at once, because a script asks for it.
void ExecuteCommandBufferNow(const RenderingCommandBuffer& buffer, uint32_t queue);

/// Warns of commands that would end a render pass, when the buffer runs in one, and tells of textures whose size is
/// that of a camera, unless there is one. Returns whether no command would end the pass.
bool ValidateCommandBufferForRenderPass(const RenderingCommandBuffer& buffer, bool isInsideRenderPass, bool hasCamera);
