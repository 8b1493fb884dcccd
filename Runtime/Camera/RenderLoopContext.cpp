#include "Runtime/Camera/RenderLoopContext.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Shaders/ReplacementShader.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>
#include <cmath>

RenderLoopContext::RenderLoopContext(MemLabelId label, Camera& camera, SharedRendererScene& scene)
    : SharedObject(label)
    , m_Camera(camera)
    , m_ScreenShadows(std::make_unique<TemporaryTargetMap>())
    , m_Scene(&scene)
    , m_RenderNodes(scene.renderNodes)
{
}

RenderLoopContext::~RenderLoopContext()
{
    SyncFence(m_DepthPassFence);
}

void RenderLoopContext::SetupCameraData()
{
    enum
    {
        kSortAutomatic,
        kSortFrontToBack
    };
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
    m_SortsOpaqueByDistance =
        m_Camera.m_OpaqueSortMode == kSortFrontToBack ||
        (m_Camera.m_OpaqueSortMode == kSortAutomatic && !GetGraphicsCaps().m_HasHiddenSurfaceRemoval);
    const Texture2D* const cookie = GetRenderSettings().GetSpotCookie();
    m_SpotCookie = cookie ? cookie->GetTextureID() : kNoTextureID;
}

// --- The objects ---

/// Sets what follows from the material alone. Returns false when there is nothing to draw it with.
static bool DescribeMaterial(const RenderNodeMaterial& material, const ReplacementShader& replacement,
                             RenderObjectData& object)
{
    const Shader* const shader = material.data ? material.data->shader : nullptr;
    if (!shader || !shader->GetRuntimeShader())
        return false;
    const int32_t subShader =
        replacement.shader ? GetReplacementSubShaderIndex(*shader, replacement, *material.data) : -1;
    if (replacement.shader && subShader < 0)
        return false;
    object.material = material.data;
    object.shader = replacement.shader ? replacement.shader : shader;
    object.subShaderIndex = subShader < 0 ? RenderObjectData::kNoSubShader : uint16_t(subShader);
    const RuntimeShader& runtimeShader = *object.shader->GetRuntimeShader();
    const int32_t queue = material.renderQueue >= 0 ? material.renderQueue
                          : subShader >= 0          ? runtimeShader.GetSubShaderRenderQueue(subShader)
                                                    : runtimeShader.GetRenderQueue();
    object.renderQueue = int16_t(std::clamp(queue, INT16_MIN, INT16_MAX));
    return true;
}

void RenderLoopContext::CollectObjects(const ReplacementShader& replacement)
{
    constexpr uint32_t kPrefetchDistance = 8; // jobs have just written the nodes, on other processors
    const Vector4f depthRow = m_WorldToCamera.GetRow(2);
    const RenderNodeMaterial* lastMaterial = nullptr;
    RenderObjectData description = {}; // of the last material
    for (uint32_t nodeIndex = 0; nodeIndex < m_RenderNodes.GetRendererNodeCount(); ++nodeIndex)
    {
        if (nodeIndex + kPrefetchDistance < m_RenderNodes.GetRendererNodeCount())
            m_RenderNodes.GetNode(nodeIndex + kPrefetchDistance).PrefetchForLoops();
        const RenderNode& node = m_RenderNodes.GetNode(nodeIndex);
        if (node.flags.shadowCastingMode == kShadowCastingShadowsOnly)
            continue;
        const uint32_t group = node.sortingGroup >> 12;
        const SortingGroupRecord* groupRecord =
            group < m_Scene->sortingGroups.size() ? &m_Scene->sortingGroups[group] : nullptr;
        const AABB& bounds = groupRecord ? groupRecord->bounds : node.worldBounds;
        const float sortDistance =
            GetSortDistance(m_TransparencySortMode, bounds.m_Center, groupRecord ? 0 : node.sortBias, m_WorldToCamera,
                            m_CameraPosition, m_TransparencySortAxis);
        const float viewDepth = -(Dot(depthRow.GetXYZ(), bounds.m_Center) + depthRow.w);
        for (uint32_t slot = 0; slot < node.materialCount; ++slot)
        {
            const RenderNodeMaterial& material = node.materials[slot];
            if (&material != lastMaterial) // most neighbours share theirs
            {
                lastMaterial = nullptr;
                if (!DescribeMaterial(material, replacement, description))
                    continue;
                lastMaterial = &material;
            }
            dynamic_array<RenderObjectData>& objects =
                description.renderQueue > kRenderQueueLastOpaque ? m_TransparentObjects : m_OpaqueObjects;
            if (objects.empty()) // mostly all that follow are of the same kind
                objects.reserve(m_RenderNodes.GetRendererNodeCount() - nodeIndex);
            RenderObjectData& object = objects.emplace_back(description);
            object.subMeshIndex = uint16_t(node.GetSubMesh(slot));
            object.materialIndex = uint16_t(slot << 1);
            object.nodeIndex = nodeIndex;
            object.rendererPriority = node.rendererPriority;
            object.sortDistance = sortDistance;
            object.viewDepth = viewDepth;
            object.sortingKey = groupRecord ? groupRecord->sortingKey : node.sortingKey;
            object.sortingGroupWord = groupRecord ? groupRecord->GetPlace(node.sortingGroup) : node.sortingGroup;
            object.isLightmapped = node.HasLightmap(kStaticLightmap);

            constexpr uint32_t kPropertiesMask = 0xFFFFF;
            // The material's own ID, and not where its data lie, since that may change with each frame: the order must
            // not.
            const uint32_t materialKey = uint32_t(material.data->ownerInstanceID) >> 1; // all are even
            const bool usesInstancing = material.data->usesInstancing;
            object.batchKey = materialKey << 20 | (usesInstancing ? 0 : node.propertiesKey >> 1 & kPropertiesMask);
            object.instancingKey = usesInstancing ? node.meshID << 16 | object.subMeshIndex : 0;
        }
    }
}
