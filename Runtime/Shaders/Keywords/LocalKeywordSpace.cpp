/*
 * Numbers the keywords of one shader from 0 and ties them to the global keywords of the same
 * names. SyncWithGlobal compares the global names with the shader's and notes each match as a pair
 * of numbers; ApplyGlobalState and GetLocalIndex work from these pairs. Adding a keyword throws
 * the pairs away, so SyncWithGlobal must run again before global keywords have any effect.
 * Besides, every space enters itself in a locked registry for as long as it lives, so that IsAlive
 * can judge a pointer.
 */
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"

#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Shaders/Keywords/GlobalKeywordSpace.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

#include <algorithm>

namespace
{
struct LivingSpaces
{
    explicit LivingSpaces(MemLabelId label) : spaces(label) {}

    ReadWriteSpinLock lock;
    core::hash_set<const LocalKeywordSpace*> spaces;
};
LazyStaticObject<LivingSpaces> s_LivingSpaces(kMemShader, "Rendering", "LocalKeywordSpaces");
} // namespace

LocalKeywordSpace::LocalKeywordSpace(MemLabelId label)
    : m_Keywords(label)
    , m_Names(label)
    , m_GlobalPairs(label)
    , m_EngineSuppliedKeywords(label)
    , m_NonPluginKeywords(label)
    , m_PluginKeywords(label)
    , m_OverridableKeywords(label)
    , m_DynamicKeywords(label)
    , m_InstancingKeywords(label)
{
    // Fills the table of built-in keywords with kNoKeyword, since 0 would be a real keyword.
    ForgetGlobalKeywords();
    const ReadWriteSpinLock::AutoWriteLock lock(s_LivingSpaces->lock);
    s_LivingSpaces->spaces.insert(this);
}

LocalKeywordSpace::~LocalKeywordSpace()
{
    const ReadWriteSpinLock::AutoWriteLock lock(s_LivingSpaces->lock);
    s_LivingSpaces->spaces.erase(this);
}

// Compares the address without reading through it, so the pointer may dangle. A newer space at the
// same address counts as alive, and the answer only lasts while no other thread destroys the
// space.
bool LocalKeywordSpace::IsAlive(const LocalKeywordSpace* space)
{
    const ReadWriteSpinLock::AutoReadLock lock(s_LivingSpaces->lock);
    return s_LivingSpaces->spaces.contains(space);
}

uint16_t LocalKeywordSpace::Find(core::string_ref name) const
{
    const auto found = m_Keywords.find(name);
    return found == m_Keywords.end() ? kNoKeyword : found->second;
}

// Doesn't look for the name, which callers must have done: a second entry would get a number of
// its own.
uint16_t LocalKeywordSpace::Add(core::string_ref name, bool overridable, bool plugin)
{
    // The last number given out is one below kNoKeyword, so no keyword can be mistaken for it.
    // Callers have to expect this result from a full space.
    if (m_Names.size() == kNoKeyword)
        return kNoKeyword;
    ForgetGlobalKeywords(); // the new one may be among them

    const auto keyword = uint16_t(m_Names.size());
    m_Names.emplace_back(name, m_Names.get_label());
    m_Keywords.insert(core::string(name, m_Names.get_label()), keyword);
    // All the sets grow, not just the two that are changed below, because other methods enable
    // keywords in them without resizing.
    for (ShaderKeywordSet* set : {&m_EngineSuppliedKeywords, &m_NonPluginKeywords, &m_PluginKeywords,
                                  &m_OverridableKeywords, &m_DynamicKeywords, &m_InstancingKeywords})
        set->Resize(std::max<size_t>(set->GetBitCount(), keyword + 1));
    m_OverridableKeywords.Set(keyword, overridable);
    m_NonPluginKeywords.Set(keyword, !plugin);
    return keyword;
}

// An existing keyword stays as overridable as it was; the argument only counts for a new one.
uint16_t LocalKeywordSpace::FindOrAdd(core::string_ref name, bool overridable)
{
    const uint16_t keyword = Find(name);
    return keyword == kNoKeyword ? Add(name, overridable, false) : keyword;
}

uint16_t LocalKeywordSpace::FindOrAdd(core::string_ref name, bool overridable, ShaderKeywordSet& set)
{
    const uint16_t keyword = FindOrAdd(name, overridable);
    // Makes room in the caller's set, but doesn't turn the keyword on.
    if (keyword != kNoKeyword && set.GetBitCount() <= keyword)
        set.Resize(keyword + 1);
    return keyword;
}

void LocalKeywordSpace::AddPluginKeyword(core::string_ref name)
{
    uint16_t keyword = Find(name);
    if (keyword == kNoKeyword)
        keyword = Add(name, true, true);
    if (keyword == kNoKeyword)
        return;
    // SyncWithGlobal has passed over this keyword so far, so it must go through all names again.
    // One that was just added is overridable already.
    if (!m_OverridableKeywords.IsEnabled(keyword))
        ForgetGlobalKeywords();
    m_EngineSuppliedKeywords.Enable(keyword);
    m_PluginKeywords.Enable(keyword);
    m_OverridableKeywords.Enable(keyword);
    // From this number on, GetKeywordType takes all keywords for plugin ones, so the shader's own
    // must be added earlier.
    if (m_FirstPluginKeyword == 0xFFFFFFFF)
        m_FirstPluginKeyword = keyword;
}

// Call it on an empty space: GetKeywordType knows these four by their numbers, 0 to 3.
void LocalKeywordSpace::AddStereoKeywords()
{
    m_HasStereoKeywords = true;
    for (const BuiltinKeyword keyword : {kBuiltinKeywordStereoInstancingOn, kBuiltinKeywordSinglePassStereo,
                                         kBuiltinKeywordStereoMultiviewOn, kBuiltinKeywordStereoCubemapRenderOn})
        m_EngineSuppliedKeywords.Enable(FindOrAdd(GetBuiltinKeywordName(keyword)));
}

// The space itself lives on and stays in the registry, but sets made with the old numbers lose
// their meaning.
void LocalKeywordSpace::Clear()
{
    m_Keywords.clear();
    m_Names.clear();
    for (ShaderKeywordSet* set : {&m_EngineSuppliedKeywords, &m_NonPluginKeywords, &m_PluginKeywords,
                                  &m_OverridableKeywords, &m_DynamicKeywords, &m_InstancingKeywords})
        set->Resize(0);
    ForgetGlobalKeywords();
    m_FirstPluginKeyword = 0xFFFFFFFF;
    m_HasStereoKeywords = false;
}

void LocalKeywordSpace::ForgetGlobalKeywords()
{
    m_GlobalPairs.clear();
    std::fill(std::begin(m_LocalOfBuiltin), std::end(m_LocalOfBuiltin), kNoKeyword);
    m_SyncedGlobalCount = 0;
}

// Goes on where the last call stopped: after 51 names, a list of 53 only has numbers 51 and 52
// looked up. This relies on names being appended and never moved.
void LocalKeywordSpace::SyncWithGlobal(const dynamic_array<core::string>& names)
{
    // A shorter list cannot continue the one seen before, so the work starts over.
    if (m_SyncedGlobalCount > names.size())
        ForgetGlobalKeywords();
    for (; m_SyncedGlobalCount < names.size(); ++m_SyncedGlobalCount)
    {
        const uint16_t local = Find(names[m_SyncedGlobalCount]);
        // Global keywords get no hold on those that aren't overridable. Names that the shader
        // lacks come here as kNoKeyword, and must be turned away as well.
        if (!m_OverridableKeywords.IsEnabled(local))
            continue;
        // The pairs are in ascending order of their global numbers, which the binary search in
        // GetLocalIndex needs.
        m_GlobalPairs.push_back({uint32_t(m_SyncedGlobalCount), local});
        if (m_SyncedGlobalCount < kBuiltinKeywordCount)
            m_LocalOfBuiltin[m_SyncedGlobalCount] = local;
    }
    if (const uint16_t instancing = m_LocalOfBuiltin[kBuiltinKeywordInstancingOn]; instancing != kNoKeyword)
        m_InstancingKeywords.Enable(instancing);
}

uint16_t LocalKeywordSpace::GetLocalIndex(uint32_t globalKeyword) const
{
    if (globalKeyword < kBuiltinKeywordCount)
        return m_LocalOfBuiltin[globalKeyword];
    const auto found = std::lower_bound(m_GlobalPairs.begin(), m_GlobalPairs.end(), globalKeyword,
                                        [](const GlobalPair& pair, uint32_t global) { return pair.global < global; });
    // The search stops at the first number that isn't smaller, which may be another keyword's:
    // with pairs for 55 and 70, looking for 60 finds 70, and the result is kNoKeyword.
    return found != m_GlobalPairs.end() && found->global == globalKeyword ? found->local : kNoKeyword;
}

// Turns keywords off as well as on, so whatever the set held for a paired keyword is lost. Those
// without a pair keep their state.
void LocalKeywordSpace::ApplyGlobalState(const GlobalKeywordState& state, ShaderKeywordSet& set) const
{
    for (const GlobalPair& pair : m_GlobalPairs)
        Set(pair.local, state.IsEnabled(pair.global), set);
}

void LocalKeywordSpace::CombineWithGlobalState(const GlobalKeywordState& state, const ShaderKeywordSet& local,
                                               ShaderKeywordSet& out) const
{
    out.ResizeToSpace(*this);
    ApplyGlobalState(state, out);
    // Comes last, so that a keyword is on if either side has it. For the same reason out must not
    // be the same set as local, whose keywords would be overwritten before they are read here.
    out.Or(local);
}

// A number that the space doesn't have, such as kNoKeyword, leaves the set as it is and gives
// false. A set from before the latest keywords grows first.
bool LocalKeywordSpace::Set(uint32_t keyword, bool enabled, ShaderKeywordSet& set) const
{
    if (keyword >= GetKeywordCount())
        return false;
    if (keyword >= set.GetBitCount())
        set.ResizeToSpace(*this);
    set.Set(keyword, enabled);
    return true;
}

// With stereo keywords and a first plugin keyword of 10, 2 is engine-supplied, 7 the user's and 12
// a plugin's. Without plugin keywords the limit is 0xFFFFFFFF, which no keyword reaches.
LocalKeywordSpace::KeywordType LocalKeywordSpace::GetKeywordType(uint32_t keyword) const
{
    if (m_HasStereoKeywords && keyword < 4)
        return kTypeEngineSupplied;
    return keyword < m_FirstPluginKeyword ? kTypeUser : kTypePlugin;
}
