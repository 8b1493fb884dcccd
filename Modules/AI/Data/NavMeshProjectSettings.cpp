/*
 * Keeps the project's navigation areas and agent types, and looks them up by ID, index or name.
 * m_Settings and m_SettingNames belong together by index, so whatever adds or removes a type has
 * to treat both, and the names may be fewer. Entry 0 is the default agent type with ID 0:
 * MendSettings puts it back if loaded data lacks it, and RemoveSettings refuses to take it away.
 * Methods that change costs or types report the object as changed.
 */
#include "Modules/AI/Data/NavMeshProjectSettings.h"

#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(NavMeshProjectSettings, "AI")

namespace
{
// Where the sequence of IDs starts. CreateSettings steps on before it uses a value, so the first
// new type gets the one after this.
constexpr int32_t kFirstAgentTypeID = int32_t(0xCB1AB31F);

NavMeshBuildSettings MakeDefaultAgentType()
{
    NavMeshBuildSettings settings;
    // The same step height as in Reset; types from CreateSettings keep the 0.4 of the struct.
    settings.agentClimb = 0.75F;
    return settings;
}
} // namespace

template <class TransferFunction>
void NavMeshProjectSettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);

    if constexpr (!TransferFunction::kIsRemapping)
    {
        dynamic_array<NavMeshAreaData> list(kMemTempAlloc);
        list.assign(std::begin(areas), std::end(areas));
        transfer.Transfer(list, "areas");
        // The list may differ in length from the fixed array: with 3 areas in the file the first 3
        // are replaced and the others stay, and surplus ones are ignored.
        if (TransferFunction::kIsReading && transfer.DidReadLastField())
            std::copy_n(list.begin(), std::min<size_t>(list.size(), kNavMeshAreaCount), areas);
        if (areas[0].name == "Default")
            areas[0].name = "Walkable";
        transfer.Transfer(m_LastAgentTypeID, "m_LastAgentTypeID");
    }
    transfer.Transfer(m_Settings, "m_Settings");
    if constexpr (!TransferFunction::kIsRemapping)
    {
        transfer.Transfer(m_SettingNames, "m_SettingNames");
        // Comes after both lists have been transferred, as it looks at the first entry of each.
        MendSettings();
    }
}
IMPLEMENT_OBJECT_TRANSFER(NavMeshProjectSettings)

void NavMeshProjectSettings::MendSettings()
{
    if (m_SettingNames.empty())
        m_SettingNames.emplace_back();
    if (m_SettingNames[0].empty())
        m_SettingNames[0] = "Humanoid";
    // The test for an empty list has to come first, as there is no entry 0 to look at then.
    if (m_Settings.empty() || m_Settings[0].agentTypeID != 0)
        m_Settings.insert(m_Settings.begin(), MakeDefaultAgentType());
}

void NavMeshProjectSettings::Reset()
{
    Super::Reset();
    for (NavMeshAreaData& area : areas)
        area.cost = 1;
    areas[0].name = "Walkable";
    areas[1].name = "Not Walkable";
    areas[2].name = "Jump";
    areas[2].cost = 2;

    m_Settings.resize(1);
    m_Settings[0].agentClimb = 0.75F;
    m_SettingNames.resize(1);
    m_SettingNames[0] = "Humanoid";
    // The sequence starts over, so IDs given out before the reset can come again.
    m_LastAgentTypeID = kFirstAgentTypeID;
}

float NavMeshProjectSettings::GetAreaCost(uint32_t area) const
{
    if (area < kNavMeshAreaCount)
        return areas[area].cost;
    LogError("Index out of bounds");
    return 0;
}

void NavMeshProjectSettings::SetAreaCost(uint32_t area, float cost)
{
    if (area >= kNavMeshAreaCount)
    {
        LogError("Index out of bounds");
        return;
    }
    areas[area].cost = cost;
    // The manager has costs of its own, so a new one must be given to both.
    GetNavMeshManager().SetAreaCost(area, cost);
    ReportObjectChanged(this);
}

void NavMeshProjectSettings::GetAreaCosts(float (&costs)[kNavMeshAreaCount]) const
{
    for (uint32_t i = 0; i < kNavMeshAreaCount; ++i)
        costs[i] = areas[i].cost;
}

int32_t NavMeshProjectSettings::GetAreaFromName(core::string_ref name) const
{
    for (uint32_t i = 0; i < kNavMeshAreaCount; ++i)
        if (areas[i].name == name)
            return i;
    // Tested after the search, so an area that really has this name is found first, without the
    // warning.
    if (name != "Default")
        return -1;
    LogWarning("The area name 'Default' is obsolete, please use 'Walkable' instead.");
    return 0;
}

NavMeshBuildSettings& NavMeshProjectSettings::CreateSettings()
{
    do
    {
        // Unsigned, because the product is meant to wrap around, which would be undefined for
        // signed numbers. The last ID is transferred with the settings, so a new type does not
        // simply get the ID of one just removed. 0 belongs to the default type and, like -1 and
        // IDs in use, is passed over.
        m_LastAgentTypeID = int32_t(uint32_t(m_LastAgentTypeID) * 1664525 + 1013904223);
    } while (m_LastAgentTypeID == 0 || m_LastAgentTypeID == -1 || GetSettingsByID(m_LastAgentTypeID));

    core::string name = "New Agent";
    // Takes the lowest free number: beside "New Agent" and "New Agent 2" the next is "New Agent
    // 1".
    for (int32_t i = 1; contains(m_SettingNames, name); ++i)
        name = core::Format("New Agent %d", i);

    // Data may hold fewer names than types: the name stands beside its type all the same.
    if (m_SettingNames.size() < m_Settings.size())
        m_SettingNames.resize(m_Settings.size());
    m_SettingNames.push_back(name);
    NavMeshBuildSettings& settings = m_Settings.emplace_back();
    settings.agentTypeID = m_LastAgentTypeID;
    ReportObjectChanged(this);
    // Refers into m_Settings, so it must not be kept once types are added or removed.
    return settings;
}

void NavMeshProjectSettings::RemoveSettings(int32_t agentTypeID)
{
    if (agentTypeID == 0)
    {
        LogError("Default Agent type cannot be removed");
        return;
    }
    const NavMeshBuildSettings* settings = GetSettingsByID(agentTypeID);
    if (!settings)
        return;
    // Worked out before erasing, while the pointer still stands for this type; the name at the
    // same index has to go too, if there is one.
    const size_t index = settings - m_Settings.begin();
    m_Settings.erase(settings);
    if (index < m_SettingNames.size())
        m_SettingNames.erase(m_SettingNames.begin() + index);
    ReportObjectChanged(this);
}

const NavMeshBuildSettings* NavMeshProjectSettings::GetSettingsByID(int32_t agentTypeID) const
{
    const auto found =
        std::find_if(m_Settings.begin(), m_Settings.end(),
                     [&](const NavMeshBuildSettings& settings) { return settings.agentTypeID == agentTypeID; });
    // Points into m_Settings, so it holds until the list changes.
    return found != m_Settings.end() ? found : nullptr;
}

const NavMeshBuildSettings* NavMeshProjectSettings::GetSettingsByIndex(int32_t index) const
{
    // As unsigned, a negative index becomes huge and gives null like one past the end.
    return uint32_t(index) < m_Settings.size() ? &m_Settings[index] : nullptr;
}

const core::string* NavMeshProjectSettings::GetSettingsNameFromID(int32_t agentTypeID) const
{
    const NavMeshBuildSettings* settings = GetSettingsByID(agentTypeID);
    const size_t index = settings - m_Settings.begin();
    // Null for an unknown ID, and also for a type that stands beyond the end of a shorter list of
    // names.
    return settings && index < m_SettingNames.size() ? &m_SettingNames[index] : nullptr;
}
