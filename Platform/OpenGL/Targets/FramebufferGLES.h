#pragma once

#include "Platform/OpenGL/GLApi.h"
#include "Platform/OpenGL/Targets/RenderSurfaceGLES.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"

#include <compare>
#include <map>

class GLContextRecords;
class ImageReference;
class RenderStateCacheGLES;

/// What is attached to a framebuffer. Same keys, same framebuffer.
struct FramebufferKey
{
    explicit FramebufferKey(const RenderTargetSetup& setup);

    uint32_t colorCount = 0; ///< 0 also when the only colour is a placeholder
    struct Color
    {
        uint32_t textureID = 0;
        GLuint renderbuffer = 0;
        auto operator<=>(const Color&) const = default;
    };
    Color colors[kMaxSupportedRenderTargets];
    bool hasDepth = false;
    GLuint depthRenderbuffer = 0;
    uint32_t depthTextureID = 0;
    GLuint stencilRenderbuffer = 0;
    uint32_t mipLevel = 0;
    int32_t depthSlice = 0;
    int32_t cubeFace = 0;

    bool Uses(const RenderSurfaceGLES& surface) const;
    auto operator<=>(const FramebufferKey&) const = default;
};

/// The targets of a context. Changing them costs nothing until something is drawn, cleared or read:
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
    /// The targets as they were asked for last.
    const RenderTargetSetup& GetPendingSetup() const { return m_Pending.setup; }
    /// Those that are drawn into: the same, once IsDirty is false.
    const RenderTargetSetup& GetCurrentSetup() const { return m_Current.setup; }
    bool IsDirty() const { return m_IsDirty; }
    void PrepareForDraw() { ApplyPending(kReasonDraw, 0, true); }

    /// Colours of the mask's bits are about to be cleared.
    void PrepareForClear(uint32_t colorMask) { ApplyPending(kReasonClearSome, colorMask, true); }
    void Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil);
    void ClearMultiple(uint32_t clearFlags, const ColorRGBAf* colors, uint32_t colorCount, uint32_t colorMask,
                       float depth, uint32_t stencil);

    void SetViewport(const RectInt& rect);
    void SetScissor(const RectInt& rect);

    /// The contents are not needed any more.
    void DiscardContents(RenderSurfaceGLES& surface);
    /// The window's depth, once its frame is drawn.
    void InvalidateDefaultDepth(bool onlyWhenDefault);
    /// Others have used OpenGL.
    void InvalidateState();

    // The window

    /// Its framebuffer, whatever else is to be drawn into.
    void ActivateDefaultFramebuffer() { Activate(m_Default); }
    const GLFramebufferHandle& GetDefaultFramebuffer() const { return m_Default.framebuffer; }
    const GLFramebufferHandle& GetCurrentFramebuffer() const { return m_Current.framebuffer; }
    void UpdateDefaultSurfaceSize();
    /// Draws into these instead of the window.
    void SetBackBufferSurfaces(const RenderSurfaceGLES& color, const RenderSurfaceGLES& depth);

    /// After the context has become current. Tells which surfaces stand for the window.
    void OnContextActivated(RenderSurfaceBase*& outColor, RenderSurfaceBase*& outDepth);

    // Surfaces that go

    /// With its storage, in all contexts.
    void ReleaseRenderSurface(RenderSurfaceGLES& surface);
    /// For a context that is not current: its framebuffers follow when it is.
    void QueueReleaseFromOtherContext(const RenderSurfaceGLES& surface);
    /// Forgets all framebuffers, which are gone with their context.
    void DestroyAll();

    // Copies. They read what is drawn into now, after PrepareForDraw.

    void ResolveColorSurface(RenderSurfaceGLES& destination, RenderSurfaceGLES& source);
    void ResolveDepthSurface(RenderSurfaceGLES& destination);
    void GrabIntoTexture(RenderSurfaceGLES& destination, int x, int y, int width, int height);
    bool ReadbackImage(ImageReference& image, int x, int y, int width, int height, int destinationX, int destinationY);

private:
    /// What is drawn into.
    struct Targets
    {
        RenderTargetSetup setup;
        GLFramebufferHandle framebuffer;
        bool isValid = true; ///< none of the surfaces is gone
    };
    enum ApplyReason
    {
        kReasonClearAll, ///< nothing of the contents remains
        kReasonClearSome,
        kReasonDraw
    };

    GLFramebufferHandle GetFramebuffer(const RenderTargetSetup& setup);
    GLFramebufferHandle GetFramebufferOf(RenderSurfaceGLES& color, int slice = 0);
    GLFramebufferHandle CreateFramebuffer(const RenderTargetSetup& setup);
    void AttachDepth(const RenderTargetSetup& setup, const RenderSurfaceGLES& surface);
    void AttachTexture(const RenderTargetSetup& setup, const RenderSurfaceGLES& surface, GLenum attachment,
                       const GLTextureRecord& texture);
    void AttachRenderbuffer(GLenum attachment, GLuint renderbuffer);
    void SetDrawBuffers(const RenderTargetSetup& setup);
    void LabelFramebuffer(const RenderTargetSetup& setup, const GLFramebufferHandle& framebuffer);

    void InitDefaultFramebuffer();
    void Activate(const Targets& targets);
    void ApplyRects();
    void ApplyPending(ApplyReason reason, uint32_t excludedColors, bool mayForgetDepth);
    void ClearWithWriteMasks(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil,
                             uint32_t colorCount);
    GLbitfield EnableWrites(uint32_t clearFlags, uint32_t colorCount);
    uint32_t GetClearableFlags(uint32_t clearFlags) const;
    void InvalidateAttachments(uint32_t colorMask, bool depth);
    template <class Predicate>
    void DeleteFramebuffers(Predicate isOutdated);
    static bool RemoveSurface(Targets& targets, const RenderSurfaceGLES& surface);

    bool NeedsResolve(const RenderSurfaceGLES& source, const RenderSurfaceGLES* destination) const;
    bool CreateResolveSurface(RenderSurfaceGLES& source, RenderSurfaceGLES& destination, RenderSurfaceGLES& resolved);
    void ReleaseResolveSurface(RenderSurfaceGLES& resolved);

    GLContextRecords& m_Contexts;
    RenderStateCacheGLES& m_State;
    GLApi& m_Api;

    std::map<FramebufferKey, GLFramebufferHandle> m_Framebuffers;

    Targets m_Default;
    Targets m_Current;
    Targets m_Pending;
    bool m_IsDirty = true; // m_Pending is not m_Current yet

    RectInt m_Viewport; // as OpenGL has it
    RectInt m_Scissor;
    RectInt m_RequestedViewport;
    RectInt m_RequestedScissor;

    RenderSurfaceGLES m_DefaultColor = {};
    RenderSurfaceGLES m_DefaultDepth = {};

    // Of surfaces that went while another context was current.
    dynamic_array<TextureID> m_ReleasedTextures;
    dynamic_array<GLuint> m_ReleasedRenderbuffers;

    GLFramebufferHandle m_LayeredResolveFramebuffer;
};
