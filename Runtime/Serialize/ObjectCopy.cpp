/*
 * Turns objects into bytes and back through the binary transfer families, and builds copying on
 * top of that: one object is written to a temporary array, from which the other is read. Gathering
 * a hierarchy uses the reference-remapping family instead, as a mere visitor that follows
 * references from object to object.
 */
#include "Runtime/Serialize/ObjectCopy.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Runtime/Serialize/RunningTypeTree.h"
#include "Runtime/Serialize/StreamedBinaryRead.h"
#include "Runtime/Serialize/StreamedBinaryWrite.h"

void WriteObjectToVector(Object& object, dynamic_array<uint8_t>& data, uint64_t flags)
{
    if (data.owns_memory())
        data.clear();
    else
        data.clear_dealloc();

    MemoryCacheWriter sink(data);
    StreamedBinaryWrite transfer(flags);
    transfer.GetWriter().InitWrite(sink);
    object.VirtualTransferStreamedWrite(transfer);
    if (!transfer.GetWriter().CompleteWriting())
        LogError("Error while writing serialized data.");
}

void ReadObjectFromVector(Object& object, const dynamic_array<uint8_t>& data, uint64_t flags)
{
    MemoryCacheReader source(data.data(), data.size());
    StreamedBinaryRead transfer(flags);
    transfer.GetReader().InitRead(source, 0, data.size());
    object.VirtualTransferStreamedRead(transfer);
    transfer.GetReader().End();
    // A failed read is logged but not returned, so CopySerialized still wakes the object
    // afterwards.
    if (transfer.GetReader().IsOutOfBounds())
        LogError("Error while reading serialized data.");
}

void CopySerialized(Object& source, Object& destination)
{
    // Comparison, writing and reading must share these flags: a field that one side left out would
    // shift those behind it.
    constexpr uint64_t kFlags = kTransferWithoutHierarchy;
    // The same native type isn't enough for objects with script data, whose fields can differ, so
    // their type trees are compared as well.
    if (&source.GetType() != &destination.GetType() ||
        (source.HasScriptData() && !ObjectTypeTreesCompatible(source, destination, kFlags)))
    {
        LogError("Source and Destination Types do not match");
        return;
    }

    dynamic_array<uint8_t> data(kMemTempAlloc);
    WriteObjectToVector(source, data, kFlags);
    ReadObjectFromVector(destination, data, kFlags);
    // The object is checked and woken once its fields are all read, and listeners hear of the
    // change last, when its state is ready to look at.
    destination.CheckConsistency();
    destination.AwakeFromLoad(kAwakeDefault);
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(&destination);
}

namespace
{
/// Walks along the references that hold a hierarchy together, and changes none.
class HierarchyCollector : public InstanceIDRemapper
{
public:
    explicit HierarchyCollector(core::hash_set<int32_t>& instanceIDs) : m_InstanceIDs(instanceIDs) {}

    void Collect(int32_t instanceID)
    {
        // The root takes the same way as what it refers to. If the set already holds it, nothing
        // is visited.
        Remap(instanceID, kMetaHierarchy);
        while (!m_Unvisited.empty())
        {
            Object* object = Object::FindLoaded(m_Unvisited.back());
            // Removed before the visit, because the transfer calls Remap, which pushes onto this
            // same array.
            m_Unvisited.pop_back();
            PPtrRemapTransfer transfer(0, *this, false, true);
            if (object) // else it went away while others were loaded
                object->VirtualTransferRemapPPtrs(transfer);
        }
    }

private:
    int32_t Remap(int32_t instanceID, uint32_t metaFlags) override
    {
        // The insertion comes last, so that a reference outside the hierarchy or without an object
        // stays out of the set. Its result also ends cycles: when a parent and its child refer to
        // each other, the second sight of the parent adds no work.
        if ((metaFlags & kMetaHierarchy) && Object::IDToPointer(instanceID) && m_InstanceIDs.insert(instanceID).second)
            m_Unvisited.push_back(instanceID);
        return instanceID;
    }

    core::hash_set<int32_t>& m_InstanceIDs;
    dynamic_array<int32_t> m_Unvisited{kMemTempAlloc};
};
} // namespace

void CollectHierarchyInstanceIDs(const Object& object, core::hash_set<int32_t>& instanceIDs)
{
    HierarchyCollector(instanceIDs).Collect(object.GetInstanceID());
}
