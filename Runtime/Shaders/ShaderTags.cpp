/*
 * Gives tag names numbers, and keeps sorted maps from one such number to another. One registry,
 * guarded by a read-write lock, looks names up in lower case and hands out the next free number
 * for a new one. The engine's own names go in first, so that their numbers equal the ShaderTag
 * constants. ShaderTagMap deals in numbers alone, and its lookups and changes rest on one binary
 * search.
 */
#include "Runtime/Shaders/ShaderTags.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

#include <algorithm>

namespace
{
// In the order of ShaderTag, as the index becomes the ID. The assertion checks only how many there
// are: a swapped pair would go unnoticed, and a name repeated in another case would shift the IDs
// of those after it.
constexpr const char* kTagNames[] = {"<invalid>",
                                     "LIGHTMODE",
                                     "SHADOWCASTER",
                                     "SHADOWCOLLECTOR",
                                     "Vertex",
                                     "VertexLM",
                                     "VertexLMRGBM",
                                     "true",
                                     "QUEUE",
                                     "REQUIREOPTIONS",
                                     "FORCENOSHADOWCASTING",
                                     "IGNOREPROJECTOR",
                                     "SHADOWSUPPORT",
                                     "PASSFLAGS",
                                     "RenderType",
                                     "DisableBatching",
                                     "LodFading",
                                     "RenderPipeline",
                                     "ALWAYS",
                                     "FORWARDBASE",
                                     "FORWARDADD",
                                     "PREPASSBASE",
                                     "PREPASSFINAL",
                                     "DEFERRED",
                                     "META",
                                     "MOTIONVECTORS",
                                     "NEVEREXECUTED",
                                     "SRPDEFAULTUNLIT",
                                     "GRABPASS"};
static_assert(std::size(kTagNames) == kShaderTagCount);

/// Every name that was ever asked for.
class TagRegistry
{
public:
    explicit TagRegistry(MemLabelId label) : m_IDs(label), m_Names(label)
    {
        for (const char* name : kTagNames)
            FindOrAdd(name);
    }

    int32_t FindOrAdd(core::string_ref name)
    {
        const core::string key = core::ToLower(name);
        {
            const ReadWriteSpinLock::AutoReadLock lock(m_Lock);
            if (const auto found = m_IDs.find(key); found != m_IDs.end())
                return found->second;
        }
        const ReadWriteSpinLock::AutoWriteLock lock(m_Lock);
        // Another thread may have added the name between the two locks; its entry is then returned
        // and no ID is used up. The number of names so far is the next ID: 29 for the first name
        // beyond the table.
        const auto [entry, isNew] = m_IDs.insert(key, int32_t(m_Names.size()));
        if (isNew)
            m_Names.emplace_back(name, m_Names.get_label());
        return entry->second;
    }

    core::string GetName(int32_t id)
    {
        const ReadWriteSpinLock::AutoReadLock lock(m_Lock);
        // A negative ID becomes a huge size_t and so counts as unknown. The name is returned as a
        // copy, because m_Names may grow once the lock is gone.
        return size_t(id) < m_Names.size() ? m_Names[id] : core::string("<unknown tag>");
    }

private:
    ReadWriteSpinLock m_Lock;
    core::hash_map<core::string, int32_t> m_IDs; // in lower case
    dynamic_array<core::string> m_Names;
};
LazyStaticObject<TagRegistry> s_Registry(kMemShader, "Rendering", "ShaderTags");
} // namespace

int32_t GetShaderTagID(core::string_ref name)
{
    return name.empty() ? 0 : s_Registry->FindOrAdd(name);
}

core::string GetShaderTagName(int32_t id)
{
    // 0 gives an empty name rather than the table's "<invalid>".
    return id == 0 ? core::string() : s_Registry->GetName(id);
}

size_t ShaderTagMap::LowerBound(int32_t name) const
{
    return std::lower_bound(begin(), end(), name, [](const Tag& tag, int32_t wanted) { return tag.name < wanted; }) -
           begin();
}

void ShaderTagMap::Set(int32_t name, int32_t value)
{
    const size_t place = LowerBound(name);
    // Inserting at the lower bound keeps the order that the search needs: with names 2 and 7
    // present, 4 goes to place 1.
    if (place < size() && m_Tags[place].name == name)
        m_Tags[place].value = value;
    else
        m_Tags.insert(m_Tags.begin() + place, {name, value});
}

void ShaderTagMap::Remove(int32_t name)
{
    const size_t place = LowerBound(name);
    if (place < size() && m_Tags[place].name == name)
        m_Tags.erase(m_Tags.begin() + place);
}

void ShaderTagMap::SetAll(const ShaderTagMap& others)
{
    // Where both maps have a tag the value from `others` wins; tags that only this map has stay.
    for (const Tag& tag : others)
        Set(tag.name, tag.value);
}

int32_t ShaderTagMap::Get(int32_t name, int32_t missing) const
{
    const size_t place = LowerBound(name);
    return place < size() && m_Tags[place].name == name ? m_Tags[place].value : missing;
}

bool ShaderTagMap::Contains(int32_t name) const
{
    const size_t place = LowerBound(name);
    return place < size() && m_Tags[place].name == name;
}
