/*
 * Holds pairs of id and object in an array sorted by id, with a reverse map that GetRefId builds
 * on demand. Lookups by id go through Find, which also erases an entry whose object has been
 * collected, so even a getter can change the array and make earlier entry pointers stale.
 * Additions are mirrored in the map while it is current; removals just mark it for rebuilding.
 */
#include "Runtime/Mono/Serialization/ManagedReferenceRegistry.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

ManagedReferenceRegistry::Entry* ManagedReferenceRegistry::LowerBound(RefId id)
{
    return std::lower_bound(m_Entries.begin(), m_Entries.end(), id,
                            [](const Entry& entry, RefId wanted) { return entry.id < wanted; });
}

/// Drops the entry when its object is gone: another one may lie at that address by now.
ManagedReferenceRegistry::Entry* ManagedReferenceRegistry::Find(RefId id)
{
    Entry* entry = LowerBound(id);
    if (entry == m_Entries.end() || entry->id != id)
        return nullptr;
    if (IsAlive(*entry))
        return entry;
    Erase(entry);
    return nullptr;
}

bool ManagedReferenceRegistry::IsAlive(const Entry& entry) const
{
    // A one-transfer registry takes no handles, and null has none, so an unset watch must not
    // count as death there.
    return m_Lifetime == kOneTransfer || !entry.object || entry.watch.HasTarget();
}

void ManagedReferenceRegistry::Erase(Entry* entry)
{
    entry->watch.Release();
    m_Entries.erase(entry);
    m_HasIDs = false;
}

bool ManagedReferenceRegistry::Register(RefId id, ScriptingObjectPtr object)
{
    if (const Entry* entry = Find(id))
    {
        if (entry->object == object)
            return true;
        SubmitLogFormat(kError | kNoStackTrace, 0, __FILE__, __LINE__,
                        "SerializeReference error - RefId %ld is already assigned to a different object", long(id));
        return false;
    }

    Entry entry = {id, object, {}};
    if (object && m_Lifetime == kAsOwner)
        entry.watch.AcquireWeak(object);
    // Searched afresh because Find may have erased a dead entry with this id. With 3 and 9
    // present, 5 goes between them, which keeps the order that LowerBound needs.
    m_Entries.insert(LowerBound(id), entry);
    if (m_HasIDs)
        m_IDs.insert_or_assign(object, id);
    return true;
}

RefId ManagedReferenceRegistry::Assign(ScriptingObjectPtr object)
{
    // Sequential numbers can meet ids already in the registry: with 1000 and 1001 taken, the loop
    // settles on 1002.
    RefId id = kNullRefId;
    if (object)
        do
            id = m_IDGenerator.Next();
        while (Find(id));
    Register(id, object);
    return id;
}

void ManagedReferenceRegistry::Remove(RefId id)
{
    if (Entry* entry = Find(id))
        Erase(entry);
}

void ManagedReferenceRegistry::KeepOnly(const dynamic_array<RefId>& ids)
{
    const auto forget = [&ids](Entry& entry)
    {
        if (std::binary_search(ids.begin(), ids.end(), entry.id))
            return false;
        entry.watch.Release();
        return true;
    };
    if (erase_if(m_Entries, forget) != 0)
        m_HasIDs = false;
}

void ManagedReferenceRegistry::Clear()
{
    KeepOnly({});
}

ScriptingObjectPtr ManagedReferenceRegistry::GetObject(RefId id)
{
    const Entry* entry = Find(id);
    return entry ? entry->object : nullptr;
}

RefId ManagedReferenceRegistry::GetRefId(ScriptingObjectPtr object)
{
    if (!m_HasIDs)
    {
        m_IDs.clear();
        for (const Entry& entry : m_Entries)
            if (IsAlive(entry)) // another object may lie where a dead one did
                m_IDs.insert_or_assign(entry.object, entry.id);
        m_HasIDs = true;
    }
    const auto found = m_IDs.find(object);
    // The map is not told when an object dies. If a new object lies at a mapped address, Find sees
    // the dead watch and erases the entry, and the answer is kNoRefId.
    return found != m_IDs.end() && Find(found->second) ? found->second : kNoRefId;
}

dynamic_array<RefId> ManagedReferenceRegistry::GetRefIds()
{
    dynamic_array<RefId> ids;
    for (const Entry& entry : m_Entries)
        if (IsAlive(entry))
            ids.push_back(entry.id);
    return ids;
}
