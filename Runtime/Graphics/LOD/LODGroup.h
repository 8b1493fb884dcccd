#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Math/Vector3f.h"

class Renderer;
class MinMaxAABB;

constexpr size_t kLODGroupMaxLODs = 8;

enum LODFadeGroupMode : int32_t
{
    kLODNoFading,
    kLODCrossFade,
    kLODSpeedTree ///< shaders hear how far a level has come; only the last ones cross-fade
};

/// One of several levels of detail.
struct LOD
{
    float screenRelativeHeight = 0; ///< below this part of the screen's height, the next level takes over
    float fadeTransitionWidth = 0;  ///< the part of its range in which the next one fades in
    dynamic_array<PPtr<Renderer>> renderers;
};

/// Shows one of several levels of detail, each with renderers of its own, by the part of the screen that they fill.
///
///     dynamic_array<LOD> lods(2);
///     lods[0] = {.screenRelativeHeight = 0.5F};
///     lods[0].renderers.push_back(detailed);
///     ...
///     group.SetLODs(std::move(lods));
///
/// Main thread only.
class LODGroup : public Component
{
    DECLARE_NATIVE_CLASS(LODGroup, Component, 205)
    DECLARE_OBJECT_TRANSFER()

public:
    LODGroup(MemLabelId label, ObjectCreationMode mode);

    void Reset() override;
    void ResetFromComponents() override; ///< three levels, without renderers
    void CheckConsistency() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Deactivate(DeactivateOperation operation) override;

    bool GetEnabled() const override { return m_Enabled; }
    void SetEnabled(bool enabled) override;

    const dynamic_array<LOD>& GetLODs() const { return m_LODs; }
    /// Takes the levels from the most detailed one on, sorted by height. Reference point and size follow the new
    /// renderers.
    void SetLODs(dynamic_array<LOD> lods);

    /// The point from which the distance to the camera is measured, in the group's own space.
    const Vector3f& GetLocalReferencePoint() const { return m_LocalReferencePoint; }
    void SetLocalReferencePoint(const Vector3f& point);
    Vector3f GetWorldReferencePoint() const;
    /// The largest edge of the box around it, in the group's own space.
    float GetSize() const { return m_Size; }
    void SetSize(float size);
    float GetWorldSize() const;
    /// Works out the reference point and the size from the renderers.
    void RecalculateBounds();
    /// Returns an empty box when no renderer draws anything.
    MinMaxAABB CalculateLocalBounds() const;
    /// The same for renderers that are in no scene, from their meshes and billboards.
    MinMaxAABB CalculateLocalBoundsFromAssets() const;

    int32_t GetFadeMode() const { return m_FadeMode; }
    void SetFadeMode(int32_t mode) { SetFading(m_FadeMode, mode); }
    /// Whether levels take a fixed time to fade, instead of a part of their range.
    bool GetAnimateCrossFading() const { return m_AnimateCrossFading; }
    void SetAnimateCrossFading(bool animate) { SetFading(m_AnimateCrossFading, animate); }
    bool GetLastLODIsBillboard() const { return m_LastLODIsBillboard; }
    void SetLastLODIsBillboard(bool isBillboard) { SetFading(m_LastLODIsBillboard, isBillboard); }

    /// Forces a level on all cameras, whatever they see. A negative index lets them choose again.
    void ForceLOD(int32_t index);

    /// Called when the renderer is being destroyed.
    void RemoveRenderer(Renderer& renderer);
    /// Gives the group's index among those of its manager, and a bit for each level that has the renderer.
    uint32_t GetLODGroupIndexAndMask(const Renderer& renderer, uint8_t& levels) const;

    /// 0: it is not registered.
    uint32_t GetManagerIndex() const { return m_ManagerIndex; }
    /// Called by the manager, which has moved the group to another place.
    void OnManagerIndexChanged(uint32_t index);

protected:
    ~LODGroup() override = default;

private:
    template <class T>
    void SetFading(T& setting, T value);
    void SyncRegistration(bool registerAgain);
    void UpdateManagerData();
    void RegisterRenderers();
    void UnregisterRenderers();

    Vector3f m_LocalReferencePoint = Vector3f::kZero;
    float m_Size = 1;
    int32_t m_FadeMode = kLODNoFading;
    bool m_AnimateCrossFading = false;
    bool m_LastLODIsBillboard = false;
    dynamic_array<LOD> m_LODs;
    uint32_t m_ManagerIndex = 0;
    bool m_Enabled = true;
    dynamic_array<Renderer*> m_RegisteredRenderers; // each once
};
