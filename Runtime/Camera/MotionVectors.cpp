#include "Runtime/Camera/MotionVectors.h"

#include "Runtime/Camera/Batches/NodePassDrawer.h"
#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderLoopContext.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/DeviceJobs.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_Render("MotionVector.Render", kProfilerRender);
static ProfilerMarker s_RenderJob("MotionVector.RenderJob", kProfilerRender);
static FastPropertyName s_Previous("_PreviousVP"), s_Present("_NonJitteredVP");
static FastPropertyName s_StereoPrevious("_StereoPreviousVP"), s_StereoPresent("_StereoNonJitteredVP");
static FastPropertyName s_PreviousMatrix("_PreviousM"), s_ForceNoMotion("_ForceNoMotion");
static FastPropertyName s_HasLastPosition("_HasLastPositionData"), s_DepthBias("_MotionVectorDepthBias");
static PPtr<Material> s_Material; // lives as long as the project's shader is used

bool SupportsMotionVectors()
{
    const GraphicsSettings* settings = GetGraphicsSettingsPtr();
    if (!settings || settings->m_MotionVectors.m_Mode == 0)
        return false;
    const Shader* shader = settings->m_MotionVectors.m_Shader;
    return shader && shader->IsSupported() && GetGraphicsCaps().IsFormatSupported(kFormatRG16_SFloat, kUsageRender);
}

bool HasMoved(const RenderNode& node, uint32_t frame)
{
    constexpr float kTolerance = 1e-5F;
    if (node.previousMatrixFrame != frame)
        return false;
    const float* const present = node.worldMatrix.GetPtr();
    return !std::equal(present, present + 16, node.previousWorldMatrix.GetPtr(),
                       [](float a, float b) { return std::abs(a - b) <= kTolerance; });
}

namespace
{
/// The camera's views a frame ago and now, without the jitter of effects. When both eyes are drawn at once, there are
/// two of each.
struct CameraMotion
{
    /// Sets them in a material or a property sheet.
    template <class Properties>
    void Apply(Properties& properties) const
    {
        if (!isForBothEyes)
        {
            properties.SetMatrix(s_Previous, previous[0]);
            properties.SetMatrix(s_Present, present[0]);
            return;
        }
        properties.SetArray(s_StereoPrevious, kShaderPropMatrix, previous, 2);
        properties.SetArray(s_StereoPresent, kShaderPropMatrix, present, 2);
    }

    Matrix4x4f previous[2];
    Matrix4x4f present[2];
    bool isForBothEyes;
};

Matrix4x4f GetDeviceViewProjection(Matrix4x4f projection, const Matrix4x4f& view)
{
    GetGfxDevice()->CalculateDeviceProjectionMatrix(projection, false, false);
    return projection * view;
}

CameraMotion GetCameraMotion(Camera& camera)
{
    CameraMotion motion = {};
    motion.isForBothEyes = GetGfxDevice()->GetSinglePassStereo() != kSinglePassStereoNone;
    const auto setEye = [&](StereoEye eye, int place)
    {
        motion.previous[place] = camera.GetStereoPreviousViewProjectionMatrix(eye);
        motion.present[place] =
            GetDeviceViewProjection(camera.GetStereoNonJitteredProjectionMatrix(eye), camera.GetStereoViewMatrix(eye));
    };
    if (motion.isForBothEyes)
    {
        setEye(kStereoEyeLeft, 0);
        setEye(kStereoEyeRight, 1);
    }
    else if (const StereoEye eye = camera.GetStereoActiveEye(); eye != kStereoEyeMono)
    {
        setEye(eye, 0);
    }
    else
    {
        motion.previous[0] = camera.GetPreviousViewProjectionMatrix();
        motion.present[0] =
            GetDeviceViewProjection(camera.GetNonJitteredProjectionMatrix(), camera.GetWorldToCameraMatrix());
    }
    return motion;
}

/// The next frame's previous one
void StoreCameraMotion(Camera& camera, const CameraMotion& motion)
{
    const StereoEye eye = camera.GetStereoActiveEye();
    if (motion.isForBothEyes)
    {
        camera.SetStereoLastViewProjectionMatrix(kStereoEyeLeft, motion.present[0]);
        camera.SetStereoLastViewProjectionMatrix(kStereoEyeRight, motion.present[1]);
    }
    else if (eye != kStereoEyeMono)
        camera.SetStereoLastViewProjectionMatrix(eye, motion.present[0]);
    else
        camera.SetLastViewProjectionMatrix(motion.present[0]);
}

/// A shader's first pass for motion vectors. `pass` is null if there is none.
struct MotionPass
{
    explicit MotionPass(const Shader& from) : shader(const_cast<Shader*>(&from))
    {
        const RuntimeShader& runtime = *from.GetRuntimeShader();
        const int32_t subShader = runtime.GetActiveSubShaderIndex();
        for (uint32_t i = 0; subShader >= 0 && !pass && i < runtime.GetActiveSubShader().GetPassCount(); ++i)
            if (ShaderPass& each = runtime.GetActiveSubShader().GetPass(i);
                each.GetLightMode() == kLightModeMotionVectors)
            {
                pass = &each;
                index = int32_t(i);
            }
    }

    Shader* shader;
    ShaderPass* pass = nullptr;
    int32_t index = 0;
};

/// The objects that move by themselves. Shared by the jobs that draw them.
class MovingObjects final : public SharedObject
{
public:
    MovingObjects(RenderLoopContext& context, const MotionPass& builtinPass, const CameraMotion& camera)
        : SharedObject(kMemTempJobAlloc)
        , m_Context(&context)
        , m_BuiltinPass(builtinPass)
        , m_BuiltinMaterial(s_Material->AcquireSharedMaterialData())
        , m_Camera(camera)
    {
        m_BuiltinMaterial->Release(); // the reference above is one more
    }

    void Collect();
    void Render();

private:
    struct Draw
    {
        uint32_t object;
        MotionPass pass;
        Matrix4x4f previousMatrix;
    };
    struct Job;

    const SharedObjectRef<RenderLoopContext> m_Context;
    const MotionPass m_BuiltinPass;
    const SharedObjectRef<SharedMaterialData> m_BuiltinMaterial;
    const CameraMotion m_Camera;
    dynamic_array<Draw> m_Draws{kMemTempJobAlloc};
};

void MovingObjects::Collect()
{
    const dynamic_array<RenderObjectData>& objects = m_Context->m_OpaqueObjects;
    for (uint32_t i = 0; i < objects.size(); ++i)
    {
        const RenderNode& node = m_Context->m_RenderNodes.GetNode(objects[i].nodeIndex);
        if (node.flags.motionVectorMode == kMotionVectorsCamera)
            continue;
        const bool knowsPrevious = node.previousMatrixFrame == m_Context->m_MotionVectorFrame;
        const Matrix4x4f& previous = knowsPrevious ? node.previousWorldMatrix : node.worldMatrix;
        const MotionPass own(*objects[i].shader);
        if (own.pass || node.flags.motionVectorMode == kMotionVectorsForceNone || node.flags.hasPreviousVertices ||
            HasMoved(node, m_Context->m_MotionVectorFrame))
            m_Draws.push_back({i, own.pass ? own : m_BuiltinPass, previous});
    }
    // Objects that share a pass follow each other.
    std::stable_sort(m_Draws.begin(), m_Draws.end(),
                     [](const Draw& a, const Draw& b) { return std::less<>()(a.pass.pass, b.pass.pass); });
}

struct MovingObjects::Job final : NodePassJob
{
    using NodePassJob::NodePassJob;
    static void Run(SharedObject* job, SharedObject* objects);
};

void MovingObjects::Job::Run(SharedObject* jobObject, SharedObject* objectsObject)
{
    const ProfilerMarker::AutoSample sample(s_RenderJob);
    auto& job = static_cast<Job&>(*jobObject);
    const auto& moving = static_cast<const MovingObjects&>(*objectsObject);
    const RenderNodeQueue& nodes = moving.m_Context->m_RenderNodes;
    GfxDevice& device = *GetGfxDevice();
    ShaderPropertySheet& sheet = job.properties.sheet;
    sheet.SetFloat(s_DepthBias, IsDynamicBatchingEnabled() ? -0.001F : 0);
    moving.m_Camera.Apply(sheet);
    NodePassDrawer drawer(device, nodes, job.properties, {.allowsDynamicBatching = false});
    for (uint32_t i = job.first; i < job.end; ++i)
    {
        const Draw& draw = moving.m_Draws[i];
        const RenderObjectData& object = moving.m_Context->m_OpaqueObjects[draw.object];
        const RenderNode& node = nodes.GetNode(object.nodeIndex);
        MaterialPass pass = {};
        const bool isBuiltin = draw.pass.pass == moving.m_BuiltinPass.pass;
        pass.material = isBuiltin ? moving.m_BuiltinMaterial.Get() : object.material;
        pass.shader = draw.pass.shader;
        pass.pass = draw.pass.pass;
        pass.subShader = draw.pass.shader->GetRuntimeShader()->GetActiveSubShaderIndex();
        pass.passIndex = draw.pass.index;
        pass.item = {object.nodeIndex, object.subMeshIndex};
        drawer.DrawAlone(pass,
                         [&]
                         {
                             sheet.SetMatrix(s_PreviousMatrix, draw.previousMatrix);
                             sheet.SetFloat(s_HasLastPosition, node.flags.hasPreviousVertices);
                             sheet.SetFloat(s_ForceNoMotion, node.flags.motionVectorMode == kMotionVectorsForceNone);
                         });
    }
}

void MovingObjects::Render()
{
    constexpr uint32_t kLeastPerJob = 128;
    const DeviceSample sample(*GetGfxDevice(), s_Render);
    RunDeviceJobs<Job>(uint32_t(m_Draws.size()), kLeastPerJob, *this);
}

RenderTexture* GetTempTexture(const Camera& camera, bool hasOwnDepth)
{
    RenderTextureDesc desc = camera.GetPictureDesc();
    desc.colorFormat = kFormatRG16_SFloat;
    if (!hasOwnDepth)
        desc.depthStencilFormat = kFormatNone;
    RenderTexture* const texture =
        GetRenderManager().GetCurrentStackState()->GetBuiltinTemporaryRT(kBuiltinRTMotionVectors, desc);
    if (texture)
        texture->Create();
    return texture;
}

bool FillsTarget(Camera& camera, const RenderTexture& target)
{
    RenderTextureDesc picture = camera.GetPictureDesc();
    if (picture.width < 0)
    {
        const RectInt rect = camera.GetPixelRectInt();
        picture.width = rect.width;
        picture.height = rect.height;
    }
    return picture.width == target.GetDataWidth() && picture.height == target.GetDataHeight() &&
           picture.dimension == target.GetDimension();
}

void RenderCameraMotion(Camera& camera, const CameraMotion& motion, int32_t pass)
{
    GfxDevice& device = *GetGfxDevice();
    const SavedDeviceMatrices matrices(device);
    LoadFullScreenOrthoMatrix(device);
    motion.Apply(*s_Material);
    if (const uint32_t channels = s_Material->SetPass(pass); channels != Material::kCannotBeSet)
        DrawScreenQuad(device, camera, kWholeScreen, channels);
}
} // namespace

void RenderMotionVectors(RenderLoopContext& context)
{
    constexpr uint32_t kNeeded = kDepthTextureDepth | kDepthTextureMotionVectors;
    constexpr int32_t kCameraPass = 1, kCameraPassWithDepth = 2;
    Camera& camera = context.m_Camera;
    if ((camera.m_DepthTextureMode & kNeeded) != kNeeded || !SupportsMotionVectors())
    {
        camera.ResetMotionVectorMatrices(); // a script may ask for motion vectors before the next picture
        return;
    }
    EnsureBuiltinShaderMaterial(GetGraphicsSettings().m_MotionVectors.m_Shader, s_Material, kCameraPassWithDepth + 1);
    if (!s_Material)
        return;
    const MotionPass pass(*s_Material->GetShader());
    if (!pass.pass)
        return;

    // The target's depth doesn't go with this texture if the target has several samples for each pixel, other slices,
    // or room for other cameras.
    RenderTexture* const target = camera.GetCurrentTargetTexture();
    const bool hasOwnDepth = !target || target->GetDescriptor().antiAliasing > 1 || !FillsTarget(camera, *target);
    RenderTexture* const texture = GetTempTexture(camera, hasOwnDepth);
    if (!texture)
        return;
    const RenderSurfaceHandle color = texture->GetColorSurface();
    RenderTexture::SetRenderTargets(1, &color, (hasOwnDepth ? texture : target)->GetDepthSurface(), texture, 0, -1,
                                    GetSliceOfEye(camera, texture), 0);
    const CameraMotion motion = GetCameraMotion(camera);
    RenderCameraMotion(camera, motion, hasOwnDepth ? kCameraPassWithDepth : kCameraPass);

    auto* const moving = NewWithLabel<MovingObjects>(kMemTempJobAlloc, context, pass, motion);
    moving->Collect();
    moving->Render();
    GetGfxDevice()->ReleaseSharedObject(moving);
    RenderTexture::SetActive(target, 0, -1, GetSliceOfEye(camera, target));
    GetGlobalShaderProperties().sheet.SetTexture(FastPropertyName("_CameraMotionVectorsTexture"), texture);
    StoreCameraMotion(camera, motion);
}
