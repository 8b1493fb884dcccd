#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/Core/BitwiseMovable.h"

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <type_traits>
#include <utility>

/// The part that is the same for all element types: the fields, and the routines that get memory for them.
class DynamicArrayBase
{
protected:
    constexpr explicit DynamicArrayBase(MemLabelId label) : m_Label(label) {}

    // These routines move elements by copying their bytes. All throw std::bad_alloc when no memory is left.

    /// Makes room for `count` elements: exactly so many, or at least twice the present capacity.
    void DynamicArrayReserve(size_t count, bool exact, size_t elementSize, size_t alignment);
    void DynamicArrayReallocate(size_t capacity, size_t elementSize, size_t alignment);
    /// Doubles the capacity, which begins with 1.
    void DynamicArrayGrow(size_t elementSize, size_t alignment);

    static void* AllocateElements(size_t count, size_t elementSize, size_t alignment, MemLabelId label);
    void FreeBuffer();
    /// Whether an array under `label` may free our buffer.
    bool BufferSuits(MemLabelId label) const;

    bool OwnsMemory() const { return (m_CapacityWord & 1) == 0; }

    void* m_Data = nullptr;
    MemLabelId m_Label;
    uint64_t m_Size = 0;
    uint64_t m_CapacityWord = 1; ///< the capacity times 2, plus 1 when the memory belongs to someone else
};

/// The engine's growable array. Use it as you would std::vector:
///
///     dynamic_array<int> list;                        // or, for a short life: dynamic_array<int> list(kMemTempAlloc);
///     list.push_back(3);
///     for (int& value : list) ...
///
/// An array takes its memory under its label, which never changes once it is made; like strings, copies and moves into
/// a new array never inherit a temporary label. It may also stand for memory of someone else (`assign_external`), which
/// it copies when it grows. Arguments may refer to the array's own elements.
template <class T>
class dynamic_array : private DynamicArrayBase
{
public:
    using value_type = T;
    using iterator = T*;
    using const_iterator = const T*;
    using bitwise_movable = dynamic_array;

    constexpr dynamic_array() : dynamic_array(kMemDynamicArray) {}
    constexpr explicit dynamic_array(MemLabelId label) : DynamicArrayBase(label) {}
    explicit dynamic_array(size_t size, MemLabelId label = kMemDynamicArray) : dynamic_array(label) { resize(size); }
    dynamic_array(size_t size, const T& value, MemLabelId label = kMemDynamicArray) : dynamic_array(label)
    {
        resize(size, value);
    }
    dynamic_array(std::initializer_list<T> elements, MemLabelId label = kMemDynamicArray) : dynamic_array(label)
    {
        assign(elements.begin(), elements.end());
    }
    dynamic_array(const T* first, const T* last, MemLabelId label = kMemDynamicArray) : dynamic_array(label)
    {
        assign(first, last);
    }
    dynamic_array(const dynamic_array& other) : dynamic_array(other, LastingLabel(other)) {}
    dynamic_array(const dynamic_array& other, MemLabelId label) : dynamic_array(other.begin(), other.end(), label) {}
    dynamic_array(dynamic_array&& other) noexcept : dynamic_array(std::move(other), LastingLabel(other)) {}
    dynamic_array(dynamic_array&& other, MemLabelId label) : dynamic_array(label) { *this = std::move(other); }
    ~dynamic_array()
    {
        Destroy(begin(), end());
        FreeBuffer();
    }

    dynamic_array& operator=(const dynamic_array& other)
    {
        if (this != &other)
            assign(other.begin(), other.end());
        return *this;
    }
    dynamic_array& operator=(dynamic_array&& other);
    dynamic_array& operator=(std::initializer_list<T> elements)
    {
        assign(elements.begin(), elements.end());
        return *this;
    }

    /// Stands for `size` elements that belong to someone else, until it grows. They may be changed through the array.
    void assign_external(T* elements, size_t size) requires std::is_trivially_copyable_v<T>
    {
        clear_dealloc();
        m_Data = elements;
        m_Size = size;
        m_CapacityWord = size * 2 + 1;
    }
    bool owns_memory() const { return OwnsMemory(); }

    T* data() { return static_cast<T*>(m_Data); }
    const T* data() const { return static_cast<const T*>(m_Data); }
    size_t size() const { return m_Size; }
    size_t capacity() const { return m_CapacityWord / 2; }
    bool empty() const { return m_Size == 0; }
    MemLabelId get_label() const { return m_Label; }

    T* begin() { return data(); }
    T* end() { return data() + m_Size; }
    const T* begin() const { return data(); }
    const T* end() const { return data() + m_Size; }
    T& operator[](size_t index) { return data()[Checked(index)]; }
    const T& operator[](size_t index) const { return data()[Checked(index)]; }
    T& front() { return data()[Checked(0)]; }
    const T& front() const { return data()[Checked(0)]; }
    T& back() { return data()[Checked(m_Size - 1)]; }
    const T& back() const { return data()[Checked(m_Size - 1)]; }

    /// Without `exact`, at least twice the present capacity, for arrays that will go on growing.
    void reserve(size_t count, bool exact = true)
    {
        if (count > capacity())
            Reserve(count, exact);
    }
    void shrink_to_fit()
    {
        if (OwnsMemory() && capacity() > m_Size)
            Reallocate(m_Size);
    }

    void resize(size_t size)
    {
        const size_t oldSize = m_Size;
        ShrinkOrReserve(size);
        if constexpr (std::is_trivial_v<T>)
        {
            if (size > oldSize)
                __builtin_memset(static_cast<void*>(data() + oldSize), 0, (size - oldSize) * sizeof(T));
            m_Size = size;
        }
        else
        {
            while (m_Size < size)
                Construct(data() + m_Size++);
        }
    }
    void resize(size_t size, const T& value)
    {
        if (size <= m_Size)
            ShrinkOrReserve(size);
        else
            insert(end(), size - m_Size, value);
    }
    /// New elements hold whatever the memory held.
    void resize_uninitialized(size_t size) requires std::is_trivially_copyable_v<T>
    {
        ShrinkOrReserve(size);
        m_Size = size;
    }

    /// Keeps the memory for the next elements.
    void clear() { Shrink(0); }
    void clear_dealloc()
    {
        Destroy(begin(), end());
        FreeBuffer();
        Forget();
    }

    void push_back(const T& value) { emplace_back(value); }
    void push_back(T&& value) { emplace_back(std::move(value)); }
    template <class... Arguments>
    T& emplace_back(Arguments&&... arguments)
    {
        if (m_Size + 1 > capacity())
        {
            LooseElement element(std::forward<Arguments>(arguments)...);
            Grow();
            element.MoveTo(end());
        }
        else
        {
            Construct(end(), std::forward<Arguments>(arguments)...);
        }
        return data()[m_Size++];
    }
    void pop_back() { Shrink(Checked(m_Size - 1)); }

    // The range must hold objects from which a T can be made. They may be the array's own elements.
    template <class Iterator>
    void assign(Iterator first, Iterator last) requires(!std::is_integral_v<Iterator>)
    {
        if (IsOwn(first))
        {
            dynamic_array copy(m_Label);
            copy.AssignForeign(first, last);
            *this = std::move(copy);
        }
        else
        {
            AssignForeign(first, last);
        }
    }
    void assign(size_t count, const T& value)
    {
        const T copy(value);
        clear();
        insert(end(), count, copy);
    }

    T* insert(const T* position, const T& value) { return emplace(position, value); }
    T* insert(const T* position, T&& value) { return emplace(position, std::move(value)); }
    T* insert(const T* position, size_t count, const T& value)
    {
        const T copy(value);
        T* gap = OpenGap(position, count);
        for (size_t i = 0; i < count; ++i)
            Construct(gap + i, copy);
        return gap;
    }
    template <class Iterator>
    T* insert(const T* position, Iterator first, Iterator last) requires(!std::is_integral_v<Iterator>)
    {
        if (IsOwn(first))
        {
            const dynamic_array copy(first, last, m_Label);
            return insert(position, copy.begin(), copy.end());
        }
        T* gap = OpenGap(position, last - first);
        if constexpr (std::is_trivially_copyable_v<T> && std::is_convertible_v<Iterator, const T*>)
        {
            if (first != last)
                __builtin_memcpy(static_cast<void*>(gap), first, (last - first) * sizeof(T));
        }
        else
        {
            for (T* element = gap; first != last; ++first, ++element)
                Construct(element, *first);
        }
        return gap;
    }
    template <class... Arguments>
    T* emplace(const T* position, Arguments&&... arguments)
    {
        LooseElement element(std::forward<Arguments>(arguments)...);
        T* gap = OpenGap(position, 1);
        element.MoveTo(gap);
        return gap;
    }

    T* erase(const T* position) { return erase(position, position + 1); }
    T* erase(const T* first, const T* last)
    {
        Assert(data() <= first && first <= last && last <= end(), "an array erases only what it holds");
        T* gap = const_cast<T*>(first);
        const size_t count = last - first;
        Destroy(gap, gap + count);
        RelocateObjects(gap + count, end(), gap);
        SetShrunkSize(m_Size - count);
        return gap;
    }
    /// Moves the last element to the place of the erased one. That is quick, but changes the order.
    T* erase_swap_back(const T* position)
    {
        T* place = const_cast<T*>(position);
        if (place != &back())
            *place = std::move(back());
        pop_back();
        return place;
    }

    void swap(dynamic_array& other)
    {
        dynamic_array ours(std::move(*this), m_Label);
        *this = std::move(other);
        other = std::move(ours);
    }

    friend bool operator==(const dynamic_array& a, const dynamic_array& b)
    {
        if (a.size() != b.size())
            return false;
        for (size_t i = 0; i < a.size(); ++i)
            if (!(a[i] == b[i]))
                return false;
        return true;
    }

private:
    size_t Checked(size_t index) const
    {
        Assert(index < m_Size, "an array is asked only for elements that it has");
        return index;
    }

    static MemLabelId LastingLabel(const dynamic_array& source)
    {
        return source.m_Label.IsTemporary() ? kMemDynamicArray : source.m_Label;
    }

    template <class Iterator>
    bool IsOwn(const Iterator& iterator) const
    {
        if constexpr (std::is_pointer_v<Iterator>)
        {
            const void* element = iterator;
            return element >= data() && element < data() + m_Size;
        }
        return false;
    }

    template <class Iterator>
    void AssignForeign(Iterator first, Iterator last)
    {
        clear();
        reserve(last - first);
        if constexpr (std::is_trivially_copyable_v<T> &&
                      (std::is_same_v<Iterator, const T*> || std::is_same_v<Iterator, T*>))
        {
            if (first != last)
                __builtin_memcpy(static_cast<void*>(data()), first, (last - first) * sizeof(T));
            m_Size = last - first;
        }
        else
        {
            for (; first != last; ++first, ++m_Size)
                Construct(end(), *first);
        }
    }

    template <class... Arguments>
    static void Construct(T* place, Arguments&&... arguments)
    {
        ::new (static_cast<void*>(place)) T(std::forward<Arguments>(arguments)...);
    }

    static void Destroy(T* first, T* last)
    {
        if constexpr (!std::is_trivially_destructible_v<T>)
            for (; first != last; ++first)
                first->~T();
    }

    /// An element made before the others move, since its arguments may refer to one of them.
    class LooseElement
    {
    public:
        template <class... Arguments>
        explicit LooseElement(Arguments&&... arguments)
        {
            Construct(Get(), std::forward<Arguments>(arguments)...);
        }
        void MoveTo(T* place) { RelocateObjects(Get(), Get() + 1, place); }

    private:
        T* Get() { return reinterpret_cast<T*>(m_Storage); }
        alignas(T) unsigned char m_Storage[sizeof(T)];
    };

    // The shared routines, or their like for elements that must be moved one by one.
    void Reserve(size_t count, bool exact)
    {
        if constexpr (BitwiseMovable<T>)
            DynamicArrayReserve(count, exact, sizeof(T), alignof(T));
        else
            Reallocate(exact || count > 2 * capacity() ? count : 2 * capacity());
    }
    void Grow()
    {
        if constexpr (BitwiseMovable<T>)
            DynamicArrayGrow(sizeof(T), alignof(T));
        else
            Reallocate(capacity() ? 2 * capacity() : 1);
    }
    void Reallocate(size_t capacity)
    {
        if constexpr (BitwiseMovable<T>)
        {
            DynamicArrayReallocate(capacity, sizeof(T), alignof(T));
        }
        else
        {
            T* buffer = static_cast<T*>(AllocateElements(capacity, sizeof(T), alignof(T), m_Label));
            RelocateObjects(begin(), end(), buffer);
            FreeBuffer();
            m_Data = buffer;
            m_CapacityWord = capacity * 2;
        }
    }

    void SetShrunkSize(size_t size)
    {
        m_Size = size;
        if (!OwnsMemory())
            m_CapacityWord = size * 2 + 1;
    }

    void Shrink(size_t size)
    {
        Destroy(data() + size, end());
        SetShrunkSize(size);
    }
    /// Destroys what lies behind `size`, or makes room up to it.
    void ShrinkOrReserve(size_t size)
    {
        if (size > m_Size)
            reserve(size, false);
        else
            Shrink(size);
    }

    T* OpenGap(const T* position, size_t count)
    {
        const size_t index = position - data();
        Assert(index <= m_Size, "elements are inserted before others, or at the end");
        reserve(m_Size + count, false);
        T* gap = data() + index;
        RelocateObjects(gap, end(), gap + count);
        m_Size += count;
        return gap;
    }

    void Forget()
    {
        m_Data = nullptr;
        m_Size = 0;
        m_CapacityWord = 1;
    }
};

template <class T>
dynamic_array<T>& dynamic_array<T>::operator=(dynamic_array&& other)
{
    if (this == &other)
        return *this;
    if (!other.OwnsMemory() || other.BufferSuits(m_Label))
    {
        Destroy(begin(), end());
        FreeBuffer();
        m_Data = other.m_Data;
        m_Size = other.m_Size;
        m_CapacityWord = other.m_CapacityWord;
    }
    else
    {
        clear();
        reserve(other.capacity());
        RelocateObjects(other.begin(), other.end(), begin());
        m_Size = other.m_Size;
        other.FreeBuffer();
    }
    other.Forget();
    return *this;
}

// As for std::vector: they keep the order, and return how many elements they removed.
template <class T, class Predicate>
size_t erase_if(dynamic_array<T>& array, Predicate predicate)
{
    size_t kept = 0;
    for (size_t i = 0; i < array.size(); ++i)
        if (!predicate(array[i]))
        {
            if (kept != i)
                array[kept] = std::move(array[i]);
            ++kept;
        }
    const size_t erased = array.size() - kept;
    array.erase(array.begin() + kept, array.end());
    return erased;
}
template <class T>
size_t erase(dynamic_array<T>& array, const std::type_identity_t<T>& value)
{
    return erase_if(array, [&](const T& element) { return element == value; });
}

/// Removes the first element that is the value, if there is one. The last element takes its place.
template <class T>
void erase_swap_back(dynamic_array<T>& array, const std::type_identity_t<T>& value)
{
    for (const T& element : array)
        if (element == value)
        {
            array.erase_swap_back(&element);
            return;
        }
}

/// Whether the value is in an array, or in any other sequence.
template <class Sequence, class Value>
constexpr bool contains(const Sequence& sequence, const Value& value)
{
    for (const auto& element : sequence)
        if (element == value)
            return true;
    return false;
}
