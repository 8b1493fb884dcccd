#pragma once

#include "Modules/TLS/quarntls.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

/// Lets a script decide whether a web request may speak to a server, by its certificate alone. What the engine itself
/// would think of the certificate, or of the server's name, doesn't count then.
class CertificateHandler : public SharedObject
{
public:
    CertificateHandler(MemLabelId label, ScriptingObjectPtr object);
    ~CertificateHandler() override { m_Object.Release(); }

    static CertificateHandler* Create(ScriptingObjectPtr object);

    /// Called on the thread that transfers.
    virtual bool ValidateCertificate(quarntls_x509_ref certificate);

private:
    ScriptingGCHandle m_Object;
};
