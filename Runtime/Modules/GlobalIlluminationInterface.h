#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class Camera;
class LightmapSettings;
class Renderer;
class Vector4f;
struct ActiveLight;
struct EnlightenSceneMapping;
struct LightProbeData;

/// What the engine wants of real-time global illumination.
class GlobalIlluminationInterface
{
public:
    // Any thread that loads may call these.

    virtual void BeginLoading() = 0;
    /// Where the data lies that goes with these settings.
    virtual void GetGIDataFolder(int32_t sceneHandle, const LightmapSettings& settings, core::string& folder) = 0;
    virtual bool LoadSceneData(int32_t sceneHandle, core::string_ref folder, const EnlightenSceneMapping& mapping) = 0;
    virtual void UpdateAllMaterials() = 0;
    virtual void UpdateEnvironment() = 0;

    // Main thread only.

    virtual void SceneLoaded(int32_t sceneHandle) {} ///< it lights up
    /// Brings everything in line with what is left when a scene goes.
    virtual void UpdateSystems(int32_t sceneHandle, const EnlightenSceneMapping& mapping, const LightProbeData& probes)
    {
    }
    virtual void UpdateLightProbes() {} ///< there are others
    virtual bool AreSystemsReady() { return true; }
    virtual bool IsRealtimeLightmapHDR() { return false; }

    virtual bool IsActive() { return false; }
    virtual void AfterCameraUpdate(Camera& camera) {} ///< it has rendered
    /// The lights of a cull that are no components.
    virtual void SetCustomLights(const dynamic_array<ActiveLight>& lights) = 0;
    /// An animation changes how the renderer glows.
    virtual void UpdateRendererEmission(Renderer& renderer, const Vector4f& color) = 0;

protected:
    ~GlobalIlluminationInterface() = default;
};
