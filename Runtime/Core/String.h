#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Core/StringRef.h"

#include <utility>

namespace core
{
/// The engine's text: UTF-8 bytes, always NUL-terminated. Use it as you would std::string:
///
///     core::string name = "level0";
///     name += ".assets";
///
/// Up to 24 characters live inside the object; longer texts take a block under the string's memory label, which never
/// changes once the string is made. Take arguments as `string_ref`, or as `const core::string&` to hand them on.
///
/// Functions that build a new string make it under kMemTempAlloc, for use on this thread and soon. To keep one, assign
/// it to a member, or construct the member with a label of its own: `m_Name(Format("%d", id), kMemResource)`. Copies
/// and moves into a new string never inherit a temporary label.
///
/// `string::external` makes a string that stands for characters it doesn't own. Copies of it do the same; the
/// characters are copied when the string is first changed.
class string
{
public:
    using value_type = char;
    using bitwise_movable = string;
    static constexpr size_t npos = string_ref::npos;
    static constexpr size_t kInlineCapacity = 24;

    constexpr string() : string(kMemString) {}
    constexpr explicit string(MemLabelId label) : m_Inline{{}, kInlineCapacity, kInline, label} {}
    string(const char* text, MemLabelId label = kMemString) : string(string_ref(text), label) {}
    string(const char* text, size_t size, MemLabelId label = kMemString) : string(string_ref(text, size), label) {}
    explicit string(string_ref text, MemLabelId label = kMemString) : string(label) { append(text); }
    string(size_t count, char character, MemLabelId label = kMemString) : string(label) { append(count, character); }
    string(const string& other) : string(other, LastingLabel(other)) {}
    string(const string& other, MemLabelId label) : string(label) { assign(other); }
    string(string&& other) noexcept : string(std::move(other), LastingLabel(other)) {}
    string(string&& other, MemLabelId label) : string(label) { *this = std::move(other); }
    ~string() { FreeHeapBlock(); }

    /// Wraps a NUL-terminated text, which must outlive the string and all copies made of it while it is unchanged.
    static string external(const char* text, MemLabelId label = kMemString);

    string& operator=(const string& other) { return assign(other); }
    string& operator=(string&& other);
    string& operator=(const char* text) { return assign(string_ref(text)); }
    string& operator=(string_ref text) { return assign(text); }

    // All operations take text that lies inside the string itself.
    string& assign(const string& other);
    string& assign(const char* text) { return assign(string_ref(text)); }
    string& assign(const char* text, size_t size) { return assign(string_ref(text, size)); }
    string& assign(string_ref text);

    const char* c_str() const { return m_Inline.kind == kInline ? m_Inline.characters : m_Heap.data; }
    const char* data() const { return c_str(); }
    char* data() { return Writable(); }
    size_t size() const { return m_Inline.kind == kInline ? kInlineCapacity - m_Inline.unused : m_Heap.size; }
    size_t length() const { return size(); }
    size_t capacity() const { return m_Inline.kind == kInline ? kInlineCapacity : m_Heap.capacity; }
    bool empty() const { return size() == 0; }
    MemLabelId get_label() const { return m_Inline.label; }

    const char* begin() const { return c_str(); }
    const char* end() const { return c_str() + size(); }
    char* begin() { return Writable(); }
    char* end() { return Writable() + size(); }
    char operator[](size_t index) const { return c_str()[index]; }
    char& operator[](size_t index) { return Writable()[index]; }
    char front() const { return c_str()[0]; }
    char& front() { return Writable()[0]; }
    char back() const { return c_str()[size() - 1]; }
    char& back() { return Writable()[size() - 1]; }

    /// Makes room for `capacity` characters and returns the buffer. The text stays.
    char* reserve(size_t capacity);
    void resize(size_t size, char fill = '\0');
    /// Keeps the block for the next text.
    void clear();

    void push_back(char character);
    void pop_back() { resize(size() - 1); }
    string& append(const char* text, size_t size) { return append(string_ref(text, size)); }
    string& append(string_ref text);
    string& append(size_t count, char character);
    string& operator+=(string_ref text) { return append(text); }
    string& operator+=(char character)
    {
        push_back(character);
        return *this;
    }

    /// Replaces `length` characters by `count` characters of `source`. With a null source, the caller fills them in.
    void replace(size_t position, size_t length, const char* source, size_t count);
    string& replace(size_t position, size_t length, string_ref text)
    {
        replace(position, length, text.empty() ? "" : text.data(), text.size());
        return *this;
    }
    string& insert(size_t position, string_ref text) { return replace(position, 0, text); }
    string& erase(size_t position = 0, size_t count = npos) { return replace(position, count, string_ref()); }

    string substr(size_t position, size_t count = npos) const
    {
        return string(string_ref(*this).substr(position, count), LastingLabel(*this));
    }
    bool starts_with(string_ref text) const { return string_ref(*this).starts_with(text); }
    bool ends_with(string_ref text) const { return string_ref(*this).ends_with(text); }
    bool contains(string_ref text) const { return string_ref(*this).contains(text); }
    int compare(string_ref text) const { return string_ref(*this).compare(text); }
    size_t find(char character, size_t start = 0) const { return string_ref(*this).find(character, start); }
    size_t find(string_ref text, size_t start = 0) const { return string_ref(*this).find(text, start); }
    size_t rfind(char character, size_t start = npos) const { return string_ref(*this).rfind(character, start); }
    size_t rfind(string_ref text, size_t start = npos) const { return string_ref(*this).rfind(text, start); }
    size_t find_first_of(string_ref set, size_t start = 0) const { return string_ref(*this).find_first_of(set, start); }
    size_t find_last_of(string_ref set, size_t start = npos) const
    {
        return string_ref(*this).find_last_of(set, start);
    }
    size_t find_first_not_of(string_ref set, size_t start = 0) const
    {
        return string_ref(*this).find_first_not_of(set, start);
    }
    size_t find_last_not_of(string_ref set, size_t start = npos) const
    {
        return string_ref(*this).find_last_not_of(set, start);
    }

    /// Converts to std::string_view, without its header.
    template <class View>
    requires(std::is_trivially_copyable_v<View>&& StringLike<View>&& requires { typename View::traits_type; })
    operator View() const
    {
        return View(c_str(), size());
    }

private:
    enum Kind : uint8_t
    {
        kHeap,     ///< `data` is a block of capacity + 1 bytes that the string owns
        kInline,   ///< the characters lie in the object
        kExternal, ///< `data` is someone else's; the capacity is 0, so that every change takes a copy first
    };

    // The two share the first 24 bytes. With 24 characters inline, `unused` is 0 and so their terminator.
    struct HeapAllocatedRepresentation
    {
        char* data;
        uint64_t capacity;
        uint64_t size;
    };
    struct StackAllocatedRepresentation
    {
        char characters[kInlineCapacity];
        uint8_t unused;
        Kind kind;
        MemLabelId label;
    };

    static MemLabelId LastingLabel(const string& source)
    {
        return source.get_label().IsTemporary() ? kMemString : source.get_label();
    }
    char* Buffer() { return m_Inline.kind == kInline ? m_Inline.characters : m_Heap.data; }
    char* Writable() { return m_Inline.kind == kExternal ? reserve(0) : Buffer(); }
    bool Contains(const char* text) const { return text >= c_str() && text <= c_str() + size(); }
    void SetSize(size_t size);
    void SetExternal(const char* text, size_t size);
    void Reset();
    void FreeHeapBlock();

    union
    {
        StackAllocatedRepresentation m_Inline;
        HeapAllocatedRepresentation m_Heap;
    };
};

static_assert(sizeof(string) == 32);

/// Both texts in a new string under the label of the string among them.
string ConcatStringAndCString(const string& first, const char* second);
string StringConcat(const char* first, const string& second);

string operator+(const string& first, string_ref second);
string operator+(string&& first, string_ref second);
inline string operator+(const char* first, const string& second)
{
    return StringConcat(first, second);
}

/// The position of the first NUL, or N when there is none: for literals, and known when compiling.
template <size_t N>
constexpr size_t StringLiteralLength(const char (&literal)[N])
{
    size_t length = 0;
    while (length < N && literal[length] != '\0')
        ++length;
    return length;
}
} // namespace core
