#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Shaders/FastPropertyName.h"

// Scripts look up the numbers of shader properties when they start.
static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.Shader::PropertyToID", [](const core::string* name)
                         { return name ? PropertyNameToID(name->c_str()) : FastPropertyName::kNone; });
    });
