#pragma once

#include "Modules/GlobalIllumination/Data/SortedHashSet.h"
#include "Modules/GlobalIllumination/Inputs/MaterialCapture.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Rectf.h"

#include <map>
#include <set>

class HLRTManager;
class RadiosityDataManager;
class Renderer;

/// Brings the solver what the surfaces of its systems look like. Systems whose materials have changed wait until there
/// is time to draw them; what has been drawn waits until there is time to hand it over:
///
///     updates.Schedule(system);
///     if (updates.UpdateScheduledMaterials(8, mapping, *manager))      // once a frame, each for some milliseconds
///         updates.ApplyMaterials(8, *manager);
///
/// Systems are named by their input hashes. Main thread only.
class MaterialUpdates
{
public:
    explicit MaterialUpdates(RadiosityDataManager& data) : m_Data(data) {}

    void Schedule(const Hash128& system);
    /// Schedules those of the terrain's systems that lie in a part of it, which goes from 0 to 1. Returns false if
    /// there are none.
    bool ScheduleTerrain(int32_t terrainID, const Rectf& part, const EnlightenSceneMapping& mapping);
    size_t GetScheduledCount() const { return m_Scheduled.size(); }
    /// Returns whether the solver has all materials.
    bool AreDone() const { return m_Scheduled.empty() && m_Drawn.empty(); }

    /// Returns whether the device may take some frames to give back what it has drawn.
    bool GetIsAsync() const { return m_IsAsync; }
    void SetIsAsync(bool isAsync) { m_IsAsync = isAsync; }

    /// Updates at least one material. Returns false if there is more to do.
    bool UpdateScheduledMaterials(int32_t milliseconds, const EnlightenSceneMapping& mapping,
                                  const HLRTManager& manager);

    /// Makes the renderer glow from now on, whatever its materials say. Returns false if nothing changes.
    bool SetEmissive(const Renderer* renderer, const ColorRGBAf& color, EnlightenSceneMapping& mapping);

    /// Gives at least one material to the solver. Returns false if there was none.
    bool ApplyMaterials(int32_t milliseconds, HLRTManager& manager);

    /// Forgets removed systems, which aren't handed over any more.
    void ForgetRemovedSystems(const HLRTManager& manager);

private:
    using Systems = std::set<Hash128, HashLess>;

    bool DrawAndWait(int32_t milliseconds, const EnlightenSceneMapping& mapping, const HLRTManager& manager);
    bool DrawLater(int32_t milliseconds, const EnlightenSceneMapping& mapping, const HLRTManager& manager);
    bool Continue(const Hash128& system, const EnlightenSceneMapping& mapping, const HLRTManager& manager);
    void ApplyAlbedo(const Hash128& system, HLRTManager& manager);

    RadiosityDataManager& m_Data;
    Systems m_Scheduled;
    std::map<Hash128, MaterialCapture, HashLess> m_Captures; // of scheduled systems
    Systems m_ChangedSince;                                  // of those that are captured
    Systems m_Drawn;
    bool m_IsAsync = true;
};
