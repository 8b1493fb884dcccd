#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

class AsyncOperation;

/// Makes the object by which scripts follow the operation: of their class AsyncOperation, or of the given one derived
/// from it. An operation has one, whoever asks. It takes over the caller's reference. Null for null.
ScriptingObjectPtr CreateAsyncOperationWrapper(AsyncOperation* operation, ScriptingClassPtr wrapperClass = nullptr);
