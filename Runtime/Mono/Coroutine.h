#pragma once

#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Core/StringRef.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

class AsyncOperation;
class MonoBehaviour;
class Object;

/// A script's enumerator that a behaviour runs step by step. What it yields says when it goes on: in the next frame,
/// after some seconds, when another coroutine or an operation in the background is done.
///
/// Everything that will run it again holds a reference: a delayed call, an operation, the coroutine it waits for.
/// Without any, it is over. Scripts hold it through an object of their class Coroutine. Main thread only.
class Coroutine
{
public:
    Coroutine(MonoBehaviour& behaviour, ScriptingObjectPtr enumerator, ScriptingMethodPtr method,
              ScriptingMethodPtr getCurrent);
    Coroutine(const Coroutine&) = delete;

    /// Runs one step, and what follows from it at once. Returns false when the step ended in an exception.
    bool Run();
    /// Ends it: it can't be run again. Cancel the delayed calls that would run it first.
    void Stop();
    void CancelResumption(int32_t behaviourID);

    void Retain() { ++m_References; }
    bool Release(); ///< false: it is gone
    /// Whether it will never run again, and only exists for its script object, which scripts may keep.
    bool IsOver() const { return m_References == 0; }

    ScriptingObjectPtr GetEnumerator() const { return m_Enumerator.Resolve(); }
    ScriptingMethodPtr GetMethod() const { return m_Method; } ///< null when started from an enumerator
    const Coroutine* GetWaiter() const { return m_Waiter; }
    bool IsNested() const { return m_IsNested; }

    /// The script object for it.
    ScriptingObjectPtr CreateWrapper();
    /// Called by the script object's finalizer.
    static void ReleaseFromManaged(Coroutine* coroutine);

    /// The callback of the delayed calls that run a coroutine.
    static int32_t ContinueCallback(Object* behaviour, void* coroutine);

private:
    ~Coroutine() = default;

    Coroutine* End();
    Coroutine* Step(bool& threw);
    bool HandleYieldedValue(ScriptingObjectPtr value);
    void Schedule(uint32_t mode, float delay);
    void WaitForNested(ScriptingObjectPtr enumerator);
    bool WaitForCoroutine(Coroutine& other);
    void WaitForOperation(AsyncOperation* operation);
    void LinkWaiter(Coroutine& waiter);
    Coroutine* TakeWaiter();

    ListNode<Coroutine> m_Node{this};
    ScriptingGCHandle m_Enumerator;
    ScriptingGCHandle m_Wrapper;
    ScriptingMethodPtr m_Method;
    ScriptingMethodPtr m_GetCurrent;
    MonoBehaviour* m_Behaviour; // null when stopped
    int32_t m_References = 1;
    bool m_IsFinished = false;
    bool m_IsNested = false; // started by the one that waits for it, which yielded an enumerator
    Coroutine* m_Waiter = nullptr;
    Coroutine* m_WaitingFor = nullptr;
    AsyncOperation* m_Operation = nullptr; // that it waits for
};

struct CoroutineStart
{
    bool succeeded;
    Coroutine* coroutine; ///< null when it is over already
};
/// Runs the first step at once.
CoroutineStart TryCreateAndRunCoroutine(MonoBehaviour& behaviour, ScriptingObjectPtr enumerator,
                                        ScriptingMethodPtr method);

// Scripts call these. They get the script object; null when nothing was started, or it is over already.
ScriptingObjectPtr StartCoroutineManaged(MonoBehaviour& behaviour, core::string_ref methodName,
                                         ScriptingObjectPtr argument);
ScriptingObjectPtr StartCoroutineFromEnumerator(MonoBehaviour& behaviour, ScriptingObjectPtr enumerator);
Coroutine* StartCoroutineFromMethodResult(MonoBehaviour& behaviour, ScriptingMethodPtr method,
                                          ScriptingObjectPtr result);
void StopCoroutineByName(MonoBehaviour& behaviour, core::string_ref methodName);
void StopCoroutineFromEnumerator(MonoBehaviour& behaviour, ScriptingObjectPtr enumerator);
void StopCoroutineRecord(MonoBehaviour& behaviour, Coroutine* coroutine);
