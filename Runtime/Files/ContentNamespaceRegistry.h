#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"

/// Gives names to the places into which scripts mount archives. A name has one number, which is never used for another;
/// 0 is none. Main thread only.
class ContentNamespaceRegistry
{
public:
    uint64_t GetOrCreate(core::string_ref name);
    void RemoveNamespace(uint64_t id) { m_Namespaces.erase(id); }
    bool IsNamespaceHandleValid(uint64_t id) const { return m_Namespaces.find(id) != m_Namespaces.end(); }
    core::string GetNamespaceName(uint64_t id) const; ///< empty when there is none
    dynamic_array<uint64_t> GetAll() const;

private:
    core::hash_map<uint64_t, core::string> m_Namespaces;
    uint64_t m_NextID = 1;
};

ContentNamespaceRegistry& GetContentNamespaceRegistry();
