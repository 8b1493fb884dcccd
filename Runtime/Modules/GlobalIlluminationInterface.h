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

/// What the engine wants of real-time global illumination. Any thread that loads may call these.
class GlobalIlluminationInterface
{
public:
    virtual void BeginLoading() = 0;
    /// Where the data lies that goes with these settings.
    virtual void GetGIDataFolder(int32_t sceneHandle, const LightmapSettings& settings, core::string& folder) = 0;
    virtual bool LoadSceneData(int32_t sceneHandle, core::string_ref folder, const EnlightenSceneMapping& mapping) = 0;
    virtual void UpdateAllMaterials() = 0;
    virtual void UpdateEnvironment() = 0;
    virtual bool IsActive() { return false; }
    virtual void AfterCameraUpdate(Camera& camera) {} ///< it has rendered
    /// The lights of a cull that are no components.
    virtual void SetCustomLights(const dynamic_array<ActiveLight>& lights) = 0;
    /// An animation changes how the renderer glows.
    virtual void UpdateRendererEmission(Renderer& renderer, const Vector4f& color) = 0;

protected:
    ~GlobalIlluminationInterface() = default;
};
