/*
 * Moves the objects that a script object stores by reference to and from every kind of stream,
 * with an overload of TransferReferencesBlock for a transfer type that needs its own way, and a
 * template for the rest. Writers first walk the objects to find the full set, then write id, class
 * names and fields for each. Readers find or make an object for each entry, fill it and register
 * it under its id. The ManagedReferenceTransferState carries the registry and the failure flag
 * through all of this. Fixups are resolved last, and only without a failure, because a field may
 * name an object that comes later in the block.
 */
#pragma once

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Serialization/ManagedFieldTransfer.h"
#include "Runtime/Mono/Serialization/ManagedTypeRedirection.h"
#include "Runtime/Serialize/RunningTypeTree.h"
#include "Runtime/Serialize/SerializedFile.h"

// Behind the fields of a script object lies a block with the script objects that they refer to: a version, a count, and
// for each object its id, its class and its own fields. Those refer by ids again, so that every object is there once.

constexpr int32_t kReferencesBlockVersion = 2;

/// The names of a referenced object's class, as they lie in the block. All are empty for null.
struct StoredManagedType : ManagedTypeName
{
    static const char* GetTypeString() { return "ReferencedManagedType"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(className, "class");
        transfer.Transfer(nameSpace, "ns");
        transfer.Transfer(assemblyName, "asm");
    }

    /// Old blocks have neither count nor ids: they number the objects from 0, and end with this.
    bool IsTerminator() const
    {
        // All three names must match, so a real class that happens to be called Terminus is still
        // read as an object.
        return className == "Terminus" && nameSpace == "QuarnEngine.DMAT" && assemblyName == "FAKE_ASM";
    }
};

/// Only type trees need it: the layout of an object's fields depends on its class, and is stored beside the tree.
struct StoredManagedObject
{
    // Adds a node without children to the type tree. CheckStoredObjectLayout looks for that node
    // by its type name, so renaming it would make stored trees fail the check.
    struct Data
    {
        static const char* GetTypeString() { return "ReferencedObjectData"; }
        template <class TransferFunction>
        void Transfer(TransferFunction&)
        {
        }
    };

    static const char* GetTypeString() { return "ReferencedObject"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        // The same order in which the binary writer puts out an entry by hand: id, names, fields.
        // ReferencesBlockReader takes the bytes in this order too, so a change here needs one
        // there.
        transfer.Transfer(id, "rid");
        transfer.Transfer(type, "type");
        transfer.Transfer(data, "data");
    }

    RefId id = kNoRefId;
    StoredManagedType type;
    Data data;
};

// Only the shape is described, so the state has no name and the array stays empty: its element
// type is enough to give the nodes.
inline void TransferReferencesBlock(TypeTreeGenerator& transfer, ManagedReferenceTransferState&)
{
    int32_t version = kReferencesBlockVersion;
    dynamic_array<StoredManagedObject> objects;
    transfer.BeginTransfer("references", "ManagedReferencesRegistry", nullptr, kMetaHidden);
    // Must come between BeginTransfer and EndTransfer, while the current node is still the one of
    // the block.
    transfer.GetCurrent()->m_TypeFlags |= kTypeTreeReferences;
    transfer.Transfer(version, "version");
    transfer.Transfer(objects, "RefIds");
    transfer.EndTransfer();
}

/// Visits the objects, and those that they refer to in turn.
inline void TransferReferencesBlock(PPtrRemapTransfer& transfer, ManagedReferenceTransferState& references)
{
    ManagedFieldTransfer fields(transfer, references);
    transfer.PushMetaFlag(kMetaHidden);
    // The list is asked for its size and indexed anew on each turn, because walking the fields of
    // one object can append others, which may move the storage. An object that refers to a second
    // one thus gets that one visited in a later turn of this same loop.
    for (size_t i = 0; i < references.GetObjects().size(); ++i) // grows as we go
    {
        const ScriptingObjectPtr object = references.GetObjects()[i];
        fields.TransferFields(SelectCommands(GetClassCommandSet(scripting_object_get_class(object)), transfer),
                              ManagedValueOwner(object));
    }
    // Takes back the flag pushed before the loop, so that what the caller transfers next is not
    // hidden as well.
    transfer.PopMetaFlag();
}

/// Gives the ids of all objects that belong into the block. From here on it is being written.
inline dynamic_array<RefId> BeginWritingBlock(uint64_t flags, ManagedReferenceTransferState& references)
{
    // Hands back each instance ID unchanged, so that the walk has no effect on engine references
    // and serves only to reach the script objects.
    struct KeepReferences : InstanceIDRemapper
    {
        int32_t Remap(int32_t instanceID, uint32_t) override { return instanceID; }
    };
    KeepReferences keep;
    PPtrRemapTransfer walk(flags & ~uint64_t(kTransferOfObject), keep, false);
    TransferReferencesBlock(walk, references);
    // Set after the walk, which still adds objects, and before the caller writes the first entry.
    // FinishObjects comes last so that its ids cover everything the walk has found.
    references.isWritingBlock = true;
    return references.FinishObjects();
}

inline void TransferReferencesBlock(StreamedBinaryWrite& transfer, ManagedReferenceTransferState& references)
{
    // The ids are needed before the first byte, because the count stands ahead of the objects and
    // the stream is written in one go.
    const dynamic_array<RefId> ids = BeginWritingBlock(transfer.GetFlags(), references);
    ManagedFieldTransfer fields(transfer, references);
    transfer.GetWriter().Write(kReferencesBlockVersion);
    transfer.GetWriter().Write(uint32_t(ids.size()));
    for (const RefId id : ids)
    {
        StoredManagedType type;
        const ScriptingObjectPtr object = references.GetRegistry().GetObject(id);
        // For a null object the names stay empty and no fields follow. Its entry is 8 bytes of id
        // and three lengths of 4 bytes, 20 in all, which is the least that ReadObjects reckons
        // with.
        if (object)
            static_cast<ManagedTypeName&>(type) = GetManagedTypeName(scripting_object_get_class(object));
        transfer.GetWriter().Write(id);
        type.Transfer(transfer);
        if (object)
            fields.TransferFields(GetClassCommandSet(scripting_object_get_class(object)).fields,
                                  ManagedValueOwner(object));
    }
    // Matched by the Align after the objects in the StreamedBinaryRead overload. Both must stay,
    // or whatever follows the block is read from the wrong place.
    transfer.Align();
}

/// Returns false for a block of a later version.
inline bool CheckReferencesBlockVersion(int32_t version)
{
    // Lower versions pass as well. The callers compare the version again to choose between the
    // numbered objects of old blocks and the counted list.
    if (version <= kReferencesBlockVersion)
        return true;
    LogError("The list of [SerializeReference] objects being deserialized is from a more recent version of Quarn. "
             "This is not supported and objects will be skipped.");
    return false;
}

inline void ReportMissingReferencesBlock()
{
    LogError("The list of [SerializeReference] objects being deserialized has unexpected content, and cannot be fully "
             "loaded.");
}

/// Reports a class such as "List<T>", which has no objects.
inline bool ReportOpenGenericClass(ScriptingClassPtr scriptClass)
{
    // A class with its type arguments filled in, such as List<int>, is inflated and passes. A null
    // class is not reported here, as the caller deals with it as unknown.
    if (!scriptClass || !scripting_class_is_generic(scriptClass) || scripting_class_is_inflated(scriptClass))
        return false;
    LogError("Cannot create an object for class %s that is not yet fully instantiated!",
             scripting_class_get_name(scriptClass));
    return true;
}

/// Gives the object to read into. The one that the owner has under the id is filled again, as long as it is of that
/// class. Returns null when there can be none.
inline ScriptingObjectPtr FindOrCreateReferencedObject(ManagedReferenceTransferState& references, RefId id,
                                                       const StoredManagedType& type)
{
    const auto findOrCreate = [&](ScriptingClassPtr scriptClass) -> ScriptingObjectPtr
    {
        if (!scriptClass)
            return nullptr;
        ManagedReferenceRegistry& registry = references.GetRegistry();
        const ScriptingObjectPtr object = registry.GetObject(id);
        // The class must be the very same one. An object of a derived class is not filled again,
        // because the stored fields belong to exactly the named class.
        if (object && scripting_object_get_class(object) == scriptClass)
            return object;
        // The id is freed before a new object is made, and also when none can be made, so that it
        // no longer leads to an object of another class.
        registry.Remove(id);

        // The generic check stands first because it logs its own error. The null that results then
        // brings the warning below as well, so such a class gives two messages.
        const bool canBeMade = !ReportOpenGenericClass(scriptClass) && !scripting_class_is_abstract(scriptClass) &&
                               !scripting_class_is_interface(scriptClass) &&
                               scriptClass != GetCommonScriptingClasses().string;
        return canBeMade ? CreateScriptingObjectConstructed(scriptClass) : nullptr;
    };
    const ScriptingObjectPtr object = findOrCreate(FindClassWithRedirection(type));
    if (!object)
        SubmitLogFormat(kWarning | kNoStackTrace, 0, __FILE__, __LINE__, "Unknown managed type referenced: %s",
                        FormatManagedTypeName(type).c_str());
    return object;
}

/// Reads the objects from where the reader stands.
template <class TransferFunction>
class ReferencesBlockReader
{
public:
    ReferencesBlockReader(TransferFunction& transfer, ManagedReferenceTransferState& references)
        : m_Transfer(transfer), m_References(references), m_Fields(transfer, references)
    {
    }

    void ReadObjects(int32_t version)
    {
        // Old blocks number by position: with three objects before the terminator, ids 0, 1 and 2
        // are read, and the call for id 3 meets the terminator and returns false.
        if (version < kReferencesBlockVersion)
        {
            for (RefId id = 0; !HasEnded() && ReadObject(id);)
                ++id;
            return;
        }
        // 8 bytes for the id and 4 for the length of each name. The count is checked against this
        // size before the loop, so a count of 100 stands for at least 2000 bytes.
        constexpr uint64_t kSmallestObject = 20; // an id and three empty names
        const int32_t count = ReadNumber<int32_t>();
        if (!m_Transfer.GetReader().CheckCount(count, kSmallestObject))
            return;
        // The result of ReadObject is not needed, since the count says when to stop. A failure
        // inside it shows up in HasEnded, which is asked before the next id is read.
        for (int32_t i = 0; i < count && !HasEnded(); ++i)
            ReadObject(ReadNumber<RefId>());
    }

private:
    template <class T>
    T ReadNumber()
    {
        // Goes straight to the reader, past the conversions of the transfer, and therefore has to
        // swap the bytes itself when the stream has the other byte order.
        T value;
        m_Transfer.GetReader().Read(value);
        return m_Transfer.HasFlag(kTransferSwapBytes) ? SwapBytes(value) : value;
    }

    core::string ReadName()
    {
        core::string name;
        const int32_t length = ReadNumber<int32_t>();
        // The length is checked before the string grows, so that a damaged one cannot ask for a
        // huge allocation. When it is refused, the name stays empty.
        if (m_Transfer.GetReader().CheckCount(length, 1))
        {
            name.resize(length);
            m_Transfer.GetReader().Read(name.data(), length);
        }
        m_Transfer.GetReader().Align();
        return name;
    }

    // Asked before each object. After a failure or a missing layout the reader no longer stands at
    // the start of an entry, and reading on would take field data for names.
    bool HasEnded()
    {
        CachedReader& reader = m_Transfer.GetReader();
        return m_References.hasFailed || m_IsLayoutMissing || reader.IsOutOfBounds() ||
               reader.GetPosition() >= reader.GetWindowEnd();
    }

    /// Returns false at the end of an old block.
    bool ReadObject(RefId id)
    {
        StoredManagedType type;
        type.className = ReadName();
        type.nameSpace = ReadName();
        type.assemblyName = ReadName();
        if (type.IsTerminator())
            return false;

        ManagedReferenceRegistry& registry = m_References.GetRegistry();
        // An entry for null has no field data, so the reader already stands at the next one. The
        // id is still noted, so that fields naming it get null.
        if (type.className.empty())
        {
            m_References.AddNullId(id);
            return true;
        }
        const ScriptingObjectPtr object = FindOrCreateReferencedObject(m_References, id, type);
        if (!object)
        {
            // Without a stored layout nobody knows how long the unknown object is, so the whole
            // block fails. With one, only this object becomes null and reading goes on behind it.
            m_References.hasFailed = !SkipFields(type);
            m_References.AddNullId(id);
            return !m_References.hasFailed;
        }
        // Filled first and registered afterwards. Fields that refer to this id, even from within
        // the object itself, are served by the fixups once all objects are there.
        ReadFields(type, object);
        registry.Register(id, object);
        return true;
    }

    void ReadFields(const StoredManagedType& type, ScriptingObjectPtr object)
    {
        const ScriptingClassPtr scriptClass = scripting_object_get_class(object);
        const TransferCommandList& commands = GetClassCommandSet(scriptClass).fields;
        // This stream has no type trees: the bytes follow the command list of the class exactly,
        // and the reader ends up behind the object by itself.
        if constexpr (std::is_same_v<TransferFunction, StreamedBinaryRead>)
        {
            m_Fields.TransferFields(commands, ManagedValueOwner(object));
        }
        else
        {
            // Here the class may have changed since the data was stored, so the fields are matched
            // against the layout that was stored with the file.
            const TypeTreeIterator layout = FindStoredLayout(type);
            m_IsLayoutMissing = layout.IsNull();
            if (m_IsLayoutMissing)
            {
                LogError("Input stream uses a type without including its layout information (type tree): data stream "
                         "is corrupt!");
                return;
            }
            uint64_t position = m_Transfer.GetReader().GetPosition();
            m_Transfer.BeginStoredType(layout, scripting_class_get_name(scriptClass), position);
            m_Fields.TransferFields(commands, ManagedValueOwner(object));
            m_Transfer.EndTransfer();
            // Moves on by the stored layout and not by the last field that was read, so that
            // fields which the class no longer has are passed over too.
            SkipData(layout, position);
        }
    }

    /// Skips the fields of a class that the game no longer has. Returns false when nothing tells where they end.
    bool SkipFields(const StoredManagedType& type)
    {
        // Only SafeBinaryRead has layouts to look up. For the other binary reader this always
        // returns false, and an unknown class ends the block.
        if constexpr (std::is_same_v<TransferFunction, SafeBinaryRead>)
            if (const TypeTreeIterator layout = FindStoredLayout(type))
            {
                SkipData(layout, m_Transfer.GetReader().GetPosition());
                return true;
            }
        return false;
    }

    // SkipField advances the local position only, so the reader has to be moved there afterwards.
    void SkipData(TypeTreeIterator layout, uint64_t position)
    {
        uint32_t stopNowhere = 0;
        m_Transfer.SkipField(layout, position, stopNowhere);
        m_Transfer.GetReader().SetPosition(position);
    }

    TypeTreeIterator FindStoredLayout(const StoredManagedType& type) const
    {
        // Gives a null iterator when there is no file, when the file does not list the class, or
        // when it lists it without a tree. Callers must test for that.
        const SerializedType* stored = m_Transfer.GetFile() ? m_Transfer.GetFile()->FindReferenceType(type) : nullptr;
        return stored && stored->typeTree ? stored->typeTree->Root() : TypeTreeIterator();
    }

    TransferFunction& m_Transfer;
    ManagedReferenceTransferState& m_References;
    ManagedFieldTransfer<TransferFunction> m_Fields;
    bool m_IsLayoutMissing = false; // so that the next object cannot be found
};

inline void TransferReferencesBlock(StreamedBinaryRead& transfer, ManagedReferenceTransferState& references)
{
    int32_t version;
    transfer.GetReader().Read(version);
    if (!CheckReferencesBlockVersion(version))
        return;
    ReferencesBlockReader(transfer, references).ReadObjects(version);
    transfer.Align();
    // After a failure some ids were never registered, so the fixups are left alone.
    if (!references.hasFailed)
        references.ResolveFixups();
}

inline bool CheckStoredObjectLayout(TypeTreeIterator objects)
{
    // Leads from the list to its array, to an element, and to the data of that element. The
    // objects are read by hand in a fixed order, so a tree of any other shape is refused instead
    // of converted.
    const TypeTreeIterator data = FindTypeTreeNodeByPath(objects, "Array.data.data");
    const char* type = data ? data.Type() : "nothing";
    if (strcmp(type, StoredManagedObject::Data::GetTypeString()) == 0)
        return true;
    LogError("Expecting %s but found %s: auto-conversion and or field reordering is not supported for this type!",
             StoredManagedObject::Data::GetTypeString(), type);
    return false;
}

inline void TransferReferencesBlock(SafeBinaryRead& transfer, ManagedReferenceTransferState& references)
{
    if (!transfer.BeginTransfer("references", "ManagedReferencesRegistry", true))
        return;
    int32_t version = kReferencesBlockVersion;
    // Old blocks have no named list: their objects start right behind the version. With the
    // version at 100 and 4 bytes long, they start at 104. For a current block this is replaced by
    // the position of the list.
    uint64_t position = transfer.GetFieldPosition();
    transfer.Transfer(version, "version");
    if (transfer.DidReadLastField())
        position += sizeof(version);

    if (CheckReferencesBlockVersion(version))
    {
        bool isThere = version < kReferencesBlockVersion;
        if (!isThere && transfer.BeginTransfer("RefIds", "vector", true))
        {
            isThere = CheckStoredObjectLayout(transfer.GetStoredNode());
            position = transfer.GetFieldPosition();
            transfer.EndTransfer();
        }
        if (isThere)
        {
            // ReferencesBlockReader starts wherever the reader stands, so it has to be placed
            // explicitly after the lookups by name.
            transfer.GetReader().SetPosition(position);
            ReferencesBlockReader(transfer, references).ReadObjects(version);
        }
        else
        {
            ReportMissingReferencesBlock();
        }
        if (!references.hasFailed)
            references.ResolveFixups();
    }
    transfer.EndTransfer();
}

// --- JSON: the block is a member "references" ---

inline void TransferReferencesBlock(JSONWrite& transfer, ManagedReferenceTransferState& references)
{
    // As in the binary writer, the walk has to be over before the first entry, since fields
    // written later rely on the ids being settled.
    const dynamic_array<RefId> ids = BeginWritingBlock(transfer.GetFlags(), references);
    ManagedFieldTransfer fields(transfer, references);
    transfer.BeginField("references");
    transfer.Transfer(kReferencesBlockVersion, "version");
    transfer.BeginField("RefIds");
    transfer.BeginArray();
    for (const RefId id : ids)
    {
        StoredManagedType type;
        const ScriptingObjectPtr object = references.GetRegistry().GetObject(id);
        if (object)
            static_cast<ManagedTypeName&>(type) = GetManagedTypeName(scripting_object_get_class(object));
        transfer.BeginField("data");
        transfer.Transfer(id, "rid");
        transfer.Transfer(type, "type");
        // Opened for null objects too, so that each entry has the same three members. The two
        // EndField calls below close this member and then the entry.
        transfer.BeginField("data");
        if (object)
            fields.TransferFields(GetClassCommandSet(scripting_object_get_class(object)).fields,
                                  ManagedValueOwner(object));
        transfer.EndField();
        transfer.EndField();
    }
    transfer.EndField();
    transfer.EndField();
}

/// Reads the object that the present value describes. Returns false at the end of an old block, and after a failure.
template <class TransferFunction>
bool ReadReferencedObject(TransferFunction& transfer, ManagedReferenceTransferState& references, RefId id)
{
    StoredManagedType type;
    transfer.Transfer(type, "type");
    if (type.IsTerminator())
        return false;
    if (type.className.empty())
    {
        references.AddNullId(id);
        return true;
    }
    // Caught before FindOrCreateReferencedObject, where the same class would count as a failure
    // and end the reading for formats other than JSON.
    if (ReportOpenGenericClass(FindClassWithRedirection(type))) // here the next object is found all the same
    {
        references.AddNullId(id);
        return true;
    }
    const ScriptingObjectPtr object = FindOrCreateReferencedObject(references, id, type);
    if (!object)
    {
        references.AddNullId(id);
        // In JSON a missing class costs just its own object and the result is true. In the other
        // formats this stops the callers' loops and keeps the fixups from being resolved.
        references.hasFailed = !TransferFunction::kIsJSON; // saved games outlive classes, and keep all others
        return !references.hasFailed;
    }
    const ScriptingClassPtr scriptClass = scripting_object_get_class(object);
    // An entry without data leaves the object as it was found or constructed, and it is registered
    // all the same.
    if (transfer.BeginField("data", scripting_class_get_name(scriptClass)))
    {
        ManagedFieldTransfer(transfer, references)
            .TransferFields(GetClassCommandSet(scriptClass).fields, ManagedValueOwner(object));
        transfer.EndField();
    }
    references.GetRegistry().Register(id, object);
    return true;
}

/// All families that read fields by name use this.
template <class TransferFunction>
void TransferReferencesBlock(TransferFunction& transfer, ManagedReferenceTransferState& references)
{
    // Overloads that name their transfer type win over this template, so it gets only the types
    // that have none.
    constexpr char kTypeName[] = "ReferencedObject";
    if (!transfer.BeginField("references", "ManagedReferencesRegistry"))
        return;
    int32_t version = kReferencesBlockVersion;
    transfer.Transfer(version, "version");
    const bool isReadable = CheckReferencesBlockVersion(version);
    if (isReadable && version < kReferencesBlockVersion)
    {
        // The members are numbered.
        bool isThere = true;
        for (RefId id = 0; isThere; ++id)
        {
            // Eight hexadecimal digits and the closing zero: id 10 is looked up as "0000000A". The
            // loop ends at the first number that is missing, at the terminator, or after a
            // failure.
            char name[9];
            snprintf(name, sizeof(name), "%08X", unsigned(id));
            if (!transfer.BeginField(name, kTypeName))
                break;
            isThere = ReadReferencedObject(transfer, references, id);
            transfer.EndField();
        }
    }
    else if (isReadable && transfer.BeginField("RefIds", "vector"))
    {
        for (int64_t i = 0; i < transfer.GetArraySize() && !references.hasFailed; ++i)
        {
            // Set anew for each entry, so that one without an id cannot take over that of its
            // predecessor.
            RefId id = kNoRefId;
            transfer.BeginElement(i, kTypeName);
            transfer.Transfer(id, "rid");
            // The result may be dropped, because a failure is also kept in hasFailed, which the
            // loop tests.
            ReadReferencedObject(transfer, references, id);
            transfer.EndField();
        }
        transfer.EndField();
    }
    else if (isReadable)
    {
        ReportMissingReferencesBlock();
    }
    if (isReadable && !references.hasFailed)
        references.ResolveFixups();
    // Reached for a later version as well, so that the field opened above is closed on each path.
    transfer.EndField();
}
