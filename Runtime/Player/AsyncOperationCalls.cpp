#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Player/AsyncOperation.h"
#include "Runtime/Player/AsyncOperationWrapper.h"

ScriptingObjectPtr CreateAsyncOperationWrapper(AsyncOperation* operation, ScriptingClassPtr wrapperClass)
{
    if (!operation)
        return nullptr;
    if (const ScriptingObjectPtr known = operation->GetScriptingObject())
    {
        operation->Release(); // the wrapper has a reference already
        return known;
    }
    const ScriptingObjectPtr wrapper =
        scripting_object_new(wrapperClass ? wrapperClass : GetCoreScriptingClasses().AsyncOperation);
    GetScriptingObjectData<AsyncOperation*>(wrapper) = operation;
    operation->SetScriptingObject(wrapper);
    return wrapper;
}

namespace
{
using Operation = NativeReceiver<AsyncOperation>;

void Destroy(AsyncOperation* operation)
{
    if (!operation)
        return;
    operation->ReleaseScriptingObject();
    operation->Release();
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&Destroy>("QuarnEngine.AsyncOperation::InternalDestroy");
        BindInternalCall("QuarnEngine.AsyncOperation::get_isDone", [](Operation self) { return self->IsDone(); });
        BindInternalCall("QuarnEngine.AsyncOperation::get_progress",
                         [](Operation self) { return self->GetProgress(); });
        BindInternalCall("QuarnEngine.AsyncOperation::get_priority",
                         [](Operation self) { return self->GetPriority(); });
        BindInternalCall("QuarnEngine.AsyncOperation::set_priority",
                         [](Operation self, int32_t priority) { self->SetPriority(priority); });
        BindInternalCall("QuarnEngine.AsyncOperation::get_allowSceneActivation",
                         [](Operation self) { return self->GetAllowSceneActivation(); });
        BindInternalCall("QuarnEngine.AsyncOperation::set_allowSceneActivation",
                         [](Operation self, bool allow) { self->SetAllowSceneActivation(allow); });
    });
} // namespace
