#pragma once

#include "Runtime/Core/HashMap.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"
#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"

class GlobalKeywordState;

/// Numbers the keywords of one shader or compute shader, which owns it. Its programs are chosen by these numbers alone.
///
///     const uint16_t emission = space.Find("_EMISSION");
///     ShaderKeywordSet asked(space);
///     space.CombineWithGlobalState(globalKeywords, materialKeywords, asked);
///
/// A global keyword turns on the shader's keyword of the same name, if that one is overridable.
///
/// The owner fills the space on one thread. Afterwards it only grows when keywords of another shader join it, and
/// takes notice of new global keywords; both happen on the main thread while nothing is drawn.
class LocalKeywordSpace
{
public:
    static constexpr uint16_t kNoKeyword = ShaderKeywordSet::kNoKeyword;

    explicit LocalKeywordSpace(MemLabelId label);
    LocalKeywordSpace(const LocalKeywordSpace&) = delete;
    ~LocalKeywordSpace();

    /// Whether there still is a space at that address. Scripts keep addresses for longer than shaders live.
    static bool IsAlive(const LocalKeywordSpace* space);

    uint32_t GetKeywordCount() const { return uint32_t(m_Names.size()); }
    const dynamic_array<core::string>& GetNames() const { return m_Names; }
    uint16_t Find(core::string_ref name) const;

    // Filling it. A space is full with 65,535 keywords; further names are refused with kNoKeyword.

    uint16_t FindOrAdd(core::string_ref name, bool overridable = true);
    /// Also makes room in the set for a new keyword.
    uint16_t FindOrAdd(core::string_ref name, bool overridable, ShaderKeywordSet& set);
    /// Adds a keyword of a plug-in that takes part in compiling shaders.
    void AddPluginKeyword(core::string_ref name);
    /// Call it before all others, for old shaders that don't tell their keywords.
    void AddStereoKeywords();
    void SetDynamic(uint16_t keyword) { m_DynamicKeywords.Enable(keyword); }
    void Clear();

    // Global keywords.

    /// `names` are those of the global space, by their numbers.
    void SyncWithGlobal(const dynamic_array<core::string>& names);
    /// Our own keyword that a global one turns on, or kNoKeyword.
    uint16_t GetLocalIndex(uint32_t globalKeyword) const;
    /// Turns the keywords that have a global one on or off, as the global one is.
    void ApplyGlobalState(const GlobalKeywordState& state, ShaderKeywordSet& set) const;
    /// Gives the keywords that are on in either.
    void CombineWithGlobalState(const GlobalKeywordState& state, const ShaderKeywordSet& local,
                                ShaderKeywordSet& out) const;

    // Sets of this space's keywords. Other keywords are off, and change nothing.

    bool IsEnabled(uint32_t keyword, const ShaderKeywordSet& set) const
    {
        return keyword < GetKeywordCount() && set.IsEnabled(keyword);
    }
    /// Returns whether there is such a keyword.
    bool Set(uint32_t keyword, bool enabled, ShaderKeywordSet& set) const;
    bool Enable(uint32_t keyword, ShaderKeywordSet& set) const { return Set(keyword, true, set); }
    bool Disable(uint32_t keyword, ShaderKeywordSet& set) const { return Set(keyword, false, set); }
    bool IsEnabled(core::string_ref name, const ShaderKeywordSet& set) const { return IsEnabled(Find(name), set); }
    bool Enable(core::string_ref name, ShaderKeywordSet& set) const { return Enable(Find(name), set); }
    bool Disable(core::string_ref name, ShaderKeywordSet& set) const { return Disable(Find(name), set); }
    bool IsGlobalKeywordEnabled(uint32_t globalKeyword, const ShaderKeywordSet& set) const
    {
        return IsEnabled(GetLocalIndex(globalKeyword), set);
    }
    bool EnableGlobalKeyword(uint32_t globalKeyword, ShaderKeywordSet& set) const
    {
        return Enable(GetLocalIndex(globalKeyword), set);
    }

    const ShaderKeywordSet& GetEngineSuppliedKeywords() const { return m_EngineSuppliedKeywords; }
    const ShaderKeywordSet& GetNonPluginKeywords() const { return m_NonPluginKeywords; }
    const ShaderKeywordSet& GetPluginKeywords() const { return m_PluginKeywords; }
    const ShaderKeywordSet& GetOverridableKeywords() const { return m_OverridableKeywords; }
    const ShaderKeywordSet& GetDynamicKeywords() const { return m_DynamicKeywords; }
    const ShaderKeywordSet& GetInstancingKeywords() const { return m_InstancingKeywords; }

    /// The kind of a keyword, as scripts see it.
    enum KeywordType : uint32_t
    {
        kTypeEngineSupplied = 2,
        kTypeUser = 16,
        kTypePlugin = 32
    };
    KeywordType GetKeywordType(uint32_t keyword) const;

private:
    struct GlobalPair
    {
        uint32_t global;
        uint16_t local;
    };

    uint16_t Add(core::string_ref name, bool overridable, bool plugin);
    void ForgetGlobalKeywords();

    core::hash_map<core::string, uint16_t> m_Keywords; // by name
    dynamic_array<core::string> m_Names;               // by number

    // The keywords of this space that the global ones turn on. The engine's own are looked up the most, and have a
    // table.
    dynamic_array<GlobalPair> m_GlobalPairs;
    uint16_t m_LocalOfBuiltin[kBuiltinKeywordCount];
    size_t m_SyncedGlobalCount = 0;

    // All of these sets have room for every keyword.
    ShaderKeywordSet m_EngineSuppliedKeywords; ///< not by the shader itself; part of every program's keywords
    ShaderKeywordSet m_NonPluginKeywords;
    ShaderKeywordSet m_PluginKeywords;
    ShaderKeywordSet m_OverridableKeywords; ///< by global keywords
    ShaderKeywordSet m_DynamicKeywords;     ///< programs learn at run time whether they are on
    ShaderKeywordSet m_InstancingKeywords;

    uint32_t m_FirstPluginKeyword = 0xFFFFFFFF;
    bool m_HasStereoKeywords = false; ///< as the first four
};
