#pragma once

#include "Modules/GlobalIllumination/Systems/GITextures.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash128.h"

class EnlightenRuntimeManager;
class Texture2D;

/// Shows, over the picture of each camera, what real-time global illumination works with: one renderer or terrain at a
/// time, with a texture of its system. Scripts choose the texture, and step from object to object; or that goes on by
/// itself. Main thread only.
class GIDebugVisualisation
{
public:
    explicit GIDebugVisualisation(EnlightenRuntimeManager& manager) : m_Manager(manager) {}
    GIDebugVisualisation(const GIDebugVisualisation&) = delete;
    ~GIDebugVisualisation() { ResetDebugTexture(); }

    GITextureType textureType = kGITextureIrradiance;
    bool isPaused = false;

    /// Sets whether the next object is shown every two seconds. Any change restarts the time.
    void SetCycleMode(bool isOn);
    bool GetCycleMode() const { return m_IsCycling; }
    /// Goes on by so many objects, or back.
    void CycleSkipInstances(int32_t count);
    /// Goes on to the next object of another system, so many times.
    void CycleSkipSystems(int32_t count);
    /// Deletes the texture. It is made again when it is shown.
    void ResetDebugTexture();

    int32_t GetShownObject() const { return m_ShownID; } ///< an instance ID, or 0 for none
    void OnCameraRender();

private:
    struct Instance
    {
        int32_t objectID; // 0 if the object is gone
        Hash128 system;
    };
    static dynamic_array<Instance> CollectInstances();
    void Show(const dynamic_array<Instance>& instances, int32_t index);
    void UpdateDebugTexture();

    EnlightenRuntimeManager& m_Manager;
    bool m_IsCycling = false;
    double m_NextStepTime = 0;
    int32_t m_Index = 0; // the shown object's index among all
    int32_t m_ShownID = 0;
    Hash128 m_System;
    Hash128 m_TextureKey; // a hash of what the texture shows
    PPtr<Texture2D> m_Texture;
};

/// Returns null while there is no global illumination.
GIDebugVisualisation* GetGIDebugVisualisationPtr();
