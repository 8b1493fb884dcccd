/*
 * Keeps tag and layer names in both directions, number to name and name to number, and sorting
 * layers as an array whose order gives their values. ResetToDefaults enters the built-in names.
 * Reading stored data starts from there and adds the game's names through the same two Register
 * functions. The sorting queries rely on a layer with ID 0 being in the array and on its index
 * being current, so AddMissingDefaultSortingLayer has to follow whatever replaces the array.
 */
#include "Runtime/BaseClasses/TagManager.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <iterator>

namespace
{
// TagToName and LayerToName return references, so the empty result has to outlive the call.
const core::string s_NoName;
constexpr char kUnknownSortingLayer[] = "<unknown layer>";

void LogAlreadyRegistered(const char* what, const core::string& name, int32_t instanceID)
{
    SubmitLogFormat(kLog, instanceID, __FILE__, __LINE__, "%s: %s already registered", what, name.c_str());
}
} // namespace

TagManager& GetTagManager()
{
    // The cast isn't checked: the context must hold a TagManager in this slot before anyone asks.
    return static_cast<TagManager&>(*GetManagerFromContext(kTagManager));
}

TagManager::TagManager(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    ResetToDefaults();
}

void TagManager::ResetToDefaults()
{
    m_TagsByName.clear();
    m_TagNames.clear();
    m_LayersByName.clear();
    std::fill(std::begin(m_LayerNames), std::end(m_LayerNames), core::string());
    m_SortingLayers.clear();
    AddMissingDefaultSortingLayer();

    // Number 4 is left out, and so is layer 3 below, which the game's data may name.
    RegisterDefaultTag(0, "Untagged");
    RegisterDefaultTag(1, "Respawn");
    RegisterDefaultTag(2, "Finish");
    RegisterDefaultTag(3, "EditorOnly");
    RegisterDefaultTag(5, "MainCamera");
    RegisterDefaultTag(6, "Player");
    RegisterDefaultTag(7, "GameController");

    RegisterDefaultBitMask(0, "Default");
    RegisterDefaultBitMask(1, "TransparentFX");
    RegisterDefaultBitMask(2, "Ignore Raycast");
    RegisterDefaultBitMask(4, "Water");
    RegisterDefaultBitMask(5, "UI");
}

void TagManager::RegisterDefaultTag(int32_t tag, const core::string& name)
{
    // A name that is taken keeps its first tag. Several tags may have empty names, so that case
    // isn't logged.
    if (!m_TagsByName.insert(name, tag).second && !name.empty())
        LogAlreadyRegistered("Default GameObject Tag", name, GetInstanceID());
    if (!m_TagNames.insert(tag, name).second)
        LogAlreadyRegistered("Default GameObject Tag for name", name, GetInstanceID());
}

void TagManager::RegisterDefaultBitMask(int32_t layer, const core::string& name)
{
    if (!m_LayersByName.insert(name, layer).second && !name.empty())
        LogAlreadyRegistered("Default GameObject BitMask", name, GetInstanceID());
    // The first name of a layer stays. `layer` is used as an index without a check, so callers
    // must pass 0 to 31.
    if (m_LayerNames[layer].empty())
        m_LayerNames[layer] = name;
    else
        LogAlreadyRegistered("Default GameObject BitMask for name", name, GetInstanceID());
}

// --- Stored form ---

template <class TransferFunction>
void TagManager::SortingLayerEntry::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(name, "name");
    transfer.Transfer(uniqueID, "uniqueID");
    transfer.Align();
}

template <class TransferFunction>
void TagManager::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    // Reading again must not meet the names of the previous read: they would count as already
    // registered and win over the new ones.
    if constexpr (TransferFunction::kIsReading)
        ResetToDefaults();

    dynamic_array<core::string> tags;
    // Only the game's tags are stored. Their place in the array becomes their number on reading:
    // the third entry gets 20002.
    if constexpr (TransferFunction::kIsWriting)
        tags = GetGameTags(transfer.HasFlag(kTransferOfObject));
    transfer.Transfer(tags, "tags");
    if constexpr (TransferFunction::kIsReading)
        for (size_t i = 0; i < tags.size(); ++i)
            RegisterDefaultTag(kFirstGameTag + int32_t(i), tags[i]);

    // Layers 0, 1, 2, 4 and 5 have their names from ResetToDefaults. Registering stored names for
    // them would only log that they are taken.
    const auto isGameLayer = [](int32_t layer) { return layer == 3 || layer >= 6; };
    if (transfer.IsVersionEqual(1)) // a field for each layer
    {
        for (int32_t layer = 8; layer < kLayerCount; ++layer)
        {
            core::string name;
            transfer.Transfer(name, core::Format("User Layer %d", layer).c_str());
            if (transfer.DidReadLastField())
                RegisterDefaultBitMask(layer, name);
        }
    }
    else
    {
        // A copy, so that stored names of built-in layers never reach m_LayerNames. On writing it
        // holds all 32 names.
        dynamic_array<core::string> layers(std::begin(m_LayerNames), std::end(m_LayerNames));
        transfer.Transfer(layers, "layers");
        if constexpr (TransferFunction::kIsReading)
            if (transfer.DidReadLastField())
                for (int32_t layer = 0; layer < std::min(int32_t(layers.size()), kLayerCount); ++layer)
                    if (isGameLayer(layer))
                        RegisterDefaultBitMask(layer, layers[layer]);
    }

    // The stored list replaces the current one. It may lack the default layer or have it at
    // another place, hence the call after it.
    transfer.Transfer(m_SortingLayers, "m_SortingLayers");
    if constexpr (TransferFunction::kIsReading)
        AddMissingDefaultSortingLayer();
}
IMPLEMENT_OBJECT_TRANSFER(TagManager)
REGISTER_NATIVE_CLASS(TagManager, "Core")

dynamic_array<core::string> TagManager::GetGameTags(bool withoutEmpty) const
{
    dynamic_array<int32_t> tags;
    for (const auto& [tag, name] : m_TagNames)
        if (tag >= kFirstGameTag && tag <= kLastGameTag && !(withoutEmpty && name.empty()))
            tags.push_back(tag);
    // The hash map has no useful order, while the stored order decides the numbers.
    std::sort(tags.begin(), tags.end());

    dynamic_array<core::string> names;
    for (const int32_t tag : tags)
        names.push_back(TagToName(tag));
    return names;
}

void TagManager::AddMissingDefaultSortingLayer()
{
    // Added in front, so that the game's layers get values above 0: a stored list A, B becomes
    // Default 0, A 1, B 2. If the list is A, Default, B, nothing is added and the values are -1, 0
    // and 1.
    if (!FindSortingLayer(0u))
        m_SortingLayers.insert(m_SortingLayers.begin(), SortingLayerEntry{"Default", 0});
    // Searched again because inserting may move the array.
    m_DefaultSortingLayerIndex = int32_t(FindSortingLayer(0u) - m_SortingLayers.begin());
}

// --- Tags and layers ---

int32_t TagManager::NameToTag(core::string_ref name) const
{
    const auto found = m_TagsByName.find(name);
    return found != m_TagsByName.end() ? found->second : -1;
}

const core::string& TagManager::TagToName(int32_t tag) const
{
    const auto found = m_TagNames.find(tag);
    return found != m_TagNames.end() ? found->second : s_NoName;
}

int32_t TagManager::NameToLayer(core::string_ref name) const
{
    const auto found = m_LayersByName.find(name);
    return found != m_LayersByName.end() ? found->second : -1;
}

const core::string& TagManager::LayerToName(uint32_t layer) const
{
    // The comparison is unsigned, so a negative number that was converted on the way in is
    // rejected too.
    if (layer < kLayerCount)
        return m_LayerNames[layer];
    LogError("Layer index out of bounds");
    return s_NoName;
}

// --- Sorting layers ---

const TagManager::SortingLayerEntry* TagManager::FindSortingLayer(uint32_t uniqueID) const
{
    // If an ID occurs twice, the first entry in drawing order wins. The pointer leads into
    // m_SortingLayers and lasts until that array changes.
    const SortingLayerEntry* found =
        std::find_if(m_SortingLayers.begin(), m_SortingLayers.end(),
                     [&](const SortingLayerEntry& layer) { return layer.uniqueID == uniqueID; });
    return found != m_SortingLayers.end() ? found : nullptr;
}

const TagManager::SortingLayerEntry* TagManager::FindSortingLayer(core::string_ref name) const
{
    // Without this, an empty name would match a layer that was stored without one.
    if (name.empty())
        return nullptr;
    const SortingLayerEntry* found = std::find_if(m_SortingLayers.begin(), m_SortingLayers.end(),
                                                  [&](const SortingLayerEntry& layer) { return layer.name == name; });
    return found != m_SortingLayers.end() ? found : nullptr;
}

const TagManager::SortingLayerEntry* TagManager::GetSortingLayer(int32_t value) const
{
    // Added in 64 bits, so that a value near the ends of int32_t can't overflow. With the default
    // layer at index 1, value -1 leads to entry 0, and -2 to none.
    const int64_t index = int64_t(value) + m_DefaultSortingLayerIndex;
    return index >= 0 && index < int64_t(m_SortingLayers.size()) ? &m_SortingLayers[index] : nullptr;
}

int32_t TagManager::GetValue(const SortingLayerEntry* layer) const
{
    // Reverses GetSortingLayer: with the default layer at index 1, the entry at index 3 has value
    // 2.
    return layer ? int32_t(layer - m_SortingLayers.begin()) - m_DefaultSortingLayerIndex : 0;
}

uint32_t TagManager::SortingLayerNameToID(core::string_ref name) const
{
    const SortingLayerEntry* layer = FindSortingLayer(name);
    return layer ? layer->uniqueID : 0;
}

core::string TagManager::SortingLayerIDToName(uint32_t uniqueID) const
{
    // The default layer goes by this name here whatever name was stored for it.
    // GetSortingLayerNameFromIndex(0) returns the stored one.
    if (uniqueID == 0)
        return "Default";
    const SortingLayerEntry* layer = FindSortingLayer(uniqueID);
    return layer ? layer->name : kUnknownSortingLayer;
}

int32_t TagManager::GetSortingLayerIndexFromUniqueID(uint32_t uniqueID) const
{
    return GetValue(FindSortingLayer(uniqueID));
}

int32_t TagManager::GetSortingLayerIndexFromName(core::string_ref name) const
{
    return GetValue(FindSortingLayer(name));
}

core::string TagManager::GetSortingLayerNameFromIndex(int32_t value) const
{
    const SortingLayerEntry* layer = GetSortingLayer(value);
    return layer ? layer->name : kUnknownSortingLayer;
}

uint32_t TagManager::GetSortingLayerUniqueIDFromIndex(int32_t value) const
{
    const SortingLayerEntry* layer = GetSortingLayer(value);
    return layer ? layer->uniqueID : 0;
}

bool TagManager::IsSortingLayerUniqueIDValid(uint32_t uniqueID) const
{
    return FindSortingLayer(uniqueID) != nullptr;
}

void TagManager::GetSortingLayerIDs(dynamic_array<uint32_t>& uniqueIDs) const
{
    // What the caller had in the array is dropped, so it can be used again.
    uniqueIDs.clear();
    for (const SortingLayerEntry& layer : m_SortingLayers)
        uniqueIDs.push_back(layer.uniqueID);
}
