#pragma once

#include "Modules/AI/Data/NavMeshBuildSettings.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"

constexpr uint32_t kNavMeshAreaCount = 32;

/// A kind of ground, and its cost for agents.
struct NavMeshAreaData
{
    static const char* GetTypeString() { return "NavMeshAreaData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(name, "name");
        transfer.Transfer(cost, "cost");
    }

    core::string name{kMemString};
    float cost = 0;
};

/// What a project says about its navigation: the areas with their costs, and the types of agents.
///
///     const NavMeshBuildSettings* settings = GetNavMeshProjectSettings().GetSettingsByID(agentTypeID);
///
/// Agents of type 0 always exist. The running crowd hears of changed costs. Main thread only.
class NavMeshProjectSettings final : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(NavMeshProjectSettings, GlobalGameManager, 126)
    DECLARE_OBJECT_TRANSFER()

public:
    using GlobalGameManager::GlobalGameManager;

    void Reset() override;

    // For an area that doesn't exist, these log an error, and its cost is 0.
    float GetAreaCost(uint32_t area) const;
    void SetAreaCost(uint32_t area, float cost);
    void GetAreaCosts(float (&costs)[kNavMeshAreaCount]) const;
    /// Finds an area by its name. Returns -1 when there is none.
    int32_t GetAreaFromName(core::string_ref name) const;

    /// Makes a new type of agents, with an ID and a name of its own. The result is valid until the types change again.
    NavMeshBuildSettings& CreateSettings();
    void RemoveSettings(int32_t agentTypeID);

    // These return null when there is no such type.
    const NavMeshBuildSettings* GetSettingsByID(int32_t agentTypeID) const;
    const NavMeshBuildSettings* GetSettingsByIndex(int32_t index) const;
    const core::string* GetSettingsNameFromID(int32_t agentTypeID) const;
    int32_t GetSettingsCount() const { return m_Settings.size(); }

private:
    void MendSettings();

    NavMeshAreaData areas[kNavMeshAreaCount];
    int32_t m_LastAgentTypeID = 0;
    dynamic_array<NavMeshBuildSettings> m_Settings; // the first one is type 0
    dynamic_array<core::string> m_SettingNames;     // in the same order
};

/// The settings. They are there once the global managers are loaded.
inline NavMeshProjectSettings& GetNavMeshProjectSettings()
{
    return *static_cast<NavMeshProjectSettings*>(GetManagerFromContext(kNavMeshProjectSettings));
}
