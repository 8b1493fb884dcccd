#pragma once

#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/CommandBuffers/RenderTargetIdentifier.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"

#include <span>
#include <utility>

/// Draws of a render pipeline that follow each other in the same targets, as a script describes them: first the pass
/// with its sub-passes, then Begin when it is their turn. Main thread.
class ScriptableRenderPass
{
public:
    static constexpr int32_t kMaximumAttachments = 9;

    /// Scripts have the same struct.
    struct Attachment
    {
        uint32_t loadAction;
        uint32_t storeAction;
        GraphicsFormat format;
        RenderTargetIdentifier target; ///< without a type: a texture that only lives as long as the pass
        RenderTargetIdentifier resolveTarget;
        ColorRGBAf clearColor;
        float clearDepth;
        uint32_t clearStencil;
    };
    static_assert(sizeof(Attachment) == 120);

    struct Size
    {
        int32_t width;
        int32_t height;
        int32_t volumeDepth;
        int32_t samples;
    };

    /// Returns false, with an error in the log, when this can't be a pass.
    static bool Check(const Size& size, int32_t attachmentCount, int32_t depthAttachment);

    ScriptableRenderPass(const Size& size, std::span<const Attachment> attachments, int32_t depthAttachment);
    ScriptableRenderPass(const ScriptableRenderPass&) = delete;
    ~ScriptableRenderPass() { ReleaseTextures(); }

    void AddSubPass(const SubPass& subPass) { m_SubPasses.push_back(subPass); }

    /// Returns false, with an error in the log, when it can't be drawn. `borrowed` are the textures that command
    /// buffers have borrowed.
    bool Begin(const dynamic_array<TemporaryRenderTexture>& borrowed);
    void End();

private:
    struct Surface
    {
        RenderSurfaceHandle surface = nullptr;
        RenderSurfaceHandle resolved = nullptr; ///< one sample a pixel
    };

    bool BeginWithoutCleanup(const dynamic_array<TemporaryRenderTexture>& borrowed);
    bool PrepareAttachment(int32_t index, const dynamic_array<TemporaryRenderTexture>& borrowed,
                           RenderPassAttachment& out);
    void PrepareTransient(int32_t index, RenderPassAttachment& out);
    static Surface FindSurface(const RenderTargetIdentifier& target, bool isDepth,
                               const dynamic_array<TemporaryRenderTexture>& borrowed);
    RenderTexture* GetTempTexture(GraphicsFormat format);
    void ReplaceBackBuffer(RenderPassSetup& setup);
    void ReleaseTextures();

    const Size m_Size;
    const dynamic_array<Attachment> m_Attachments;
    const int32_t m_DepthAttachment; // -1: none
    dynamic_array<SubPass> m_SubPasses;
    dynamic_array<RenderTexture*> m_LentTextures;
    /// Where the samples of attachments go outside of the pass.
    dynamic_array<std::pair<RenderSurfaceHandle, RenderSurfaceHandle>> m_OwnResolveSurfaces;
    RenderTexture* m_Screen = nullptr; // lent, too: shown at the end
};
