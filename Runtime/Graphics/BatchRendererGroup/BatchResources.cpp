/*
 * Gives objects small numbers, counts their registrations and keeps records of them that draws can
 * hold. Register makes an entry and Update replaces its record; when Unregister brings the count
 * to 0, the number goes to m_Unregistered, and Find still reaches it until Flush frees it. m_IDs
 * leads from instance IDs to the numbers that are still registered.
 */
#include "Runtime/Graphics/BatchRendererGroup/BatchResources.h"

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/SharedMaterialData.h"

BRGMaterialRecord::BRGMaterialRecord(Material& material)
    : SharedObject(kMemRenderer)
    , data(material.AcquireSharedMaterialData())
    , renderQueue(material.GetCustomRenderQueue())
    , instanceID(material.GetInstanceID())
{
}

BRGMaterialRecord::~BRGMaterialRecord()
{
    data->Release();
}

// Members are initialized in the order of their declaration: data has to stay before hasBuffers in
// the struct, because GetDrawData fills it here.
BRGMeshRecord::BRGMeshRecord(Mesh& mesh)
    : SharedObject(kMemRenderer), hasBuffers(mesh.GetDrawData(data)), instanceID(mesh.GetInstanceID())
{
    if (hasBuffers)
        data.AddRef();
}

BRGMeshRecord::~BRGMeshRecord()
{
    if (hasBuffers)
        data.ReleaseSharedMeshData();
}

template <class Record, class Resource>
BatchResources<Record, Resource>::~BatchResources()
{
    // Use counts don't matter any more. Numbers already waiting in the list have left m_IDs, so
    // none is freed twice.
    for (const auto& [instanceID, id] : m_IDs)
        m_Unregistered.push_back(id);
    Flush();
    m_Entries.Clear();
}

template <class Record, class Resource>
uint32_t BatchResources<Record, Resource>::Register(Resource* resource)
{
    if (!resource)
        return 0;
    const int32_t instanceID = resource->GetInstanceID();
    if (const auto known = m_IDs.find(instanceID); known != m_IDs.end())
    {
        ++FindEntry(known->second)->useCount;
        return known->second;
    }
    // Slots count from 0 but numbers from 1, as 0 means failure: slot 0 gives number 1.
    const auto id = uint32_t(m_Slots.Allocate()) + 1;
    if (id > kMaxGfxResourceID)
    {
        m_Slots.Free(int32_t(id) - 1);
        m_Entries.SetResource(id, 0); // which tells the log
        return 0;
    }
    auto* const entry = NewWithLabel<Entry>(
        kMemRenderer, Entry{NewWithLabel<Record>(kMemRenderer, *resource), AssetReference(instanceID), 1});
    m_Entries.SetResource(id, reinterpret_cast<uintptr_t>(entry));
    m_IDs[instanceID] = id;
    return id;
}

template <class Record, class Resource>
void BatchResources<Record, Resource>::Unregister(uint32_t id)
{
    Entry* const entry = FindEntry(id);
    // An entry with count 0 is waiting for Flush; counting it down again would wrap around to
    // 4294967295.
    if (!entry || entry->useCount == 0)
    {
        LogError("Trying to unregister an invalid %s", Record::kIDName);
        return;
    }
    if (--entry->useCount > 0)
        return;
    // The reference supplies the key, so this comes before it is cleared. Registering the object
    // again now gives it a new number.
    m_IDs.erase(entry->resource.GetInstanceID());
    entry->resource = AssetReference();
    m_Unregistered.push_back(id);
}

template <class Record, class Resource>
const Record* BatchResources<Record, Resource>::Find(uint32_t id) const
{
    const Entry* const entry = FindEntry(id);
    return entry ? entry->record : nullptr;
}

template <class Record, class Resource>
Resource* BatchResources<Record, Resource>::FindObject(uint32_t id) const
{
    // Goes by the record, since the entry's own reference is cleared as soon as the object is
    // unregistered.
    const Record* const record = Find(id);
    return record ? static_cast<Resource*>(Object::FindLoaded(record->instanceID)) : nullptr;
}

template <class Record, class Resource>
void BatchResources<Record, Resource>::Update(int32_t instanceID)
{
    if (const auto known = m_IDs.find(instanceID); known != m_IDs.end())
        Update(*FindEntry(known->second));
}

template <class Record, class Resource>
void BatchResources<Record, Resource>::UpdateAll()
{
    for (const auto& [instanceID, id] : m_IDs)
        Update(*FindEntry(id));
}

template <class Record, class Resource>
void BatchResources<Record, Resource>::Update(Entry& entry)
{
    Resource* const resource = PPtr<Resource>(entry.resource.GetInstanceID()); // loaded again if it was only unloaded
    const Record* const record = resource ? NewWithLabel<Record>(kMemRenderer, *resource) : nullptr;
    // The new record is in place before the entry lets go of the old one, which draws may still
    // hold. If the object has gone, the record becomes null and the number stays.
    if (const Record* old = std::exchange(entry.record, record))
        old->Release();
}

template <class Record, class Resource>
void BatchResources<Record, Resource>::Flush()
{
    for (const uint32_t id : m_Unregistered)
        Free(id);
    m_Unregistered.clear();
}

template <class Record, class Resource>
void BatchResources<Record, Resource>::Free(uint32_t id)
{
    Entry* const entry = FindEntry(id);
    if (entry->record)
        entry->record->Release();
    DeleteWithLabel(entry, kMemRenderer);
    m_Entries.SetResource(id, 0);
    // Comes last, when the table no longer points to the deleted entry. The reuse delay holds the
    // number back for a while.
    m_Slots.Free(int32_t(id) - 1);
}

// The definitions are in this file, so another pair of record and resource needs a line here.
template class BatchResources<BRGMaterialRecord, Material>;
template class BatchResources<BRGMeshRecord, Mesh>;
