#pragma once

#include "Runtime/Graphics/LOD/LODDataArray.h"

struct LODParameters;

/// Chooses how detailed each object is drawn, by the part of the screen that it fills.
// Provisional: there are no such groups.
class LODGroupManager
{
public:
    void SetEnableLODCrossFade(bool isEnabled) {}
    /// Which levels the camera sees now, `timeStep` after the last time.
    LODDataArray GetCameraLODData(int32_t cameraID, const LODParameters& parameters, float timeStep) { return {}; }
    /// What it remembers of the camera. When the camera goes.
    void RemoveCameraLODData(int32_t cameraID) {}

    bool HasGroups() const { return false; }

    float lodBias = 1;
    int32_t maximumLODLevel = 0;
};

/// Null before the engine starts and after it has stopped.
inline LODGroupManager* GetLODGroupManagerPtr()
{
    static LODGroupManager s_Manager;
    return &s_Manager;
}
