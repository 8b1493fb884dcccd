/*
 * Carries object references through one transfer. When writing, AddObject gives each object it
 * meets an id and FinishObjects cuts the registry down to those ids; when reading, fixups pile up
 * until ResolveFixups fills the slots, and RunCallbacks comes after that. Activate has to precede
 * the calls that use the registry, as m_Registry is null until then.
 */
#include "Runtime/Mono/Serialization/ManagedReferenceTransferState.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

void ManagedReferenceTransferState::Activate(bool numberObjects)
{
    if (m_Registry)
        return;
    m_CollectorPause.emplace();
    if (!m_OwnersRegistry)
    {
        m_Registry = &m_OwnRegistry.emplace(ManagedReferenceRegistry::kOneTransfer);
    }
    else
    {
        if (!*m_OwnersRegistry)
            *m_OwnersRegistry = std::make_unique<ManagedReferenceRegistry>();
        m_Registry = m_OwnersRegistry->get();
    }
    constexpr uint32_t kFirstNumber = 1000;
    if (numberObjects)
        m_Registry->GetIDGenerator().SetSequential(kFirstNumber);
}

RefId ManagedReferenceTransferState::AddObject(ScriptingObjectPtr object)
{
    // The map entry makes a second meeting return the same id without listing the object twice.
    // Null gets an id but stays out of m_Objects.
    const auto [entry, isNew] = m_IdsOfObjects.try_emplace(object, kNoRefId);
    if (isNew)
    {
        entry->second = m_Registry->GetRefId(object);
        if (entry->second == kNoRefId)
            entry->second = m_Registry->Assign(object);
        if (object)
            m_Objects.push_back(object);
    }
    return entry->second;
}

dynamic_array<RefId> ManagedReferenceTransferState::FinishObjects()
{
    dynamic_array<RefId> ids(kMemTempAlloc);
    for (const auto& [object, id] : m_IdsOfObjects)
        ids.push_back(id);
    std::sort(ids.begin(), ids.end());
    m_Registry->KeepOnly(ids);
    return ids;
}

void ManagedReferenceTransferState::AddNullId(RefId id)
{
    // Once removed, the id would look like a missing entry; this list lets ResolveFixups tell the
    // two apart.
    m_NullIds.push_back(id);
    m_Registry->Remove(id); // it may have stood for an object before
    m_Registry->Register(kNullRefId, nullptr);
}

void ManagedReferenceTransferState::ResolveFixups()
{
    // Sorting puts equal ids side by side, so each is looked up, and reported if missing, once.
    // Fixups for 7, 3, 7 become 3, 7, 7 and leave `ids` as 3, 7: ascending, as KeepOnly requires.
    std::sort(m_Fixups.begin(), m_Fixups.end(), [](const Fixup& a, const Fixup& b) { return a.id < b.id; });
    std::sort(m_NullIds.begin(), m_NullIds.end());

    dynamic_array<RefId> ids(kMemTempAlloc);
    ScriptingObjectPtr object = nullptr;
    for (const Fixup* fixup = m_Fixups.begin(); fixup != m_Fixups.end(); ++fixup)
    {
        if (fixup == m_Fixups.begin() || fixup->id != fixup[-1].id)
        {
            ids.push_back(fixup->id);
            const bool isNull =
                fixup->id == kNullRefId || std::binary_search(m_NullIds.begin(), m_NullIds.end(), fixup->id);
            object = isNull ? nullptr : m_Registry->GetObject(fixup->id);
            if (!object && !isNull)
                SubmitLogFormat(kError | kNoStackTrace, 0, __FILE__, __LINE__,
                                "The serialized array of [SerializeReference] objects is missing entry for Refid %lld",
                                (long long)fixup->id);
        }
        StoreScriptingReferenceOfClass(fixup->slot, object, fixup->slotClass);
    }

    m_Registry->KeepOnly(ids);
    m_Fixups.clear();
    m_NullIds.clear();
}

void ManagedReferenceTransferState::RunCallbacks(ScriptingObjectPtr root)
{
    // Moved out first, so that a callback added during the run cannot disturb the array being
    // walked.
    const dynamic_array<Callback> callbacks = std::move(m_Callbacks);
    m_Callbacks.clear();
    // Callbacks added in the order A, root, B run as B, A, root.
    for (const bool isRootsTurn : {false, true})
        for (size_t i = callbacks.size(); i-- > 0;)
            if ((callbacks[i].owner.GetObject() == root) == isRootsTurn)
                callbacks[i].owner.Invoke(callbacks[i].method);
}
