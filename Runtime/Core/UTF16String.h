#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Core/StringRef.h"

#include <cstdint>

/// Text in UTF-16, for those who need it: a copy of its own, or a view of somebody else's characters. Borrowed text is
/// good for the length of one call. It has no terminator.
class UTF16String
{
public:
    explicit UTF16String(MemLabelId label = kMemUTF16String) : m_Label(label) {}
    explicit UTF16String(core::string_ref utf8, MemLabelId label = kMemUTF16String) : m_Label(label)
    {
        CopyFromUTF8(utf8);
    }
    UTF16String(const UTF16String& other, MemLabelId label) : m_Label(label) { *this = other; }
    UTF16String(const UTF16String& other) : UTF16String(other, other.m_Label) {}
    ~UTF16String() { Free(); }

    /// Always takes a copy.
    UTF16String& operator=(const UTF16String& other);

    void CopyFromUTF8(core::string_ref utf8);
    void Borrow(const uint16_t* text, uint32_t length);

    const uint16_t* GetText() const { return m_Text; } ///< null when empty
    uint32_t GetLength() const { return m_Length; }

private:
    uint16_t* Allocate(size_t units) const;
    void Free();
    /// Freeing comes last, since the new text may have been made from the old.
    void TakeOver(uint16_t* text, uint32_t length);

    const uint16_t* m_Text = nullptr;
    uint32_t m_Length = 0;
    bool m_IsOwned = false;
    MemLabelId m_Label;
};
