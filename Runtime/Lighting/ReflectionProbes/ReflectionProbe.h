#pragma once

#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector4f.h"

class RenderTexture;
class Texture;
struct ReflectionProbeRenderContext;

enum ReflectionProbeType : int32_t
{
    kReflectionProbeCube,
    kReflectionProbeFlat ///< a picture of what lies before it. No renderer takes reflections from it
};

enum ReflectionProbeMode : int32_t
{
    kReflectionProbeBaked,
    kReflectionProbeRealtime,
    kReflectionProbeCustom ///< a texture that the author chose
};

enum ReflectionProbeRefreshMode : int32_t
{
    kRefreshOnAwake,
    kRefreshEveryFrame,
    kRefreshViaScripting
};

/// Over how many frames a realtime probe is rendered.
enum ReflectionProbeTimeSlicingMode : int32_t
{
    kAllFacesAtOnce, ///< then the blurring, in two more frames
    kIndividualFaces,
    kNoTimeSlicing
};

/// An author's settings for a reflection probe.
struct ReflectionProbeSettings
{
    int32_t m_Type = kReflectionProbeCube;
    int32_t m_Mode = kReflectionProbeBaked;
    int32_t m_RefreshMode = kRefreshOnAwake;
    int32_t m_TimeSlicingMode = kAllFacesAtOnce;
    int32_t m_Resolution = 128;                ///< of a side, in pixels
    int32_t m_UpdateFrequency = 0;             ///< not used
    int16_t m_Importance = 1;                  ///< a more important one hides others
    Vector3f m_BoxSize = Vector3f(10, 10, 10); ///< of the box in which renderers have its reflections
    Vector3f m_BoxOffset = Vector3f(0, 0, 0);  ///< of the box, which does not turn with the transform
    float m_NearClip = 0.3F;                   ///< this and what follows is for the camera that takes the pictures
    float m_FarClip = 1000;
    float m_ShadowDistance = 100;
    BitField m_CullingMask = {0xFFFFFFFF};
    uint32_t m_ClearFlags = 1;
    ColorRGBAf m_BackGroundColor = ColorRGBAf(49 / 255.0F, 77 / 255.0F, 121 / 255.0F, 0);
    float m_IntensityMultiplier = 1;
    float m_BlendDistance = 1;
    bool m_HDR = true;
    bool m_BoxProjection = false;        ///< what is reflected stands as far away as the box
    bool m_RenderDynamicObjects = false; ///< for baking
    bool m_UseOcclusionCulling = true;
};

/// Shows the renderers around it what they reflect: a cube of pictures, which was baked, or is drawn while the game
/// runs.
///
///     probe->SetMode(kReflectionProbeRealtime);
///     const int32_t render = probe->ScheduleRender(kAllFacesAtOnce);
///     ...                                                  // some frames later
///     if (probe->IsFinishedRendering(render)) ...
///
/// ReflectionProbes does the work. The settings may be read, and changed where there is no setter. Main thread only.
class ReflectionProbe : public Behaviour, public ReflectionProbeSettings
{
    DECLARE_NATIVE_CLASS(ReflectionProbe, Behaviour, 215)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr int32_t kSmallestResolution = 16; ///< of what is rendered
    static constexpr int32_t kLargestResolution = 2048;

    ReflectionProbe(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void Reset() override; ///< keeps the textures
    void CheckConsistency() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AddToManager() override;
    void RemoveFromManager() override;

    void SetMode(int32_t mode);
    void SetRefreshMode(int32_t mode);
    void SetTimeSlicingMode(int32_t mode);
    void SetResolution(int32_t resolution);
    void SetImportance(int32_t importance); ///< only the low 16 bits count
    void SetBlendDistance(float distance);

    // These are in the world, where the box lies along the axes.
    Vector3f GetWorldCenter() const;
    Vector3f GetExtents() const { return Max(m_BoxSize, -m_BoxSize) * 0.5F; }
    AABB GetWorldBounds() const { return {GetWorldCenter(), GetExtents()}; }

    // --- Textures. Any may be null. ---

    /// The texture that it shows now.
    Texture* GetTexture() const;
    /// The values with which shaders decode the texture: see TextureDecodeValues.h.
    Vector4f GetTextureHDRDecodeValues() const;
    PPtr<Texture> GetBakedTexture() const { return m_BakedTexture; }
    void SetBakedTexture(PPtr<Texture> texture) { SetTexture(m_BakedTexture, texture); }
    PPtr<Texture> GetCustomBakedTexture() const { return m_CustomBakedTexture; }
    void SetCustomBakedTexture(PPtr<Texture> texture) { SetTexture(m_CustomBakedTexture, texture); }
    RenderTexture* GetTargetTexture() const; ///< of the last request, if it named one
    RenderTexture* GetRealtimeTexture() const;
    /// Sets the texture into which the probe is rendered. The texture is destroyed when the probe is disabled.
    void SetRealtimeTexture(RenderTexture* texture);

    // --- Rendering ---

    /// Renders into the texture, or else into one of its own. Returns a number for IsFinishedRendering. If a render is
    /// under way, that is its number, unless `force` begins another one.
    int32_t ScheduleRender(int32_t timeSlicingMode, RenderTexture* target = nullptr, bool force = false);
    bool IsFinishedRendering(int32_t render) const { return m_FinishedRender >= render; }

    /// The probe's place among those of ReflectionProbes, if it has one there.
    static constexpr uint32_t kNoRecord = UINT32_MAX;
    uint32_t GetRecordIndex() const { return m_RecordIndex; }

protected:
    ~ReflectionProbe() override = default;

private:
    friend class ReflectionProbes;

    template <class T>
    void Set(T& setting, T value);
    void SetTexture(PPtr<Texture>& setting, const PPtr<Texture>& texture);
    void RenderIfEveryFrame();
    void MarkTexturesInUse(bool areInUse) const;

    PPtr<Texture> m_BakedTexture;
    PPtr<Texture> m_CustomBakedTexture;

    // How far its rendering is
    PPtr<RenderTexture> m_TargetTexture; // of the last request; null: m_RealtimeTexture
    PPtr<RenderTexture> m_RealtimeTexture;
    bool m_HasRendered = false;
    bool m_IsBusy = false;
    int32_t m_RequestedRender = -1; // the frame in which it was wanted
    int32_t m_FinishedRender = -9999;
    ReflectionProbeRenderContext* m_RenderContext = nullptr;
    uint32_t m_RecordIndex = kNoRecord;
};
