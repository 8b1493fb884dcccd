#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <iterator>

/// Walks over the places of the set bits of some words, in ascending order. Keyword sets are ranges of it:
///
///     for (const uint32_t keyword : material.GetKeywords()) ...
///
/// The words must stay where they are meanwhile.
class KeywordBitIterator
{
public:
    KeywordBitIterator(const uint64_t* words, size_t wordCount) : m_Words(words), m_End(words + wordCount)
    {
        if (wordCount)
            m_Bits = words[0];
        SkipEmptyWords();
    }

    uint32_t operator*() const { return m_FirstBit + std::countr_zero(m_Bits); }
    KeywordBitIterator& operator++()
    {
        m_Bits &= m_Bits - 1;
        SkipEmptyWords();
        return *this;
    }
    bool operator==(std::default_sentinel_t) const { return m_Bits == 0; }

private:
    void SkipEmptyWords()
    {
        while (m_Bits == 0 && m_Words != m_End && ++m_Words != m_End)
        {
            m_Bits = *m_Words;
            m_FirstBit += 64;
        }
    }

    const uint64_t* m_Words;
    const uint64_t* m_End;
    uint64_t m_Bits = 0; // what is left of the present word
    uint32_t m_FirstBit = 0;
};
