/*
 * Keeps the numbers and names of content namespaces in one registry, which is shared by all
 * callers of GetContentNamespaceRegistry.
 */
#include "Runtime/Files/ContentNamespaceRegistry.h"

#include "Runtime/Core/LazyStaticObject.h"

static LazyStaticObject<ContentNamespaceRegistry> s_Registry(kMemFile, "Managers", "ContentNamespaceRegistry");

ContentNamespaceRegistry& GetContentNamespaceRegistry()
{
    return s_Registry.Get();
}

uint64_t ContentNamespaceRegistry::GetOrCreate(core::string_ref name)
{
    for (const auto& [id, existing] : m_Namespaces)
        if (existing == name)
            return id;
    m_Namespaces.insert(m_NextID, core::string(name));
    // Returns the number just used and moves on. The counter doesn't go back: if 1 and 2 are given
    // and 1 is removed, its name gets 3 next time.
    return m_NextID++;
}

core::string ContentNamespaceRegistry::GetNamespaceName(uint64_t id) const
{
    const auto found = m_Namespaces.find(id);
    return found != m_Namespaces.end() ? found->second : core::string();
}

dynamic_array<uint64_t> ContentNamespaceRegistry::GetAll() const
{
    dynamic_array<uint64_t> ids;
    for (const auto& [id, name] : m_Namespaces)
        ids.push_back(id);
    return ids;
}
