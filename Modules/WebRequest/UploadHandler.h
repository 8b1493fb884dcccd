#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/SharedObject.h"

/// Gives what a web request sends. Its request, its script object and whoever else uses it have a reference each.
class UploadHandler : public SharedObject
{
public:
    static constexpr uint64_t kCannotRead = 0xFFFFFFFF;

    explicit UploadHandler(MemLabelId label) : SharedObject(label) {}

    /// Before each hop that sends it. On the threads of the request's steps.
    virtual void Rewind() = 0;
    /// The next bytes, on the thread that transfers. Returns how many; 0 at the end.
    virtual uint64_t Read(void* buffer, uint64_t size) = 0;

    // Any thread
    virtual uint64_t GetRemainingSize() const = 0;
    virtual uint64_t GetBytesSent() const = 0;
    virtual float GetProgress() const = 0;

    /// The script object lets go of it, and of the memory that it has lent.
    virtual void OnScriptRelease() {}

    core::string contentType{kMemWebRequest}; ///< set before the request begins
};
