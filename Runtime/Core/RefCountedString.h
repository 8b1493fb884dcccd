#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Core/StringRef.h"

/// A text that never changes and that many objects share: copying one counts a reference. Names of objects are such.
///
///     RefCountedString name("Main Camera", kMemBaseObject);
///     m_Name = name;
///
/// Copies may be made and dropped on different threads; one object belongs to one thread at a time. The names in
/// CommonTypeTreeStrings and the empty text take no memory.
class RefCountedString
{
public:
    using value_type = char;
    using bitwise_movable = RefCountedString;

    RefCountedString();
    explicit RefCountedString(core::string_ref text, MemLabelId label = kMemString) : m_Text(nullptr)
    {
        Assign(text, label);
    }
    RefCountedString(const RefCountedString& other) : m_Text(other.m_Text) { Retain(m_Text); }
    RefCountedString(RefCountedString&& other) noexcept : RefCountedString() { Swap(other); }
    ~RefCountedString() { Release(m_Text); }

    RefCountedString& operator=(const RefCountedString& other)
    {
        Retain(other.m_Text);
        Replace(other.m_Text);
        return *this;
    }
    RefCountedString& operator=(RefCountedString&& other) noexcept
    {
        Swap(other);
        return *this;
    }
    void Assign(core::string_ref text, MemLabelId label);

    void ResetToEmpty();
    /// Leaves no text at all, which is other than the empty one.
    void Release() { Replace(nullptr); }

    const char* c_str() const { return m_Text; }
    const char* data() const { return m_Text; }
    size_t size() const { return m_Text ? strlen(m_Text) : 0; }
    bool empty() const { return !m_Text || *m_Text == '\0'; }

    friend bool operator==(const RefCountedString& a, core::string_ref b) { return core::string_ref(a) == b; }

private:
    struct Header;

    static void Retain(const char* text);
    static void Release(const char* text);
    void Replace(const char* text)
    {
        Release(m_Text);
        m_Text = text;
    }
    void Swap(RefCountedString& other)
    {
        const char* text = m_Text;
        m_Text = other.m_Text;
        other.m_Text = text;
    }

    const char* m_Text;
};
