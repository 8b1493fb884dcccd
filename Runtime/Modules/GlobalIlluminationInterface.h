#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstddef>
#include <cstdint>

class ColorRGBAf;
class Rectf;
class Renderer;
class RuntimeScene;
struct ActiveLight;
struct EnlightenSceneMapping;
struct LightProbeData;

/// What the engine wants of real-time global illumination.
class GlobalIlluminationInterface
{
public:
    // Any thread that loads may call these.

    /// Nothing is lit anew until LoadSceneData() has been called as often.
    virtual void BeginLoading() = 0;
    /// Where the scene's data lie.
    virtual void GetGIDataFolder(const RuntimeScene& scene, core::string& folder) = 0;
    virtual bool LoadSceneData(int32_t sceneHandle, core::string_ref folder, const EnlightenSceneMapping& mapping) = 0;
    virtual void UpdateAllMaterials() = 0;
    virtual void UpdateEnvironment() = 0;

    // Main thread only.

    /// Lights up what the active lighting settings and the current light probes ask for. With the handle of a scene
    /// that has been loaded, or 0 when there is none.
    virtual void UpdateScene(int32_t sceneHandle) = 0;
    virtual void UpdateSceneData(int32_t sceneHandle, const EnlightenSceneMapping& mapping,
                                 const LightProbeData& probes) = 0;

    /// The renderer glows from now on. False when nothing changes.
    virtual bool SetEmissive(const Renderer* renderer, const ColorRGBAf& color) = 0;
    /// Its materials have changed. False when it takes no part in global illumination.
    virtual bool UpdateMaterialsForRenderer(int32_t rendererID) = 0;
    /// Of a part of the terrain, which goes from 0 to 1.
    virtual bool UpdateMaterialsForTerrain(int32_t terrainID, const Rectf& part) = 0;
    virtual size_t GetScheduledMaterialUpdatesCount() const = 0;
    virtual bool GetAsyncMaterialUpdates() const = 0;
    virtual void SetAsyncMaterialUpdates(bool isAsync) = 0;

    /// The lights of a cull that are no components.
    virtual void SetLights(const dynamic_array<ActiveLight>& lights) = 0;
    /// Of a face's edge, in texels.
    virtual int32_t GetEnvironmentResolution() const = 0;
    /// Replaces what the scene's ambient light gives, until that changes. Six faces, four floats a texel; none for the
    /// scene's own. False when there is another number of them, or no memory.
    virtual bool SetEnvironmentData(const dynamic_array<float>& texels) = 0;

    /// Whether light has arrived everywhere.
    virtual bool IsConverged() const = 0;
    /// Whether each frame waits until it has.
    virtual bool GetSynchronousMode() const = 0;
    virtual void SetSynchronousMode(bool isSynchronous) = 0;

    /// Whether the lightmaps are written as RGB9e5Float, else as RGBA32.
    virtual bool IsIrradianceFormatRGB9e5() const = 0;
    /// A camera has rendered: shows over its picture what scripts want to see.
    virtual void OnCameraRender() = 0;

protected:
    ~GlobalIlluminationInterface() = default;
};
