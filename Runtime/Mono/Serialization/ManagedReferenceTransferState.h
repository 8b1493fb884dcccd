#pragma once

#include "Runtime/Mono/GarbageCollector.h"
#include "Runtime/Mono/Serialization/ManagedFieldAccess.h"
#include "Runtime/Mono/Serialization/ManagedReferenceRegistry.h"

#include <memory>
#include <optional>

/// The objects that [SerializeReference] fields refer to, during one transfer of a script object. Fields store the
/// objects' ids; the objects follow behind the fields, in a block.
///
/// Dormant until the first such field is met. From then on the collector rests, and when reading, OnAfterDeserialize
/// waits until every reference is in its place.
class ManagedReferenceTransferState
{
public:
    /// The owner keeps its ids in the registry. With null, they only last for this transfer.
    explicit ManagedReferenceTransferState(std::unique_ptr<ManagedReferenceRegistry>* ownersRegistry)
        : m_OwnersRegistry(ownersRegistry)
    {
    }
    ManagedReferenceTransferState(const ManagedReferenceTransferState&) = delete;

    bool IsActive() const { return m_Registry != nullptr; }
    /// With `numberObjects`, new ids count up from 1000, so that people can read them.
    void Activate(bool numberObjects);
    ManagedReferenceRegistry& GetRegistry() { return *m_Registry; }

    // --- Writing, and looking for references ---

    /// Objects are collected in the order in which they are met.
    RefId AddObject(ScriptingObjectPtr object);
    const dynamic_array<ScriptingObjectPtr>& GetObjects() const { return m_Objects; }
    /// Gives the collected objects by their ids, with null among them if it was met. The owner forgets the ids of all
    /// others.
    dynamic_array<RefId> FinishObjects();

    // --- Reading ---

    /// The field or element at the address will get the object of this id, if it is of this class or derived from it.
    void AddFixup(RefId id, void* slot, ScriptingClassPtr slotClass) { m_Fixups.push_back({id, slot, slotClass}); }
    /// Old data gives null an id like any other.
    void AddNullId(RefId id);
    void ResolveFixups();

    void AddCallback(const ManagedValueOwner& owner, ScriptingMethodPtr method)
    {
        m_Callbacks.push_back({owner, method});
    }
    /// Runs the callback that was added last first, and the root's own at the end.
    void RunCallbacks(ScriptingObjectPtr root);

    /// A referenced object is of an unknown class: what follows it cannot be read.
    bool hasFailed = false;
    /// OnBeforeSerialize is not called again: it may make new objects each time, which would miss the block.
    bool isWritingBlock = false;

private:
    struct Fixup
    {
        RefId id;
        void* slot;
        ScriptingClassPtr slotClass;
    };
    struct Callback
    {
        ManagedValueOwner owner;
        ScriptingMethodPtr method;
    };

    std::unique_ptr<ManagedReferenceRegistry>* m_OwnersRegistry;
    std::optional<ManagedReferenceRegistry> m_OwnRegistry;
    ManagedReferenceRegistry* m_Registry = nullptr;
    std::optional<GarbageCollectorPause> m_CollectorPause;

    dynamic_array<ScriptingObjectPtr> m_Objects;
    core::hash_map<ScriptingObjectPtr, RefId> m_IdsOfObjects;
    dynamic_array<Fixup> m_Fixups;
    dynamic_array<RefId> m_NullIds;
    dynamic_array<Callback> m_Callbacks;
};
