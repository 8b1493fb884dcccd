#pragma once

#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

struct LODParameters;

/// The properties of an LOD group by which levels are selected, in the world.
struct LODGroupData
{
    // Of a level that fades, instead of a distance
    static constexpr float kReportsProgress = -1; ///< only tells how far it has come through its range
    static constexpr float kFadesOut = -2;        ///< in a fixed time, into the next level
    static constexpr float kFadesInAndOut = -3;   ///< also from the previous one

    Vector3f referencePoint;
    float size;
    float cullDistance;
    uint32_t lodCount;
    float switchDistances[kLODGroupMaxLODs]; ///< where the next level takes over
    float fades[kLODGroupMaxLODs];           ///< over which distance the next level fades in; 0: not at all
    uint8_t forcedMask;
    LODGroup* group;
};

/// Goes on from what the camera saw before: see LODDataArray. The distance counts the camera's field of view, too.
/// `fadeStep` is the part of a fade that has passed since.
void SelectLOD(const LODGroupData& group, uint32_t firstLevel, float distance, float fadeStep, uint8_t& mask,
               float& fade);

/// Chooses how detailed each object is drawn, by the part of the screen that it fills: one record for each LOD group,
/// which selection for a camera runs over. Terrains have managers of their own. Main thread only.
class LODGroupManager
{
public:
    explicit LODGroupManager(MemLabelId label);
    LODGroupManager(const LODGroupManager&) = delete;
    ~LODGroupManager();

    /// Returns the record's index; 0, and a warning, when there are too many.
    uint32_t AddLODGroup(LODGroup& group, const Vector3f& referencePoint, float size, bool followsTransform);
    /// The last record takes the place of the removed one.
    void RemoveLODGroup(uint32_t index);
    /// Call it after settings of the group have changed.
    void UpdateLODGroupData(uint32_t index, LODGroup& group, const Vector3f& referencePoint, float size);
    void SetForcedMask(uint32_t index, uint8_t mask) { m_Groups[index].forcedMask = mask; }

    bool HasGroups() const { return m_Groups.size() > 1; }

    // For those who fill a manager in one go
    void Reserve(size_t count);
    void Clear();

    /// Gives the levels that the camera sees now, for all managers. A manager's place in the array is its index. Levels
    /// fade by the game's time since the camera last asked, be it in this frame or some frames ago.
    static void GetCameraLODData(int32_t cameraID, const LODParameters& parameters,
                                 dynamic_array<LODDataArray>& lodData);
    /// Forgets what is remembered of the camera. Call it when the camera goes.
    static void RemoveCameraLODData(int32_t cameraID);
    uint32_t GetIndex() const { return m_Index; }

    void SetEnableLODCrossFade(bool isEnabled);

    float lodBias = 1;           ///< above 1, detailed levels last longer
    int32_t maximumLODLevel = 0; ///< the most detailed one that is shown
    float crossFadeAnimationDuration = 0.5F;

private:
    struct CameraLODData
    {
        int32_t cameraID;
        double time; // of the last selection, as the game counts it
        LODDataArray levels;
    };

    const LODDataArray& SelectForCamera(int32_t cameraID, const LODParameters& parameters);
    void RemoveStaleCameraLODData();
    void UpdateTransformChanges();

    dynamic_array<LODGroupData> m_Groups; // the first stands for none
    dynamic_array<CameraLODData> m_Cameras;
    uint32_t m_Index;
    bool m_EnableLODCrossFade = true;
};

/// The manager of the scene's LOD groups. Null before the engine starts and after it has stopped.
LODGroupManager* GetLODGroupManagerPtr();
