#include "Runtime/Camera/RenderLoopContext.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"

#include <cmath>

RenderLoopContext::RenderLoopContext(MemLabelId label, Camera& camera, SharedRendererScene& scene)
    : SharedObject(label), m_Camera(camera), m_Scene(&scene), m_RenderNodes(scene.renderNodes)
{
    const CameraStackState* state = GetRenderManager().GetCurrentStackState();
    m_StackTargetMode = state ? state->targetMode : kTargetBackBuffer;
}

RenderLoopContext::~RenderLoopContext() = default;

void RenderLoopContext::SetupCameraData(bool usesReplacementShader)
{
    m_WorldToCamera = m_Camera.GetWorldToCameraMatrix();
    m_CameraPosition = m_Camera.GetPosition();
    m_RenderRect = m_Camera.GetRenderRectangle();
    m_CameraType = m_Camera.m_CameraType;

    const bool isImplicit = m_Camera.m_ImplicitTransparencySortSettings;
    const GraphicsSettings& settings = GetGraphicsSettings();
    m_TransparencySortAxis = isImplicit ? settings.m_TransparencySortAxis : m_Camera.m_TransparencySortAxis;
    m_TransparencySortMode =
        TransparencySortMode(isImplicit ? settings.m_TransparencySortMode : m_Camera.m_TransparencySortMode);
    if (m_TransparencySortMode == kSortDefault)
        m_TransparencySortMode = m_Camera.m_Orthographic ? kSortOrthographic : kSortPerspective;
    m_ReplacementShaderInUse = usesReplacementShader;
}

RenderLoopContext::SortDistance RenderLoopContext::CalculateSortDistance(const Vector3f& center, float bias) const
{
    const Vector4f depthRow = m_WorldToCamera.GetRow(2);
    const float z = Dot(depthRow.GetXYZ(), center) + depthRow.w;
    switch (m_TransparencySortMode)
    {
    case kSortOrthographic:
        return {z - bias, z};
    case kSortCustomAxis:
        return {-(Dot(center, m_TransparencySortAxis) + bias), z};
    default:
    {
        const float square = SqrMagnitude(center - m_CameraPosition);
        if (bias == 0)
            return {-square, z};
        const float distance = std::sqrt(square) + bias;
        return {-(distance * std::abs(distance)), z};
    }
    }
}
