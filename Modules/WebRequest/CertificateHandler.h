#pragma once

#include "Runtime/GfxDevice/SharedObject.h"

#include <cstdint>
#include <span>

/// Judges the certificate of the server that a web request speaks to.
class CertificateHandler : public SharedObject
{
public:
    explicit CertificateHandler(MemLabelId label) : SharedObject(label) {}

    /// On the thread that transfers. The certificate comes in the form DER.
    virtual bool ValidateCertificate(std::span<const uint8_t> certificate) = 0;
};
