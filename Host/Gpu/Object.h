#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <utility>

namespace Host::Gpu
{
/// The base of everything that the GPU layer hands out. It counts who holds it, and goes with the last Ref.
///
/// Any thread may hold one or let it go. Command buffers hold all that they use until the GPU is done with them.
class Object
{
public:
    Object(const Object&) = delete;

    void Retain() const { m_Count.fetch_add(1, std::memory_order_relaxed); }
    void Release() const
    {
        if (m_Count.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete this;
    }

    std::string label; ///< for people: traces and messages show it

protected:
    Object() = default;
    virtual ~Object() = default;

private:
    mutable std::atomic<uint32_t> m_Count = 0;
};

/// Holds an object, or null. A plain pointer to one may be turned into a Ref at any time.
///
///     Ref<Buffer> buffer = device->NewBuffer(256, kStorageModeShared);
///     encoder->SetBuffer(Stage::Vertex, buffer, 0, 1);
template <class T>
class Ref
{
public:
    Ref() = default;
    Ref(T* object) : m_Object(object)
    {
        if (m_Object)
            m_Object->Retain();
    }
    Ref(const Ref& other) : Ref(other.m_Object) {}
    Ref(Ref&& other) noexcept : m_Object(std::exchange(other.m_Object, nullptr)) {}
    template <class Derived>
    Ref(const Ref<Derived>& other) : Ref(other.Get())
    {
    }
    ~Ref()
    {
        if (m_Object)
            m_Object->Release();
    }
    Ref& operator=(Ref other) noexcept
    {
        std::swap(m_Object, other.m_Object);
        return *this;
    }

    T* Get() const { return m_Object; }
    T* operator->() const { return m_Object; }
    operator T*() const { return m_Object; }

private:
    T* m_Object = nullptr;
};

/// Tells why something could not be made.
struct Error
{
    std::string description;
    std::string failureReason;
};
} // namespace Host::Gpu
