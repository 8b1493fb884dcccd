#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Shaders/FastPropertyName.h"

// Provisional: shaders have no data yet. Their properties have numbers, which scripts look up when they start.
static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.Shader::PropertyToID", [](const core::string* name)
                         { return name ? PropertyNameToID(name->c_str()) : FastPropertyName::kNone; });
    });
