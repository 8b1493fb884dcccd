#include "Runtime/Core/UTF16String.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/UnicodeConversion.h"

UTF16String& UTF16String::operator=(const UTF16String& other)
{
    if (this == &other && m_IsOwned)
        return *this;
    uint16_t* copy = Allocate(other.m_Length);
    if (copy)
        memcpy(copy, other.m_Text, other.m_Length * sizeof(uint16_t));
    TakeOver(copy, other.m_Length);
    return *this;
}

void UTF16String::CopyFromUTF8(core::string_ref utf8)
{
    uint16_t* units = Allocate(utf8.size());
    size_t count = 0;
    if (units)
        core::ConvertUTF8ToUTF16(utf8.data(), utf8.size(), units, &count);
    TakeOver(units, count);
}

void UTF16String::Borrow(const uint16_t* text, uint32_t length)
{
    Free();
    m_Text = length != 0 ? text : nullptr;
    m_Length = m_Text ? length : 0;
    m_IsOwned = false;
}

uint16_t* UTF16String::Allocate(size_t units) const
{
    if (units == 0)
        return nullptr;
    void* block = AllocateWithLabel(units * sizeof(uint16_t), 16, m_Label);
    if (!block)
        throw std::bad_alloc();
    return static_cast<uint16_t*>(block);
}

void UTF16String::Free()
{
    if (m_IsOwned)
        FreeWithLabel(const_cast<uint16_t*>(m_Text), m_Label);
}

void UTF16String::TakeOver(uint16_t* text, uint32_t length)
{
    Free();
    m_Text = text;
    m_Length = length;
    m_IsOwned = text != nullptr;
}
