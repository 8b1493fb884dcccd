#pragma once

#include "Runtime/BaseClasses/AssetReference.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/SlotAllocator.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/DrawMeshData.h"

class Material;
class Mesh;
class SharedMaterialData;

/// A material of a batch renderer group as it was when it was registered, or changed last.
struct BRGMaterialRecord final : SharedObject
{
    static constexpr const char* kIDName = "BRGMaterialID";
    explicit BRGMaterialRecord(Material& material);
    ~BRGMaterialRecord() override;

    const SharedMaterialData* const data;
    const int32_t renderQueue; ///< the material's own; -1: the shader's
    const int32_t instanceID;
};

/// The same for a mesh.
struct BRGMeshRecord final : SharedObject
{
    static constexpr const char* kIDName = "BRGMeshID";
    explicit BRGMeshRecord(Mesh& mesh);
    ~BRGMeshRecord() override;

    DrawMeshData data;
    bool hasBuffers;
    const int32_t instanceID;
};

/// Objects that scripts name by small numbers, from 1 on. A number is free again some time after its object was
/// unregistered as often as it was registered, so that draws that are under way find it.
///
/// Records never change: a new one takes the place of the old, which stays as long as draws hold it.
template <class Record, class Resource>
class BatchResources
{
public:
    ~BatchResources();
    BatchResources() { m_Slots.SetReuseDelay(2); }

    /// Gives 0 for null, and when there is no number left.
    uint32_t Register(Resource* resource);
    /// Logs an error for numbers that name nothing.
    void Unregister(uint32_t id);
    /// Returns null, too, when the object has gone.
    const Record* Find(uint32_t id) const;
    Resource* FindObject(uint32_t id) const;

    /// Call it after the object with this instance ID has changed, or gone.
    void Update(int32_t instanceID);
    void UpdateAll();
    /// Call it once a frame: it frees numbers.
    void Flush();

private:
    struct Entry
    {
        const Record* record = nullptr;
        AssetReference resource; // scripts may know only the number
        uint32_t useCount = 0;
    };
    static void Update(Entry& entry);
    Entry* FindEntry(uint32_t id) const { return reinterpret_cast<Entry*>(m_Entries.GetResource(id)); }
    void Free(uint32_t id);

    SlotAllocator m_Slots;
    ResourceIDTable m_Entries;
    core::hash_map<int32_t, uint32_t> m_IDs; // by instance ID; not of those that are being freed
    dynamic_array<uint32_t> m_Unregistered;
};
