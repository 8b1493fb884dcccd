#pragma once

#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/MinMaxAABB.h"

#include <span>

class RenderNodeMemory;
class RenderNodeQueue;

// Batch renderer groups are asked what they draw for each view. Scripts answer, in structs that they read and write in
// place: see BatchRendererGroup.

/// A part of a view, as the scripts of a group read it. Cameras have one; shadows one for each cascade.
struct BatchCullingSplit
{
    Vector3f sphereCenter = Vector3f::kZero;
    float sphereRadius = 0;
    int32_t firstPlane = 0; ///< the index of its first plane among the view's
    int32_t planeCount = 0;
    float cascadeBlend = 1;
    float nearPlane = 0;
    Matrix4x4f cullingMatrix;
};
static_assert(sizeof(BatchCullingSplit) == 96);

/// The view for which a group is asked to draw.
struct BatchCullingView
{
    enum Projection : uint32_t
    {
        kPerspective = 1,
        kOrthographic = 2
    };
    enum Type : uint32_t
    {
        kCamera = 1,
        kLight = 2
    };

    std::span<const BatchCullingSplit> splits;
    std::span<const Plane> planes;
    uint32_t firstReceiverPlane = 0;
    uint32_t receiverPlaneCount = 0;
    const LODParameters* lodParameters = nullptr;
    uint64_t sceneCullingMask = 0;
    uint32_t layerMask = 0;
    Matrix4x4f localToWorld = Matrix4x4f::identity;
    uint32_t viewType = kCamera; ///< groups may leave some out
    Projection projection = kPerspective;
    uint32_t flags = 0;
    uint64_t viewID = 0;
};

/// Instances of one mesh.
struct BatchDrawCommand
{
    enum Flags : uint32_t
    {
        kMirrored = 1,
        kHasMotion = 2,
        kHasSortingPosition = 8,
        kCrossFades = 16 ///< the instances' numbers have the fade in their upper bits
    };

    uint32_t firstInstance; ///< the index of the first one in the list of visible instances
    uint32_t instanceCount;
    uint32_t batch;
    uint32_t material;
    uint32_t mesh;
    uint16_t subMesh;
    uint16_t splitMask; ///< the parts of the view in which they are seen
    uint32_t flags;
    union
    {
        int32_t sortingPosition; ///< the first of three floats, with kHasSortingPosition
        float sortKey;           ///< else: smaller ones are drawn first from back to front
    };
};
static_assert(sizeof(BatchDrawCommand) == 32);

/// Commands that follow each other, and how they are drawn.
struct BatchDrawRange
{
    uint32_t firstCommand;
    uint32_t commandCount;
    uint32_t renderingLayerMask;
    uint8_t layer;
    uint8_t motionMode;        ///< MotionVectorMode
    uint8_t shadowCastingMode; ///< ShadowCastingMode
    uint8_t receivesShadows;
    uint8_t isStaticShadowCaster;
    uint8_t isAllDepthSorted;
    uint16_t reserved;
};
static_assert(sizeof(BatchDrawRange) == 20);

/// The answer of the scripts. The arrays are theirs, allocated as temporary memory of jobs; the engine frees them.
struct BatchCullingOutput
{
    BatchDrawCommand* commands;
    int32_t* visibleInstances;
    BatchDrawRange* ranges;
    float* sortingPositions;
    int32_t* pickingIDs;
    uint32_t commandCount;
    uint32_t visibleInstanceCount;
    uint32_t rangeCount;
    uint32_t sortingFloatCount;
};
static_assert(sizeof(BatchCullingOutput) == 56);

/// A view as scripts read it. The fence is that of their jobs.
struct BatchCullingContext
{
    JobFence fence;
    Matrix4x4f localToWorld;
    Plane* planes;
    int32_t planeCount;
    uint32_t firstReceiverPlane;
    uint32_t receiverPlaneCount;
    BatchCullingSplit* splits;
    int32_t splitCount;
    uint32_t viewType;
    uint32_t projection;
    uint32_t flags;
    uint64_t viewID;
    uint32_t layerMask;
    uint64_t sceneCullingMask;
    BatchCullingOutput* output;
    uint32_t group;
};
static_assert(sizeof(BatchCullingContext) == 168);
static_assert(offsetof(BatchCullingContext, splits) == 104 && offsetof(BatchCullingContext, output) == 152);

/// The draws of all groups in a view, by the groups' places. The scripts' jobs may still be writing them.
class BatchRendererCullingOutputs final : public SharedObject
{
public:
    /// Asks the scripts. CullBatchRendererGroups makes these objects.
    explicit BatchRendererCullingOutputs(const BatchCullingView& view);

    std::span<const BatchCullingContext> GetContexts() const { return m_Contexts; }
    /// Waits for the scripts' jobs. The output is empty for groups that take no part. Any thread may ask.
    const BatchCullingOutput& GetOutput(uint32_t group) const;
    void SyncFences() const;
    uint32_t ComputeDrawCommandCount() const;

private:
    ~BatchRendererCullingOutputs() override;
    void FillContext(BatchCullingContext& context, const BatchCullingView& view);

    dynamic_array<BatchCullingContext> m_Contexts{kMemTempJobAlloc};
};

/// Returns null when there are no groups. Main thread only, with the scene locked.
BatchRendererCullingOutputs* CullBatchRendererGroups(const BatchCullingView& view);
inline void ReleaseBatchRendererCullingOutputs(BatchRendererCullingOutputs* outputs)
{
    if (outputs)
        outputs->Release();
}

bool IsAnyBatchRendererGroupAlive();
/// The box around all that they draw, as their scripts say. Empty without groups.
MinMaxAABB GetBatchRendererGroupsBounds();
uint32_t GetBatchRendererGroupSlotCount();

/// The draw data of a group's node. It draws nothing by itself.
struct BatchRendererGroupNode
{
    const BatchRendererCullingOutputs* outputs;
    uint32_t group;
    uint32_t serialNumber; ///< see BatchRendererGroup::Find
};
/// Writes a node for each living group from this index on, and returns how many there are.
uint32_t AddBatchRendererGroupRenderNodes(RenderNodeQueue& queue, uint32_t nodeIndex,
                                          const BatchRendererCullingOutputs& outputs, RenderNodeMemory& memory);
