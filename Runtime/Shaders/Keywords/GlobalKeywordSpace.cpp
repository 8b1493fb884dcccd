/*
 * Numbers keyword names by their place in a growing array, with a hash map for the way back, and
 * keeps which of them are on as bits, 64 to a word. Names are only ever appended, which is why a
 * number stays good. One lock guards the tables and also the states that are changed through the
 * space. A new name from a script passes through FindOrCreateAndNotify, which waits for the render
 * jobs, adds the name, and then shows the whole list to the shaders.
 */
#include "Runtime/Shaders/Keywords/GlobalKeywordSpace.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"
#include "Runtime/Shaders/Shader.h"

static LazyStaticObject<GlobalKeywordSpace> s_GlobalKeywordSpace(kMemShader, "Rendering", "GlobalKeywordSpace");

GlobalKeywordSpace& GetGlobalKeywordSpace()
{
    return *s_GlobalKeywordSpace;
}

GlobalKeywordState::GlobalKeywordState(MemLabelId label) : m_Words(label)
{
    Resize(GetGlobalKeywordSpace().GetKeywordCount());
}

void GlobalKeywordState::Resize(uint32_t keywordCount)
{
    m_Words.resize(DivideUp(keywordCount, 64));
    m_KeywordCount = keywordCount;
    // Clears what a smaller count leaves behind in the last word, or it would come on again when
    // the state grows, and would upset comparisons. For 70 keywords, 70 % 64 = 6 gives the mask
    // 63, which keeps bits 0 to 5 of the second word.
    if (keywordCount % 64)
        m_Words.back() &= (uint64_t(1) << keywordCount % 64) - 1;
}

void GlobalKeywordState::Enable(uint32_t keyword)
{
    if (keyword >= m_KeywordCount)
        Resize(keyword + 1);
    m_Words[keyword / 64] |= uint64_t(1) << keyword % 64;
}

// Never grows the state, as a keyword beyond its end is off already.
void GlobalKeywordState::Disable(uint32_t keyword)
{
    if (keyword < m_KeywordCount)
        m_Words[keyword / 64] &= ~(uint64_t(1) << keyword % 64);
}

GlobalKeywordSpace::GlobalKeywordSpace(MemLabelId label) : m_Keywords(label), m_Names(label)
{
    m_Keywords.reserve(341);
    m_Names.reserve(256);
    // These must be the first names to go in, since a number is the count of names before it.
    for (const core::string_ref name : kBuiltinKeywordNames)
        FindOrCreate(name);
}

uint32_t GlobalKeywordSpace::GetKeywordCount() const
{
    const ReadWriteLock::AutoReadLock lock(m_Lock);
    return uint32_t(m_Names.size());
}

uint32_t GlobalKeywordSpace::FindLocked(core::string_ref name) const
{
    const auto found = m_Keywords.find(name);
    return found == m_Keywords.end() ? kNoKeyword : found->second;
}

uint32_t GlobalKeywordSpace::Find(core::string_ref name) const
{
    const ReadWriteLock::AutoReadLock lock(m_Lock);
    return FindLocked(name);
}

uint32_t GlobalKeywordSpace::FindOrCreate(core::string_ref name, GlobalKeywordState* state)
{
    // A known name needs the read lock only. The state is then left alone, even if it has no room
    // for the keyword yet.
    if (const uint32_t keyword = Find(name); keyword != kNoKeyword)
        return keyword;

    const ReadWriteLock::AutoWriteLock lock(m_Lock);
    uint32_t keyword = FindLocked(name); // another thread may have been quicker
    if (keyword == kNoKeyword)
    {
        keyword = uint32_t(m_Names.size());
        m_Names.emplace_back(name, m_Names.get_label());
        m_Keywords.insert(core::string(name, m_Names.get_label()), keyword);
    }
    if (state && state->GetKeywordCount() <= keyword)
        state->Resize(keyword + 1);
    return keyword;
}

uint32_t GlobalKeywordSpace::FindOrCreateAndNotify(core::string_ref name, GlobalKeywordState* state)
{
    if (const uint32_t keyword = Find(name); keyword != kNoKeyword)
        return keyword;
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->SyncRenderJobs(); // they read the state, which grows
    const uint32_t keyword = FindOrCreate(name, state);
    // FindOrCreate has let go of the lock by now, which CopyNames has to take again.
    NotifyKeywordsAdded();
    return keyword;
}

// Returns with the read lock held. Until UnlockNames, the same thread must not add names or set
// keywords here, since the write lock would wait for it forever.
const dynamic_array<core::string>& GlobalKeywordSpace::LockNames() const
{
    m_Lock.ReadLock();
    return m_Names;
}

void GlobalKeywordSpace::UnlockNames() const
{
    m_Lock.ReadUnlock();
}

dynamic_array<core::string> GlobalKeywordSpace::CopyNames() const
{
    const ReadWriteLock::AutoReadLock lock(m_Lock);
    return m_Names;
}

// Takes the write lock although the names are only read, because the lock also guards the bits of
// the state. An unknown name arrives as kNoKeyword and fails the range check.
void GlobalKeywordSpace::SetKeyword(uint32_t keyword, bool enabled, GlobalKeywordState& state)
{
    const ReadWriteLock::AutoWriteLock lock(m_Lock);
    if (keyword < m_Names.size())
        state.Set(keyword, enabled);
}

bool GlobalKeywordSpace::IsKeywordEnabled(uint32_t keyword, const GlobalKeywordState& state) const
{
    const ReadWriteLock::AutoReadLock lock(m_Lock);
    return state.IsEnabled(keyword);
}

void GlobalKeywordSpace::DisableKeyword(core::string_ref name, GlobalKeywordState& state)
{
    SetKeyword(Find(name), false, state);
}

bool GlobalKeywordSpace::IsKeywordEnabled(core::string_ref name, const GlobalKeywordState& state) const
{
    const ReadWriteLock::AutoReadLock lock(m_Lock);
    // Find would take the lock a second time.
    return state.IsEnabled(FindLocked(name));
}

void GlobalKeywordSpace::NotifyKeywordsAdded() const
{
    Shader::SyncKeywordSpaces(CopyNames());
    ComputeShader::SyncKeywordSpaces(CopyNames());
}
