#pragma once

#include "Platform/OpenGL/GLApi.h"
#include "Runtime/Math/RectInt.h"

class RenderStateCacheGLES;
struct BlendStateGLES;
struct DepthStateGLES;
struct RasterStateGLES;
struct StencilStateGLES;

/// How a blit reaches both eyes' layers of an array.
enum BlitStereoMode : uint32_t
{
    kBlitOneEye = 0,
    kBlitInstancedEyes = 2,
    kBlitMultiview = 3
};

/// A program of the device's own, drawn as one triangle over the whole viewport: copies a texture into the framebuffer,
/// or touches its pixels without changing them. It is made when it is needed first:
///
///     if (blit.CreateBlitProgram(isSRGB, kBlitOneEye))
///         blit.DrawBlitRect(texture->width, texture->height, texture->name, source, destination);
///
/// It belongs to a context's framebuffers. It leaves its own states set: the next draw sets what it wants.
class BlitProgramGLES
{
public:
    explicit BlitProgramGLES(RenderStateCacheGLES& state);
    BlitProgramGLES(const BlitProgramGLES&) = delete;
    ~BlitProgramGLES() { Release(); }

    /// Returns false when the driver refuses it. `keepsSRGB`: the colours arrive as the texture has them, with their
    /// curve.
    bool CreateBlitProgram(bool keepsSRGB, BlitStereoMode stereo);
    /// Makes a program whose draws change nothing, but make drivers load what is in the framebuffer.
    bool CreateDiscardProgram();
    void Release();

    /// Draws over the whole viewport. The numbers are the texture coordinates at the lower left corner, and their
    /// range.
    void DrawBlit(GLuint texture, const float (&uvOffsetAndScale)[4]);
    void DrawBlitRect(int sourceWidth, int sourceHeight, GLuint texture, const RectInt& source,
                      const RectInt& destination);
    void DrawDiscard();

private:
    bool Build(const core::string& vertexText, const core::string& fragmentText);
    void SetStates();

    RenderStateCacheGLES& m_State;
    GLApi& m_Api;
    GLuint m_Program = 0;
    GLuint m_VertexBuffer = 0;
    GLuint m_IndexBuffer = 0;
    GLuint m_Sampler = 0;
    GLint m_TextureLocation = -1;
    GLint m_UVLocation = -1;
    BlitStereoMode m_Stereo = kBlitOneEye;
    const DepthStateGLES* m_DepthState = nullptr;
    const StencilStateGLES* m_StencilState = nullptr;
    const BlendStateGLES* m_BlendState = nullptr;
    const RasterStateGLES* m_RasterState = nullptr;
};
