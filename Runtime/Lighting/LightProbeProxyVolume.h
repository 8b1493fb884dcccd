#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/ProbeVolumeContext.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"

class Texture3D;

/// An author's settings for a volume. The numbers of the enumerations are stored.
struct LightProbeProxyVolumeSettings
{
    enum BoundingBoxMode : int32_t
    {
        kAutoLocalBox, ///< around the renderers that use it, along the volume's own axes
        kAutoWorldBox, ///< the same along the world's
        kCustomBox
    };
    enum ResolutionMode : int32_t
    {
        kAutoResolution, ///< by the size of the box
        kCustomResolution
    };
    enum RefreshMode : int32_t
    {
        kRefreshOnChange,
        kRefreshEveryFrame,
        kRefreshOnRequest
    };
    enum QualityMode : int32_t
    {
        kQualityLow, ///< without the fine part of the light
        kQualityNormal
    };
    enum DataFormat : int32_t
    {
        kHalfFloatData,
        kFloatData
    };
    enum ProbePositionMode : int32_t
    {
        kProbesAtCellCorners, ///< the outermost lie in the sides of the box
        kProbesAtCellCenters
    };

    int32_t m_BoundingBoxMode = kAutoLocalBox;
    uint32_t m_ResolutionX = 2;
    uint32_t m_ResolutionY = 2;
    uint32_t m_ResolutionZ = 2;
    float m_ResolutionProbesPerUnit = 0.25F;
    Vector3f m_BoundingBoxSize = Vector3f::kInfinity; ///< infinite: still to be found out
    Vector3f m_BoundingBoxOrigin = Vector3f(0, 0, 0);
    int32_t m_ResolutionMode = kAutoResolution;
    int32_t m_ProbePositionMode = kProbesAtCellCorners;
    int32_t m_RefreshMode = kRefreshOnChange;
    int32_t m_QualityMode = kQualityNormal;
    int32_t m_DataFormat = kFloatData;
};

/// A box in which large objects are lit by many light probes at once, instead of by one light for the whole object. It
/// finds the light on a grid, and keeps it in 3D textures. Renderers of the same game object use it, and those that
/// name it:
///
///     volume->Set(&LightProbeProxyVolume::m_ResolutionProbesPerUnit, 0.5F);
///
/// LightProbeProxyVolumeManager keeps all of them up to date. Main thread only.
class LightProbeProxyVolume : public Behaviour, public LightProbeProxyVolumeSettings
{
    DECLARE_NATIVE_CLASS(LightProbeProxyVolume, Behaviour, 259)
    DECLARE_OBJECT_TRANSFER()

public:
    LightProbeProxyVolume(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    /// Whether this device has them, and the project allows them.
    static bool IsFeatureSupported();

    void MainThreadCleanup() override;
    void Reset() override;
    void CheckConsistency() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    /// Finds the light again when the value is another one.
    template <class T>
    void Set(T LightProbeProxyVolumeSettings::*setting, const T& value)
    {
        if (this->*setting == value)
            return;
        this->*setting = value;
        m_IsDirty = true;
    }
    void SetDirty(bool isDirty) { m_IsDirty = isDirty; }
    /// Call it after a change that the volume follows only in the mode kRefreshOnChange.
    void OnChange() { m_IsDirty |= m_RefreshMode == kRefreshOnChange; }
    void OnAmbientLightChange() { m_IsDirty |= m_HasAmbientLight && m_RefreshMode == kRefreshOnChange; }

    /// The bounds in the world, as of the last update.
    const AABB& GetWorldBounds() const { return m_WorldBounds; }

    // --- For the manager ---

    /// Its number in the frame's ProbeVolumeContext. RenderNode::kNoProbe while it is disabled.
    uint16_t GetFrameIndex() const { return m_FrameIndex; }
    void SetFrameIndex(uint16_t index) { m_FrameIndex = index; }
    void UpdateBounds();
    /// Call it after the bounds are updated. With `hasRealtimeLight`, real-time light has textures of its own.
    void UpdateTextures(bool hasRealtimeLight);
    ProbeVolumeSample GetSample() const;

protected:
    ~LightProbeProxyVolume() override = default;

private:
    static constexpr uint32_t kLargestGrid = 32; // along each axis
    /// One of the two is shown while the other is written.
    using TexturePair = PPtr<Texture3D>[2];

    void InitializeCustomBox();
    void UpdateGridSize();
    Matrix4x4f GetVolumeToWorldMatrix() const;
    /// The box around the grid: its places lie in the middles of the cells.
    AABB GetGridBounds() const;
    GraphicsFormat ChooseFormat() const;
    void PrepareTextures(TexturePair& textures, const char* name);
    static void DestroyTextures(TexturePair& textures);

    AABB m_Bounds = AABB::kZero; // in its own space
    AABB m_WorldBounds = AABB::kZero;
    Matrix4x4f m_VolumeToWorld = Matrix4x4f::identity; // as of the last update
    uint32_t m_GridSize[3] = {1, 1, 1};
    uint16_t m_FrameIndex = UINT16_MAX;
    bool m_IsDirty = true;
    bool m_HasAmbientLight = false;        // in places without probes
    GraphicsFormat m_Format = kFormatNone; // none before there are textures
    TexturePair m_Light;
    TexturePair m_RealtimeLight;
    uint32_t m_Shown = 0;
};
