#include "Runtime/Camera/Camera.h"

// Provisional: cameras are set up, and know what they would see, but neither cull nor draw.

void Camera::Cull(const CameraCullingRequest&, CullResults&, bool) {}
void Camera::Render(CullResults&, GlobalShaderProperties&, uint32_t) {}
void Camera::RenderStereo(uint32_t) {}
void Camera::StandaloneRender(uint32_t, Shader*, core::string_ref) {}
void Camera::SetupRender(GlobalShaderProperties&, uint32_t) {}

bool Camera::RenderToCubemap(Texture*, uint32_t, StereoEye)
{
    return false;
}

void Camera::GetRenderingParams(CameraRenderingParams& params)
{
    params = {GetWorldToCameraMatrix(), GetProjectionMatrix(), GetPosition(), GetStereoSeparation()};
}
