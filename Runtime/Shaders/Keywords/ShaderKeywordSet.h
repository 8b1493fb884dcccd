#pragma once

#include "Runtime/Core/BitwiseMovable.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Shaders/Keywords/KeywordBits.h"

class LocalKeywordSpace;

/// The keywords of one shader that are on: a bit for each keyword of the shader's LocalKeywordSpace.
///
///     ShaderKeywordSet keywords(shader->GetKeywordSpace());
///     keywords.Enable(shader->GetKeywordSpace().Find("_EMISSION"));
///     for (const uint16_t keyword : keywords) ...
///
/// A plain value. Up to 128 keywords take no memory of their own. A set doesn't grow with its space: what lies beyond
/// its end is off, and must be made room for (`ResizeToSpace`) before it is set.
class ShaderKeywordSet
{
public:
    static constexpr uint16_t kNoKeyword = 0xFFFF;
    using bitwise_movable = ShaderKeywordSet;

    explicit ShaderKeywordSet(MemLabelId label = kMemShader) : m_Label(label) {}
    /// All keywords are off. There is room for the space's keywords, and for more if need be.
    explicit ShaderKeywordSet(const LocalKeywordSpace& space, MemLabelId label = kMemShader, size_t extraCount = 0);
    ShaderKeywordSet(const ShaderKeywordSet& other) : ShaderKeywordSet(other, other.m_Label) {}
    ShaderKeywordSet(const ShaderKeywordSet& other, MemLabelId label) : m_Label(label) { CopyFrom(other); }
    ShaderKeywordSet(ShaderKeywordSet&& other) noexcept : m_Label(other.m_Label) { TakeFrom(other); }
    ~ShaderKeywordSet() { FreeWords(); }

    ShaderKeywordSet& operator=(const ShaderKeywordSet& other) { return Assign(other, other.m_Label); }
    ShaderKeywordSet& operator=(ShaderKeywordSet&& other) noexcept;
    ShaderKeywordSet& Assign(const ShaderKeywordSet& other, MemLabelId label);

    // Keywords that are changed must lie before the end.

    void Enable(uint32_t keyword) { GetWords()[keyword / 64] |= BitOf(keyword); }
    void Disable(uint32_t keyword) { GetWords()[keyword / 64] &= ~BitOf(keyword); }
    void Set(uint32_t keyword, bool enabled) { enabled ? Enable(keyword) : Disable(keyword); }
    bool IsEnabled(uint32_t keyword) const
    {
        return keyword < m_BitCount && (GetWords()[keyword / 64] & BitOf(keyword)) != 0;
    }

    void Clear();
    void EnableAll();
    bool IsEmpty() const;
    uint32_t Count() const;

    // The other set may be wider or narrower; this one keeps its width.

    void And(const ShaderKeywordSet& other);
    void Or(const ShaderKeywordSet& other);
    void AndNot(const ShaderKeywordSet& other);

    /// Sets of different widths differ.
    bool operator==(const ShaderKeywordSet& other) const;
    uint32_t Hash() const { return core::HashBytes(GetWords(), GetWordCount() * sizeof(uint64_t)); }

    /// How well a variant that was compiled for `candidate` serves somebody who asks for `requested`: a point for each
    /// keyword that both have, minus 16 for each that nobody asked for.
    static int32_t MatchScore(const ShaderKeywordSet& requested, const ShaderKeywordSet& candidate);

    KeywordBitIterator begin() const { return {GetWords(), GetWordCount()}; }
    std::default_sentinel_t end() const { return {}; }

    /// How many keywords have a place here.
    size_t GetBitCount() const { return m_BitCount; }
    void Resize(size_t bitCount);

    /// Turns all keywords off, and makes room for the space's.
    void BindToSpace(const LocalKeywordSpace& space);
    /// Keeps what is on, and whose set it is.
    void ResizeToSpace(const LocalKeywordSpace& space);
    bool IsBoundTo(const LocalKeywordSpace& space) const { return m_Space == &space; }
    const LocalKeywordSpace* GetSpace() const { return m_Space; }
    /// Notes whose keywords the set holds, and changes nothing else.
    void SetSpace(const LocalKeywordSpace* space) { m_Space = space; }

    // These use the keywords' names. The space must be the one that numbers this set's keywords.

    enum NameOrder
    {
        kSorted, ///< by their bytes
        kInSpaceOrder
    };
    /// The names have a space between them.
    core::string ToString(const LocalKeywordSpace& space, NameOrder order) const;
    dynamic_array<core::string_ref> GetNames(const LocalKeywordSpace& space, NameOrder order) const;

    // Binds the set to the space, and enables those that the space knows.

    void FromString(const LocalKeywordSpace& space, core::string_ref names);
    template <class Names>
    void FromNames(const LocalKeywordSpace& space, const Names& names)
    {
        BindToSpace(space);
        for (const auto& name : names)
            EnableIfKnown(space, name);
    }

    /// Also enables, in a set of another space, the keywords that have the same names there.
    static void MapByName(const LocalKeywordSpace& sourceSpace, const LocalKeywordSpace& targetSpace,
                          const ShaderKeywordSet& source, ShaderKeywordSet& target);

private:
    static constexpr size_t kInlineWords = 2;

    static uint64_t BitOf(uint32_t keyword) { return uint64_t(1) << keyword % 64; }
    static size_t WordsFor(size_t bitCount) { return DivideUp(bitCount, 64); }
    size_t GetWordCount() const { return WordsFor(m_BitCount); }
    bool HasHeapWords() const { return m_BitCount > kInlineWords * 64; }
    uint64_t* GetWords() { return HasHeapWords() ? m_HeapWords : m_Words; }
    const uint64_t* GetWords() const { return HasHeapWords() ? m_HeapWords : m_Words; }

    void CopyFrom(const ShaderKeywordSet& other);
    void TakeFrom(ShaderKeywordSet& other);
    void FreeWords();
    void ClearBehindEnd();
    void EnableIfKnown(const LocalKeywordSpace& space, core::string_ref name);

    // Bits behind the last keyword are always 0, so that words can be compared and counted whole.
    union
    {
        uint64_t m_Words[kInlineWords] = {};
        uint64_t* m_HeapWords; ///< for more than 128 keywords
    };
    size_t m_BitCount = 0;
    const LocalKeywordSpace* m_Space = nullptr; ///< must live for as long as the set is used
    MemLabelId m_Label;
};

template <>
struct core::hash<ShaderKeywordSet>
{
    uint32_t operator()(const ShaderKeywordSet& keywords) const { return keywords.Hash(); }
};

/// Carries keyword sets from one shader to another that has the same names in other places, without looking at names.
class KeywordRemap
{
public:
    explicit KeywordRemap(MemLabelId label = kMemShader) : m_TargetKeywords(label) {}
    KeywordRemap(const LocalKeywordSpace& source, const LocalKeywordSpace& target, MemLabelId label = kMemShader)
        : KeywordRemap(label)
    {
        Build(source, target);
    }

    void Build(const LocalKeywordSpace& source, const LocalKeywordSpace& target);

    /// Leads on to where `next` does.
    KeywordRemap Then(const KeywordRemap& next) const;

    /// Keywords that are on in the target already stay on.
    void Apply(const ShaderKeywordSet& source, ShaderKeywordSet& target) const;

private:
    dynamic_array<uint16_t> m_TargetKeywords; // kNoKeyword: the target has no such name
    uint32_t m_TargetCount = 0;
};
