#pragma once

#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"

class Material;
class RenderNodeMemory;
class Texture;

/// The state of a command buffer that runs: the objects that its commands name, and the textures that they borrow.
class CommandBufferState
{
public:
    static constexpr uint32_t kNoNode = 0xFFFFFFFF;

    CommandBufferState(const RenderingCommandBuffer& buffer, RenderNodeQueue& nodes,
                       const CommandBufferOptions& options);
    CommandBufferState(const CommandBufferState&) = delete;
    /// Gives back textures that are still borrowed, except those that the options share with other buffers.
    ~CommandBufferState() { ReleaseTemporaryTextureList(m_OwnTemporaryTextures); }

    const RecordedCommands& GetCommands() const { return *m_Commands; }
    const core::string& GetBufferName() const { return m_BufferName; }

    // These find objects by their places in the buffer's tables. Null when they have gone.

    Material* GetMaterial(uint32_t slot) const { return m_Materials[slot]; }
    Texture* GetReadTexture(uint32_t slot) const { return m_ReadTextures[slot]; }
    Texture* GetTargetTexture(uint32_t slot) const { return m_TargetTextures[slot]; }
    /// The render node of what a draw shows; kNoNode when there is nothing to draw.
    uint32_t GetNode(uint32_t draw) const { return m_Nodes[draw]; }

    /// Finds a texture by its type, or by the name under which it was borrowed. Without either, `texture` stays as it
    /// is. Null is the screen. Returns false, with a warning that names `command`, when there is no such texture: then
    /// the command does nothing.
    bool GetAndCheckRT(int32_t type, int32_t nameID, const char* command, Texture*& texture) const;
    /// Does the same for a whole key. Null, too, when there is no such texture.
    Texture* ResolveTexture(const RenderTargetKey& key, const char* command) const;

    void AddTemporaryTexture(FastPropertyName name, RenderTexture& texture)
    {
        m_TemporaryTextures.push_back({name, &texture});
    }
    /// Releases the first texture of that name, if any.
    void ReleaseTemporaryTexture(FastPropertyName name);

private:
    void PrepareDraws(RenderNodeQueue& nodes);
    uint32_t PrepareMesh(const RecordedCommands::Draw& draw, const Material& material, RenderNodeQueue& nodes,
                         RenderNodeMemory& memory) const;
    TemporaryRenderTexture* FindTempRTPair(FastPropertyName name) const;

    const SharedObjectRef<const RecordedCommands> m_Commands;
    const core::string m_BufferName;
    RenderTexture* const m_CameraTarget;
    dynamic_array<Texture*> m_TargetTextures{kMemTempAlloc};
    dynamic_array<Texture*> m_ReadTextures{kMemTempAlloc};
    dynamic_array<Material*> m_Materials{kMemTempAlloc};
    dynamic_array<uint32_t> m_Nodes{kMemTempAlloc};
    dynamic_array<TemporaryRenderTexture> m_OwnTemporaryTextures;
    dynamic_array<TemporaryRenderTexture>& m_TemporaryTextures;
};
