#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Lighting/Environment/SkyboxRendering.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/ImmediatePass.h"

#define GL "QuarnEngine.GL::"

// Drawing by hand: the device's matrices, and vertices one after the other.

namespace
{
// --- Matrices ---

bool IsStereo(const GfxDevice& device)
{
    return device.GetSinglePassStereo() != kSinglePassStereoNone;
}

void SetForEyes(GfxDevice& device, StereoMatrixKind kind, const Matrix4x4f& matrix)
{
    if (IsStereo(device))
        for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
            device.SetStereoMatrix(eye, kind, matrix);
}

/// The matrices that scripts have pushed.
class MatrixStack
{
public:
    void Push(GfxDevice& device)
    {
        if (m_Depth == std::size(m_Saved))
        {
            LogError("Matrix stack full depth reached");
            return;
        }
        m_Saved[m_Depth++] = {device.GetWorldMatrix(), device.GetViewMatrix(), device.GetProjectionMatrix(),
                              IsStereo(device)};
        if (IsStereo(device))
            device.SaveStereoConstants();
    }

    void Pop(GfxDevice& device)
    {
        if (m_Depth == 0)
        {
            LogError("Matrix stack empty");
            return;
        }
        const Matrices& saved = m_Saved[--m_Depth];
        device.SetProjectionMatrix(saved.projection);
        device.SetViewMatrix(saved.view); // resets the world matrix
        device.SetWorldMatrix(saved.world);
        if (saved.hasEyes)
            device.RestoreStereoConstants();
    }

private:
    struct Matrices
    {
        Matrix4x4f world;
        Matrix4x4f view;
        Matrix4x4f projection;
        bool hasEyes;
    };
    Matrices m_Saved[15];
    uint32_t m_Depth = 0;
};
MatrixStack s_MatrixStack;

void LoadIdentityView(GfxDevice& device)
{
    device.SetViewMatrix(Matrix4x4f::identity);
    SetForEyes(device, kStereoView, Matrix4x4f::identity);
    SetForEyes(device, kStereoWorldToCamera, Matrix4x4f::identity);
}

void LoadOrtho(float left, float right, float bottom, float top)
{
    GfxDevice& device = *GetGfxDevice();
    Matrix4x4f projection;
    projection.SetOrtho(left, right, bottom, top, -1, 100);
    device.SetProjectionMatrix(projection);
    SetForEyes(device, kStereoProjection, projection);
    LoadIdentityView(device);
}

void LoadPixelMatrix()
{
    if (Camera* camera = GetRenderManager().GetCurrentCamera())
    {
        const Rectf rect = camera->GetPixelRect();
        LoadOrtho(rect.x, rect.GetRight(), rect.y, rect.GetBottom());
    }
}

void LoadProjectionMatrix(const Matrix4x4f& projection)
{
    GfxDevice& device = *GetGfxDevice();
    device.SetProjectionMatrix(projection);
    device.UpdateViewProjectionMatrix();
    SetForEyes(device, kStereoProjection, projection);
}

Matrix4x4f GetGPUProjectionMatrix(const Matrix4x4f& projection, bool rendersIntoTexture)
{
    const bool startsAtBottom = GetGraphicsCaps().m_UVStartsAtBottom;
    Matrix4x4f matrix = projection;
    GetRealGfxDevice()->CalculateDeviceProjectionMatrix(matrix, startsAtBottom, rendersIntoTexture && !startsAtBottom);
    return matrix;
}

void BindMatrices()
{
    BindInternalCall(GL "GetWorldViewMatrix_Injected", [] { return GetGfxDevice()->GetWorldViewMatrix(); });
    BindInternalCall(GL "SetViewMatrix_Injected", [](const Matrix4x4f& view) { GetGfxDevice()->SetViewMatrix(view); });
    BindInternalCall(GL "MultMatrix_Injected", [](const Matrix4x4f& world) { GetGfxDevice()->SetWorldMatrix(world); });
    BindInternalCall(GL "PushMatrix", [] { s_MatrixStack.Push(*GetGfxDevice()); });
    BindInternalCall(GL "PopMatrix", [] { s_MatrixStack.Pop(*GetGfxDevice()); });
    BindInternalCall(GL "LoadIdentity", [] { LoadIdentityView(*GetGfxDevice()); });
    BindInternalCall(GL "LoadOrtho", [] { LoadOrtho(0, 1, 0, 1); });
    BindInternalCall<&LoadPixelMatrix>(GL "LoadPixelMatrix");
    BindInternalCall<&LoadOrtho>(GL "GLLoadPixelMatrixScript");
    BindInternalCall<&LoadProjectionMatrix>(GL "LoadProjectionMatrix_Injected");
    BindInternalCall<&GetGPUProjectionMatrix>(GL "GetGPUProjectionMatrix_Injected");
}

// --- Vertices. They take along the colour and the texture coordinates that were set last. ---

void Begin(int32_t mode, ScriptingExceptionPtr* exception)
{
    constexpr GfxPrimitiveType kTypes[] = {
        kPrimitiveInvalid,   kPrimitiveLines,         kPrimitiveLineStrip, kPrimitiveInvalid,
        kPrimitiveTriangles, kPrimitiveTriangleStrip, kPrimitiveInvalid,   kPrimitiveQuads,
    };
    const GfxPrimitiveType type = uint32_t(mode) < std::size(kTypes) ? kTypes[mode] : kPrimitiveInvalid;
    if (type == kPrimitiveInvalid)
        *exception = CreateArgumentException("Invalid mode for GL.Begin: %i", mode);
    else
        GetGfxDevice()->ImmediateBegin(type, GetImmediatePass().channels);
}

void BindVertices()
{
    BindInternalCall<&Begin>(GL "Begin");
    BindInternalCall(GL "End", [] { GetGfxDevice()->ImmediateEnd(); });
    BindInternalCall(GL "Vertex3", [](float x, float y, float z) { GetGfxDevice()->ImmediateVertex(x, y, z); });
    BindInternalCall(GL "Vertices",
                     [](const Vector3f* positions, const Vector3f* texCoords, const ColorRGBAf* colors, int32_t count)
                     { GetGfxDevice()->ImmediateVertices(positions, texCoords, colors, count); });
    BindInternalCall(GL "TexCoord3", [](float x, float y, float z) { GetGfxDevice()->ImmediateTexCoordAll(x, y, z); });
    BindInternalCall(GL "MultiTexCoord3", [](int32_t unit, float x, float y, float z)
                     { GetGfxDevice()->ImmediateTexCoord(uint32_t(unit), x, y, z); });
    BindInternalCall(GL "ImmediateColor",
                     [](float r, float g, float b, float a) { GetGfxDevice()->ImmediateColor(r, g, b, a); });
}

// --- What else the device is told ---

void InvalidateState()
{
    GfxDevice& device = *GetGfxDevice();
    const SavedDeviceMatrices matrices(device);
    device.InvalidateState();
}

void BindState()
{
    BindInternalCall(GL "get_wireframe", [] { return GetGfxDevice()->GetWireframe(); });
    BindInternalCall(GL "set_wireframe", [](bool enable) { GetGfxDevice()->SetWireframe(enable); });
    BindInternalCall(GL "get_sRGBWrite", [] { return GetGfxDevice()->GetSRGBWrite(); });
    BindInternalCall(GL "set_sRGBWrite", [](bool enable) { GetGfxDevice()->SetSRGBWrite(enable); });
    BindInternalCall(GL "get_invertCulling", [] { return GetGfxDevice()->GetUserBackfaceMode(); });
    for (const char* name : {GL "set_invertCulling", GL "SetRevertBackfacing"})
        BindInternalCall(name, [](bool enable) { GetGfxDevice()->SetUserBackfaceMode(enable); });
    BindInternalCall<&InvalidateState>(GL "InvalidateState");
    BindInternalCall<&SetGLViewport>(GL "Viewport_Injected");
    BindInternalCall(GL "Flush", [] { GetGfxDevice()->Flush(); });
    BindInternalCall(GL "RenderTargetBarrier", [] { GetGfxDevice()->RenderTargetBarrier(); });
    BindInternalCall(GL "IssuePluginEvent", [](int32_t eventID) { GetGfxDevice()->IssuePluginEvent(eventID); });
    BindInternalCall(GL "GLIssuePluginEvent", [](PluginCallback callback, int32_t eventID)
                     { GetGfxDevice()->ExecutePluginCallback(callback, eventID); });
}

void ClearWithSkybox(bool clearsDepth, Camera* camera)
{
    Material* material = camera ? camera->GetSkyboxMaterial() : nullptr;
    if (!material)
        return;
    if (clearsDepth)
        GraphicsHelper::Clear(kGfxClearDepthStencil, ColorRGBAf::kClear, 1, 0);
    RenderSkybox(*material, *camera);
}

void Clear(bool clearsDepth, bool clearsColor, const ColorRGBAf& color, float depth)
{
    uint32_t flags = clearsDepth ? kGfxClearDepthStencil : 0u;
    if (clearsColor)
        flags |= kGfxClearColor;
    GraphicsHelper::Clear(flags, color, depth, 0);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindMatrices();
        BindVertices();
        BindState();
        BindInternalCall<&Clear>(GL "GLClear_Injected");
        BindInternalCall<&ClearWithSkybox>(GL "ClearWithSkybox");
    });
} // namespace
