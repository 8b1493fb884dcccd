#pragma once

#include "Platform/OpenGL/GLApi.h"
#include "Platform/OpenGL/Programs/BlitProgramsGLES.h"
#include "Platform/OpenGL/Targets/RenderSurfaceGLES.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"

#include <compare>
#include <map>

class GLContextRecords;
class ImageReference;
class RenderStateCacheGLES;

/// The attachments of a framebuffer. Equal keys share one framebuffer.
struct FramebufferKey
{
    explicit FramebufferKey(const RenderTargetSetup& setup);

    struct Color
    {
        TextureID texture = kNoTextureID;
        GLuint renderbuffer = 0;
        auto operator<=>(const Color&) const = default;
    };
    uint32_t colorCount = 0; ///< 0 also when the only colour is a placeholder
    Color colors[kMaxSupportedRenderTargets];
    bool hasDepth = false;
    Color depth;
    GLuint stencilRenderbuffer = 0;
    int32_t mipLevel = 0;
    int32_t depthSlice = 0;
    int32_t cubeFace = 0;

    bool Uses(TextureID texture) const;
    bool Uses(GLuint renderbuffer) const;
    /// Whether this is the window's own framebuffer, without any attachment of the engine.
    bool IsWindow() const;
    auto operator<=>(const FramebufferKey&) const = default;
};

/// The targets of a context. Changing them costs next to nothing until something is drawn, cleared or read:
///
///     framebuffers.SetRenderTargets(setup);
///     framebuffers.Clear(kGfxClearAll, color, 1.0F, 0);
///     framebuffers.PrepareForDraw();           // before each draw
///
/// OpenGL wants a framebuffer for each set of surfaces. They are kept until one of the surfaces goes. The window's own
/// stands behind the two default surfaces. Each context has a FramebufferGLES: see GLContextRecords.
class FramebufferGLES
{
public:
    FramebufferGLES(GLContextRecords& contexts, RenderStateCacheGLES& state);
    FramebufferGLES(const FramebufferGLES&) = delete;

    // Setting targets

    void SetRenderTargets(const RenderTargetSetup& setup);
    void SetDefaultRenderTargetsDontCare();
    /// The targets that were asked for last.
    const RenderTargetSetup& GetPendingSetup() const { return m_Pending.setup; }
    /// Whether these targets are still to be bound.
    bool IsDirty() const { return m_IsDirty; }
    void PrepareForDraw() { ApplyPending(kApplyForDraw, 0); }

    /// Clears only what the targets have.
    void Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil);
    /// Clears the colour targets whose bits the mask has, each with the next of `colors`.
    void ClearMultiple(uint32_t clearFlags, const ColorRGBAf* colors, uint32_t colorCount, uint32_t colorMask,
                       float depth, uint32_t stencil);

    void SetViewport(const RectInt& rect);
    void SetScissor(const RectInt& rect);

    /// Call it when the surface's contents are not needed any more.
    void DiscardContents(RenderSurfaceGLES& surface);
    /// Keeps the texture's contents although the targets were set without them: somebody has written to the texture
    /// since.
    void KeepContents(TextureID texture);
    /// Drops the window's depth, once its frame is drawn.
    void InvalidateDefaultDepth(bool onlyWhenDefault);
    /// Call it after others have used OpenGL.
    void InvalidateState();

    // The window

    /// Makes the window's framebuffer the active one, whatever else is to be drawn into.
    void ActivateDefaultFramebuffer() { Activate(m_Default); }
    const GLFramebufferHandle& GetDefaultFramebuffer() const { return m_Default.framebuffer; }
    const GLFramebufferHandle& GetCurrentFramebuffer() const { return m_Current.framebuffer; }
    void UpdateDefaultSurfaceSize();
    /// Call it after the default surfaces were made to stand for others, or for the window again.
    void OnDefaultSurfacesChanged();

    /// Call it after the context has become current. Tells which surfaces stand for the window.
    void OnContextActivated(RenderSurfaceBase*& outColor, RenderSurfaceBase*& outDepth);

    // Surfaces that go

    /// Releases the surface with its storage, in all contexts.
    void ReleaseRenderSurface(RenderSurfaceGLES& surface);
    /// Call it for a context that is not current. Its framebuffers with this surface go when it becomes current.
    void QueueReleaseFromOtherContext(const RenderSurfaceGLES& surface);
    /// Call it before the context goes, while it is current.
    void DeleteAll();
    /// Forgets all framebuffers, which are gone with their context.
    void DestroyAll();

    // Copies. They read what is drawn into now, after PrepareForDraw.

    void ResolveColorSurface(RenderSurfaceGLES& destination, RenderSurfaceGLES& source);
    void ResolveDepthSurface(RenderSurfaceGLES& destination);
    void GrabIntoTexture(RenderSurfaceGLES& destination, int x, int y, int width, int height);
    bool ReadbackImage(ImageReference& image, int x, int y, int width, int height, int destinationX, int destinationY);

private:
    struct Targets
    {
        RenderTargetSetup setup;
        GLFramebufferHandle framebuffer;
    };
    enum ApplyReason
    {
        kApplyForFullClear, ///< nothing of the contents remains
        kApplyForClear,
        kApplyForDraw
    };

    GLFramebufferHandle GetFramebuffer(const RenderTargetSetup& setup);
    GLFramebufferHandle GetFramebuffer(RenderSurfaceGLES& color, int32_t slice);
    void AttachSurface(const RenderTargetSetup& setup, const RenderSurfaceGLES& surface, GLenum attachment);
    void AttachTexture(const RenderTargetSetup& setup, const RenderSurfaceGLES& surface, GLenum attachment,
                       const GLTextureRecord& texture);
    void AttachRenderbuffer(GLenum attachment, GLuint renderbuffer);
    void SetDrawBuffers(const RenderTargetSetup& setup);
    void LabelFramebuffer(const RenderTargetSetup& setup, const GLFramebufferHandle& framebuffer);

    void InitDefaultFramebuffer();
    void Activate(const Targets& targets);
    void ApplyRect(RectInt& applied, const RectInt& rect, void(APIENTRYP set)(GLint, GLint, GLsizei, GLsizei));
    void ApplyPending(ApplyReason reason, uint32_t clearedColors);
    bool LosesSamples(const RenderTargetSetup& setup, uint32_t clearedColors) const;
    uint32_t GetClearableFlags(const RenderTargetSetup& setup) const;
    void ClearTargets(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil);
    void InvalidateAttachments(uint32_t colorMask, bool depth);
    void DeleteFramebuffersOf(TextureID texture, GLuint renderbuffer, GLuint stencilRenderbuffer);

    bool NeedsResolve(const RenderSurfaceGLES& source, const RenderSurfaceGLES& destination) const;
    bool CreateResolveSurface(RenderSurfaceGLES& source, const RenderSurfaceGLES& destination,
                              RenderSurfaceGLES& resolved);
    void ReleaseResolveSurface(RenderSurfaceGLES& resolved);
    bool DrawIntoTexture(const RenderSurfaceGLES& source, RenderSurfaceGLES& destination, const RectInt& rect);

    GLContextRecords& m_Contexts;
    RenderStateCacheGLES& m_State;
    GLApi& m_Api;

    std::map<FramebufferKey, GLFramebufferHandle> m_Framebuffers;

    Targets m_Default;
    Targets m_Current; // what is drawn into
    Targets m_Pending; // what was asked for last: the same, once m_IsDirty is false
    bool m_IsDirty = true;

    RectInt m_Viewport; // as OpenGL has it
    RectInt m_Scissor;
    RectInt m_RequestedViewport;
    RectInt m_RequestedScissor;

    RenderSurfaceGLES m_DefaultColor = {};
    RenderSurfaceGLES m_DefaultDepth = {};

    // A surface that went while another context was current.
    struct ReleasedSurface
    {
        TextureID texture;
        GLuint renderbuffer;
        GLuint stencilRenderbuffer;
    };
    dynamic_array<ReleasedSurface> m_Released;

    GLFramebufferHandle m_LayeredResolveFramebuffer = kDeletedGLFramebuffer;
    BlitProgramGLES m_Blit;
    BlitProgramGLES m_StereoBlit;
    BlitProgramGLES m_Discard;
};
