#pragma once

#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/ProbeVolumeContext.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Lighting/Culling/ActiveLight.h"
#include "Runtime/Lighting/Culling/VisibleReflectionProbe.h"
#include "Runtime/Lighting/Lightmaps/LightmapSettingsData.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeBlending.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"

#include <span>

/// A list for each render node, all in one array.
template <class Entry>
struct PerObjectList
{
    static constexpr uint32_t kFlag = 0x80000000; ///< set in an offset if some of the node's lights fade

    /// Wait for the fence before.
    std::span<const Entry> Get(uint32_t node) const
    {
        if (offsets.empty())
            return {};
        const uint32_t first = offsets[node] & ~kFlag;
        return {entries.data() + first, (offsets[node + 1] & ~kFlag) - first};
    }

    dynamic_array<Entry> entries{kMemTempJobAlloc};
    dynamic_array<uint32_t> offsets{kMemTempJobAlloc}; ///< where each node's entries begin, then the end; or empty
    JobFence fence;
};

/// A light that reaches an object.
struct PerObjectLight
{
    uint32_t light; ///< in the scene's active lights
    float score;    ///< how much the light matters to the object
};

/// The results of a cull, for those who draw them: render jobs read it long after the cull has gone, and while
/// renderers and lights change. See CullResults::GetOrCreateSharedRendererScene.
class SharedRendererScene final : public SharedObject
{
public:
    explicit SharedRendererScene(MemLabelId label) : SharedObject(label), renderNodes(label), commandBufferNodes(label)
    {
    }

    RenderNodeQueue renderNodes;
    RenderNodeQueue commandBufferNodes; ///< that command buffers add while the scene is drawn
    dynamic_array<SortingGroupRecord> sortingGroups{kMemTempJobAlloc}; ///< as the nodes number them
    ActiveLights activeLights;
    dynamic_array<VisibleReflectionProbe> reflectionProbes{kMemTempJobAlloc};
    ReflectionProbeBlendData defaultReflection;  ///< where no probe reaches
    PerObjectList<PerObjectLight> lightsOfNodes; ///< the most important first
    PerObjectList<uint32_t> reflectionProbesOfNodes;
    LightProbeContext lightProbes;
    ProbeVolumeContext probeVolumes;
    SharedObjectRef<const LightmapSettingsData> lightmaps;

private:
    ~SharedRendererScene() override
    {
        SyncFence(lightsOfNodes.fence);
        SyncFence(reflectionProbesOfNodes.fence);
    }
};
