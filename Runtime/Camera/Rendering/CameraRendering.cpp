#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

void Camera::ExecuteCommandBuffers(CameraEvent event, RenderNodeQueue& nodes)
{
    constexpr uint32_t kAll = ~0U;
    m_RenderEvents.ExecuteCommandBuffers(event, kAll, GetGlobalShaderProperties(), nodes, GetInstanceID());
}

void Camera::ExecuteCommandBuffers(CameraEvent event)
{
    if (m_RenderEvents.GetCommandBufferCount() == 0)
        return;
    RenderNodeQueue nodes(kMemRenderer);
    ExecuteCommandBuffers(event, nodes);
}

// Provisional: cameras are set up, and know what they would see, but neither cull nor draw.

void Camera::Cull(const CameraCullingRequest&, CullResults&, bool) {}
void Camera::Render(CullResults&, GlobalShaderProperties&, uint32_t) {}
void Camera::RenderStereo(uint32_t) {}
void Camera::StandaloneRender(uint32_t, Shader*, core::string_ref) {}

bool Camera::RenderToCubemap(Texture*, uint32_t, StereoEye)
{
    return false;
}

bool Camera::IsAnyInUse(const GameObject&)
{
    return false;
}
