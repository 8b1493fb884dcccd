#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <map>

/// Numbers the names under which scripts mount archives: see ArchiveMountManager. A number is never given twice. Main
/// thread only.
class ContentNamespaceRegistry
{
public:
    uint64_t GetOrCreate(core::string_ref name);
    void RemoveNamespace(uint64_t id) { m_Names.erase(id); }

    bool IsNamespaceHandleValid(uint64_t id) const { return m_Names.contains(id); }
    core::string GetNamespaceName(uint64_t id) const; ///< empty for a number that is not valid
    dynamic_array<uint64_t> GetAll() const;

private:
    std::map<uint64_t, core::string> m_Names;
    uint64_t m_NextID = 1;
};

ContentNamespaceRegistry& GetContentNamespaceRegistry();
