#include "Runtime/BaseClasses/TypeRegistry.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/ReadWriteLock.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace
{
struct ClassWithCallbacks
{
    int32_t persistentTypeID;
    ClassCallbacks callbacks;
};

struct Registry
{
    core::hash_map<int32_t, NativeTypeRecord*> byID;
    core::hash_map<const char*, NativeTypeRecord*> byName;
    dynamic_array<ClassWithCallbacks> callbacks; // sorted by ID

    ReadWriteLock placeholdersLock;
    core::hash_map<int32_t, NativeTypeRecord*> placeholders;

    const NativeTypeRecord* runtimeTypes[kMaximumRuntimeTypes] = {};
    uint32_t runtimeTypeCount = 0;
};

Registry* s_Registry;
TypeAttributeSet* s_AttributeSets;

void CreateRegistry(void*)
{
    s_Registry = NewWithLabel<Registry>(kMemBaseObject);
    Object::InitializeRegistry();
}

void DestroyRegistry(void*)
{
    Object::CleanupRegistry();
    for (const auto& [id, placeholder] : s_Registry->placeholders)
        DeleteWithLabel(placeholder, kMemBaseObject);
    DeleteWithLabel(s_Registry, kMemBaseObject);
    s_Registry = nullptr;
}

InitializeCleanupRecord s_Record(&CreateRegistry, &DestroyRegistry);

/// The classes as a tree, for numbering them.
class ClassTree
{
public:
    explicit ClassTree(const core::hash_map<int32_t, NativeTypeRecord*>& classes)
    {
        m_Nodes.reserve(classes.size());
        m_Places.reserve(classes.size());
        Add(&Object::GetClassType());
        for (const auto& [id, type] : classes)
            if (!type->isStripped)
                Add(type);
    }

    /// Calls `number(type, index, size of its subtree)` for each class, each before its descendants.
    template <class Number>
    void ForEach(Number number)
    {
        uint32_t next = 0;
        for (size_t i = 0; i < m_Nodes.size(); ++i)
            if (!m_Nodes[i].type->base)
                next += Visit(i, next, number);
    }

private:
    struct Node
    {
        const NativeTypeRecord* type;
        dynamic_array<size_t> children; // by name
    };

    size_t Add(const NativeTypeRecord* type)
    {
        if (const auto found = m_Places.find(type); found != m_Places.end())
            return found->second;
        const size_t parent = type->base ? Add(type->base) : 0;
        const size_t place = m_Nodes.size();
        m_Nodes.push_back({type, {}});
        m_Places.insert(type, place);
        if (type->base)
        {
            dynamic_array<size_t>& siblings = m_Nodes[parent].children;
            const auto isBefore = [&](size_t sibling, const char* name)
            { return strcmp(m_Nodes[sibling].type->className, name) < 0; };
            siblings.insert(std::lower_bound(siblings.begin(), siblings.end(), type->className, isBefore), place);
        }
        return place;
    }

    template <class Number>
    uint32_t Visit(size_t place, uint32_t index, Number& number)
    {
        uint32_t size = 1;
        for (size_t i = 0; i < m_Nodes[place].children.size(); ++i)
            size += Visit(m_Nodes[place].children[i], index + size, number);
        number(m_Nodes[place].type, index, size);
        return size;
    }

    dynamic_array<Node> m_Nodes;
    core::hash_map<const NativeTypeRecord*, size_t> m_Places;
};
} // namespace

TypeAttributeSet::TypeAttributeSet(const NativeTypeRecord& kind) : m_Kind(kind), m_Next(s_AttributeSets)
{
    s_AttributeSets = this;
}

void TypeRegistry::RegisterType(const NativeTypeRecord& description, NativeTypeRecord& record,
                                const ClassCallbacks& callbacks)
{
    const int32_t id = description.persistentTypeID;
    if (const NativeTypeRecord* other = FindTypeByPersistentTypeID(id))
    {
        LogEntry entry;
        const core::string message =
            core::Format("ClassID %d (%s) conflicts with that of another class (%s). Please resolve the conflict.", id,
                         description.className, other->className);
        entry.message = message.c_str();
        entry.mode = kError | kDebugBreak | kBit15;
        SubmitLogEntry(entry);
    }

    record = description;
    s_Registry->byID[id] = &record;
    if (!record.isStripped)
        s_Registry->byName[record.className] = &record;

    if (callbacks.initialize || callbacks.postInitialize || callbacks.cleanup)
    {
        dynamic_array<ClassWithCallbacks>& all = s_Registry->callbacks;
        ClassWithCallbacks* place = std::lower_bound(all.begin(), all.end(), id,
                                                     [](const ClassWithCallbacks& entry, int32_t wanted)
                                                     { return entry.persistentTypeID < wanted; });
        if (place != all.end() && place->persistentTypeID == id)
            place->callbacks = callbacks;
        else
            all.insert(place, {id, callbacks});
    }
}

void TypeRegistry::RegisterValueType(int32_t persistentTypeID, NativeTypeRecord& record, const char* name,
                                     const char* nameSpace)
{
    NativeTypeRecord description;
    description.className = name;
    description.nameSpace = nameSpace;
    description.persistentTypeID = persistentTypeID;
    description.instanceSize = 0;
    RegisterType(description, record);
}

void TypeRegistry::AssignRuntimeTypeIndices()
{
    if (s_Registry->byID.size() > kMaximumRuntimeTypes)
    {
        LogError("This build registers %zu native classes; no more than %u are possible.", s_Registry->byID.size(),
                 kMaximumRuntimeTypes);
        abort();
    }

    ClassTree tree(s_Registry->byID);
    tree.ForEach(
        [](const NativeTypeRecord* type, uint32_t index, uint32_t descendantCount)
        {
            NativeTypeRecord& record = const_cast<NativeTypeRecord&>(*type);
            record.runtimeTypeIndex = index;
            record.descendantCount = descendantCount;
            s_Registry->runtimeTypes[index] = type;
            s_Registry->runtimeTypeCount = std::max(s_Registry->runtimeTypeCount, index + 1);

            for (TypeAttributeSet* set = s_AttributeSets; set; set = set->m_Next)
                if (type->FindAttribute(set->m_Kind))
                    set->m_Bits[index / 64] |= uint64_t(1) << (index % 64);
        });
}

const NativeTypeRecord* TypeRegistry::FindTypeByPersistentTypeID(int32_t persistentTypeID)
{
    const auto found = s_Registry->byID.find(persistentTypeID);
    return found != s_Registry->byID.end() ? found->second : nullptr;
}

const NativeTypeRecord* TypeRegistry::FindTypeByName(const char* name, bool ignoreCase)
{
    if (!ignoreCase)
    {
        const auto found = s_Registry->byName.find(name);
        return found != s_Registry->byName.end() ? found->second : nullptr;
    }
    for (const auto& [className, type] : s_Registry->byName)
        if (core::EqualsIgnoringCase(className, name))
            return type;
    return nullptr;
}

void TypeRegistry::FindAllDerivedClasses(const NativeTypeRecord& type, dynamic_array<const NativeTypeRecord*>& derived,
                                         bool onlyNonAbstract)
{
    derived.reserve(derived.size() + type.descendantCount);
    for (uint32_t i = 0; i < type.descendantCount; ++i)
    {
        const NativeTypeRecord* candidate = s_Registry->runtimeTypes[type.runtimeTypeIndex + i];
        if (!onlyNonAbstract || !candidate->isAbstract)
            derived.push_back(candidate);
    }
}

const NativeTypeRecord* TypeRegistry::GetOrCreateUnregisteredType(int32_t persistentTypeID)
{
    {
        ReadWriteLock::AutoReadLock lock(s_Registry->placeholdersLock);
        const auto found = s_Registry->placeholders.find(persistentTypeID);
        if (found != s_Registry->placeholders.end())
            return found->second;
    }
    ReadWriteLock::AutoWriteLock lock(s_Registry->placeholdersLock);
    NativeTypeRecord*& placeholder = s_Registry->placeholders[persistentTypeID];
    if (!placeholder)
    {
        placeholder = NewWithLabel<NativeTypeRecord>(kMemBaseObject);
        placeholder->persistentTypeID = persistentTypeID;
    }
    return placeholder;
}

std::span<const NativeTypeRecord* const> TypeRegistry::GetRuntimeTypes()
{
    return {s_Registry->runtimeTypes, s_Registry->runtimeTypeCount};
}

void TypeRegistry::CallInitializeClass()
{
    for (const ClassWithCallbacks& entry : s_Registry->callbacks)
        if (entry.callbacks.initialize)
            entry.callbacks.initialize();
}

void TypeRegistry::CallPostInitializeClass()
{
    for (const ClassWithCallbacks& entry : s_Registry->callbacks)
        if (entry.callbacks.postInitialize)
            entry.callbacks.postInitialize();
}

void TypeRegistry::CallCleanupClass()
{
    for (size_t i = s_Registry->callbacks.size(); i-- > 0;)
        if (s_Registry->callbacks[i].callbacks.cleanup)
            s_Registry->callbacks[i].callbacks.cleanup();
}
