#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

class AsyncOperation;

/// Makes the object by which scripts follow the operation: of their class AsyncOperation, or of the given one derived
/// from it. There is one for each operation. It takes over the caller's reference. Returns null for null.
ScriptingObjectPtr CreateAsyncOperationWrapper(AsyncOperation* operation, ScriptingClassPtr wrapperClass = nullptr);
