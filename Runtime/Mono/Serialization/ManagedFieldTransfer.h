#pragma once

#include "Runtime/Mono/Serialization/ClassCommandSet.h"
#include "Runtime/Mono/Serialization/ManagedReferenceTransferState.h"
#include "Runtime/Mono/Serialization/ManagedTypeRedirection.h"
#include "Runtime/Mono/Serialization/ScriptFieldConversions.h"
#include "Runtime/Serialize/JSONRead.h"
#include "Runtime/Serialize/JSONWrite.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

/// Runs the commands of script classes with one transfer family.
///
/// Values that are stored as they lie in memory are read and written there, others through a conversion.
template <class TransferFunction>
class ManagedFieldTransfer
{
public:
    ManagedFieldTransfer(TransferFunction& transfer, ManagedReferenceTransferState& references)
        : m_Transfer(transfer), m_References(references)
    {
    }

    void TransferFields(const TransferCommandList& commands, const ManagedValueOwner& owner)
    {
        TransferFields(commands.begin(), commands.end(), owner);
    }

private:
    static constexpr bool kIsStreamedRead = std::is_same_v<TransferFunction, StreamedBinaryRead>;
    static constexpr bool kIsStreamedWrite = std::is_same_v<TransferFunction, StreamedBinaryWrite>;
    static constexpr bool kIsSafeRead = std::is_same_v<TransferFunction, SafeBinaryRead>;
    static constexpr bool kIsReading = TransferFunction::kIsReading;
    static constexpr bool kIsRemapping = TransferFunction::kIsRemapping;
    static constexpr bool kIsTypeTree = TransferFunction::kIsTypeTree;
    static constexpr bool kIsJSON = TransferFunction::kIsJSON;
    /// True for families beyond those of the serialization that read fields by name, as JSON does.
    static constexpr bool kIsValueTree = requires { TransferFunction::kIsValueTree; };

    void TransferFields(const TransferCommand* command, const TransferCommand* end, const ManagedValueOwner& owner);
    bool TransferRun(const TransferCommand& first, const ManagedValueOwner& owner);
    void TransferChildren(const TransferCommand& command, const ManagedValueOwner& owner)
    {
        TransferFields(&command + 1, &command + 1 + command.childCount, owner);
    }

    template <class T>
    void TransferValue(const TransferCommand& command, const ManagedValueOwner& owner);
    template <class T>
    void TransferValueArray(const TransferCommand& command, const ManagedValueOwner& owner);
    template <class T>
    void TransferFixedBuffer(const TransferCommand& command, const ManagedValueOwner& owner);
    template <class Conversion>
    void TransferConverted(const TransferCommand& command, const ManagedValueOwner& owner);
    template <class Conversion>
    void TransferConvertedArray(const TransferCommand& command, const ManagedValueOwner& owner);
    void TransferEmbedded(const TransferCommand& command, const ManagedValueOwner& owner);
    void TransferEmbeddedArray(const TransferCommand& command, const ManagedValueOwner& owner);
    void TransferManagedReference(const TransferCommand& command, const ManagedValueOwner& owner);
    void TransferManagedReferenceArray(const TransferCommand& command, const ManagedValueOwner& owner);
    void TransferCallback(const TransferCommand& command, const ManagedValueOwner& owner);

    void ActivateReferences() { m_References.Activate(std::is_same_v<TransferFunction, JSONWrite>); }
    template <class T>
    void TransferNamed(T& value, const TransferCommand& command);
    template <class T>
    void ReadParts(T& value, const char* name);
    template <class T>
    void ReadElementParts(dynamic_array<T>& values, const TransferCommand& command);
    uint32_t ReadCount(const TransferCommand& command);
    void PrepareEmptyArray(ManagedArrayField& array);
    ManagedValueOwner GetEmbeddedOwner(const TransferCommand& command, void* slot);

    // These are for families with other layouts
    bool BeginStoredObject(const char* name, const TransferCommand& command);

    // These are for JSON
    bool BeginJSONField(const TransferCommand& command);
    template <class TransferElement>
    void TransferJSONElements(const TransferCommand& command, ManagedArrayField& array,
                              TransferElement transferElement);

    // These are for type trees
    template <class Describe>
    void DescribeArray(const TransferCommand& command, const char* typeName, const char* elementTypeName,
                       Describe describeElement, uint8_t typeFlags = 0);
    static core::string GetReferenceTypeName(const TransferCommand& command);

    TransferFunction& m_Transfer;
    ManagedReferenceTransferState& m_References;
};

template <class TransferFunction>
void ManagedFieldTransfer<TransferFunction>::TransferFields(const TransferCommand* command, const TransferCommand* end,
                                                            const ManagedValueOwner& owner)
{
    for (; command != end; command += 1 + command->childCount)
    {
        if (command->runLength > 1 && TransferRun(*command, owner))
        {
            command += command->runLength - 1;
            continue;
        }
        switch (command->type)
        {
#define ENGINE_VALUE_CASE(name, scriptClass, Native, metaFlags)                                                        \
    case ScriptFieldType::k##name:                                                                                     \
        TransferValue<Native>(*command, owner);                                                                        \
        break;
#define ENGINE_WRAPPED_CASE(name, scriptClass, Native)                                                                 \
    case ScriptFieldType::k##name:                                                                                     \
        TransferConverted<WrappedValueConversion<Native>>(*command, owner);                                            \
        break;
            SCRIPT_VALUE_TYPES(ENGINE_VALUE_CASE)
            SCRIPT_WRAPPED_TYPES(ENGINE_WRAPPED_CASE)
#undef ENGINE_VALUE_CASE
#undef ENGINE_WRAPPED_CASE
        case ScriptFieldType::kString:
            TransferConverted<StringConversion>(*command, owner);
            break;
        case ScriptFieldType::kObjectReference:
            TransferConverted<ObjectReferenceConversion>(*command, owner);
            break;
        case ScriptFieldType::kLazyLoadReference:
            TransferConverted<LazyLoadReferenceConversion>(*command, owner);
            break;
        case ScriptFieldType::kEmbeddedObject:
            TransferEmbedded(*command, owner);
            break;
        case ScriptFieldType::kManagedReference:
            TransferManagedReference(*command, owner);
            break;
        case ScriptFieldType::kCallback:
            TransferCallback(*command, owner);
            break;
        }
    }
}

/// Transfers several fields at once. Returns false when they have to be transferred one by one.
template <class TransferFunction>
inline bool ManagedFieldTransfer<TransferFunction>::TransferRun(const TransferCommand& first,
                                                                const ManagedValueOwner& owner)
{
    void* values = owner.GetFieldAddress(first.fieldOffset);
    if constexpr (kIsStreamedRead)
        return m_Transfer.GetReader().ReadWithinBlock(values, first.runSize);
    if constexpr (kIsStreamedWrite)
        m_Transfer.GetWriter().Write(values, first.runSize);
    return kIsStreamedWrite;
}

/// Code that looks for engine objects in a living object skips the fields that cannot hold any.
template <class TransferFunction>
const TransferCommandList& SelectCommands(const ClassCommandSet& set, const TransferFunction& transfer)
{
    return TransferFunction::kIsRemapping && !transfer.HasFlag(kTransferOfObject) ? set.references : set.fields;
}

// --- Values that lie in the object ---

template <class TransferFunction>
template <class T>
inline void ManagedFieldTransfer<TransferFunction>::TransferValue(const TransferCommand& command,
                                                                  const ManagedValueOwner& owner)
{
    if (command.form != ScriptFieldForm::kSingle) [[unlikely]]
        return TransferValueArray<T>(command, owner);
    if constexpr (kIsRemapping)
        return;

    T& value = *static_cast<T*>(owner.GetFieldAddress(command.fieldOffset));
    if constexpr (kIsStreamedRead && kIsStoredAsItLies<T>)
        m_Transfer.GetReader().Read(value);
    else if constexpr (kIsStreamedWrite && kIsStoredAsItLies<T>)
        m_Transfer.GetWriter().Write(value);
    else
        TransferNamed(value, command);
    if constexpr (sizeof(T) < 4)
        m_Transfer.Align();
}

template <class TransferFunction>
template <class T>
void ManagedFieldTransfer<TransferFunction>::TransferValueArray(const TransferCommand& command,
                                                                const ManagedValueOwner& owner)
{
    if (command.form == ScriptFieldForm::kFixedBuffer)
    {
        if constexpr (std::is_arithmetic_v<T> && !kIsRemapping)
            TransferFixedBuffer<T>(command, owner);
        return;
    }

    ManagedArrayField array(command, owner);
    if constexpr (kIsRemapping)
    {
        PrepareEmptyArray(array);
        return;
    }
    else if constexpr (kIsStreamedRead)
    {
        array.Resize(ReadCount(command));
        T* elements = array.GetElements<T>();
        if constexpr (kIsStoredAsItLies<T>)
            m_Transfer.GetReader().Read(elements, array.GetCount() * sizeof(T));
        else
            for (uint32_t i = 0; i < array.GetCount(); ++i)
                SerializeTraits<T>::Transfer(elements[i], m_Transfer);
        m_Transfer.Align();
    }
    else if constexpr (kIsStreamedWrite && kIsStoredAsItLies<T>)
    {
        m_Transfer.GetWriter().Write(array.GetCount());
        m_Transfer.GetWriter().Write(array.GetElements<T>(), array.GetCount() * sizeof(T));
        m_Transfer.Align();
    }
    else if constexpr (kIsReading)
    {
        dynamic_array<T> values(kMemTempAlloc);
        TransferNamed(values, command);
        if constexpr (kIsSafeRead && !SerializeTraits<T>::kIsBasic)
            if (!values.empty())
                ReadElementParts(values, command);
        if (m_Transfer.DidReadLastField())
        {
            array.Resize(uint32_t(values.size()));
            memcpy(array.GetElements<T>(), values.data(), values.size() * sizeof(T));
        }
    }
    else
    {
        dynamic_array<T> values;
        values.assign_external(array.GetElements<T>(), array.GetCount());
        TransferNamed(values, command);
    }
    if constexpr (sizeof(T) < 4)
        m_Transfer.Align();
}

/// The value is stored like an array. When the sizes differ, elements that do not fit are dropped, and those that are
/// not stored stay as they are.
template <class TransferFunction>
template <class T>
void ManagedFieldTransfer<TransferFunction>::TransferFixedBuffer(const TransferCommand& command,
                                                                 const ManagedValueOwner& owner)
{
    T* buffer = static_cast<T*>(owner.GetFieldAddress(command.fieldOffset));
    const size_t capacity = command.size / sizeof(T);
    dynamic_array<T> values(kMemTempAlloc);
    if constexpr (!kIsReading)
        values.assign_external(buffer, capacity);
    TransferNamed(values, command);
    if constexpr (kIsReading)
        if (m_Transfer.DidReadLastField())
            memcpy(buffer, values.data(), std::min(values.size(), capacity) * sizeof(T));
    if constexpr (sizeof(T) < 4)
        m_Transfer.Align();
}

/// Structs and sequences are found by their name alone; their parts may have changed.
template <class TransferFunction>
template <class T>
void ManagedFieldTransfer<TransferFunction>::TransferNamed(T& value, const TransferCommand& command)
{
    if constexpr (!kIsSafeRead || SerializeTraits<T>::kIsBasic || std::is_same_v<T, core::string>)
    {
        m_Transfer.Transfer(value, command.fieldName, command.metaFlags);
    }
    else if constexpr (kIsPlainData<T>)
    {
        // Only a value of the same type may be copied as it lies.
        m_Transfer.Transfer(value, command.fieldName, command.metaFlags);
        if (!m_Transfer.DidReadLastField())
            ReadParts(value, command.fieldName);
    }
    else
    {
        m_Transfer.Transfer(value, command.fieldName, command.metaFlags, true);
    }
}

/// Reads a struct that was stored as another one: the parts of the same names and types.
template <class TransferFunction>
template <class T>
void ManagedFieldTransfer<TransferFunction>::ReadParts(T& value, const char* name)
{
    const auto match = m_Transfer.BeginTransfer(name, SerializeTraits<T>::GetTypeString(), true);
    if (match == TransferFunction::kNotFound)
        return;
    if (match != TransferFunction::kOtherType)
        SerializeTraits<T>::Transfer(value, m_Transfer);
    m_Transfer.EndTransfer();
}

/// Does the same with the elements of an array that has been read, if they were stored as other structs.
template <class TransferFunction>
template <class T>
void ManagedFieldTransfer<TransferFunction>::ReadElementParts(dynamic_array<T>& values, const TransferCommand& command)
{
    int32_t count = 0;
    m_Transfer.BeginTransfer(command.fieldName, "vector", true);
    if (m_Transfer.BeginArrayTransfer("Array", "Array", count))
    {
        const auto element = m_Transfer.GetStoredNode().Children().Next();
        if (strcmp(element.Type(), SerializeTraits<T>::GetTypeString()) != 0)
            for (T& value : values)
                ReadParts(value, "data");
        m_Transfer.EndArrayTransfer();
    }
    m_Transfer.EndTransfer();
}

/// Returns 0 for a count that cannot be right: the data ends there.
template <class TransferFunction>
uint32_t ManagedFieldTransfer<TransferFunction>::ReadCount(const TransferCommand& command)
{
    int32_t count;
    m_Transfer.GetReader().Read(count);
    return m_Transfer.GetReader().CheckCount(count, command.storedSize) ? uint32_t(count) : 0;
}

/// Code that rewrites references creates missing arrays.
template <class TransferFunction>
void ManagedFieldTransfer<TransferFunction>::PrepareEmptyArray(ManagedArrayField& array)
{
    if (!array.HasArray() && m_Transfer.IsWritingBack())
        array.Resize(0);
}

// --- Values that are stored in another form ---

template <class TransferFunction>
template <class Conversion>
void ManagedFieldTransfer<TransferFunction>::TransferConverted(const TransferCommand& command,
                                                               const ManagedValueOwner& owner)
{
    using Native = typename Conversion::Native;
    if (command.form == ScriptFieldForm::kArray)
        return TransferConvertedArray<Conversion>(command, owner);
    if constexpr (kIsRemapping && !SerializeTraits<Native>::kMayHoldReferences)
        return;

    void* slot = owner.GetFieldAddress(command.fieldOffset);
    Native value;
    if constexpr (kIsTypeTree && std::is_same_v<Native, StoredObjectReference>)
    {
        m_Transfer.BeginTransfer(command.fieldName, GetReferenceTypeName(command).c_str(), slot, command.metaFlags);
        value.Transfer(m_Transfer);
        m_Transfer.EndTransfer();
        return;
    }
    if constexpr (!kIsReading && !kIsTypeTree)
        Conversion::Load(command, slot, value);
    TransferNamed(value, command);
    if constexpr (kIsReading)
    {
        if (m_Transfer.DidReadLastField())
            Conversion::Store(command, slot, value, m_Transfer.GetFlags());
    }
    else if constexpr (kIsRemapping)
    {
        if (m_Transfer.IsRemappingManagedFields())
            Conversion::Store(command, slot, value, m_Transfer.GetFlags());
    }
}

template <class TransferFunction>
template <class Conversion>
void ManagedFieldTransfer<TransferFunction>::TransferConvertedArray(const TransferCommand& command,
                                                                    const ManagedValueOwner& owner)
{
    using Native = typename Conversion::Native;
    ManagedArrayField array(command, owner);
    if constexpr (kIsTypeTree && std::is_same_v<Native, StoredObjectReference>)
    {
        DescribeArray(command, "vector", GetReferenceTypeName(command).c_str(), [&] { Native().Transfer(m_Transfer); });
    }
    else if constexpr (kIsStreamedRead)
    {
        array.Resize(ReadCount(command));
        for (uint32_t i = 0; i < array.GetCount(); ++i)
        {
            Native value;
            SerializeTraits<Native>::Transfer(value, m_Transfer);
            Conversion::Store(command, array.GetElement(i), value, m_Transfer.GetFlags());
        }
        m_Transfer.Align();
    }
    else
    {
        dynamic_array<Native> values(kMemTempAlloc);
        if constexpr (kIsRemapping)
            PrepareEmptyArray(array);
        if constexpr (!kIsReading && !kIsTypeTree)
        {
            values.resize(array.GetCount());
            for (uint32_t i = 0; i < array.GetCount(); ++i)
                Conversion::Load(command, array.GetElement(i), values[i]);
        }
        TransferNamed(values, command);
        if constexpr (kIsReading)
        {
            if (!m_Transfer.DidReadLastField())
                return;
            array.Resize(uint32_t(values.size()));
        }
        else if constexpr (kIsRemapping)
        {
            if (!m_Transfer.IsRemappingManagedFields())
                return;
        }
        if constexpr (kIsReading || kIsRemapping)
            for (uint32_t i = 0; i < array.GetCount(); ++i)
                Conversion::Store(command, array.GetElement(i), values[i], m_Transfer.GetFlags());
    }
}

template <class TransferFunction>
core::string ManagedFieldTransfer<TransferFunction>::GetReferenceTypeName(const TransferCommand& command)
{
    core::string name("PPtr<$", kMemTempAlloc);
    name += command.className;
    name += '>';
    return name;
}

template <class TransferFunction>
template <class Describe>
void ManagedFieldTransfer<TransferFunction>::DescribeArray(const TransferCommand& command, const char* typeName,
                                                           const char* elementTypeName, Describe describeElement,
                                                           uint8_t typeFlags)
{
    m_Transfer.BeginTransfer(command.fieldName, typeName, nullptr, command.metaFlags);
    m_Transfer.GetCurrent()->m_TypeFlags |= typeFlags;
    m_Transfer.BeginArrayTransfer("Array", "Array", nullptr, kMetaNone);
    m_Transfer.BeginTransfer("data", elementTypeName, nullptr, kMetaNone);
    describeElement();
    m_Transfer.EndTransfer();
    m_Transfer.EndArrayTransfer();
    m_Transfer.EndTransfer();
}

// --- Objects of the game's serializable classes, with their fields ---

template <class TransferFunction>
ManagedValueOwner ManagedFieldTransfer<TransferFunction>::GetEmbeddedOwner(const TransferCommand& command, void* slot)
{
    if (command.isValueType)
        return ManagedValueOwner::Inline(slot);
    // JSON shows what a new object would hold. The field itself stays empty.
    if constexpr (std::is_same_v<TransferFunction, JSONWrite>)
        if (!*static_cast<ScriptingObjectPtr*>(slot))
            return ManagedValueOwner(CreateScriptingObjectConstructed(command.valueClass));
    return ManagedValueOwner(GetOrCreateScriptingObject(slot, command.valueClass));
}

template <class TransferFunction>
void ManagedFieldTransfer<TransferFunction>::TransferEmbedded(const TransferCommand& command,
                                                              const ManagedValueOwner& owner)
{
    if (command.form == ScriptFieldForm::kArray)
        return TransferEmbeddedArray(command, owner);

    void* slot = owner.GetFieldAddress(command.fieldOffset);
    if constexpr (kIsJSON || kIsValueTree)
    {
        if constexpr (kIsValueTree)
            GetEmbeddedOwner(command, slot);
        if (!BeginJSONField(command)) // without this member, JSON leaves an empty field empty
            return;
        TransferChildren(command, GetEmbeddedOwner(command, slot));
        m_Transfer.EndField();
        return;
    }

    const ManagedValueOwner embedded = GetEmbeddedOwner(command, slot);
    if constexpr (kIsSafeRead)
    {
        if (!BeginStoredObject(command.fieldName, command))
            return;
        TransferChildren(command, embedded);
        m_Transfer.EndTransfer();
    }
    else if constexpr (kIsTypeTree)
    {
        m_Transfer.BeginTransfer(command.fieldName, command.className, slot, command.metaFlags);
        TransferChildren(command, embedded);
        m_Transfer.EndTransfer();
    }
    else if constexpr (kIsRemapping)
    {
        m_Transfer.PushMetaFlag(command.metaFlags);
        TransferChildren(command, embedded);
        m_Transfer.PopMetaFlag();
    }
    else
    {
        TransferChildren(command, embedded);
    }
}

template <class TransferFunction>
void ManagedFieldTransfer<TransferFunction>::TransferEmbeddedArray(const TransferCommand& command,
                                                                   const ManagedValueOwner& owner)
{
    // An empty array, too, tells that there is a block of references behind the fields.
    if (command.hasManagedReferences)
        ActivateReferences();

    ManagedArrayField array(command, owner);
    const auto transferElement = [&](uint32_t index)
    { TransferChildren(command, GetEmbeddedOwner(command, array.GetElement(index))); };

    if constexpr (kIsTypeTree)
    {
        DescribeArray(command, command.className, command.className,
                      [&] { TransferChildren(command, ManagedValueOwner(scripting_object_new(command.valueClass))); });
    }
    else if constexpr (kIsSafeRead)
    {
        int32_t count = 0;
        if (!BeginStoredObject(command.fieldName, command))
            return;
        if (m_Transfer.BeginArrayTransfer("Array", "Array", count))
        {
            array.Resize(m_Transfer.CheckElementCount(count));
            for (uint32_t i = 0; i < array.GetCount(); ++i)
            {
                if (!BeginStoredObject("data", command))
                    break;
                transferElement(i);
                m_Transfer.EndTransfer();
            }
            m_Transfer.EndArrayTransfer();
        }
        m_Transfer.EndTransfer();
    }
    else if constexpr (kIsJSON || kIsValueTree)
    {
        TransferJSONElements(command, array, transferElement);
    }
    else
    {
        if constexpr (kIsStreamedRead)
            array.Resize(ReadCount(command));
        else if constexpr (kIsStreamedWrite)
            m_Transfer.GetWriter().Write(array.GetCount());
        else if constexpr (kIsRemapping)
            PrepareEmptyArray(array);
        for (uint32_t i = 0; i < array.GetCount(); ++i)
            transferElement(i);
    }
}

/// False for fields that were stored by reference: they have an id in place of the object.
template <class TransferFunction>
bool ManagedFieldTransfer<TransferFunction>::BeginStoredObject(const char* name, const TransferCommand& command)
{
    const auto match = m_Transfer.BeginTransfer(name, command.className, true);
    if (match == TransferFunction::kOtherType)
        m_Transfer.EndTransfer();
    return match > TransferFunction::kNotFound;
}

template <class TransferFunction>
bool ManagedFieldTransfer<TransferFunction>::BeginJSONField(const TransferCommand& command)
{
    if constexpr (kIsReading)
        return m_Transfer.BeginField(command.fieldName, command.className, command.metaFlags);
    else
        return m_Transfer.BeginField(command.fieldName, command.metaFlags);
}

template <class TransferFunction>
template <class TransferElement>
void ManagedFieldTransfer<TransferFunction>::TransferJSONElements(const TransferCommand& command,
                                                                  ManagedArrayField& array,
                                                                  TransferElement transferElement)
{
    if (!BeginJSONField(command))
        return;
    if constexpr (kIsReading)
    {
        const int64_t size = m_Transfer.GetArraySize();
        if (size >= 0 || kIsValueTree || m_Transfer.IsNull())
            array.Resize(uint32_t(std::max<int64_t>(size, 0)));
        for (int64_t i = 0; i < size; ++i)
        {
            m_Transfer.BeginElement(i, command.className);
            transferElement(uint32_t(i));
            m_Transfer.EndField();
        }
    }
    else
    {
        m_Transfer.BeginArray();
        for (uint32_t i = 0; i < array.GetCount(); ++i)
        {
            m_Transfer.BeginField("data");
            transferElement(i);
            m_Transfer.EndField();
        }
    }
    m_Transfer.EndField();
}

// --- Fields marked [SerializeReference] ---

/// The id of the object, which is all that such a field holds in the file.
struct StoredManagedReference
{
    static const char* GetTypeString() { return "managedReference"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        if constexpr (TransferFunction::kIsTypeTree)
            transfer.GetCurrent()->m_TypeFlags |= kTypeTreeManagedReference;
        transfer.Transfer(id, "rid");
        if constexpr (TransferFunction::kIsReading)
            if (!transfer.DidReadLastField() || (TransferFunction::kIsJSON && id == kNoRefId))
            {
                int32_t oldId = kNoRefId;
                transfer.Transfer(oldId, "id");
                id = oldId;
            }
    }

    RefId id = kNoRefId;
};

struct StoredManagedReferenceElement : StoredManagedReference
{
    static const char* GetTypeString() { return "managedRefArrayItem"; }
};

template <class TransferFunction>
void ManagedFieldTransfer<TransferFunction>::TransferManagedReference(const TransferCommand& command,
                                                                      const ManagedValueOwner& owner)
{
    ActivateReferences();
    if (command.form == ScriptFieldForm::kArray)
        return TransferManagedReferenceArray(command, owner);

    void* slot = owner.GetFieldAddress(command.fieldOffset);
    StoredManagedReference reference;
    if constexpr (TransferFunction::kIsWriting || kIsRemapping)
        reference.id = m_References.AddObject(*static_cast<ScriptingObjectPtr*>(slot));
    if constexpr (kIsTypeTree)
    {
        const core::string typeName = m_Transfer.HasFlag(kTransferNameReferencedTypes)
                                          ? FormatManagedTypeName(GetManagedTypeName(command.valueClass))
                                          : reference.GetTypeString();
        m_Transfer.BeginTransfer(command.fieldName, typeName.c_str(), slot, command.metaFlags);
        reference.Transfer(m_Transfer);
        m_Transfer.EndTransfer();
    }
    else if constexpr (!kIsRemapping)
    {
        m_Transfer.Transfer(reference, command.fieldName, command.metaFlags);
    }
    if constexpr (kIsReading)
        if (reference.id != kNoRefId)
            m_References.AddFixup(reference.id, slot, command.valueClass);
}

template <class TransferFunction>
void ManagedFieldTransfer<TransferFunction>::TransferManagedReferenceArray(const TransferCommand& command,
                                                                           const ManagedValueOwner& owner)
{
    ManagedArrayField array(command, owner);
    if constexpr (kIsTypeTree)
    {
        constexpr uint8_t kHoldsManagedReferences = 8;
        StoredManagedReferenceElement element;
        DescribeArray(
            command, command.className, element.GetTypeString(), [&] { element.Transfer(m_Transfer); },
            kHoldsManagedReferences);
        return;
    }

    dynamic_array<StoredManagedReferenceElement> references(kMemTempAlloc);
    if constexpr (kIsRemapping)
        PrepareEmptyArray(array);
    if constexpr (!kIsReading)
        for (uint32_t i = 0; i < array.GetCount(); ++i)
            references.emplace_back().id =
                m_References.AddObject(*static_cast<ScriptingObjectPtr*>(array.GetElement(i)));

    if constexpr (kIsStreamedRead || kIsStreamedWrite)
        m_Transfer.TransferArray(references); // without padding
    else if constexpr (!kIsRemapping)
        TransferNamed(references, command);

    if constexpr (kIsReading)
    {
        if (!m_Transfer.DidReadLastField())
            return;
        array.Resize(uint32_t(references.size()));
        for (uint32_t i = 0; i < array.GetCount(); ++i)
            if (references[i].id != kNoRefId || kIsStreamedRead) // in streams, every element has an id
                m_References.AddFixup(references[i].id, array.GetElement(i), command.valueClass);
    }
}

// --- OnBeforeSerialize and OnAfterDeserialize ---

template <class TransferFunction>
void ManagedFieldTransfer<TransferFunction>::TransferCallback(const TransferCommand& command,
                                                              const ManagedValueOwner& owner)
{
    constexpr uint64_t kWithoutCallbacks = 0x80;
    if constexpr (kIsReading || kIsRemapping)
    {
        bool isDue = command.isAfterDeserialize && !(m_Transfer.GetFlags() & kWithoutCallbacks);
        if constexpr (kIsRemapping)
            isDue = command.isAfterDeserialize && m_Transfer.IsWritingBack() && !m_Transfer.HasFlag(kTransferOfObject);
        if (isDue && m_References.IsActive())
            m_References.AddCallback(owner, command.method);
        else if (isDue)
            owner.Invoke(command.method);
    }
    if constexpr (TransferFunction::kIsWriting || kIsRemapping)
        if (!command.isAfterDeserialize && !m_References.isWritingBlock && !(m_Transfer.GetFlags() & kWithoutCallbacks))
            owner.Invoke(command.method);
}
