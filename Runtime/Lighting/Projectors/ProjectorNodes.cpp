#include "Runtime/Lighting/Projectors/ProjectorNodes.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Lighting/Projectors/Projector.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <new>

namespace
{
/// Lies in the queue's memory.
struct ProjectorRenderData
{
    const SharedMaterialData* material; ///< a reference
    int32_t renderQueue;
    Matrix4x4f toImage;    ///< from the world: to where a point lies in the picture, times w
    Matrix4x4f toDistance; ///< x is 1 at the far plane,
    Matrix4x4f toClip;     ///< and here 0 at the near one
    uint32_t* receivers;   ///< nodes
    uint32_t receiverCount;
};

/// Leads from the world into a space in which all lengths are divided, and z comes first.
Matrix4x4f GetDistanceMatrix(const Matrix4x4f& worldToProjector, float near, float length)
{
    Matrix4x4f matrix = worldToProjector;
    matrix.SetPosition(matrix.GetPosition() - Vector3f(near, near, near));
    Matrix4x4f scale;
    scale.SetScale(Vector3f(1, 1, 1) / length);
    matrix = scale * matrix;
    for (int column = 0; column < 4; ++column)
        matrix.Get(0, column) = matrix.Get(2, column);
    return matrix;
}

bool IsSeen(const Projector& projector, const Camera* camera)
{
    const GameObject& object = projector.GetGameObject();
    return !camera ||
           ((camera->m_CullingMask.m_Bits >> object.GetLayer() & 1) != 0 &&
            (camera->GetSceneCullingMask() & object.GetSceneCullingMask()) != 0 && !camera->GetReplacementShader());
}

/// Returns false when it shines on nothing.
bool PrepareRenderNode(const Projector& projector, int32_t renderQueue, RenderNodeQueue& queue, uint32_t nodeIndex,
                       RenderNodeMemory& memory)
{
    Material* const material = projector.GetMaterial();
    if (!material || !material->GetShader() || !IsSeen(projector, GetRenderManager().GetCurrentCamera()))
        return false;
    Vector3f position;
    Quaternionf rotation;
    projector.GetTransform().GetPositionAndRotation(position, rotation);
    Matrix4x4f toProjector;
    toProjector.SetTRInverse(position, rotation);
    const Matrix4x4f projection = projector.GetProjection();
    Plane planes[6];
    ExtractProjectionPlanes(projection * toProjector, planes);

    dynamic_array<uint32_t> receivers(kMemTempAlloc);
    for (uint32_t i = 0; i < queue.GetRendererNodeCount(); ++i)
    {
        const RenderNode& node = queue.GetNode(i);
        if ((projector.m_IgnoreLayers.m_Bits >> node.layer & 1) == 0 &&
            IntersectAABBPlaneBounds(node.worldBounds, planes, 6))
            receivers.push_back(i);
    }
    if (receivers.empty())
        return false;
    void* const place = memory.Allocate(sizeof(ProjectorRenderData), alignof(ProjectorRenderData));
    auto* const list =
        static_cast<uint32_t*>(memory.Allocate(uint32_t(receivers.size() * sizeof(uint32_t)), alignof(uint32_t)));
    if (!place || !list)
        return false;
    std::copy(receivers.begin(), receivers.end(), list);

    // Points from -1 to 1 lie in the picture from 0 to 1.
    Matrix4x4f half, toImage;
    half.SetScale({0.5F, 0.5F, 1});
    toImage.SetTranslate({0.5F, 0.5F, 0});
    auto* const data = new (place) ProjectorRenderData;
    data->material = &material->GetSharedMaterialData();
    memory.Hold(*data->material);
    data->renderQueue = renderQueue;
    data->toImage = toImage * projection * half * toProjector;
    data->toDistance = GetDistanceMatrix(toProjector, 0, projector.m_FarClipPlane);
    data->toClip =
        GetDistanceMatrix(toProjector, projector.m_NearClipPlane, projector.m_FarClipPlane - projector.m_NearClipPlane);
    data->receivers = list;
    data->receiverCount = uint32_t(receivers.size());

    RenderNode& node = queue.GetNode(nodeIndex);
    node = RenderNode();
    node.drawData = data;
    return true;
}

const ProjectorRenderData& GetData(const RenderNode& node)
{
    return *static_cast<const ProjectorRenderData*>(node.drawData);
}

void DrawReceiver(const RenderNodeQueue& queue, uint32_t receiver, uint32_t channels)
{
    const RenderNode& node = queue.GetNode(receiver);
    for (uint32_t slot = 0; slot < node.materialCount; ++slot)
    {
        const SharedMaterialData* const material = node.materials[slot].data;
        const Shader* const shader = material ? material->shader : nullptr;
        if (!shader || !shader->GetRuntimeShader() || shader->GetRuntimeShader()->IgnoresProjectors())
            continue;
        const uint32_t subMesh =
            node.staticBatchSubMeshCount > 0 ? std::min(slot, node.staticBatchSubMeshCount - 1U) : slot;
        node.draw(queue, {receiver, node.staticBatchFirstSubMesh + subMesh}, channels);
    }
}
} // namespace

uint32_t GetProjectorCount()
{
    return uint32_t(GetRenderManager().GetProjectors().size());
}

uint32_t AddProjectorNodes(RenderNodeQueue& queue, uint32_t nodeIndex, RenderNodeMemory& memory)
{
    uint32_t count = 0;
    for (const auto& [renderQueue, projector] : GetRenderManager().GetProjectors())
        count += PrepareRenderNode(*projector, renderQueue, queue, nodeIndex + count, memory);
    return count;
}

int32_t GetProjectorRenderQueue(const RenderNode& node)
{
    return GetData(node).renderQueue;
}

void RenderProjectorNode(const RenderNodeQueue& queue, const RenderNode& node, GlobalShaderProperties& shaderContext)
{
    const ProjectorRenderData& data = GetData(node);
    GfxDevice& device = *GetGfxDevice();
    BuiltinShaderParams& constants = device.GetBuiltinParams();
    const Matrix4x4f view = device.GetViewMatrix(), world = device.GetWorldMatrix();
    Shader& shader = *const_cast<Shader*>(data.material->shader);
    SubShader& subShader = shader.GetRuntimeShader()->GetSubShader(0);
    for (uint32_t i = 0; i < data.receiverCount; ++i)
    {
        const RenderNode& receiver = queue.GetNode(data.receivers[i]);
        if (!receiver.draw)
            continue;
        constants.SetMatrix(kShaderMatProjector, data.toImage * receiver.worldMatrix);
        constants.SetMatrix(kShaderMatProjectorDistance, data.toDistance * receiver.worldMatrix);
        constants.SetMatrix(kShaderMatProjectorClip, data.toClip * receiver.worldMatrix);
        device.SetWorldMatrixAndType(receiver.worldMatrix, receiver.transformType, &receiver);
        for (uint32_t pass = 0; pass < subShader.GetPassCount(); ++pass)
        {
            const uint32_t channels = ApplyShaderPassWithKeywords(*data.material, shaderContext, shader,
                                                                  subShader.GetPass(pass), 0, int32_t(pass));
            if (channels != ShaderPass::kCannotBeApplied)
                DrawReceiver(queue, data.receivers[i], channels);
        }
    }
    device.SetViewMatrix(view);
    device.SetWorldMatrix(world);
}
