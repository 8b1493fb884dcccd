/*
 * Holds a text as a pointer to its characters, which lie either in the table of common names or in
 * a block behind a Header. Assign tries the table first and makes a block otherwise. Retain and
 * Release step back from the characters to the header to count, and pass over null and table
 * texts.
 */
#include "Runtime/Core/RefCountedString.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/CommonTypeTreeStrings.h"

#include <atomic>

/// Stands before the characters, in the same block.
struct RefCountedString::Header
{
    std::atomic<int32_t> references;
    MemLabelId label;

    /// Returns null for common names, which nobody counts.
    static Header* Of(const char* text)
    {
        if (!text || IsCommonTypeTreeString(text))
            return nullptr;
        return reinterpret_cast<Header*>(const_cast<char*>(text)) - 1;
    }
};

RefCountedString::RefCountedString() : m_Text(CommonTypeTreeString("")) {}

void RefCountedString::Assign(core::string_ref text, MemLabelId label)
{
    const char* copy = text.empty() ? CommonTypeTreeString("") : InternTypeTreeString(text);
    if (!copy)
    {
        // Header, characters and terminator share the block. The count starts at 1, for the object
        // that assigns.
        void* block = AllocateWithLabel(sizeof(Header) + text.size() + 1, 16, label);
        if (!block)
            throw std::bad_alloc();
        char* characters = reinterpret_cast<char*>(new (block) Header{1, label} + 1);
        memcpy(characters, text.data(), text.size());
        characters[text.size()] = '\0';
        copy = characters;
    }
    // Last, since the text may be our own.
    Replace(copy);
}

void RefCountedString::ResetToEmpty()
{
    Replace(CommonTypeTreeString(""));
}

void RefCountedString::Retain(const char* text)
{
    if (Header* header = Header::Of(text))
        header->references.fetch_add(1);
}

void RefCountedString::Release(const char* text)
{
    Header* header = Header::Of(text);
    // fetch_sub returns the count before the subtraction, so 1 means that this was the last
    // reference.
    if (header && header->references.fetch_sub(1) == 1)
        FreeWithLabel(header, header->label);
}
