/*
 * Runs script enumerators step by step for a behaviour. Starting one creates a record and runs its
 * first step at once. A step calls MoveNext and, if there is a value, turns it into something that
 * will run the coroutine again: a delayed call, an operation's callback, or a link to another
 * coroutine. Each of these holds a reference, so a step that arranges nothing lets the count fall
 * to zero, and the coroutine ends. Stopping takes away whatever would have resumed it.
 */
#include "Runtime/Mono/Coroutine.h"

#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptMethodCall.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/AsyncOperation.h"

#include <cmath>

static constexpr uint32_t kNextFrame = kRunDynamicFrameRate | kWaitForNextFrame;

// The first reference belongs to the creator, which drops it after the first step. The strong
// handle keeps the enumerator from being collected, and StopFirst searches the behaviour's list in
// order of starting.
Coroutine::Coroutine(MonoBehaviour& behaviour, ScriptingObjectPtr enumerator, ScriptingMethodPtr method,
                     ScriptingMethodPtr getCurrent)
    : m_Method(method), m_GetCurrent(getCurrent), m_Behaviour(&behaviour)
{
    m_Enumerator.AcquireStrong(enumerator);
    behaviour.GetCoroutines().PushBack(m_Node);
}

// --- References ---

Coroutine* Coroutine::TakeWaiter()
{
    Coroutine* waiter = m_Waiter;
    m_Waiter = nullptr;
    if (waiter)
        waiter->m_WaitingFor = nullptr;
    return waiter; // with the reference that the link held
}

// The link owns a reference on the waiter and is recorded on both sides. There must be no waiter
// yet: its pointer would be overwritten and its reference never dropped.
void Coroutine::LinkWaiter(Coroutine& waiter)
{
    waiter.Retain();
    m_Waiter = &waiter;
    waiter.m_WaitingFor = this;
}

bool Coroutine::Release()
{
    if (--m_References > 0)
        return true;
    // Nobody wakes those that wait for it: they end, too, in a loop however long the chain.
    Coroutine* ended = this;
    // Example: B waits for C, and A for B, with nothing else holding them. Releasing C ends it and
    // hands back B, whose count drops from 1 to 0, so B ends and hands back A. A waiter that
    // something else still holds stops the loop.
    do
        ended = ended->End();
    while (ended && --ended->m_References == 0);
    return false;
}

/// Returns the one that waited for it, with the reference that the link held.
Coroutine* Coroutine::End()
{
    m_IsFinished = true;
    m_Node.Unlink();
    Coroutine* waiter = TakeWaiter();
    if (m_Operation)
        m_Operation->Release();
    m_Operation = nullptr;
    m_Enumerator.ReleaseAndClear();
    // The script object has a raw pointer to the record, so the record must outlive it. Without
    // the strong handle the object can be collected, and ReleaseFromManaged then deletes the
    // record, as the count is 0.
    if (m_Wrapper.HasHandle())
        m_Wrapper.ReleaseAndClear(); // its finalizer does the rest
    else
        delete this;
    return waiter;
}

// The strong handle keeps the object alive until End, even if scripts drop it right away. Call
// this only while something holds the coroutine, since End must see the handle to leave the
// deletion to the finalizer.
ScriptingObjectPtr Coroutine::CreateWrapper()
{
    const ScriptingObjectPtr wrapper = scripting_object_new(GetCoreScriptingClasses().Coroutine);
    GetScriptingObjectData<Coroutine*>(wrapper) = this;
    m_Wrapper.AcquireStrong(wrapper);
    return wrapper;
}

void Coroutine::ReleaseFromManaged(Coroutine* coroutine)
{
    if (coroutine->m_References > 0)
        coroutine->m_Wrapper.ReleaseAndClear();
    else
        delete coroutine;
}

// --- Running ---

/// Goes on with the coroutine itself when it yielded something that is done, or with the one that waited for it: in a
/// loop, however long the chain.
bool Coroutine::Run()
{
    // Keeps the record alive through the step, which may cancel the last thing that holds it. The
    // loop's Release takes this reference back; the coroutines that Step returns bring their own.
    Retain();
    bool succeeded = true;
    for (Coroutine* coroutine = this; coroutine;)
    {
        bool threw = false;
        Coroutine* next = coroutine->Step(threw);
        if (coroutine == this && threw)
            succeeded = false;
        coroutine->Release();
        coroutine = next;
    }
    return succeeded;
}

/// Returns the coroutine that runs next at once, with a reference on it.
Coroutine* Coroutine::Step(bool& threw)
{
    // Read before script code runs: MoveNext may stop the coroutine, which sets m_Behaviour to
    // null.
    const int32_t contextID = Object::PointerToID(m_Behaviour);
    const ScriptingObjectPtr enumerator = GetEnumerator();
    bool hasValue = false;
    ScriptingExceptionPtr exception;
    ScriptingInvocation moveNext(GetCoreScriptingClasses().SetupCoroutine_InvokeMoveNext);
    moveNext.contextInstanceID = contextID;
    moveNext.AddObject(enumerator);
    moveNext.AddIntPtr(&hasValue);
    moveNext.Invoke(&exception);
    threw = exception != nullptr;
    if (threw)
        return nullptr;

    if (!hasValue)
    {
        m_IsFinished = true;
        Coroutine* waiter = TakeWaiter();
        // A live waiter runs next in Run's loop, without waiting for a frame, and takes the link's
        // reference along. For one that was stopped meanwhile, that reference is only dropped.
        if (!waiter || waiter->m_Behaviour)
            return waiter;
        waiter->Release();
        return nullptr;
    }
    if (!m_Behaviour) // stopped meanwhile
        return nullptr;

    ScriptingInvocation getCurrent(enumerator, m_GetCurrent);
    // An instance method of a value type expects a pointer to the unboxed data, not the boxed
    // object.
    if (scripting_class_is_valuetype(scripting_object_get_class(enumerator)))
    {
        getCurrent.target = nullptr;
        getCurrent.targetData = scripting_object_unbox(enumerator);
    }
    getCurrent.contextInstanceID = contextID;
    const ScriptingObjectPtr value = getCurrent.Invoke(&exception);
    if (exception || !m_Behaviour)
        return nullptr;
    if (!HandleYieldedValue(value))
        return nullptr;
    // Run releases the coroutine after each step, so going on with the same one needs a new
    // reference.
    Retain();
    return this;
}

int32_t Coroutine::ContinueCallback(Object* behaviour, void* userData)
{
    Coroutine* coroutine = static_cast<Coroutine*>(userData);
    if (coroutine->m_Behaviour == behaviour)
        coroutine->Run();
    else
        LogError("Coroutine continue failure");
    return 1; // the cleanup drops the call's reference
}

static void ReleaseCoroutine(void* coroutine)
{
    static_cast<Coroutine*>(coroutine)->Release();
}

// Needs a behaviour that isn't null. The reference belongs to the delayed call; ReleaseCoroutine
// drops it.
void Coroutine::Schedule(uint32_t mode, float delay)
{
    Retain();
    GetDelayedCallManager().CallDelayed(&ContinueCallback, m_Behaviour->GetInstanceID(), this, &ReleaseCoroutine, mode,
                                        delay);
}

/// Returns true when the coroutine goes on at once.
bool Coroutine::HandleYieldedValue(ScriptingObjectPtr value)
{
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    // A yielded null has no class, so all tests below fail and it waits for the next frame.
    const ScriptingClassPtr valueClass = value ? scripting_object_get_class(value) : nullptr;
    const auto isA = [&](ScriptingClassPtr expected)
    { return valueClass && expected && scripting_class_is_subclass_of(valueClass, expected); };

    if (isA(classes.WaitForSeconds))
    {
        const float seconds = GetScriptingObjectData<float>(value);
        if (std::isnan(seconds))
            LogErrorObject(m_Behaviour->GetInstanceID(),
                           "float.NaN has been passed into WaitForSeconds which will result in an infinite wait time.");
        Schedule(kNextFrame, seconds);
    }
    else if (isA(classes.WaitForFixedUpdate))
        Schedule(kRunFixedFrameRate, 0);
    else if (isA(classes.WaitForEndOfFrame))
        Schedule(kEndOfFrame, -1);
    else if (isA(GetCommonScriptingClasses().enumerator))
        WaitForNested(value);
    else if (isA(classes.Coroutine))
        return WaitForCoroutine(*GetScriptingObjectData<Coroutine*>(value));
    else if (isA(classes.AsyncOperation))
        WaitForOperation(GetScriptingObjectData<AsyncOperation*>(value));
    else
        Schedule(kNextFrame, 0);
    return false;
}

// The inner one's first step runs right here, inside the step of the outer one. If the start
// fails, nothing is scheduled, so the outer one has nothing left to resume it.
void Coroutine::WaitForNested(ScriptingObjectPtr enumerator)
{
    const CoroutineStart start = TryCreateAndRunCoroutine(*m_Behaviour, enumerator, nullptr);
    if (!start.succeeded)
        return;
    // Null after a success means that the inner one is over after its first step. The outer one
    // then goes on in the next frame, not at once.
    if (start.coroutine)
    {
        start.coroutine->m_IsNested = true;
        start.coroutine->LinkWaiter(*this);
        if (!m_Behaviour && start.coroutine->m_Behaviour) // it stopped us in its first step
            StopCoroutineRecord(*start.coroutine->m_Behaviour, start.coroutine);
    }
    else if (m_Behaviour)
        Schedule(kNextFrame, 0);
}

bool Coroutine::WaitForCoroutine(Coroutine& other)
{
    if (other.m_IsFinished)
        return true;
    // There is room for one waiter only, and a coroutine that waited for itself would never be
    // woken. Nothing is scheduled after the message, so the one that yielded isn't resumed.
    if (other.m_Waiter || &other == this)
        SubmitLogFormat(kLog, m_Behaviour->GetInstanceID(), __FILE__, __LINE__,
                        "Another coroutine is already waiting for this coroutine!\nCurrently only one coroutine can "
                        "wait for another coroutine!");
    else
        other.LinkWaiter(*this);
    return false;
}

void Coroutine::WaitForOperation(AsyncOperation* operation)
{
    if (!operation || operation->IsDone())
    {
        Schedule(kNextFrame, 0);
        return;
    }
    if (operation->HasCompletionCallback())
    {
        LogError("This asynchronous operation is already being yielded from another coroutine. An asynchronous "
                 "operation can only be yielded once.");
        Schedule(kNextFrame, 0);
        return;
    }
    // Retained before the old one is released, in case both are the same. An old one can still be
    // here because its completion doesn't clear m_Operation.
    operation->Retain();
    if (m_Operation)
        m_Operation->Release();
    m_Operation = operation;
    Retain();
    operation->SetCompletionCallback([](Object* behaviour, void* coroutine) { ContinueCallback(behaviour, coroutine); },
                                     m_Behaviour, this, &ReleaseCoroutine);
}

// --- Starting ---

CoroutineStart TryCreateAndRunCoroutine(MonoBehaviour& behaviour, ScriptingObjectPtr enumerator,
                                        ScriptingMethodPtr method)
{
    const CommonScriptingClasses& classes = GetCommonScriptingClasses();
    const ScriptingMethodPtr moveNext = scripting_object_get_virtual_method(enumerator, classes.enumeratorMoveNext);
    const ScriptingMethodPtr getCurrent = scripting_object_get_virtual_method(enumerator, classes.enumeratorGetCurrent);
    const core::string name = method ? core::Format("Coroutine '%s'", scripting_method_get_name(method)) : "Coroutine";
    if (!moveNext || !getCurrent)
    {
        SubmitLogFormat(kLog, behaviour.GetInstanceID(), __FILE__, __LINE__, "%s couldn't be started!", name.c_str());
        return {false, nullptr};
    }
    if (behaviour.GetGameObject().IsDeactivating())
    {
        LogErrorObject(behaviour.GetInstanceID(),
                       "%s couldn't be started because the game object '%s' is being deactivated!", name.c_str(),
                       behaviour.GetName());
        return {false, nullptr};
    }

    Coroutine* coroutine = new Coroutine(behaviour, enumerator, method, getCurrent);
    const bool succeeded = coroutine->Run();
    // Drops the creator's reference. From here on only what the first step arranged holds the
    // coroutine, so the returned pointer is borrowed.
    const bool isGone = !coroutine->Release();
    // Example: an enumerator that ends in its first step gives {true, null}, one that throws there
    // and is held by nothing gives {false, null}, and one that waits for a second gives {true,
    // coroutine}.
    return {succeeded || !isGone, isGone ? nullptr : coroutine};
}

static bool CheckActive(MonoBehaviour& behaviour, const core::string& name)
{
    if (behaviour.GetGameObjectPtr() && behaviour.GetGameObject().IsActive())
        return true;
    LogErrorObject(behaviour.GetInstanceID(), "%s couldn't be started because the the game object '%s' is inactive!",
                   name.c_str(), behaviour.GetName());
    return false;
}

ScriptingObjectPtr StartCoroutineManaged(MonoBehaviour& behaviour, core::string_ref methodName,
                                         ScriptingObjectPtr argument)
{
    const core::string name = "Coroutine '" + core::string(methodName) + "'";
    if (!CheckActive(behaviour, name))
        return nullptr;
    const ScriptingMethodPtr method = behaviour.GetScriptHost().HasInstance()
                                          ? FindScriptMethodCached(behaviour.GetScriptClass(), methodName)
                                          : nullptr;
    if (!method)
    {
        LogErrorObject(behaviour.GetInstanceID(), "%s couldn't be started!", name.c_str());
        return nullptr;
    }
    Coroutine* coroutine = CallMethodOrStartCoroutine(behaviour, method, argument);
    return coroutine ? coroutine->CreateWrapper() : nullptr;
}

ScriptingObjectPtr StartCoroutineFromEnumerator(MonoBehaviour& behaviour, ScriptingObjectPtr enumerator)
{
    if (!CheckActive(behaviour, "Coroutine"))
        return nullptr;
    Coroutine* coroutine = TryCreateAndRunCoroutine(behaviour, enumerator, nullptr).coroutine;
    return coroutine ? coroutine->CreateWrapper() : nullptr;
}

Coroutine* StartCoroutineFromMethodResult(MonoBehaviour& behaviour, ScriptingMethodPtr method,
                                          ScriptingObjectPtr result)
{
    return result && ReturnsEnumerator(method) ? TryCreateAndRunCoroutine(behaviour, result, method).coroutine
                                               : nullptr;
}

// --- Stopping ---

/// Cancels the delayed calls of those coroutines for which the predicate holds, which drops their references.
template <class Predicate>
static void CancelResumptions(int32_t behaviourID, Predicate predicate)
{
    GetDelayedCallManager().CancelCallDelayed(
        behaviourID, &Coroutine::ContinueCallback,
        [](void* coroutine, void* data)
        { return (*static_cast<Predicate*>(data))(*static_cast<Coroutine*>(coroutine)); },
        &predicate);
}

/// Cancels the delayed call that would run the coroutine again, or the one that it started and waits for: only one of
/// them has any.
void Coroutine::CancelResumption(int32_t behaviourID)
{
    Coroutine* const running = m_WaitingFor && m_WaitingFor->m_IsNested ? m_WaitingFor : this;
    GetDelayedCallManager().CancelCallWith(running, behaviourID, &ContinueCallback);
}

void Coroutine::Stop()
{
    if (!m_Behaviour)
        return;
    // Read now, as m_Behaviour is cleared next. The fields change before anything is cancelled,
    // because cancelling can drop the last reference and delete this record.
    const int32_t behaviourID = m_Behaviour->GetInstanceID();
    m_Node.Unlink();
    m_Behaviour = nullptr;

    // Those that it started and waits for end with it.
    Coroutine* innermost = this;
    // Example: A yielded enumerator B, B yielded enumerator C, and C waits for a delayed call.
    // Stopping A cancels C's call; C ends and releases B, which ends and releases A. If C waits
    // for a coroutine that it didn't start, the walk stops at C, and that coroutine runs on.
    while (innermost->m_WaitingFor && innermost->m_WaitingFor->m_IsNested)
        innermost = innermost->m_WaitingFor;
    if (Coroutine* other = innermost->m_WaitingFor)
    {
        other->TakeWaiter();
        innermost->Release();
    }
    else if (AsyncOperation* operation = innermost->m_Operation; operation && operation->HasCompletionCallback())
        operation->ClearCompletionCallback();
    else
        innermost->CancelResumption(behaviourID);
}

template <class Predicate>
static void StopFirst(MonoBehaviour& behaviour, Predicate predicate)
{
    // Matches that only a delayed call held end here, and there may be several. The loop then
    // stops just the first of those that are left, such as one that waits for an operation.
    CancelResumptions(behaviour.GetInstanceID(), predicate);
    for (Coroutine& coroutine : behaviour.GetCoroutines())
        if (predicate(coroutine))
        {
            // Unlinks the node and may delete the coroutine, so the loop can't go on after it.
            coroutine.Stop();
            return;
        }
}

void StopCoroutineByName(MonoBehaviour& behaviour, core::string_ref methodName)
{
    StopFirst(behaviour, [methodName](const Coroutine& coroutine)
              { return coroutine.GetMethod() && methodName == scripting_method_get_name(coroutine.GetMethod()); });
}

void StopCoroutineFromEnumerator(MonoBehaviour& behaviour, ScriptingObjectPtr enumerator)
{
    if (!enumerator)
        return;
    StopFirst(behaviour,
              [enumerator](const Coroutine& coroutine)
              {
                  // The second test is for an outer coroutine that waits for one it started: the
                  // delayed call belongs to the inner one, and cancelling it lets both end.
                  return coroutine.GetEnumerator() == enumerator ||
                         (coroutine.IsNested() && coroutine.GetWaiter() &&
                          coroutine.GetWaiter()->GetEnumerator() == enumerator);
              });
}

void StopCoroutineRecord(MonoBehaviour& behaviour, Coroutine* coroutine)
{
    if (!coroutine || coroutine->IsOver())
        return;
    // The delayed call can hold the last reference; without this one, CancelResumption could
    // delete the record before Stop uses it.
    coroutine->Retain();
    coroutine->CancelResumption(behaviour.GetInstanceID());
    coroutine->Stop();
    coroutine->Release();
}
