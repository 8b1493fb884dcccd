#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/Serialization/ReferenceIDGenerator.h"

/// Names a script object among those that one owner's [SerializeReference] fields refer to.
using RefId = int64_t;
constexpr RefId kNoRefId = -1;
constexpr RefId kNullRefId = -2; ///< of the null reference

/// Keeps the ids of the script objects that the [SerializeReference] fields of one owner refer to, so that they stay
/// the same when the owner is stored and read again. One thread at a time.
class ManagedReferenceRegistry
{
public:
    enum Lifetime
    {
        kAsOwner,     ///< keeps no object alive, and forgets those that the collector takes
        kOneTransfer, ///< for use while the collector is paused
    };

    explicit ManagedReferenceRegistry(Lifetime lifetime = kAsOwner) : m_Lifetime(lifetime) {}
    ManagedReferenceRegistry(const ManagedReferenceRegistry&) = delete;
    ~ManagedReferenceRegistry() { Clear(); }

    /// Returns false, with an error in the log, when the id belongs to another object.
    bool Register(RefId id, ScriptingObjectPtr object);
    /// Gives the object a new id; null always has the same.
    RefId Assign(ScriptingObjectPtr object);
    void Remove(RefId id);
    /// Forgets all other ids. `ids` are in ascending order.
    void KeepOnly(const dynamic_array<RefId>& ids);
    void Clear();

    /// Returns null when there is none.
    ScriptingObjectPtr GetObject(RefId id);
    /// Returns kNoRefId when the object has none.
    RefId GetRefId(ScriptingObjectPtr object);
    /// Returns all ids in ascending order.
    dynamic_array<RefId> GetRefIds();

    ReferenceIDGenerator& GetIDGenerator() { return m_IDGenerator; }

private:
    struct Entry
    {
        RefId id;
        ScriptingObjectPtr object;
        ScriptingGCHandle watch; // weak; none for null, nor when the registry lives for one transfer
    };

    Entry* LowerBound(RefId id);
    Entry* Find(RefId id);
    bool IsAlive(const Entry& entry) const;
    void Erase(Entry* entry);

    Lifetime m_Lifetime;
    ReferenceIDGenerator m_IDGenerator;
    dynamic_array<Entry> m_Entries;                  // by id
    core::hash_map<ScriptingObjectPtr, RefId> m_IDs; // made when an object's id is asked for
    bool m_HasIDs = false;                           // m_IDs is in step with m_Entries
};
