#include "Runtime/Player/AsyncOperation.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <utility>

void AsyncOperation::Release()
{
    if (m_RefCount.fetch_sub(1, std::memory_order_acq_rel) != 1)
        return;
    const MemLabelId label = m_MemLabel;
    this->~AsyncOperation();
    FreeWithLabel(this, label);
}

void AsyncOperation::SetCompletionCallback(CompletionCallback callback, const Object* object, void* userData,
                                           Cleanup cleanup)
{
    m_Completion = {callback, cleanup, userData, Object::PointerToID(object)};
}

void AsyncOperation::SetCallbackObject(const Object* object)
{
    m_Completion.objectID = Object::PointerToID(object);
}

// Both take the callback away first: it, or the cleanup, may come back here.

void AsyncOperation::ClearCompletionCallback()
{
    const Completion completion = std::exchange(m_Completion, {});
    if (completion.callback && completion.cleanup)
        completion.cleanup(completion.userData);
}

void AsyncOperation::InvokeCompletionEvent()
{
    const Completion completion = std::exchange(m_Completion, {});
    if (completion.callback)
    {
        if (Object* object = Object::IDToPointer(completion.objectID))
            completion.callback(object, completion.userData);
        if (completion.cleanup)
            completion.cleanup(completion.userData);
    }
    if (const ScriptingObjectPtr wrapper = GetScriptingObject())
    {
        ScriptingInvocation(wrapper, GetCoreScriptingClasses().AsyncOperation_InvokeCompletionEvent).Invoke();
        ReleaseScriptingObject(); // from here on it lives as long as scripts want it
    }
}
