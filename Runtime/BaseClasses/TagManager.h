#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"

/// The names of a game's tags, layers and sorting layers.
///
/// A game object has one tag, a number, and lies in one of 32 layers. What is drawn lies in a sorting layer: files name
/// it by its unique ID, and drawing sorts by its value, its place relative to the default layer. The game's names come
/// from its data and don't change while it runs.
class TagManager : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(TagManager, GlobalGameManager, 78)
    DECLARE_OBJECT_TRANSFER()

public:
    TagManager(MemLabelId label, ObjectCreationMode mode);

    void Reset() override { ResetToDefaults(); }
    void ResetToDefaults();

    /// Returns -1 when there is no such tag.
    int32_t NameToTag(core::string_ref name) const;
    /// Returns an empty text when there is no such tag.
    const core::string& TagToName(int32_t tag) const;

    /// Returns -1 when there is no such layer.
    int32_t NameToLayer(core::string_ref name) const;
    const core::string& LayerToName(uint32_t layer) const;

    // Sorting layers. What is unknown counts as the default layer: ID 0, value 0.
    uint32_t SortingLayerNameToID(core::string_ref name) const;
    core::string SortingLayerIDToName(uint32_t uniqueID) const;
    int32_t GetSortingLayerIndexFromUniqueID(uint32_t uniqueID) const;
    int32_t GetSortingLayerIndexFromName(core::string_ref name) const;
    core::string GetSortingLayerNameFromIndex(int32_t value) const;
    uint32_t GetSortingLayerUniqueIDFromIndex(int32_t value) const;
    bool IsSortingLayerUniqueIDValid(uint32_t uniqueID) const;
    void GetSortingLayerIDs(dynamic_array<uint32_t>& uniqueIDs) const; ///< in drawing order

    void RegisterDefaultTag(int32_t tag, const core::string& name);
    void RegisterDefaultBitMask(int32_t layer, const core::string& name);

private:
    static constexpr int32_t kLayerCount = 32;
    static constexpr int32_t kFirstGameTag = 20000;
    static constexpr int32_t kLastGameTag = 30000;

    struct SortingLayerEntry
    {
        core::string name;
        uint32_t uniqueID = 0;

        static const char* GetTypeString() { return "SortingLayerEntry"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer);
    };

    dynamic_array<core::string> GetGameTags(bool withoutEmpty) const;
    void AddMissingDefaultSortingLayer();
    const SortingLayerEntry* FindSortingLayer(uint32_t uniqueID) const;
    const SortingLayerEntry* FindSortingLayer(core::string_ref name) const;
    const SortingLayerEntry* GetSortingLayer(int32_t value) const;
    int32_t GetValue(const SortingLayerEntry* layer) const;

    core::hash_map<core::string, int32_t> m_TagsByName;
    core::hash_map<int32_t, core::string> m_TagNames;
    core::hash_map<core::string, int32_t> m_LayersByName;
    core::string m_LayerNames[kLayerCount];
    dynamic_array<SortingLayerEntry> m_SortingLayers; // in drawing order
    int32_t m_DefaultSortingLayerIndex = 0;
};

TagManager& GetTagManager();
