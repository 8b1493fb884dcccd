#pragma once

#include "Runtime/Camera/SortDistance.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Math/Rectf.h"

#include <memory>

class Camera;
class RenderNodeQueue;
class Shader;
class SharedMaterialData;
class SharedRendererScene;
class TemporaryTargetMap;
struct ReplacementShader;

/// One material of a visible renderer: what the built-in loops sort and draw.
struct RenderObjectData
{
    static constexpr uint16_t kNoSubShader = 0xFFFF;
    static constexpr uint32_t kNoSortingGroup = 0xFFFFF000; ///< of a sortingGroupWord, with the order 0

    uint32_t GetMaterialIndex() const { return materialIndex >> 1; }

    const Shader* shader;
    const SharedMaterialData* material;
    uint32_t batchKey;  ///< equal for what may be drawn together: material, and properties of the renderer's own
    uint32_t nodeIndex; ///< in the context's render nodes
    int16_t renderQueue;
    uint16_t subMeshIndex;
    uint16_t subShaderIndex; ///< kNoSubShader until it is chosen
    uint16_t materialIndex;  ///< times 2
    int32_t rendererPriority;
    float sortDistance;        ///< greater for what is nearer
    float viewDepth;           ///< in front of the camera
    uint32_t instancingKey;    ///< mesh and sub-mesh, of materials with instancing; else 0
    uint32_t sortingKey;       ///< of the sorting layer
    uint32_t sortingGroupWord; ///< see SortingGroupRecord::GetPlace
    bool isLightmapped;        ///< by a static lightmap
};

/// All that the built-in loops know while a camera renders: the camera as it was, the visible renderers, the lists of
/// what is to be drawn. Jobs hold references, and may outlast the render.
///
///     SharedObjectRef<RenderLoopContext> context = ...;
///     for (const RenderObjectData& object : context->m_OpaqueObjects) ...
///
/// Filled on the main thread; then everybody reads.
class RenderLoopContext : public SharedObject
{
public:
    RenderLoopContext(MemLabelId label, Camera& camera, SharedRendererScene& scene);

    /// Takes the camera's place, and how it sorts transparent objects.
    void SetupCameraData();

    /// Fills both lists from the visible renderers: an object for each of their materials.
    void CollectObjects(const ReplacementShader& replacement);

    Camera& m_Camera;
    ShadowCullData m_ShadowCullData;
    TemporaryTargetMap* m_ShadowMapCache = nullptr; ///< the camera's, for both eyes if they are culled together
    /// The shadows of lights that are collected on the screen: for this eye alone.
    const std::unique_ptr<TemporaryTargetMap> m_ScreenShadows;
    Matrix4x4f m_WorldToCamera;
    Rectf m_RenderRect;
    Vector3f m_CameraPosition;
    Vector3f m_TransparencySortAxis;
    int32_t m_CameraType = 0;
    TransparencySortMode m_TransparencySortMode = kSortPerspective; ///< never the default
    bool m_SortsOpaqueByDistance = false;
    uint32_t m_MotionVectorFrame = 0;
    TextureID m_SpotCookie = kNoTextureID; ///< the scene's, for spotlights without one of their own

    SharedObjectRef<SharedRendererScene> m_Scene;
    RenderNodeQueue& m_RenderNodes; ///< the scene's
    dynamic_array<RenderObjectData> m_OpaqueObjects{kMemRenderer};
    dynamic_array<RenderObjectData> m_NotDeferredObjects{kMemRenderer}; ///< opaque ones that a deferred loop left out
    dynamic_array<RenderObjectData> m_TransparentObjects{kMemRenderer};
    JobFence m_DepthPassFence;

protected:
    ~RenderLoopContext() override;
};
