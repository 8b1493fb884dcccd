/*
 * Records rendering commands in a buffer of the engine and hands it to a camera, a light or the
 * graphics device. A CommandBuffer gets its native part from InitBuffer when it is constructed and
 * holds it in m_Ptr until Release; recording belongs between the two. Its methods pass the object
 * itself to the engine. What is drawn into is described by a RenderTargetIdentifier, and the free
 * functions at the end run a buffer at once or attach it to an event.
 */
#pragma once

#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Drawing.h"
#include "ScriptClasses/Lights.h"

namespace QuarnEngine::Rendering
{

/// Names a texture. Which one it is turns out when it is drawn into or read.
struct RenderTargetIdentifier
{
    enum Type : int32_t
    {
        kTemporary = -4,
        kTexture = -1,
        kCurrentActive = 1, ///< the texture that is being drawn into
        kCameraTarget = 2
    };

    // Not explicit, so that an enumerator can go straight into SetRenderTarget or Blit, as in
    // SetRenderTarget(RenderTargetIdentifier::kCameraTarget).
    RenderTargetIdentifier(Type type) : m_Type(type) {}
    /// Names a texture that the command buffer has borrowed.
    explicit RenderTargetIdentifier(int32_t nameID) : m_Type(kTemporary), m_NameID(nameID) {}
    // A null texture still makes a kTexture identifier, with instance ID 0. The texture itself is
    // not kept, just its ID.
    RenderTargetIdentifier(Texture* texture) : m_Type(kTexture), m_InstanceID(texture ? texture->GetInstanceID() : 0) {}

private:
    // The constructors set the type and at most one of the two IDs; the other fields keep their
    // defaults.
    int32_t m_Type;
    int32_t m_NameID = -1;
    int32_t m_InstanceID = 0;
    void* m_Surface = nullptr;
    int32_t m_MipLevel = 0;
    int32_t m_CubeFace = -1;
    int32_t m_DepthSlice = 0;
};

enum class CameraEvent : int32_t
{
    kBeforeSkybox = 14,
    kBeforeImageEffects = 18,
    kAfterEverything = 20,
};

enum class LightEvent : int32_t
{
    kBeforeShadowMap,
    kAfterShadowMap,
};

/// Rendering commands for later: for a camera or a light that gets to some moment, or at once, as often as one likes.
///
///     auto* buffer = New<CommandBuffer>();
///     buffer->SetRenderTarget(mirror);
///     buffer->DrawMesh(mesh, matrix, glow);
///     AddCommandBuffer(camera, CameraEvent::kAfterEverything, buffer);
struct CommandBuffer : System::Object
{
#define COMMAND_BUFFER "QuarnEngine.Rendering.CommandBuffer::"
    CommandBuffer() : m_Ptr(CallEngine<COMMAND_BUFFER "InitBuffer", void*>()) {}
    // Destructors are noexcept by default, and an exception out of the engine call in Release
    // would then end the program. noexcept(false) lets it pass.
    ~CommandBuffer() noexcept(false)
    {
        Release();
    }
    // Can be called early or twice: a second call, or the destructor after it, finds m_Ptr null
    // and does nothing.
    void Release()
    {
        if (m_Ptr)
            CallEngine<COMMAND_BUFFER "ReleaseBuffer">(this);
        // Comes after the call because the engine is given the object, not the pointer. If the
        // call throws, m_Ptr stays set.
        m_Ptr = nullptr;
    }

    std::string GetName()
    {
        return CallEngine<COMMAND_BUFFER "get_name", std::string>(this);
    }
    void SetName(std::string_view name)
    {
        CallEngine<COMMAND_BUFFER "set_name">(this, name);
    }
    int32_t GetSizeInBytes()
    {
        return CallEngine<COMMAND_BUFFER "get_sizeInBytes", int32_t>(this);
    }
    void Clear()
    {
        CallEngine<COMMAND_BUFFER "Clear">(this);
    }

    // --- What is drawn into ---

    void SetRenderTarget(const RenderTargetIdentifier& target)
    {
        // The target's content is loaded, not dropped, so drawing adds to what is there;
        // ClearRenderTarget starts afresh.
        constexpr int32_t kLoad = 0, kStore = 0;
        CallEngine<COMMAND_BUFFER "SetRenderTargetSingle_Internal_Injected">(this, target, kLoad, kStore, kLoad,
                                                                             kStore);
    }
    void ClearRenderTarget(const Color& color)
    {
        // Depth is cleared to 1, the far end, and the stencil to 0; just the colour is up to the
        // caller.
        constexpr int32_t kEverything = 7;
        constexpr float kFar = 1;
        constexpr uint32_t kNoStencil = 0;
        CallEngine<COMMAND_BUFFER "ClearRenderTarget_Injected">(this, kEverything, color, kFar, kNoStencil);
    }
    /// Borrows a texture under the name of a shader property, which has it as its value.
    void GetTemporaryRT(int32_t nameID, const RenderTextureDescriptor& descriptor)
    {
        // The filter is fixed to kPoint, so reading takes the nearest pixel. ReleaseTemporaryRT
        // gives the texture back under the same nameID.
        CallEngine<COMMAND_BUFFER "GetTemporaryRTWithDescriptor_Injected">(this, nameID, descriptor, Texture::kPoint);
    }
    void ReleaseTemporaryRT(int32_t nameID)
    {
        CallEngine<COMMAND_BUFFER "ReleaseTemporaryRT">(this, nameID);
    }

    // --- Draws. Pass -1 is all of them. ---

    void DrawMesh(Mesh* mesh, const Matrix4x4& matrix, Material* material, int32_t pass = -1,
                  MaterialPropertyBlock* properties = nullptr)
    {
        // Only submesh 0 is drawn, so further submeshes of the mesh are left out.
        constexpr int32_t kSubMesh = 0;
        CallEngine<COMMAND_BUFFER "Internal_DrawMesh_Injected">(this, mesh, matrix, material, kSubMesh, pass,
                                                                properties);
    }
    void DrawProcedural(const Matrix4x4& matrix, Material* material, MeshTopology topology, int32_t vertexCount)
    {
        constexpr int32_t kAllPasses = -1, kOneInstance = 1;
        // Gives the null a pointer type; a bare nullptr would be passed as std::nullptr_t.
        constexpr MaterialPropertyBlock* kNoProperties = nullptr;
        CallEngine<COMMAND_BUFFER "Internal_DrawProcedural_Injected">(this, matrix, material, kAllPasses, topology,
                                                                      vertexCount, kOneInstance, kNoProperties);
    }
    void Blit(const RenderTargetIdentifier& source, const RenderTargetIdentifier& destination,
              Material* material = nullptr)
    {
        // Scale 1 and offset 0 take the whole picture as it is: a coordinate of 0.25 stays 0.25 *
        // 1 + 0 = 0.25.
        constexpr int32_t kAllPasses = -1, kSlice = 0;
        CallEngine<COMMAND_BUFFER "Blit_Identifier_Injected">(this, source, destination, material, kAllPasses,
                                                              Vector2{1, 1}, Vector2{0, 0}, kSlice, kSlice);
    }

    // --- What all shaders read ---

    void SetGlobalColor(int32_t nameID, const Color& color)
    {
        CallEngine<COMMAND_BUFFER "SetGlobalColor_Injected">(this, nameID, color);
    }
    void SetGlobalFloatArray(int32_t nameID, Array<float>* values)
    {
        CallEngine<COMMAND_BUFFER "SetGlobalFloatArray">(this, nameID, values);
    }

    /// Calls the delegate once the pixels are there.
    void RequestAsyncReadback(Texture* texture, System::Object* callback)
    {
        constexpr void* kNoArray = nullptr;
        CallEngine<COMMAND_BUFFER "Internal_RequestAsyncReadback_3">(this, texture, callback, kNoArray);
    }
#undef COMMAND_BUFFER

    void* m_Ptr; ///< belongs to the engine
};

inline void ExecuteCommandBuffer(CommandBuffer* buffer)
{
    CallEngine<"QuarnEngine.Graphics::ExecuteCommandBuffer">(buffer);
}

inline void AddCommandBuffer(Camera* camera, CameraEvent event, CommandBuffer* buffer)
{
    CallEngine<"QuarnEngine.Camera::AddCommandBufferImpl">(camera, event, buffer);
}
inline void RemoveCommandBuffer(Camera* camera, CameraEvent event, CommandBuffer* buffer)
{
    CallEngine<"QuarnEngine.Camera::RemoveCommandBufferImpl">(camera, event, buffer);
}
inline Array<CommandBuffer*>* GetCommandBuffers(Camera* camera, CameraEvent event)
{
    return CallEngine<"QuarnEngine.Camera::GetCommandBuffers", Array<CommandBuffer*>*>(camera, event);
}

// ~0U has all 32 bits set, 0xFFFFFFFF, so by default the buffer runs in every shadow pass; a
// narrower mask picks some.
inline void AddCommandBuffer(Light* light, LightEvent event, CommandBuffer* buffer, uint32_t shadowPasses = ~0U)
{
    CallEngine<"QuarnEngine.Light::AddCommandBuffer">(light, event, buffer, shadowPasses);
}
inline Array<CommandBuffer*>* GetCommandBuffers(Light* light, LightEvent event)
{
    return CallEngine<"QuarnEngine.Light::GetCommandBuffers", Array<CommandBuffer*>*>(light, event);
}

} // namespace QuarnEngine::Rendering
