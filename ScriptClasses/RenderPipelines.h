#pragma once

#include "ScriptClasses/CommandBuffers.h"

namespace QuarnEngine::Rendering
{

struct ScriptableRenderContext;

/// A render pipeline of the game's own: it draws all cameras instead of the engine.
///
///     struct Toon : RenderPipelineAsset
///     {
///         void Render(ScriptableRenderContext context, List<Camera*>* cameras) override;
///     };
///     SetRenderPipeline(ScriptableObject::CreateInstance<Toon>());
struct RenderPipelineAsset : ScriptableObject
{
    RenderPipelineAsset() {}
    virtual void Render(ScriptableRenderContext context, List<Camera*>* cameras) = 0;
};

/// Sets the pipeline. Null stands for the engine's own.
inline void SetRenderPipeline(RenderPipelineAsset* asset)
{
    CallEngine<"QuarnEngine.Rendering.GraphicsSettings::set_INTERNAL_defaultRenderPipeline">(asset);
}

/// Describes the view of a camera. A pipeline may look for something else.
struct ScriptableCullingParameters
{
    /// Reads the settings of a camera. Returns false if it can't render.
    bool Read(Camera* camera)
    {
        constexpr bool kStereo = false;
        return CallEngine<"QuarnEngine.Camera::GetCullingParameters_Internal", bool>(camera, kStereo, this);
    }

    uint64_t m_View[24] = {};
    int32_t m_PlaneCount = 0;
    uint32_t cullingMask = 0; ///< has a bit for each layer
    uint64_t m_Camera[28] = {};
    float shadowDistance = 0; ///< there are no shadows farther away
    uint32_t m_Rest[289] = {};
};
static_assert(sizeof(ScriptableCullingParameters) == 1584);

/// What the camera sees. It is valid until the end of the rendering.
struct CullingResults
{
    struct VisibleLight
    {
        int32_t type;
        Color finalColor;
        float screenRect[4];
        Matrix4x4 localToWorld;
        float range;
        float spotAngle;
        int32_t lightID;
        uint32_t flags;
    };

    int32_t GetVisibleLightCount() const { return m_Tables->visibleLightCount; }
    const VisibleLight& GetVisibleLight(int32_t index) const { return m_Tables->visibleLights[index]; }

    struct Tables
    {
        const VisibleLight* visibleLights;
        const void* others[2];
        int32_t visibleLightCount;
    };
    void* m_Results = nullptr; ///< null if culling has failed
    const Tables* m_Tables = nullptr;
};

/// A part of a light's shadow map.
struct ShadowSplitData
{
    int32_t planeCount;
    float planes[10][4];
    float sphere[4];
    float blendFactor;
    float nearPlane;
    Matrix4x4 cullingMatrix;
};

struct DrawingSettings
{
    enum Sorting
    {
        kCommonOpaque = 59,
        kCommonTransparent = 23
    };

    /// Draws the passes whose "LightMode" is `passName`.
    DrawingSettings(Camera* camera, std::string_view passName, uint32_t sortingCriteria)
    {
        CallEngine<"QuarnEngine.Rendering.ScriptableRenderContext::InitializeSortSettings">(camera, &m_Sorting);
        m_Sorting.criteria = sortingCriteria;
        std::fill(std::begin(passNames), std::end(passNames), -1);
        passNames[0] = CallEngine<"QuarnEngine.Shader::TagToID", int32_t>(passName);
    }

    struct SortSettings
    {
        float view[22];
        uint32_t criteria;
        int32_t distanceMetric;
    } m_Sorting;
    int32_t passNames[16];
    uint32_t perObjectData = 0;
    uint32_t flags = 2; ///< 1: dynamic batching, 2: instancing
    int32_t overrideShader = 0;
    int32_t overrideShaderPass = 0;
    int32_t overrideMaterial = 0; ///< an instance ID
    int32_t overrideMaterialPass = 0;
    int32_t fallbackMaterial = 0;
    int32_t mainLightIndex = -1;
    bool usesBatcher = false;
};

struct FilteringSettings
{
    int32_t firstQueue = 0;
    int32_t lastQueue = 5000;
    uint32_t layerMask = ~0U;
    uint32_t renderingLayerMask = ~0U;
    uint32_t excludesMovingObjects = 0;
    int16_t firstSortingLayer = -32768;
    int16_t lastSortingLayer = 32767;
};

#pragma pack(push, 4)
struct ShadowDrawingSettings
{
    CullingResults cullingResults;
    int32_t lightIndex = 0;
    uint32_t usesRenderingLayers = 0;
    ShadowSplitData split;
    uint32_t casterFilter = 0;
    uint32_t m_Reserved = 0;
};
#pragma pack(pop)

/// How a pipeline draws. Nothing is drawn before Submit.
struct ScriptableRenderContext
{
#define CONTEXT "QuarnEngine.Rendering.ScriptableRenderContext::"
    CullingResults Cull(const ScriptableCullingParameters& parameters)
    {
        CullingResults results;
        CallEngine<CONTEXT "Internal_Cull_Injected">(parameters, *this, &results);
        return results;
    }
    void SetupCameraProperties(Camera* camera)
    {
        constexpr bool kStereo = false;
        constexpr int32_t kEye = 0;
        CallEngine<CONTEXT "SetupCameraProperties_Internal_Injected">(*this, camera, kStereo, kEye);
    }
    void ExecuteCommandBuffer(CommandBuffer* buffer)
    {
        CallEngine<CONTEXT "ExecuteCommandBuffer_Internal_Injected">(*this, buffer);
    }
    void DrawRenderers(const CullingResults& results, const DrawingSettings& drawing, const FilteringSettings& filter)
    {
        constexpr int32_t kNoTag = 0, kNoStates = 0;
        constexpr void* kNone = nullptr;
        CallEngine<CONTEXT "DrawRenderers_Internal_Injected">(*this, results.m_Results, drawing, filter, &kNoTag, false,
                                                              kNone, kNone, kNoStates);
    }
    void DrawShadows(const ShadowDrawingSettings& settings)
    {
        CallEngine<CONTEXT "DrawShadows_Internal_Injected">(*this, settings);
    }
    void DrawSkybox(Camera* camera)
    {
        CallEngine<CONTEXT "DrawSkybox_Internal_Injected">(*this, camera);
    }
    void Submit()
    {
        CallEngine<CONTEXT "Submit_Internal_Injected">(*this);
    }
#undef CONTEXT

    void* m_Ptr = nullptr; ///< belongs to the engine
};

} // namespace QuarnEngine::Rendering
