#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"

class Material;
class RenderNodeQueue;
class ShaderPropertySheet;
struct AddRenderNodeArgs;

/// Every table with an entry for each kind of renderer is in this order.
enum RendererType : uint32_t
{
    kRendererUnknown,
    kRendererMesh,
    kRendererSkinnedMesh,
    kRendererSprite,
    kRendererTilemap,
    kRendererTrail,
    kRendererLine,
    kRendererParticleSystem,
    kRendererBillboard,
    kRendererSpriteMask,
    kRendererSpriteShape,
    kRendererVFX,
    kRendererIntermediate,
    kRendererBatchRendererGroup,
    kRendererSpriteGroup,
    kRendererQuadTreeBatchedNode,
    kRendererTypeCount
};
/// "MeshRenderer" and so on.
const char* GetRendererTypeName(RendererType type);

enum ShadowCastingMode : uint32_t
{
    kShadowCastingOff,
    kShadowCastingOn,
    kShadowCastingTwoSided,
    kShadowCastingShadowsOnly
};

enum MotionVectorMode : uint32_t
{
    kMotionVectorsCamera, ///< only the camera's own motion
    kMotionVectorsObject,
    kMotionVectorsForceNone,
    kMotionVectorsNoHistory ///< of an object whose last place is unknown
};

enum LightProbeUsage : uint32_t
{
    kLightProbesOff,
    kLightProbesBlend,
    kLightProbesProxyVolume,
    kLightProbesCustom = 4 ///< the caller's sheet has them
};

enum ReflectionProbeUsage : uint32_t
{
    kReflectionProbesOff,
    kReflectionProbesBlend,
    kReflectionProbesBlendAndSkybox,
    kReflectionProbesSimple
};

/// The TransformTypeBits of a matrix.
uint8_t ComputeTransformTypeBits(const Matrix4x4f& matrix);

/// One of the two lightmaps of a renderer.
enum LightmapKind
{
    kStaticLightmap,
    kDynamicLightmap, ///< of real-time global illumination
    kLightmapKindCount
};

/// The settings of a renderer, as nodes, culling and jobs read them.
struct RendererFlags
{
    uint32_t type : 6; ///< a RendererType
    uint32_t shadowCastingMode : 2;
    uint32_t receivesShadows : 1;
    uint32_t hasPreviousVertices : 1; ///< texture coordinate 4 has the last frame's positions. Only in nodes.
    uint32_t motionVectorMode : 2;
    uint32_t isVisible : 1; ///< some camera has seen it in the last frame
    uint32_t reflectionProbeUsage : 2;
    uint32_t lightProbeUsage : 3;
    uint32_t rayTracingMode : 2;
    uint32_t isRayTraceProcedural : 1;
    uint32_t isDynamicOccludee : 1; ///< may be hidden by what is baked for occlusion culling
    uint32_t isStaticShadowCaster : 1;
    uint32_t hasOwnLocalBounds : 1; ///< a script has set them: they don't follow the mesh
    uint32_t hasOwnWorldBounds : 1; ///< a script has set them: they don't follow the transform
    uint32_t : 7;
};
static_assert(sizeof(RendererFlags) == 4);

/// The properties of a renderer. Each render node begins with a copy, which is made as one block.
struct RendererData
{
    static constexpr uint16_t kNoLateLatchIndex = 0xFFFF;
    static constexpr uint16_t kNoLightmap = 0xFFFF;
    static constexpr uint16_t kFirstSpecialLightmap = 0xFFFE; ///< this and what follows are no lightmaps of the scene
    static constexpr uint32_t kNoSortingGroup = 0xFFFFF;
    static constexpr uint32_t kNeverUpdated = 0xFFFFFFFF;

    RendererData() : RendererData(kRendererUnknown) {}
    explicit RendererData(RendererType type);

    bool HasLightmap(LightmapKind kind) const { return lightmapIndex[kind] < kFirstSpecialLightmap; }

    // Fields that few draws read come first, and those that all of them read come last, next to the members that render
    // nodes add.

    Matrix4x4f previousWorldMatrix = Matrix4x4f::identity; ///< in the frame before, for motion vectors
    AABB localBounds = AABB::kZero;
    Vector4f lightmapScaleOffset[kLightmapKindCount]; ///< from the mesh's texture coordinates to the lightmap's
    uint32_t previousMatrixFrame = kNeverUpdated;     ///< of that matrix: see RendererUpdateManager::GetFrameCount
    uint16_t lateLatchIndex = kNoLateLatchIndex;      ///< see XRRenderInterface
    uint16_t staticBatchFirstSubMesh = 0;

    Matrix4x4f worldMatrix = Matrix4x4f::identity;

    AABB worldBounds = AABB::kZero;
    // Both compare as unsigned numbers, the key first.
    uint32_t sortingKey = 0x80008000;              ///< layer in the high half, order in the low one, from 0x8000 on
    uint32_t sortingGroup = kNoSortingGroup << 12; ///< the group's ID, then 12 bits with the order in it
    RendererFlags flags;
    uint32_t renderingLayerMask;
    int32_t rendererPriority = 0;
    uint16_t lightmapIndex[kLightmapKindCount] = {kNoLightmap, kNoLightmap};
    uint16_t staticBatchSubMeshCount = 0; ///< 0: the mesh is the renderer's own
    uint8_t transformType = 0;            ///< TransformTypeBits
};

/// The side of a renderer that faces the render loops. Components have it (see Renderer), and so do the draws that
/// scripts ask for, which last for a frame (see IntermediateRenderer).
///
/// The main thread owns it. Jobs read it during a cull and while nodes are made, when nobody changes it.
class BaseRenderer
{
public:
    explicit BaseRenderer(RendererType type) : m_Data(type) {}
    BaseRenderer(const BaseRenderer&) = delete;
    BaseRenderer& operator=(const BaseRenderer&) = delete;
    virtual ~BaseRenderer();

    /// Writes the node of the queue that the arguments name. Returns its index, or kNoNode when there is nothing to
    /// draw.
    static constexpr int32_t kNoNode = -1;
    virtual int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) = 0;
    /// Tells those who prepare renderers of this type that one is drawn without a cull. Null matrices stand for those
    /// of the graphics device.
    virtual void RendererWillRender(const Matrix4x4f* view, const Matrix4x4f* projection, bool skip);

    virtual uint32_t GetLayer() const = 0;
    virtual int32_t GetMaterialCount() const = 0;
    virtual int32_t GetMaterial(int32_t index) const = 0; ///< an instance ID
    Material* FindMaterial(int32_t index) const;          ///< returns null when it is gone
    /// Renderers with the same ID, other than 0, are parts of one mesh that was put together when the game was built.
    virtual int32_t GetStaticBatchMeshID() const { return 0; }

    // Sorting groups draw their members together. Most renderers have one entry there, number 0.
    virtual uint32_t GetSortingGroupEntryCount() const { return 1; }
    virtual uint32_t GetSortingGroupID(uint32_t entry) const { return m_Data.sortingGroup >> 12; }
    virtual void SetSortingGroupID(uint32_t id, uint32_t entry)
    {
        m_Data.sortingGroup = (m_Data.sortingGroup & 0xFFF) | id << 12;
    }
    virtual uint32_t GetSortingGroupOrder(uint32_t entry) const { return m_Data.sortingGroup & 0xFFF; }
    virtual void SetSortingGroupOrder(uint32_t order, uint32_t entry)
    {
        m_Data.sortingGroup = (m_Data.sortingGroup & ~0xFFFU) | (order & 0xFFF);
    }
    /// Both words in one, with the sorting key in the low half.
    virtual uint64_t GetSortingKeys(uint32_t entry) const
    {
        return m_Data.sortingKey | uint64_t(m_Data.sortingGroup) << 32;
    }
    virtual void SetSortingKeys(uint64_t keys, uint32_t entry)
    {
        m_Data.sortingKey = uint32_t(keys);
        m_Data.sortingGroup = uint32_t(keys >> 32);
    }

    const RendererData& GetRendererData() const { return m_Data; }
    RendererData& GetRendererDataForUpdate() { return m_Data; } ///< for the jobs that keep it up to date
    RendererType GetRendererType() const { return RendererType(m_Data.flags.type); }

    /// The properties of this renderer alone; null when it has none.
    ShaderPropertySheet* GetCustomProperties() const { return m_CustomProperties; }
    /// Takes the sheet without a copy: from here on nobody may change it. Null removes it.
    void SetSharedProperties(ShaderPropertySheet* sheet);
    bool IsForceRenderingOff() const { return m_ForceRenderingOff; }

    /// -1 stands for none. An index that is too large counts as none, with an error in the log. Returns whether it is a
    /// new one.
    bool SetLightmapIndex(int32_t index, LightmapKind kind);

protected:
    /// Copies the properties, unless their hashes tell that they are there already. Null removes them.
    static void CopyPropertyBlock(ShaderPropertySheet*& slot, const ShaderPropertySheet* sheet, MemLabelId label);

    RendererData m_Data;
    ShaderPropertySheet* m_CustomProperties = nullptr; // may be shared with nodes and other renderers
    bool m_ForceRenderingOff = false;
};
