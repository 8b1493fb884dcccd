#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The classes and methods of scripts that web requests use.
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
