/*
 * Keeps a text in one of three forms: inside the object, in a heap block, or as a pointer to
 * foreign characters. Edits such as append and replace first get a buffer the string owns, from
 * reserve or Writable, then fill it and end with SetSize, which stores the length and the
 * terminator. The forms share their bytes, so a heap block must be freed or handed over before
 * another form is written over it.
 */
#include "Runtime/Core/String.h"

#include "Runtime/Allocator/Allocate.h"

#include <algorithm>

namespace core
{
namespace
{
constexpr uint64_t kBlockAlignment = 16;

/// `block` is null for a new one. The memory manager has reported the failure when this throws.
char* ResizeBlock(char* block, size_t capacity, MemLabelId label)
{
    // The extra byte is for the terminator. It would make npos wrap to 0, so that capacity counts
    // as a failure.
    void* resized =
        capacity == string::npos ? nullptr : ReallocateWithLabel(block, capacity + 1, kBlockAlignment, label);
    if (!resized)
        throw std::bad_alloc();
    return static_cast<char*>(resized);
}
} // namespace

string string::external(const char* text, MemLabelId label)
{
    string result(label);
    result.SetExternal(text, strlen(text));
    return result;
}

string& string::operator=(string&& other)
{
    if (this == &other)
        return *this;
    // This comes before our block is freed, because the foreign text may lie in that very block;
    // assign checks for it.
    if (other.m_Inline.kind == kExternal)
    {
        assign(other);
        other.Reset();
        return *this;
    }

    FreeHeapBlock();
    Reset();
    const MemLabelId label = m_Inline.label;
    if (other.m_Inline.kind == kInline || other.m_Inline.label == label)
    {
        // This copies all three heap fields too, as they lie under the characters. The block
        // changes hands, so the other string is reset below without freeing it.
        m_Inline = other.m_Inline;
        m_Inline.label = label;
    }
    else
    {
        // A block has to be freed under the label it was allocated with, and ours can't change, so
        // the characters are copied instead.
        assign(other);
        other.FreeHeapBlock();
    }
    other.Reset();
    return *this;
}

string& string::assign(const string& other)
{
    if (this == &other)
        return *this;
    // Sharing a pointer into our own buffer would leave it dangling once the block is freed or the
    // object's bytes are overwritten. Such text is copied like an owned one.
    const bool wrapsOurText = m_Inline.kind != kExternal && Contains(other.c_str());
    if (other.m_Inline.kind != kExternal || wrapsOurText)
        return assign(string_ref(other));
    FreeHeapBlock();
    SetExternal(other.m_Heap.data, other.m_Heap.size);
    return *this;
}

string& string::assign(string_ref text)
{
    if (m_Inline.kind == kExternal)
        Reset();
    // Part of our own text can't be longer than the whole, so it fits without reserve and only
    // slides to the front. The ranges may overlap, hence memmove.
    if (Contains(text.data()))
    {
        memmove(Buffer(), text.data(), text.size());
    }
    else
    {
        // With the old text gone, reserve has no characters to carry over when the text leaves the
        // object.
        clear();
        char* buffer = reserve(text.size());
        if (!text.empty())
            memcpy(buffer, text.data(), text.size());
    }
    SetSize(text.size());
    return *this;
}

char* string::reserve(size_t capacity)
{
    if (m_Inline.kind == kHeap)
    {
        if (capacity > m_Heap.capacity)
        {
            m_Heap.data = ResizeBlock(m_Heap.data, capacity, m_Inline.label);
            m_Heap.capacity = capacity;
        }
        return m_Heap.data;
    }

    if (m_Inline.kind == kInline && capacity <= kInlineCapacity)
        return m_Inline.characters;

    const size_t length = size();
    // Writable asks for 0 to get a copy of foreign text, so the request is raised to the length. A
    // foreign text of 10 characters then moves into the object, one of 30 into a block of 31
    // bytes.
    capacity = std::max(capacity, length);
    const char* text = c_str();
    if (capacity <= kInlineCapacity)
    {
        m_Inline.kind = kInline;
        memcpy(m_Inline.characters, text, length);
    }
    else
    {
        // No field has changed yet, so a failed allocation leaves the string as it was. The inline
        // characters must also be copied out before the heap fields overwrite them.
        char* block = ResizeBlock(nullptr, capacity, m_Inline.label);
        memcpy(block, text, length);
        m_Inline.kind = kHeap;
        m_Heap.data = block;
        m_Heap.capacity = capacity;
    }
    SetSize(length);
    return Buffer();
}

void string::resize(size_t size, char fill)
{
    const size_t oldSize = this->size();
    if (size > oldSize)
    {
        append(size - oldSize, fill);
    }
    else
    {
        // SetSize writes a terminator, which must not land in foreign characters.
        Writable();
        SetSize(size);
    }
}

void string::clear()
{
    if (m_Inline.kind == kHeap)
        SetSize(0);
    else
        Reset();
}

void string::push_back(char character)
{
    const size_t newSize = size() + 1;
    // Doubling keeps repeated calls from reallocating each time: the 25th character asks for room
    // for 50. Foreign text has capacity 0 and so always goes through reserve.
    char* buffer = newSize > capacity() ? reserve(2 * newSize) : Buffer();
    buffer[newSize - 1] = character;
    SetSize(newSize);
}

string& string::append(string_ref text)
{
    if (text.empty())
        return *this;
    const size_t oldSize = size();
    const size_t newSize = oldSize + text.size();
    const char* source = text.data();
    char* buffer = Buffer();
    if (newSize > capacity())
    {
        const bool ownText = Contains(source);
        // Growing can move or overwrite the characters that `source` points to, so its distance
        // from the start is kept and applied to the new buffer.
        const size_t offset = ownText ? source - buffer : 0;
        buffer = reserve(std::max(newSize, 2 * capacity()));
        if (ownText)
            source = buffer + offset;
    }
    memcpy(buffer + oldSize, source, text.size());
    SetSize(newSize);
    return *this;
}

string& string::append(size_t count, char character)
{
    const size_t oldSize = size();
    const size_t newSize = oldSize + count;
    // Foreign text gets here only when it is empty and `count` is 0; otherwise its capacity of 0
    // leads to reserve.
    char* buffer = newSize > capacity() ? reserve(std::max(newSize, 2 * capacity())) : Writable();
    memset(buffer + oldSize, character, count);
    SetSize(newSize);
    return *this;
}

void string::replace(size_t position, size_t length, const char* source, size_t count)
{
    // Moving the tail could overwrite the source, so it is copied first. The second call sees text
    // outside this string and goes straight on.
    if (source && count != 0 && Contains(source))
    {
        const string copy(source, count, kMemTempAlloc);
        replace(position, length, copy.c_str(), count);
        return;
    }

    const size_t oldSize = size();
    position = std::min(position, oldSize);
    length = std::min(length, oldSize - position);
    const size_t newSize = oldSize - length + count;
    char* buffer = reserve(newSize);
    // The tail moves before the new text is written over it. Replacing the first 5 characters of
    // "level0" by "map" moves the "0" from 5 to 3 and gives a size of 6 - 5 + 3 = 4.
    memmove(buffer + position + count, buffer + position + length, oldSize - position - length);
    if (source)
        memcpy(buffer + position, source, count);
    SetSize(newSize);
}

void string::SetSize(size_t size)
{
    if (m_Inline.kind == kInline)
    {
        // In this order: with 24 characters the two are the same byte.
        m_Inline.unused = kInlineCapacity - size;
        Buffer()[size] = '\0';
    }
    else
    {
        m_Heap.size = size;
        m_Heap.data[size] = '\0';
    }
}

void string::SetExternal(const char* text, size_t size)
{
    // The capacity of 0 and the kind guard the characters against writing, now that const is cast
    // away. A block held before must already be freed.
    m_Inline.kind = kExternal;
    m_Heap.data = const_cast<char*>(text);
    m_Heap.capacity = 0;
    m_Heap.size = size;
}

void string::Reset()
{
    m_Inline.kind = kInline;
    SetSize(0);
}

void string::FreeHeapBlock()
{
    if (m_Inline.kind == kHeap)
        FreeWithLabel(m_Heap.data, m_Inline.label);
}

string ConcatStringAndCString(const string& first, const char* second)
{
    return first + string_ref(second);
}

string StringConcat(const char* first, const string& second)
{
    string result(second.get_label());
    const string_ref firstText = first;
    result.reserve(firstText.size() + second.size());
    result.append(firstText).append(second);
    return result;
}

string operator+(const string& first, string_ref second)
{
    string result(first.get_label());
    result.reserve(first.size() + second.size());
    result.append(first).append(second);
    return result;
}

string operator+(string&& first, string_ref second)
{
    first.append(second);
    // Naming the label keeps a temporary one, so the block is passed on; the plain move would
    // switch to a lasting label and copy.
    return string(std::move(first), first.get_label());
}
} // namespace core
