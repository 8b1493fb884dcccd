#pragma once

#include "Runtime/Camera/Batches/NodePasses.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/ScriptableRendering/ScriptableCulling.h"

class SRPBatcher;
struct GroupCommand;

/// A part of a light's shadow map that a render pipeline wants drawn. Scripts have the same struct.
#pragma pack(push, 4)
struct ShadowDrawingSettings
{
    enum CasterFilter : uint32_t
    {
        kAllCasters,
        kMovingCasters,
        kStaticCasters
    };

    const ScriptableCullResults* cullResults;
    const void* cullTables;
    int32_t lightIndex;
    uint32_t usesRenderingLayers; ///< the light's; else everything throws a shadow
    ShadowSplitData split;
    uint32_t casterFilter;
    uint32_t reserved;
};
#pragma pack(pop)
static_assert(sizeof(ShadowDrawingSettings) == 284);

/// All that throws a light's shadows, for each part of its shadow map:
///
///     const SharedObjectRef<ShadowCasterList> casters = ShadowCasterList::Prepare(settings);
///     casters->Draw(settings.split);
///
/// Main thread.
class ShadowCasterList final : public SharedObject
{
public:
    /// Returns null, with an error in the log, when the light throws no shadows.
    static SharedObjectRef<ShadowCasterList> Prepare(const ShadowDrawingSettings& settings);

    /// Draws them into the present target, with the device's matrices.
    void Draw(const ShadowSplitData& split);

    /// Prepare makes these objects.
    explicit ShadowCasterList(const ShadowDrawingSettings& settings);

private:
    struct Job;

    ~ShadowCasterList() override { SyncFence(m_Prepared); }

    void CollectPasses();
    bool IsWanted(uint32_t renderingLayers, bool isStatic) const;
    void DrawGroups(const ShadowSplitData& split, int planeCount);
    void DrawCommand(GroupCommand& command, SRPBatcher& batcher) const;

    const uint32_t m_RenderingLayers;
    const uint32_t m_CasterFilter;
    const Matrix4x4f m_LightToWorld;
    const bool m_IsDirectional;
    const Matrix4x4f m_WorldToClip;
    const bool m_UsesBatcher;
    const LODParameters m_CameraLOD; ///< by which scripts choose what batch renderer groups show, as by the next two
    const uint64_t m_SceneCullingMask;
    const uint32_t m_Layers; ///< that the camera sees, and the light shines on
    RenderNodeQueue m_Nodes{kMemTempJobAlloc};
    JobFence m_Prepared;
    dynamic_array<NodePass> m_Passes{kMemTempJobAlloc}; ///< after the fence
};
