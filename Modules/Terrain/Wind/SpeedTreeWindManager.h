#pragma once

#include "Modules/Terrain/Wind/SpeedTreeWind.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Core/MemoryPool.h"
#include "Runtime/Math/AABB.h"

class ShaderPropertySheet;

/// The wind of one tree that a spherical wind zone reaches.
struct SpeedTreeLocalWind
{
    explicit SpeedTreeLocalWind(const SpeedTreeWind& source) : wind(source) {}

    SpeedTreeWind wind;
    AABB bounds = AABB::kZero;
    bool isNeeded = true;
    ListNode<SpeedTreeLocalWind> node{this};
};

/// The properties that a renderer's sheet has.
struct WindPropertyLayout
{
    bool isBillboard = false; ///< three vectors will do
    bool hasHistory = false;  ///< also those of the frame before, for motion vectors

    uint32_t GetVectorCount() const
    {
        return (isBillboard ? 3 : SpeedTreeWindConstants::kCount) * (hasHistory ? 2 : 1);
    }
};

/// Lets the trees of the scene sway: once a frame it moves the wind of each kind that was asked for since. Main thread
/// only.
///
///     if (const SpeedTreeWind* wind = manager.GetLocalWind(bounds, m_LocalWind, asset->m_Wind))
///     {
///         manager.AdvanceWindState(m_Times, *wind, false);
///         SetWindProperties(sheet, {}, *wind, m_Times);
///     }
class SpeedTreeWindManager
{
public:
    SpeedTreeWindManager();

    static SpeedTreeWindManager& Get();

    void Update(double time);
    float GetTime() const { return m_Time; }

    // Called by assets.

    void RegisterWind(SpeedTreeWind& wind);
    void UnregisterWind(SpeedTreeWind& wind);

    /// Finds the wind that moves the tree. Returns null when the tree stands still. The slot is the tree's own, for a
    /// wind that only it feels.
    const SpeedTreeWind* GetLocalWind(const AABB& bounds, SpeedTreeLocalWind*& slot, SpeedTreeWind& shared);
    void ReleaseLocalWind(SpeedTreeLocalWind*& slot);

    /// Moves the clocks of a tree on, once a frame.
    void AdvanceWindState(SpeedTreeWindTimes& times, const SpeedTreeWind& wind, bool hasHistory) const;

private:
    struct SharedWind
    {
        SpeedTreeWind* wind;
        bool isNeeded;
    };

    void UpdateGlobalWind();
    static void SetWind(SpeedTreeWind& wind, const Vector3f& force);

    dynamic_array<SharedWind> m_Winds{kMemTerrain};
    MemoryPool m_Pool;
    IntrusiveList<SpeedTreeLocalWind> m_LocalWinds;
    Vector3f m_GlobalWind = Vector3f::kZero;
    double m_GlobalWindTime = -1;
    double m_Time = 0;
};

/// Makes a sheet that tells shaders to stand still, with all that wind will need.
void InitWindProperties(ShaderPropertySheet& sheet, WindPropertyLayout layout);
bool HasWindProperties(const ShaderPropertySheet& sheet, WindPropertyLayout layout);
void ClearWindProperties(ShaderPropertySheet& sheet, WindPropertyLayout layout);
void SetWindProperties(ShaderPropertySheet& sheet, WindPropertyLayout layout, const SpeedTreeWind& wind,
                       const SpeedTreeWindTimes& times);
bool IsWindEnabled(const ShaderPropertySheet* sheet);
/// Copies the values that a billboard needs from the sheet of a mesh. Vectors that the mesh doesn't have stay as they
/// are.
void CopyWindProperties(ShaderPropertySheet& billboard, WindPropertyLayout layout, const ShaderPropertySheet& mesh);
/// Sets the first clock, which moves all of the tree.
void SetGlobalWindTimes(ShaderPropertySheet& sheet, WindPropertyLayout layout, const SpeedTreeWindTimes& times);
