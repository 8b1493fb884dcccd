#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Shaders/Keywords/KeywordBits.h"
#include "Runtime/Threads/ReadWriteLock.h"

class GlobalKeywordSpace;

/// The global keywords that are on: for everybody, or for what one command buffer or render loop draws.
///
///     GlobalKeywordState keywords;
///     GetGlobalKeywordSpace().EnableKeyword(kBuiltinKeywordFogLinear, keywords);
///
/// Keywords that are younger than the state are off in it, and get their place when they are enabled. The state locks
/// nothing: change one that other threads read through the GlobalKeywordSpace.
class GlobalKeywordState
{
public:
    /// All keywords are off. There is room for those that exist.
    explicit GlobalKeywordState(MemLabelId label = kMemShader);

    void Resize(uint32_t keywordCount);
    uint32_t GetKeywordCount() const { return m_KeywordCount; }

    void Enable(uint32_t keyword);
    void Disable(uint32_t keyword);
    void Set(uint32_t keyword, bool enabled) { enabled ? Enable(keyword) : Disable(keyword); }
    bool IsEnabled(uint32_t keyword) const
    {
        return keyword < m_KeywordCount && (m_Words[keyword / 64] >> keyword % 64 & 1) != 0;
    }
    /// Turns off some of 64 keywords at once.
    void ClearBits(uint32_t word, uint64_t mask)
    {
        if (word < m_Words.size())
            m_Words[word] &= ~mask;
    }

    KeywordBitIterator begin() const { return {m_Words.data(), m_Words.size()}; }
    std::default_sentinel_t end() const { return {}; }

    /// States that cover different numbers of keywords differ.
    bool operator==(const GlobalKeywordState& other) const = default;

private:
    dynamic_array<uint64_t> m_Words;
    uint32_t m_KeywordCount = 0;
};

/// Numbers the keywords that hold for all shaders, like fog and shadows. A name keeps its number as long as the engine
/// runs; the engine's own come first, in the order of BuiltinKeyword. Any thread may use it.
///
/// A shader takes part through its LocalKeywordSpace, which knows which global keywords the shader has. So shaders must
/// hear of every new name in the space: use `FindOrCreateAndNotify`.
class GlobalKeywordSpace
{
public:
    static constexpr uint32_t kNoKeyword = 0xFFFFFFFF;

    /// Begins with the engine's own keywords.
    explicit GlobalKeywordSpace(MemLabelId label);

    uint32_t GetKeywordCount() const;
    uint32_t Find(core::string_ref name) const;
    /// With a state, also makes room for a new keyword there.
    uint32_t FindOrCreate(core::string_ref name, GlobalKeywordState* state = nullptr);
    /// Takes names that scripts and command buffers bring. Main thread only.
    uint32_t FindOrCreateAndNotify(core::string_ref name, GlobalKeywordState* state);

    /// The names, by the keywords' numbers. They stay as they are until they are unlocked.
    const dynamic_array<core::string>& LockNames() const;
    void UnlockNames() const;
    dynamic_array<core::string> CopyNames() const;

    // These are for states that several threads use. Numbers and names that nobody has change nothing, and count as
    // off.

    void EnableKeyword(uint32_t keyword, GlobalKeywordState& state) { SetKeyword(keyword, true, state); }
    void DisableKeyword(uint32_t keyword, GlobalKeywordState& state) { SetKeyword(keyword, false, state); }
    void SetKeyword(uint32_t keyword, bool enabled, GlobalKeywordState& state);
    bool IsKeywordEnabled(uint32_t keyword, const GlobalKeywordState& state) const;
    void DisableKeyword(core::string_ref name, GlobalKeywordState& state);
    bool IsKeywordEnabled(core::string_ref name, const GlobalKeywordState& state) const;

    /// Lets every shader and compute shader look for its own keywords among the new ones. Main thread only.
    void NotifyKeywordsAdded() const;

private:
    uint32_t FindLocked(core::string_ref name) const;

    core::hash_map<core::string, uint32_t> m_Keywords; // by name
    dynamic_array<core::string> m_Names;               // by number
    mutable ReadWriteLock m_Lock;                      // guards both, and the states that are changed through us
};

GlobalKeywordSpace& GetGlobalKeywordSpace();
