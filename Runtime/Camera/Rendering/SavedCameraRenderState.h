#pragma once

#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/Math/RectInt.h"

#include <optional>

class CameraStackState;
class GfxDevice;

/// Saves the state of the graphics device and the camera that renders. With it, a camera that a script renders by
/// itself, perhaps in the middle of another one's render, leaves everything as it was. If the other camera draws both
/// eyes at once, that is interrupted meanwhile.
///
///     const SavedCameraRenderState saved(device);
///     ... render ...
///
/// Main thread only.
class SavedCameraRenderState
{
public:
    explicit SavedCameraRenderState(GfxDevice& device);
    SavedCameraRenderState(const SavedCameraRenderState&) = delete;
    ~SavedCameraRenderState();

private:
    /// A texture of the present camera that all shaders can read.
    struct SavedTexture
    {
        explicit SavedTexture(FastPropertyName name);
        void Restore() const;

        const FastPropertyName m_Name;
        TexturePropertyBinding m_Binding;
    };

    GfxDevice& m_Device;
    const RectInt m_Viewport;
    const RectInt m_Scissor;
    const bool m_HasScissor;
    const bool m_IsSRGBWrite;
    const int32_t m_CameraID;
    CameraStackState* const m_StackState;
    int32_t m_ActiveTexture; // an instance ID; 0: the back buffer
    const Matrix4x4f m_World;
    const Matrix4x4f m_View;
    const Matrix4x4f m_Projection;
    BuiltinShaderParams m_BuiltinParams;
    const SavedTexture m_DepthTexture;
    const SavedTexture m_DepthNormalsTexture;
    const StereoStateScope m_EyeMatrices;
    std::optional<SinglePassStereoPause> m_StereoPause;
};
