#pragma once

#include "Modules/XR/Display/XRDisplayPluginSDK.h"

class RenderingCommandBuffer;
class RenderTexture;
class XRDisplaySubsystem;
struct RenderSurfaceBase;

/// Describes the target without its native texture.
XRMirrorTargetDesc GetMirrorTargetDesc(const RenderSurfaceBase& surface);

/// The picture of a display in the game's window. The plug-in tells which parts of the eyes' textures go where, or
/// draws by itself. Main thread only.
class XRMirrorView
{
public:
    explicit XRMirrorView(XRDisplaySubsystem& display) : m_Display(display) {}
    XRMirrorView(const XRMirrorView&) = delete;

    /// The mode that scripts have chosen, or else the plug-in: an XRMirrorBlitMode, or one of the plug-in's own.
    int32_t GetMode() const;

    /// Describes the view for a target, or for the window. Returns false when the plug-in doesn't know. Nothing is to
    /// be drawn while the view is switched off.
    bool GetBlitDesc(const RenderTexture* target, int32_t mode, XRMirrorBlitDesc& desc);
    /// Finds a blit of the last description. Returns null when there is no such blit.
    const MirrorBlitParam* FindBlit(int32_t index) const;
    /// Draws the blits into a target, or into the window.
    void DrawBlits(const XRMirrorBlitDesc& desc, RenderTexture* target) const;

    /// Adds a command by which the plug-in draws, if the display is still there when the commands are executed.
    void AddNativeBlit(RenderingCommandBuffer& commands, bool mayInvalidateState, int32_t mode) const;

    int32_t preferredMode = 0; ///< 0: the plug-in's
    bool isShown = true;

private:
    int32_t FillBlitDesc(const XRMirrorRequest& request, XRMirrorBlitDesc& desc) const;

    XRDisplaySubsystem& m_Display;
    MirrorBlitParam m_Blits[XRMirrorBlitDesc::kMostBlits] = {};
};

// --- What the engine's own cameras have drawn ---

/// Draws the texture in the middle of that part of the window, without stretching it.
void BlitEyeTextureToScreen(const RenderTexture& texture, const Rectf& part);
