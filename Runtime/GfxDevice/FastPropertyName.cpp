#include "Runtime/GfxDevice/AnimatedPropertyName.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/BuiltinShaderParamNames.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/ReadWriteLock.h"

#include <cstring>

namespace
{
constexpr const char* kNoName = "<noninit>";

struct HashName
{
    uint32_t operator()(const char* name) const { return core::HashFnv1a(name); }
};
struct SameName
{
    bool operator()(const char* a, const char* b) const { return a == b || strcmp(a, b) == 0; }
};

/// All names that were ever set. Their copies belong to the map.
struct PropertyNames
{
    ReadWriteLock lock;
    core::hash_map<const char*, uint32_t, HashName, SameName> ids{kMemShader};
    dynamic_array<const char*> names{kMemShader}; // by id, without the engine's own
    core::hash_map<uint32_t, uint32_t> idsByHash{kMemShader};
    core::hash_map<uint32_t, uint32_t> awaitedIds{kMemShader}; // by hash, of names that clips know and nobody has set
};
PropertyNames* s_Names;

/// Set by static constructors, before there was a place for them.
struct PendingName
{
    FastPropertyName* property;
    const char* name;
};
constexpr uint32_t kMaxPendingNames = 500;
PendingName s_PendingNames[kMaxPendingNames];
uint32_t s_PendingNameCount;

/// Returns kNone when the engine has no such parameter.
uint32_t FindBuiltin(const char* name)
{
    uint32_t index;
    if (BuiltinShaderParamNames::FindVector(name, &index))
        return FastPropertyName::kVectorKind | index;
    if (BuiltinShaderParamNames::FindMatrix(name, &index))
        return FastPropertyName::kMatrixKind | index;
    if (BuiltinShaderParamNames::FindTexEnv(name, &index))
        return FastPropertyName::kTexEnvKind | index;
    return FastPropertyName::kNone;
}

uint32_t AddName(const char* name)
{
    const uint32_t builtin = FindBuiltin(name);
    const size_t size = strlen(name) + 1;
    char* copy = static_cast<char*>(AllocateWithLabel(size, 1, kMemShader));
    memcpy(copy, name, size);

    s_Names->lock.WriteLock();
    const auto awaited = s_Names->awaitedIds.find(ComputePropertyNameHash(name));
    const bool isAwaited = builtin == FastPropertyName::kNone && awaited != s_Names->awaitedIds.end();
    const uint32_t id = builtin != FastPropertyName::kNone ? builtin
                        : isAwaited                        ? awaited->second
                                                           : uint32_t(s_Names->names.size());
    const auto [entry, isNew] = s_Names->ids.insert(copy, id);
    const uint32_t result = entry->second;
    if (isAwaited)
    {
        s_Names->names[id] = copy;
        s_Names->awaitedIds.erase(awaited);
    }
    else if (isNew && builtin == FastPropertyName::kNone)
    {
        s_Names->names.push_back(copy);
    }
    s_Names->lock.WriteUnlock();

    if (!isNew) // another thread was quicker
        FreeWithLabel(copy, kMemShader);
    return result;
}

void InitializeFastPropertyNames(void*)
{
    s_Names = NewWithLabel<PropertyNames>(kMemShader);
    AddName(""); // number 0
    for (uint32_t i = 0; i < s_PendingNameCount; ++i)
        s_PendingNames[i].property->SetName(s_PendingNames[i].name);
}

void CleanupFastPropertyNames(void*)
{
    for (const auto& [name, id] : s_Names->ids)
        FreeWithLabel(const_cast<char*>(name), kMemShader);
    DeleteWithLabel(s_Names, kMemShader);
    s_Names = nullptr;
}

InitializeCleanupRecord s_Record(&InitializeFastPropertyNames, &CleanupFastPropertyNames);
} // namespace

void FastPropertyName::SetName(const char* name)
{
    if (!s_Names)
    {
        if (s_PendingNameCount < kMaxPendingNames)
            s_PendingNames[s_PendingNameCount++] = {this, name};
        else
            LogError("Too many shader property names before the engine starts: \"%s\" is lost", name);
        return;
    }
    if (strcmp(name, kNoName) == 0)
    {
        index = kNone;
        return;
    }
    {
        ReadWriteLock::AutoReadLock lock(s_Names->lock);
        const auto entry = s_Names->ids.find(name);
        if (entry != s_Names->ids.end())
        {
            index = entry->second;
            return;
        }
    }
    index = AddName(name);
}

const char* FastPropertyName::GetName() const
{
    if (index == kNone)
        return kNoName;
    if (IsBuiltinVector())
        return BuiltinShaderParamNames::GetVectorName(GetBuiltinIndex());
    if (IsBuiltinMatrix())
        return BuiltinShaderParamNames::GetMatrixName(GetBuiltinIndex());
    if (IsBuiltinTexEnv())
        return BuiltinShaderParamNames::GetTexEnvName(GetBuiltinIndex());
    if (!s_Names)
        return kNoName;
    ReadWriteLock::AutoReadLock lock(s_Names->lock);
    return index < s_Names->names.size() ? s_Names->names[index] : kNoName;
}

uint32_t ComputePropertyNameHash(const char* name)
{
    return CRC32End(CRC32Update(CRC32Begin(), name, strlen(name))) & 0x0FFFFFFF;
}

/// Searches all names that were ever set, which the caller has locked.
static uint32_t FindNameByHash(uint32_t hash)
{
    for (const auto& [name, id] : s_Names->ids)
        if (ComputePropertyNameHash(name) == hash)
            return id;
    return FastPropertyName::kNone;
}

void FastPropertyName::InitFromNameHash(uint32_t hash)
{
    index = kNone;
    if (!s_Names)
        return;
    {
        ReadWriteLock::AutoReadLock lock(s_Names->lock);
        const auto known = s_Names->idsByHash.find(hash);
        if (known != s_Names->idsByHash.end())
        {
            index = known->second;
            return;
        }
        index = FindNameByHash(hash);
    }
    if (index != kNone)
    {
        s_Names->lock.WriteLock();
        s_Names->idsByHash.insert(hash, index);
        s_Names->lock.WriteUnlock();
    }
}

FastPropertyName GetAnimatedPropertyName(uint32_t hash)
{
    FastPropertyName property;
    property.InitFromNameHash(hash);
    if (property.index != FastPropertyName::kNone || !s_Names)
        return property;
    s_Names->lock.WriteLock();
    property.index = FindNameByHash(hash); // another thread may have set it meanwhile
    if (property.index == FastPropertyName::kNone)
    {
        const auto [entry, isNew] = s_Names->awaitedIds.insert(hash, uint32_t(s_Names->names.size()));
        if (isNew)
            s_Names->names.push_back(kNoName);
        property.index = entry->second;
    }
    s_Names->lock.WriteUnlock();
    return property;
}
