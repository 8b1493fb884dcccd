#include "Runtime/Camera/SharedDrawing.h"

#include "Platform/macOS/DisplayList.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Math/Plane.h"

void LoadPixelOrthoMatrix(const Rectf& rect, GfxDevice& device, bool setViewIdentity)
{
    Matrix4x4f projection;
    projection.SetOrtho(rect.x, rect.x + rect.width, rect.y, rect.y + rect.height, -1, 100);
    device.SetProjectionMatrix(projection);
    if (setViewIdentity)
        device.SetViewMatrix(Matrix4x4f::identity);
}

Rectf SetupDisplayPixelViewport(GfxDevice& device, int32_t display)
{
    const ScreenManager& screen = GetScreenManager();
    int32_t width = screen.GetWidth();
    int32_t height = screen.GetHeight();
    GetDisplayRenderingSize(display, width, height);
    device.SetViewport({0, 0, width, height});
    const Rectf rect(0, 0, float(width), float(height));
    LoadPixelOrthoMatrix(rect, device, true);
    return rect;
}

void UpdateDeviceFrustumPlanes(GfxDevice& device)
{
    Plane planes[6];
    ExtractProjectionPlanes(device.GetDeviceProjectionMatrix() * device.GetViewMatrix(), planes);
    for (uint32_t i = 0; i < std::size(planes); ++i)
        device.GetBuiltinParams().SetVector(
            BuiltinShaderVector(kShaderVecCameraWorldClipPlanes0 + i),
            {planes[i].normal.x, planes[i].normal.y, planes[i].normal.z, planes[i].distance});
}

SavedDeviceMatrices::SavedDeviceMatrices(GfxDevice& device)
    : m_Device(device)
    , m_World(device.GetWorldMatrix())
    , m_View(device.GetViewMatrix())
    , m_Projection(device.GetProjectionMatrix())
{
}

SavedDeviceMatrices::~SavedDeviceMatrices()
{
    m_Device.SetProjectionMatrix(m_Projection);
    m_Device.SetViewMatrix(m_View); // which forgets the world
    m_Device.SetWorldMatrix(m_World);
    UpdateDeviceFrustumPlanes(m_Device);
}
