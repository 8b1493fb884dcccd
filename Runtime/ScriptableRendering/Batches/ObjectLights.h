#pragma once

#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/ScriptableRendering/RendererListSettings.h"

/// The lights that reach an object, as shaders of render pipelines know them: the first ones by their numbers, and
/// where all of them stand in a buffer that the pipeline has filled.
///
///     ObjectLights lights(scene, settings);
///     if (lights.Update(node, nodeIndex))
///         ... lights.GetConstants() ...       // "quarn_LightData", and two of "quarn_LightIndices"
class ObjectLights
{
public:
    static constexpr uint32_t kVectorCount = 3;
    using Constants = Vector4f[kVectorCount];

    ObjectLights(const SharedRendererScene& scene, const RendererDrawingSettings& settings);

    /// Returns false when the lights are the same as for the object before.
    bool Update(const RenderNode& node, uint32_t nodeIndex);
    const Constants& GetConstants() const { return m_Constants; }
    /// Whether the main light falls on it in real time.
    bool IsLitByMainLight(uint32_t layer, bool hasLightmap) const;

private:
    const SharedRendererScene& m_Scene;
    const ActiveLight* m_MainLight = nullptr;
    const bool m_HasIndices;
    bool m_HasLights = false;
    bool m_IsLitByMainLight = false;
    std::span<const PerObjectLight> m_Lights;
    Constants m_Constants;
};

/// How an object has moved since the last frame, as shaders know it.
struct MotionConstants
{
    /// `frame` is what RendererUpdateManager::GetFrameCount gives.
    MotionConstants(const RenderNode& node, uint32_t frame);

    const Matrix4x4f& previousMatrix;
    Vector4f params;
};
