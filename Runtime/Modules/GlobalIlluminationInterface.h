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

/// The functions of real-time global illumination for the rest of the engine.
class GlobalIlluminationInterface
{
public:
    // Any thread that loads may call these.

    /// Nothing is lit again until LoadSceneData() has been called as often.
    virtual void BeginLoading() = 0;
    /// Tells where the scene's data lie.
    virtual void GetGIDataFolder(const RuntimeScene& scene, core::string& folder) = 0;
    virtual bool LoadSceneData(int32_t sceneHandle, core::string_ref folder, const EnlightenSceneMapping& mapping) = 0;
    virtual void UpdateAllMaterials() = 0;
    virtual void UpdateEnvironment() = 0;

    // Main thread only.

    /// Lights the scenes as the active lighting settings and the current light probes ask for. Takes the handle of a
    /// scene that has been loaded, or 0 when there is none.
    virtual void UpdateScene(int32_t sceneHandle) = 0;
    virtual void UpdateSceneData(int32_t sceneHandle, const EnlightenSceneMapping& mapping,
                                 const LightProbeData& probes) = 0;

    /// Lets the renderer glow from now on. Returns false when nothing changes.
    virtual bool SetEmissive(const Renderer* renderer, const ColorRGBAf& color) = 0;
    /// Call it when the renderer's materials have changed. Returns false when it takes no part in global illumination.
    virtual bool UpdateMaterialsForRenderer(int32_t rendererID) = 0;
    /// The same for a part of the terrain, which goes from 0 to 1.
    virtual bool UpdateMaterialsForTerrain(int32_t terrainID, const Rectf& part) = 0;
    virtual size_t GetScheduledMaterialUpdatesCount() const = 0;
    virtual bool GetAsyncMaterialUpdates() const = 0;
    virtual void SetAsyncMaterialUpdates(bool isAsync) = 0;

    /// Sets the lights of a cull that are no components.
    virtual void SetLights(const dynamic_array<ActiveLight>& lights) = 0;
    /// How many texels the edge of a face has.
    virtual int32_t GetEnvironmentResolution() const = 0;
    /// Replaces what the scene's ambient light gives, until that changes. Takes six faces, with four floats for a
    /// texel; no texels bring the scene's own light back. Returns false when there is another number of them, or no
    /// memory.
    virtual bool SetEnvironmentData(const dynamic_array<float>& texels) = 0;

    /// Whether light has arrived everywhere.
    virtual bool IsConverged() const = 0;
    /// Whether each frame waits until light has arrived everywhere.
    virtual bool GetSynchronousMode() const = 0;
    virtual void SetSynchronousMode(bool isSynchronous) = 0;

    /// Whether the lightmaps are written as RGB9e5Float, else as RGBA32.
    virtual bool IsIrradianceFormatRGB9e5() const = 0;
    /// Called after a camera has rendered. Shows over its picture what scripts want to see.
    virtual void OnCameraRender() = 0;

protected:
    ~GlobalIlluminationInterface() = default;
};
