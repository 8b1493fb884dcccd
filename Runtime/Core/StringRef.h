#pragma once

#include <compare>
#include <concepts>
#include <cstddef>
#include <cstring>

namespace core
{
/// Types with characters and a length: core::string, std::string, std::string_view.
template <class T>
concept StringLike = requires(const T& text)
{
    {
        text.data()
        } -> std::same_as<const char*>;
    {
        text.size()
        } -> std::convertible_to<size_t>;
};

/// A view of characters that someone else owns. Pass it by value; it need not be NUL-terminated:
///
///     bool HasExtension(core::string_ref path, core::string_ref extension);
///     HasExtension(name, "png");
///
/// The searches work as those of std::string_view and answer `npos` when nothing is found.
class string_ref
{
public:
    static constexpr size_t npos = ~size_t(0);

    constexpr string_ref() = default;
    constexpr string_ref(const char* text) : m_Data(text), m_Size(text ? __builtin_strlen(text) : 0) {}
    constexpr string_ref(const char* text, size_t size) : m_Data(text), m_Size(size) {}
    template <StringLike T>
    requires(!std::same_as<T, string_ref>) constexpr string_ref(const T& text)
        : m_Data(text.data()), m_Size(text.size())
    {
    }

    constexpr const char* data() const { return m_Data; }
    constexpr size_t size() const { return m_Size; }
    constexpr size_t length() const { return m_Size; }
    constexpr bool empty() const { return m_Size == 0; }
    constexpr const char* begin() const { return m_Data; }
    constexpr const char* end() const { return m_Data + m_Size; }
    constexpr char operator[](size_t index) const { return m_Data[index]; }
    constexpr char front() const { return m_Data[0]; }
    constexpr char back() const { return m_Data[m_Size - 1]; }

    constexpr void remove_prefix(size_t count)
    {
        m_Data += count;
        m_Size -= count;
    }
    constexpr void remove_suffix(size_t count) { m_Size -= count; }

    /// The part from `position` on, at most `count` characters; empty when `position` lies behind the end.
    constexpr string_ref substr(size_t position, size_t count = npos) const
    {
        if (position > m_Size)
            position = m_Size;
        return {m_Data + position, count < m_Size - position ? count : m_Size - position};
    }

    bool starts_with(string_ref prefix) const
    {
        return m_Size >= prefix.m_Size && Equal(m_Data, prefix.m_Data, prefix.m_Size);
    }
    bool ends_with(string_ref suffix) const
    {
        return m_Size >= suffix.m_Size && Equal(m_Data + m_Size - suffix.m_Size, suffix.m_Data, suffix.m_Size);
    }
    bool contains(string_ref text) const { return find(text) != npos; }

    size_t find(char character, size_t start = 0) const
    {
        const void* found = start < m_Size ? memchr(m_Data + start, character, m_Size - start) : nullptr;
        return found ? static_cast<const char*>(found) - m_Data : npos;
    }
    size_t find(string_ref text, size_t start = 0) const;
    size_t rfind(char character, size_t start = npos) const { return rfind(string_ref(&character, 1), start); }
    size_t rfind(string_ref text, size_t start = npos) const;
    size_t find_first_of(string_ref characters, size_t start = 0) const;
    size_t find_first_not_of(string_ref characters, size_t start = 0) const;
    size_t find_last_of(string_ref characters, size_t start = npos) const;
    size_t find_last_not_of(string_ref characters, size_t start = npos) const;

    /// Below, equal to or above 0. Compares unsigned bytes; a text sorts behind its own beginning.
    int compare(string_ref other) const
    {
        const size_t common = m_Size < other.m_Size ? m_Size : other.m_Size;
        if (const int order = common ? memcmp(m_Data, other.m_Data, common) : 0)
            return order;
        return m_Size == other.m_Size ? 0 : m_Size < other.m_Size ? -1 : 1;
    }

    /// Converts to std::string_view, without its header.
    template <class View>
    requires(std::is_trivially_copyable_v<View>&& StringLike<View>&& requires { typename View::traits_type; }) constexpr
    operator View() const
    {
        return View(m_Data, m_Size);
    }

    /// memcmp may not be given null, which an empty view holds.
    static constexpr bool Equal(const char* a, const char* b, size_t size)
    {
        return size == 0 || __builtin_memcmp(a, b, size) == 0;
    }

private:
    const char* m_Data = nullptr;
    size_t m_Size = 0;
};

// These serve core::string as well, and every mixture of the two with literals.
constexpr bool operator==(string_ref a, string_ref b)
{
    return a.size() == b.size() && string_ref::Equal(a.data(), b.data(), a.size());
}
inline std::strong_ordering operator<=>(string_ref a, string_ref b)
{
    return a.compare(b) <=> 0;
}
} // namespace core
