/*
 * Turns a script class into a flat list of transfer commands, one for each stored field or
 * callback. BuildClassCommandSet starts a builder that walks the fields through the scripting
 * interface, appends a command for each field it accepts and goes down into serializable classes
 * and structs held by value. An embedded object's commands directly follow its own, and its
 * childCount tells later passes how many to step over. From the finished list, CopyReferences
 * derives a second, shorter one, and then JoinRuns merges neighbouring plain values in the first.
 * Problems met on the way are gathered for the caller.
 */
#include "Runtime/Mono/Serialization/TransferCommand.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingProxyRegistry.h"
#include "Runtime/Mono/Serialization/ScriptFieldValues.h"

#include <cstring>

namespace
{
/// Embedded objects may hold others, and those again: so deep, and no deeper.
constexpr int kDepthLimit = 10;

enum TypeCode // of ECMA-335
{
    kValueType = 17,
    kClass = 18,
    // Stands for generic classes and generic structs alike, so this code alone does not tell
    // whether a value lies in place.
    kGenericInstance = 21,
    kObject = 28,
    // One-dimensional arrays. Those of higher rank have another code, so they count neither as
    // arrays nor as objects here, and fields of such types get no command.
    kArray = 29,
};

enum FieldAttributes // of ECMA-335
{
    // Access is a number in three bits, not a set of flags. Protected is 4 and public is 6, which
    // share a bit, so the masked value has to be compared as a whole.
    kAccessMask = 0x7,
    kPublic = 0x6,
    // Constants are static too, so this mask also drops them.
    kExcluded = 0x10 | 0x20 | 0x80, // static, readonly, not serialized
};

enum ClassAttributes // of ECMA-335
{
    kInterface = 0x20,
    kAbstract = 0x80,
    kSerializable = 0x2000,
};

TypeCode GetTypeCode(ScriptingClassPtr scriptClass)
{
    return TypeCode(scripting_type_get_type(scripting_class_get_type(scriptClass)));
}

// Arrays are absent on purpose. For an int[][] field the element class is int[], whose code is
// kArray, so AddField finds neither a stored form nor an object and leaves the field out.
bool IsObjectTypeCode(TypeCode code)
{
    return code == kValueType || code == kClass || code == kGenericInstance || code == kObject;
}

// Narrows the value types down to the primitives that C# allows as elements of a fixed buffer.
// Structs such as Vector3 give false.
bool IsNumber(ScriptFieldType type)
{
    switch (type)
    {
    case ScriptFieldType::kInt32:
    case ScriptFieldType::kBoolean:
    case ScriptFieldType::kSingle:
    case ScriptFieldType::kByte:
    case ScriptFieldType::kInt16:
    case ScriptFieldType::kInt64:
    case ScriptFieldType::kChar:
    case ScriptFieldType::kSByte:
    case ScriptFieldType::kUInt16:
    case ScriptFieldType::kUInt32:
    case ScriptFieldType::kUInt64:
    case ScriptFieldType::kDouble:
        return true;
    default:
        return false;
    }
}

// Every type argument makes a class of its own, so there is no single class pointer to compare
// with. The name is the same for all of them; `1 is the number of type arguments.
bool IsLazyLoadReference(ScriptingClassPtr scriptClass)
{
    return GetTypeCode(scriptClass) == kGenericInstance &&
           strcmp(scripting_class_get_name(scriptClass), "LazyLoadReference`1") == 0 &&
           strcmp(scripting_class_get_namespace(scriptClass), "QuarnEngine") == 0;
}

/// The array behind a list is its first field.
ScriptingClassPtr GetListElementClass(ScriptingClassPtr listClass)
{
    // The enumeration starts from null and keeps its place here. The flags are tested besides the
    // offset because a static field's offset does not count from the start of the object, and
    // could match by chance.
    void* iterator = nullptr;
    while (const ScriptingFieldPtr field = scripting_class_get_fields(listClass, &iterator))
        if (scripting_field_get_offset(field) == kScriptingObjectHeaderSize &&
            !(scripting_field_get_flags(field) & kExcluded))
            return scripting_type_get_class_or_element_class(scripting_field_get_type(field));
    // Without an element class, AddField drops the field.
    return nullptr;
}

/// A field on the way, and the one that holds the object it belongs to.
struct FieldBuildInfo
{
    ScriptingFieldPtr field;
    // The class whose own fields are being walked, which may be a base of the object's class.
    ScriptingClassPtr declaringClass;
    ScriptingClassPtr fieldClass;
    // Of the field's type as declared: for an array this is kArray, whatever its elements are.
    TypeCode typeCode;
    // Points into the stack frame of the AddFields call further out, so it is valid only while
    // that call is running. Null for fields of the outermost class.
    const FieldBuildInfo* outer;

    bool Has(ScriptingClassPtr attribute) const { return attribute && scripting_field_has_attribute(field, attribute); }
    bool IsArrayOrList() const { return typeCode == kArray || IsScriptingListClass(fieldClass); }
};

// Gives "Game::Player.health", or "Player.health" for a class without a namespace.
core::string DescribeField(const FieldBuildInfo& info)
{
    const char* nameSpace = scripting_class_get_namespace(info.declaringClass);
    const char* className = scripting_class_get_name(info.declaringClass);
    const char* name = scripting_field_get_name(info.field);
    return *nameSpace ? core::Format("%s::%s.%s", nameSpace, className, name) : core::Format("%s.%s", className, name);
}

// Lives for one BuildClassCommandSet call and appends to the caller's lists. All levels of nesting
// write to the same m_Commands, which is what puts children right behind their parent.
class ClassCommandsBuilder
{
public:
    ClassCommandsBuilder(TransferCommandList& commands, TransferCommandProblems& problems)
        : m_Commands(commands), m_Problems(problems)
    {
    }

    /// `outer` is the field that holds an object of the class.
    void AddClass(ScriptingClassPtr scriptClass, int depth, const FieldBuildInfo* outer)
    {
        // The callbacks enclose the fields, so that scripts prepare their data before it is read
        // and see it complete after it is written. For an embedded object both count among its
        // children.
        AddCallback(scriptClass, m_Core.ISerializationCallbackReceiver_OnBeforeSerialize, false);
        AddFields(scriptClass, depth, outer);
        AddCallback(scriptClass, m_Core.ISerializationCallbackReceiver_OnAfterDeserialize, true);
    }

private:
    void AddFields(ScriptingClassPtr scriptClass, int depth, const FieldBuildInfo* outer);
    void AddCallback(ScriptingClassPtr scriptClass, ScriptingMethodPtr interfaceMethod, bool isAfterDeserialize);
    void AddField(const FieldBuildInfo& info, int depth);
    void AddFixedBuffer(const FieldBuildInfo& info);
    void AddObject(const FieldBuildInfo& info, TransferCommand command, int depth);

    bool IsTransferred(const FieldBuildInfo& info, int depth);
    bool IsExcluded(const FieldBuildInfo& info) const;
    bool IsDelegate(ScriptingClassPtr scriptClass) const
    {
        return scripting_class_is_subclass_of(scriptClass, m_Common.delegate);
    }
    void ReportDepth(const FieldBuildInfo& info);
    static uint32_t GetStoredSize(const TransferCommand* command, const TransferCommand* end);

    ScriptingClassPtr ResolveEnum(ScriptingClassPtr scriptClass, const FieldBuildInfo& info);
    bool FindType(ScriptingClassPtr scriptClass, TransferCommand& command) const;

    const CommonScriptingClasses& m_Common = GetCommonScriptingClasses();
    const CoreScriptingClasses& m_Core = GetCoreScriptingClasses();
    // Null when the game has no immediate-mode GUI.
    const ScriptingClassPtr m_GUIStyle =
        GetScriptingProxyRegistry().Get("::Scripting::QuarnEngine::GUIStyleProxy").scriptClass;
    TransferCommandList& m_Commands;
    TransferCommandProblems& m_Problems;
};

// Base classes come first, down from the topmost one below the engine's own. The recursion calls
// AddFields and not AddClass: otherwise a class that inherits the callback interface would get its
// callbacks once for each base that has it.
void ClassCommandsBuilder::AddFields(ScriptingClassPtr scriptClass, int depth, const FieldBuildInfo* outer)
{
    const ScriptingClassPtr parent = scripting_class_get_parent(scriptClass);
    if (parent && parent != m_Core.MonoBehaviour && parent != m_Core.ScriptableObject && parent != m_Core.Object &&
        !IsScriptingDictionaryClass(parent) && !IsDelegate(parent))
        AddFields(parent, depth, nullptr);

    void* iterator = nullptr;
    while (const ScriptingFieldPtr field = scripting_class_get_fields(scriptClass, &iterator))
    {
        const ScriptingTypePtr type = scripting_field_get_type(field);
        const FieldBuildInfo info = {field, scriptClass, scripting_class_from_type(type),
                                     TypeCode(scripting_type_get_type(type)), outer};
        if (IsTransferred(info, depth))
            AddField(info, depth);
    }
}

// Decides whether a field gets a chance at a command at all; AddField may still find that its type
// cannot be stored.
bool ClassCommandsBuilder::IsTransferred(const FieldBuildInfo& info, int depth)
{
    if (IsExcluded(info))
        return false;
    // The outermost class has depth 0, so fields of these kinds are refused from depth 11 on.
    // Other fields pass: numbers end there, and a struct cannot contain itself by value, so
    // structs come to an end without a limit.
    if (depth > kDepthLimit && (info.typeCode == kClass || info.typeCode == kGenericInstance || info.IsArrayOrList()))
    {
        ReportDepth(info);
        return false;
    }
    return (scripting_field_get_flags(info.field) & kAccessMask) == kPublic || info.Has(m_Core.SerializeField) ||
           info.Has(m_Core.SerializeReference);
}

bool ClassCommandsBuilder::IsExcluded(const FieldBuildInfo& info) const
{
    if ((scripting_field_get_flags(info.field) & kExcluded) || IsScriptingDictionaryClass(info.fieldClass) ||
        IsDelegate(info.fieldClass))
        return true;
    // For an array, fieldClass is the array's class and not that of its elements, so the test
    // above does not see delegates inside it.
    if (info.typeCode == kArray &&
        IsDelegate(scripting_type_get_class_or_element_class(scripting_field_get_type(info.field))))
        return true;
    // By value, a class within itself has no end.
    if (info.typeCode == kClass && scripting_class_is_subclass_of(info.fieldClass, info.declaringClass) &&
        !info.Has(m_Core.SerializeReference) && !scripting_class_is_subclass_of(info.fieldClass, m_Core.Object))
        return true;
    // Only a class held directly within itself is caught above. A Node with a Node[] field, or A
    // in B in A, goes on until the depth limit cuts it off.
    return strchr(scripting_field_get_name(info.field), '.') != nullptr;
}

void ClassCommandsBuilder::ReportDepth(const FieldBuildInfo& info)
{
    // A cycle can reach the limit by many paths. The first one is kept, and the rest cost no
    // formatting.
    if (!m_Problems.depthWarning.empty())
        return;
    core::string hierarchy(kMemTempAlloc);
    // The refused field is listed first, as level 11, and each holder further out counts one less.
    int level = kDepthLimit + 1;
    for (const FieldBuildInfo* each = &info; each; each = each->outer)
        hierarchy += core::Format("%i: %s\n", level--, DescribeField(*each).c_str());
    m_Problems.depthWarning =
        core::Format("Serialization depth limit %i exceeded at '%s'. There may be an object composition cycle in one "
                     "or more of your serialized classes.\n\nSerialization hierarchy:\n%s",
                     kDepthLimit, DescribeField(info).c_str(), hierarchy.c_str());
    m_Problems.classTooDeep = info.declaringClass;
}

void ClassCommandsBuilder::AddField(const FieldBuildInfo& info, int depth)
{
    TransferCommand command = {};
    // Names are kept as pointers and not copied, so the class's metadata must outlive the command.
    command.fieldName = scripting_field_get_name(info.field);
    command.fieldOffset = uint32_t(scripting_field_get_offset(info.field));
    ScriptingClassPtr valueClass = info.fieldClass;
    if (info.IsArrayOrList())
    {
        command.form = ScriptFieldForm::kArray;
        command.isList = info.typeCode != kArray;
        valueClass = command.isList ? GetListElementClass(info.fieldClass)
                                    : scripting_type_get_class_or_element_class(scripting_field_get_type(info.field));
        // No command at all is better than one without an element class, which the calls below
        // need.
        if (!valueClass)
            return;
        command.listClass = command.isList ? info.fieldClass : nullptr;
    }
    else if (info.typeCode == kValueType && info.outer && info.Has(m_Common.fixedBufferAttribute))
    {
        // C# allows fixed buffers in structs alone, and a struct is reached here as an embedded
        // object, hence the test for an outer field.
        AddFixedBuffer(info);
        return;
    }
    command.valueClass = valueClass;
    command.className = scripting_class_get_name(valueClass);
    command.isValueType = scripting_class_is_valuetype(valueClass);
    // For a reference type this is the size of a pointer, not of the object.
    command.size = uint32_t(scripting_class_array_element_size(valueClass));

    // The type comes from the enumeration's number, while valueClass and className still name the
    // enumeration. One based on byte thus becomes kByte with a storedSize of 1.
    if (FindType(ResolveEnum(valueClass, info), command))
        m_Commands.push_back(command);
    else if (IsObjectTypeCode(GetTypeCode(valueClass)))
        AddObject(info, command, depth);
}

void ClassCommandsBuilder::AddFixedBuffer(const FieldBuildInfo& info)
{
    // C# turns a fixed buffer into a nested struct with this one field, which has the type of an
    // element. Its length shows only in the size of the struct.
    const ScriptingFieldPtr element = scripting_class_get_field_from_name(info.fieldClass, "FixedElementField");
    if (!element)
        return;
    TransferCommand command = {};
    command.form = ScriptFieldForm::kFixedBuffer;
    command.fieldName = scripting_field_get_name(info.field);
    command.fieldOffset = uint32_t(scripting_field_get_offset(info.field));
    command.valueClass = scripting_class_from_type(scripting_field_get_type(element));
    // The whole buffer, while FindType sets storedSize for one element: fixed int values[4] gives
    // 16 and 4, hence four elements.
    command.size = uint32_t(scripting_class_array_element_size(info.fieldClass));
    if (!FindType(command.valueClass, command) || !IsNumber(command.type))
        return;
    // Added after FindType, which overwrites the flags, and joined to them so that bool and char
    // keep theirs.
    command.metaFlags |= kMetaUnmanaged;
    m_Commands.push_back(command);
}

/// A field whose type has no stored form of its own.
void ClassCommandsBuilder::AddObject(const FieldBuildInfo& info, TransferCommand command, int depth)
{
    if (info.Has(m_Core.SerializeReference))
    {
        // Structs and generic instances are not stored by reference. A single field passes on its
        // type code alone; for arrays and lists the element class must qualify too.
        const TypeCode code = GetTypeCode(command.valueClass);
        const bool isArray = command.form == ScriptFieldForm::kArray;
        if ((code != kObject && code != kClass) || (isArray && !IsSerializableScriptClass(command.valueClass, true)))
            return;
        command.type = ScriptFieldType::kManagedReference;
        command.storedSize = 8;
        m_Commands.push_back(command);
        return;
    }
    if (!IsSerializableScriptClass(command.valueClass, false))
        return;

    command.type = ScriptFieldType::kEmbeddedObject;
    // An index, not a pointer: AddClass appends to the same list, which may move its commands in
    // memory.
    const size_t index = m_Commands.size();
    m_Commands.push_back(command);
    AddClass(command.valueClass, depth + 1, &info);

    TransferCommand& embedded = m_Commands[index];
    // Everything appended since then belongs to this object, at all levels, so the flat loop below
    // also finds managed references deep inside.
    embedded.childCount = uint32_t(m_Commands.size() - index - 1);
    for (size_t i = index + 1; i < m_Commands.size(); ++i)
        embedded.hasManagedReferences |= m_Commands[i].type == ScriptFieldType::kManagedReference;
    embedded.storedSize = GetStoredSize(&embedded + 1, m_Commands.end());
}

/// The least that the fields take together.
uint32_t ClassCommandsBuilder::GetStoredSize(const TransferCommand* command, const TransferCommand* end)
{
    uint32_t size = 0;
    // Steps over the children of embedded objects, whose size is already in their parent's
    // storedSize. Arrays and fixed buffers count as their four-byte length, since they may be
    // empty. An int, an int[] and a struct of two floats make 4 + 4 + 8 = 16; callbacks add 0.
    for (; command != end; command += 1 + command->childCount)
        size += command->form == ScriptFieldForm::kSingle ? command->storedSize : sizeof(int32_t);
    return size;
}

void ClassCommandsBuilder::AddCallback(ScriptingClassPtr scriptClass, ScriptingMethodPtr interfaceMethod,
                                       bool isAfterDeserialize)
{
    if (!interfaceMethod || !scripting_class_is_subclass_of(scriptClass, m_Core.ISerializationCallbackReceiver))
        return;
    // The interface method has to be resolved to the class's own implementation, and that lookup
    // takes an object. The example serves no other purpose.
    const ScriptingObjectPtr example = scripting_object_new(scriptClass);
    const ScriptingMethodPtr method = example ? scripting_object_get_virtual_method(example, interfaceMethod) : nullptr;
    if (!method)
        return;
    TransferCommand command = {};
    command.type = ScriptFieldType::kCallback;
    command.isAfterDeserialize = isAfterDeserialize;
    command.method = method;
    m_Commands.push_back(command);
}

/// Enumerations are stored as their numbers. Returns null for those that cannot be.
ScriptingClassPtr ClassCommandsBuilder::ResolveEnum(ScriptingClassPtr scriptClass, const FieldBuildInfo& info)
{
    if (!scripting_class_is_enum(scriptClass))
        return scriptClass;
    const ScriptingClassPtr number = scripting_class_from_type(scripting_class_enum_basetype(scriptClass));
    if (number != m_Common.int64 && number != m_Common.uint64)
        return number;
    // Numbers of 64 bits are refused for enumerations, though plain long and ulong fields are
    // stored. The null returned makes FindType fail.
    m_Problems.errors.push_back(core::Format(
        "Unsupported enum type '%s' used for field '%s' in class '%s'", scripting_class_get_name(scriptClass),
        scripting_field_get_name(info.field), scripting_class_get_name(info.declaringClass)));
    return nullptr;
}

/// Returns false when fields of the class have no stored form of their own.
bool ClassCommandsBuilder::FindType(ScriptingClassPtr scriptClass, TransferCommand& command) const
{
    // Entries such as guiStyle may be null, and a null class would match them.
    if (!scriptClass)
        return false;
    const auto found = [&](ScriptFieldType type, uint32_t metaFlags, size_t storedSize)
    {
        command.type = type;
        command.metaFlags = metaFlags;
        command.storedSize = uint32_t(storedSize);
        return true;
    };

    // The type lists in the header spell out common, core and guiStyle, so these locals must keep
    // those names.
    const CommonScriptingClasses& common = m_Common;
    const CoreScriptingClasses& core = m_Core;
    const ScriptingClassPtr guiStyle = m_GUIStyle;
// A run size is given to single values whose size is a multiple of four. An int gets 4; a bool, a
// byte or a short gets none, and so ends a run in JoinRuns.
#define ENGINE_TEST_VALUE(name, expectedClass, Native, metaFlags)                                                      \
    if (scriptClass == expectedClass)                                                                                  \
    {                                                                                                                  \
        if (kIsStoredAsItLies<Native> && sizeof(Native) % 4 == 0 && command.form == ScriptFieldForm::kSingle)          \
            command.runSize = sizeof(Native);                                                                          \
        return found(ScriptFieldType::k##name, metaFlags, sizeof(Native));                                             \
    }
#define ENGINE_TEST_WRAPPED(name, expectedClass, Native)                                                               \
    if (scriptClass == expectedClass)                                                                                  \
        return found(ScriptFieldType::k##name, kMetaNone, 16);
    SCRIPT_VALUE_TYPES(ENGINE_TEST_VALUE)
    SCRIPT_WRAPPED_TYPES(ENGINE_TEST_WRAPPED)
#undef ENGINE_TEST_VALUE
#undef ENGINE_TEST_WRAPPED
    if (scriptClass == common.string)
        return found(ScriptFieldType::kString, kMetaNone, 4);
    // Compared by ancestry, unlike the exact matches above, so that every script class derived
    // from an engine object becomes a reference and is never embedded.
    if (scripting_class_is_subclass_of(scriptClass, core.Object))
        return found(ScriptFieldType::kObjectReference, kMetaNone, 12);
    if (IsLazyLoadReference(scriptClass))
        return found(ScriptFieldType::kLazyLoadReference,
                     command.form == ScriptFieldForm::kSingle ? kMetaUnmanaged : kMetaNone, 12);
    return false;
}

// Callbacks count as well, so an embedded object that has nothing else of interest stays in the
// list for their sake.
bool MayLeadToObjects(const TransferCommand& command)
{
    switch (command.type)
    {
    case ScriptFieldType::kGUIStyle:
    case ScriptFieldType::kObjectReference:
    case ScriptFieldType::kLazyLoadReference:
    case ScriptFieldType::kManagedReference:
    case ScriptFieldType::kCallback:
        return true;
    default:
        return false;
    }
}

/// Leaves out fields that cannot lead to engine objects, and embedded objects of which nothing is left.
void CopyReferences(const TransferCommand* command, const TransferCommand* end, TransferCommandList& result)
{
    for (; command != end; command += 1 + command->childCount)
    {
        if (command->type == ScriptFieldType::kEmbeddedObject)
        {
            // The parent goes in before it is known whether anything follows. If nothing does, it
            // is still the last entry and can be taken off again. A struct of two floats thus
            // leaves no trace.
            const size_t index = result.size();
            result.push_back(*command);
            CopyReferences(command + 1, command + 1 + command->childCount, result);
            result[index].childCount = uint32_t(result.size() - index - 1);
            if (result[index].childCount == 0)
                result.pop_back();
        }
        else if (MayLeadToObjects(*command))
        {
            result.push_back(*command);
        }
    }
}

/// Joins fields that follow each other in the object just as they do in a stream.
void JoinRuns(TransferCommand* command, TransferCommand* end)
{
    // With an int at offset 16 and floats at 20 and 24, the first command ends with runSize 12 and
    // runLength 3. The others keep their own values, so a reader must skip them. An int at 16 and
    // a long at 24 stay apart, since 16 + 4 is not 24.
    for (TransferCommand* run = nullptr; command != end; command += 1 + command->childCount)
    {
        JoinRuns(command + 1, command + 1 + command->childCount);
        if (command->runSize == 0)
        {
            // Embedded objects and callbacks have no run size, so a run never crosses into or out
            // of an object, nor past a callback.
            run = nullptr;
        }
        else if (run && run->fieldOffset + run->runSize == command->fieldOffset && run->runLength < UINT16_MAX)
        {
            run->runSize += command->runSize;
            ++run->runLength;
        }
        else
        {
            run = command;
        }
    }
}
} // namespace

// Appends to the set, so it should be empty. The class itself gets no command: the list starts
// with its callback or first field.
void BuildClassCommandSet(ScriptingClassPtr scriptClass, ClassCommandSet& set, TransferCommandProblems& problems)
{
    ClassCommandsBuilder(set.fields, problems).AddClass(scriptClass, 0, nullptr);
    CopyReferences(set.fields.begin(), set.fields.end(), set.references);
    JoinRuns(set.fields.begin(), set.fields.end());
    set.fields.shrink_to_fit();
    set.references.shrink_to_fit();
}

bool IsSerializableScriptClass(ScriptingClassPtr scriptClass, bool byReference)
{
    const uint32_t flags = scripting_class_get_flags(scriptClass);
    // A field of type object can hold anything, which works by reference but gives no fields to
    // store by value.
    if (GetTypeCode(scriptClass) == kObject)
        return byReference;
    // By reference, being serializable or an interface is enough. By value the class must be
    // serializable and neither interface nor abstract: an abstract one has 0x2080 under the mask,
    // not 0x2000, and fails, though it passes by reference.
    if (byReference ? !(flags & (kSerializable | kInterface))
                    : (flags & (kSerializable | kInterface | kAbstract)) != kSerializable)
        return false;
    const ScriptingImagePtr image = scripting_class_get_image(scriptClass);
    // Core library classes are refused even when marked serializable, which is why a
    // List<List<int>> field is left out. Others must belong to an assembly that the manager knows.
    return image != scripting_get_corlib() && GetMonoManager()->GetAssemblyIndexFromImage(image) != -1;
}
