/*
 * Asks a script object whether a server's certificate is acceptable. The certificate is exported
 * as DER bytes into a script array, which goes to the script's method; a failure on the way counts
 * as a refusal.
 */
#include "Modules/WebRequest/CertificateHandler.h"

#include "Modules/WebRequest/WebRequestScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"

CertificateHandler::CertificateHandler(MemLabelId label, ScriptingObjectPtr object) : SharedObject(label)
{
    if (object)
        m_Object.AcquireWeak(object);
}

CertificateHandler* CertificateHandler::Create(ScriptingObjectPtr object)
{
    return NewWithLabel<CertificateHandler>(kMemWebRequest, kMemWebRequest, object);
}

bool CertificateHandler::ValidateCertificate(quarntls_x509_ref certificate)
{
    if (!m_Object.HasHandle())
        return false;
    const ScopedThreadAttach attach;
    const ScriptingObjectPtr object = m_Object.Resolve();
    quarntls_errorstate error = quarntls_errorstate_create();
    // Without a buffer, the export only tells the length, which sizes the array for the second
    // export.
    const size_t length = quarntls_x509_export_der(certificate, nullptr, 0, &error);
    // The handle is weak, so the object may have been collected by now, and then nobody is left to
    // accept the certificate.
    if (!object || error.code != QUARNTLS_SUCCESS)
        return false;
    const ScriptingArrayPtr der = scripting_array_new(GetCommonScriptingClasses().byte, uint32_t(length));
    quarntls_x509_export_der(certificate, GetScriptingArrayElements<uint8_t>(der), length, &error);
    if (error.code != QUARNTLS_SUCCESS)
        return false;

    ScriptingInvocation invocation(object,
                                   GetWebRequestScriptingClasses().CertificateHandler_ValidateCertificateNative);
    invocation.AddArray(der);
    ScriptingExceptionPtr exception = nullptr;
    // The call has to stand first, because it sets the exception that is tested after it. A script
    // that throws has refused.
    return invocation.InvokeBoolean(&exception) && !exception;
}
