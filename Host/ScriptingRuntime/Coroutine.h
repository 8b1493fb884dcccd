#pragma once

#include "Host/ScriptingRuntime/Object.h"

#include <coroutine>
#include <cstddef>
#include <source_location>

namespace System
{

/// Steps through something, one value at a time. A function that returns an IEnumerator* and says `co_yield` makes one:
///
///     IEnumerator* Blink()
///     {
///         for (int i = 0; i < 3; ++i)
///         {
///             light->SetActive(i % 2);
///             co_yield New<WaitForSeconds>(0.5F);
///         }
///         co_yield nullptr; // a frame
///     }
///
/// A class derived from it does the same by hand.
struct IEnumerator : Object
{
    /// Runs on to the next value. Returns false at the end.
    virtual bool MoveNext() = 0;
    virtual Object* Current() = 0;
};

} // namespace System

namespace Scripting
{

/// Returns memory for a coroutine's frame. The collector finds the references in it.
void* AllocateFrame(size_t size);

class EnumeratorPromise
{
public:
    static void* operator new(size_t size) { return AllocateFrame(size); }
    static void operator delete(void*, size_t) {} // the collector frees it

    System::IEnumerator* get_return_object();
    std::suspend_always initial_suspend(std::source_location place = std::source_location::current()) noexcept
    {
        m_Function = place.function_name();
        return {};
    }
    std::suspend_always final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { throw; }

    std::suspend_always yield_value(System::Object* value)
    {
        m_Current = value;
        return {};
    }

private:
    friend struct CoroutineEnumerator;
    System::Object* m_Current = nullptr;
    const char* m_Function = nullptr; // shown in stack traces
};

} // namespace Scripting

template <class... Arguments>
struct std::coroutine_traits<System::IEnumerator*, Arguments...>
{
    using promise_type = Scripting::EnumeratorPromise;
};
