/*
 * Keeps one table of names by number for the whole program, so that callers can hold a number and
 * look its name up later.
 */
#include "Runtime/Files/Archives/ContentNamespaceRegistry.h"

#include "Runtime/Core/LazyStaticObject.h"

#include <algorithm>

static LazyStaticObject<ContentNamespaceRegistry> s_Registry(kMemFile, "Managers", "ContentNamespaceRegistry");

ContentNamespaceRegistry& GetContentNamespaceRegistry()
{
    return *s_Registry;
}

uint64_t ContentNamespaceRegistry::GetOrCreate(core::string_ref name)
{
    const auto found = std::ranges::find_if(m_Names, [&](const auto& entry) { return entry.second == name; });
    // The counter moves only for a new name; one that was removed and comes back gets a fresh
    // number, not its old one.
    return found != m_Names.end() ? found->first : m_Names.emplace(m_NextID++, name).first->first;
}

core::string ContentNamespaceRegistry::GetNamespaceName(uint64_t id) const
{
    const auto found = m_Names.find(id);
    return found != m_Names.end() ? found->second : core::string();
}

dynamic_array<uint64_t> ContentNamespaceRegistry::GetAll() const
{
    dynamic_array<uint64_t> ids;
    for (const auto& [id, name] : m_Names)
        ids.push_back(id);
    return ids;
}
