#pragma once

#include "Modules/Terrain/Wind/SpeedTreeWindManager.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Component.h"

class Renderer;
class SpeedTreeWindAsset;
struct CullResults;

/// Lets the renderer beside it sway in the wind, while some camera sees it: its sheet gets the properties that shaders
/// of trees read. Without an asset that is `_Wind` alone, the force at the tree.
///
/// The trees of an LOD group that have one asset move as one: the first mesh among them has the clocks, and the others
/// copy its properties. Main thread only.
class Tree final : public Component
{
    DECLARE_NATIVE_CLASS(Tree, Component, 193)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    void WillDestroyComponent() override;

    PPtr<SpeedTreeWindAsset> GetSpeedTreeWindAsset() const { return m_SpeedTreeWindAsset; }
    void SetSpeedTreeWindAsset(PPtr<SpeedTreeWindAsset> asset) { m_SpeedTreeWindAsset = asset; }

    static void InitializeClass();
    static void CleanupClass();

protected:
    ~Tree() override = default;

private:
    void OnBecameVisible();
    void OnBecameInvisible() { m_VisibleNode.Unlink(); }
    static void UpdateVisibleTrees(CullResults&);

    void ComputeWindProperties();
    /// Moves the wind of the tree on. Returns whether the tree moves.
    bool ComputeSpeedTreeWind(Renderer& renderer, SpeedTreeWindAsset& asset);
    void TickSpeedTreeWind(Renderer& renderer, Tree& source, Renderer& sourceRenderer, SpeedTreeWindAsset& asset);
    void ComputeSimpleWind(Renderer& renderer) const;

    PPtr<SpeedTreeWindAsset> m_SpeedTreeWindAsset;
    ListNode<Tree> m_VisibleNode{this};
    static constexpr double kNever = -1;
    double m_LastWindTime = kNever;
    int32_t m_LastWindFrame = -1; // as the time manager counts those that are rendered
    SpeedTreeLocalWind* m_LocalWind = nullptr;
    SpeedTreeWindTimes m_WindTimes;
};
