#include "Host/ScriptingRuntime/Coroutine.h"

#include "Host/ScriptingRuntime/Class.h"
#include "Host/ScriptingRuntime/Collector.h"
#include "Host/ScriptingRuntime/Thread.h"

namespace Scripting
{

/// The enumerator behind a function with `co_yield`. Its finalizer runs the destructors of a function that nobody
/// stepped to its end.
struct CoroutineEnumerator final : System::IEnumerator
{
    explicit CoroutineEnumerator(EnumeratorPromise& promise)
        : m_Frame(std::coroutine_handle<EnumeratorPromise>::from_promise(promise))
    {
    }

    ~CoroutineEnumerator()
    {
        if (m_Frame)
            m_Frame.destroy();
    }

    bool MoveNext() override
    {
        if (!m_Frame)
            return false;
        struct EndOfStep
        {
            CoroutineEnumerator& enumerator;
            ~EndOfStep()
            {
                if (enumerator.m_Frame.done()) // at its end, or left by an exception
                    enumerator.End();
            }
        } end{*this};
        const CallFrame frame(m_Frame.promise().m_Function);
        m_Frame.promise().m_Current = nullptr;
        m_Frame.resume();
        return !m_Frame.done();
    }

    System::Object* Current() override { return m_Frame ? m_Frame.promise().m_Current : nullptr; }

private:
    void End()
    {
        Collector::DropFinalizer(this);
        std::exchange(m_Frame, nullptr).destroy();
    }

    std::coroutine_handle<EnumeratorPromise> m_Frame;
};

void* AllocateFrame(size_t size)
{
    // A frame has null in the place where an object has its class. Searches of the heap tell them apart by this.
    void* memory = Collector::Allocate(kObjectHeaderSize + size);
    if (!memory)
        throw std::bad_alloc();
    return static_cast<char*>(memory) + kObjectHeaderSize;
}

System::IEnumerator* EnumeratorPromise::get_return_object()
{
    return New<CoroutineEnumerator>(*this);
}

static const auto s_IEnumerator = Class<System::IEnumerator>("System.Collections.IEnumerator", "mscorlib.dll")
                                      .Interface()
                                      .Method("MoveNext", &System::IEnumerator::MoveNext)
                                      .Method("get_Current", &System::IEnumerator::Current);

static const auto s_CoroutineEnumerator =
    Class<CoroutineEnumerator, System::IEnumerator>("System.Collections.CoroutineEnumerator", "mscorlib.dll");

} // namespace Scripting
