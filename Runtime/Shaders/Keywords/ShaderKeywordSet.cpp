/*
 * Keeps keyword bits in 64-bit words, inside the object up to 128 bits and on the heap beyond, and
 * carries sets from one space to another. The bit count alone tells which storage is in use, so
 * words and count must change together, as they do in Resize, FreeWords and TakeFrom. Names are
 * translated through a LocalKeywordSpace; KeywordRemap looks them up once in Build, so that Apply
 * works with numbers alone.
 */
#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"

#include <algorithm>

ShaderKeywordSet::ShaderKeywordSet(const LocalKeywordSpace& space, MemLabelId label, size_t extraCount)
    : m_Space(&space), m_Label(label)
{
    Resize(space.GetKeywordCount() + extraCount);
}

ShaderKeywordSet& ShaderKeywordSet::operator=(ShaderKeywordSet&& other) noexcept
{
    if (this != &other)
    {
        // Must come before the label changes, since the old words are freed with the label they
        // were allocated with.
        FreeWords();
        m_Label = other.m_Label;
        TakeFrom(other);
    }
    return *this;
}

ShaderKeywordSet& ShaderKeywordSet::Assign(const ShaderKeywordSet& other, MemLabelId label)
{
    if (this != &other)
    {
        FreeWords();
        m_Label = label;
        CopyFrom(other);
    }
    return *this;
}

void ShaderKeywordSet::CopyFrom(const ShaderKeywordSet& other)
{
    Resize(other.m_BitCount);
    std::copy_n(other.GetWords(), GetWordCount(), GetWords());
    m_Space = other.m_Space;
}

// The set must own no heap words by now, or they would leak, and must already have the other's
// label. The other is left with a width of 0, so its destructor frees nothing.
void ShaderKeywordSet::TakeFrom(ShaderKeywordSet& other)
{
    std::copy_n(other.m_Words, kInlineWords, m_Words); // or the pointer to them
    m_BitCount = other.m_BitCount;
    m_Space = other.m_Space;
    std::fill_n(other.m_Words, kInlineWords, 0);
    other.m_BitCount = 0;
    other.m_Space = nullptr;
}

/// Leaves the set without keywords.
void ShaderKeywordSet::FreeWords()
{
    if (HasHeapWords())
        FreeWithLabel(m_HeapWords, m_Label);
    // This also wipes the heap pointer, which shares their memory. Resize relies on these zeros
    // when it widens a set without allocating.
    std::fill_n(m_Words, kInlineWords, 0);
    m_BitCount = 0;
}

void ShaderKeywordSet::Clear()
{
    std::fill_n(GetWords(), GetWordCount(), 0);
}

void ShaderKeywordSet::EnableAll()
{
    std::fill_n(GetWords(), GetWordCount(), ~uint64_t(0));
    ClearBehindEnd();
}

void ShaderKeywordSet::ClearBehindEnd()
{
    // For a width of 70, 70 % 64 is 6, so word 1 keeps only its bits 0 to 5. At a multiple of 64
    // the index would lie one past the last word.
    if (m_BitCount % 64)
        GetWords()[m_BitCount / 64] &= BitOf(m_BitCount) - 1;
}

bool ShaderKeywordSet::IsEmpty() const
{
    const uint64_t* words = GetWords();
    return std::all_of(words, words + GetWordCount(), [](uint64_t word) { return word == 0; });
}

uint32_t ShaderKeywordSet::Count() const
{
    uint32_t count = 0;
    for (size_t i = 0; i < GetWordCount(); ++i)
        count += std::popcount(GetWords()[i]);
    return count;
}

void ShaderKeywordSet::And(const ShaderKeywordSet& other)
{
    uint64_t* words = GetWords();
    const size_t common = std::min(GetWordCount(), other.GetWordCount());
    for (size_t i = 0; i < common; ++i)
        words[i] &= other.GetWords()[i];
    std::fill(words + common, words + GetWordCount(), 0);
}

void ShaderKeywordSet::Or(const ShaderKeywordSet& other)
{
    uint64_t* words = GetWords();
    for (size_t i = 0; i < std::min(GetWordCount(), other.GetWordCount()); ++i)
        words[i] |= other.GetWords()[i];
    // A wider set can bring in bits that have no place here: with widths of 70 and 100, the
    // other's bits 70 to 99 go.
    ClearBehindEnd();
}

void ShaderKeywordSet::AndNot(const ShaderKeywordSet& other)
{
    uint64_t* words = GetWords();
    for (size_t i = 0; i < std::min(GetWordCount(), other.GetWordCount()); ++i)
        words[i] &= ~other.GetWords()[i];
}

bool ShaderKeywordSet::operator==(const ShaderKeywordSet& other) const
{
    return m_BitCount == other.m_BitCount && std::equal(GetWords(), GetWords() + GetWordCount(), other.GetWords());
}

int32_t ShaderKeywordSet::MatchScore(const ShaderKeywordSet& requested, const ShaderKeywordSet& candidate)
{
    int32_t score = 0;
    for (size_t i = 0; i < std::min(requested.GetWordCount(), candidate.GetWordCount()); ++i)
    {
        const uint64_t asked = requested.GetWords()[i];
        const uint64_t has = candidate.GetWords()[i];
        // If A and B are asked for, a variant with A scores 1, and one with A and C scores 1 - 16
        // = -15, below the 0 of a variant without keywords. Missing keywords cost nothing.
        score += std::popcount(has & asked) - 16 * std::popcount(has & ~asked);
    }
    return score;
}

void ShaderKeywordSet::Resize(size_t bitCount)
{
    if (bitCount == m_BitCount)
        return;

    const size_t oldWords = GetWordCount();
    const size_t newWords = WordsFor(bitCount);
    // Storage is replaced only when the word count changes and the old or new one exceeds 2. From
    // 130 to 190 bits it stays at 3 words, and from 60 to 100 it stays inline.
    if (oldWords != newWords && std::max(oldWords, newWords) > kInlineWords)
    {
        uint64_t* const oldHeapWords = HasHeapWords() ? m_HeapWords : nullptr;
        uint64_t inlineWords[kInlineWords] = {};
        uint64_t* words = inlineWords;
        if (newWords > kInlineWords)
            words = static_cast<uint64_t*>(CallocateWithLabel(newWords, sizeof(uint64_t), 16, m_Label));
        // GetWords still finds the old words, because m_BitCount changes only at the end. The next
        // line overwrites the pointer to them, hence the copy in `oldHeapWords`.
        std::copy_n(GetWords(), std::min(oldWords, newWords), words);
        std::copy_n(inlineWords, kInlineWords, m_Words);
        if (newWords > kInlineWords)
            m_HeapWords = words;
        if (oldHeapWords)
            FreeWithLabel(oldHeapWords, m_Label);
    }
    else if (newWords < oldWords)
    {
        // From 100 to 60 bits, word 1 falls out of use; it is cleared so that a later widening
        // finds zeros.
        std::fill(m_Words + newWords, m_Words + oldWords, 0);
    }
    m_BitCount = bitCount;
    ClearBehindEnd();
}

void ShaderKeywordSet::BindToSpace(const LocalKeywordSpace& space)
{
    FreeWords();
    m_Space = &space;
    Resize(space.GetKeywordCount());
}

void ShaderKeywordSet::ResizeToSpace(const LocalKeywordSpace& space)
{
    Resize(space.GetKeywordCount());
}

dynamic_array<core::string_ref> ShaderKeywordSet::GetNames(const LocalKeywordSpace& space, NameOrder order) const
{
    dynamic_array<core::string_ref> names(kMemTempAlloc);
    // The result refers to the space's own strings, so it must not outlive them.
    for (const uint32_t keyword : *this)
        if (keyword < space.GetKeywordCount())
            names.push_back(space.GetNames()[keyword]);
    if (order == kSorted)
        std::sort(names.begin(), names.end(), [](auto a, auto b) { return a.compare(b) < 0; });
    return names;
}

core::string ShaderKeywordSet::ToString(const LocalKeywordSpace& space, NameOrder order) const
{
    core::string text(kMemTempAlloc);
    for (const core::string_ref name : GetNames(space, order))
    {
        if (!text.empty())
            text += ' ';
        text += name;
    }
    return text;
}

void ShaderKeywordSet::FromString(const LocalKeywordSpace& space, core::string_ref names)
{
    BindToSpace(space);
    while (!names.empty())
    {
        const core::string_ref name = names.substr(0, names.find(' '));
        EnableIfKnown(space, name);
        // With "A B", the first pass removes 2 characters. No space follows B, so the minimum
        // limits the second removal to the 1 left.
        names.remove_prefix(std::min(name.size() + 1, names.size()));
    }
}

void ShaderKeywordSet::EnableIfKnown(const LocalKeywordSpace& space, core::string_ref name)
{
    space.Enable(name, *this);
}

void ShaderKeywordSet::MapByName(const LocalKeywordSpace& sourceSpace, const LocalKeywordSpace& targetSpace,
                                 const ShaderKeywordSet& source, ShaderKeywordSet& target)
{
    for (const core::string_ref name : source.GetNames(sourceSpace, kInSpaceOrder))
        target.EnableIfKnown(targetSpace, name);
}

void KeywordRemap::Build(const LocalKeywordSpace& source, const LocalKeywordSpace& target)
{
    // Entry i is the target's number for source keyword i: names A, B, C against C, A give 1,
    // kNoKeyword, 0. Keywords that join a space later need another Build.
    m_TargetKeywords.clear();
    m_TargetKeywords.reserve(source.GetKeywordCount());
    for (const core::string& name : source.GetNames())
        m_TargetKeywords.push_back(target.Find(name));
    m_TargetCount = target.GetKeywordCount();
}

KeywordRemap KeywordRemap::Then(const KeywordRemap& next) const
{
    KeywordRemap result(*this);
    // With 1, kNoKeyword, 0 here and 5, 7 in `next`, the result is 7, kNoKeyword, 5. kNoKeyword
    // lies beyond every table, so a name once lost stays lost.
    for (uint16_t& keyword : result.m_TargetKeywords)
        keyword =
            keyword < next.m_TargetKeywords.size() ? next.m_TargetKeywords[keyword] : ShaderKeywordSet::kNoKeyword;
    result.m_TargetCount = next.m_TargetCount;
    return result;
}

void KeywordRemap::Apply(const ShaderKeywordSet& source, ShaderKeywordSet& target) const
{
    target.Resize(m_TargetCount);
    for (const uint32_t keyword : source)
        if (keyword < m_TargetKeywords.size() && m_TargetKeywords[keyword] != ShaderKeywordSet::kNoKeyword)
            target.Enable(m_TargetKeywords[keyword]);
}
