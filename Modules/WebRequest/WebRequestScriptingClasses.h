#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// What web requests call in scripts, and make objects of.
struct WebRequestScriptingClasses
{
    void Find();

    ScriptingClassPtr QuarnWebRequestAsyncOperation;
    ScriptingMethodPtr WebRequestUtils_RedirectTo;
    ScriptingMethodPtr CertificateHandler_ValidateCertificateNative;
};

inline const WebRequestScriptingClasses& GetWebRequestScriptingClasses()
{
    return ScriptingClassTable<WebRequestScriptingClasses>::Get();
}
