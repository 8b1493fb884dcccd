#pragma once

#include <cstdint>

/// A download that may still be running. Its users have a reference each. Any thread may use it. Data that have arrived
/// may be read between Lock and Unlock.
class IWWWStream
{
public:
    virtual void AddRef() = 0;
    virtual void Release() = 0;

    virtual bool HasFailed() = 0;
    virtual bool IsDone() = 0;
    virtual void Lock() = 0;
    virtual void Unlock() = 0;
    virtual const uint8_t* GetData() = 0;
    virtual uint32_t GetBytesReceived() = 0;
    virtual float GetProgress() = 0; ///< from 0 to 1
    virtual bool IsTotalSizeKnown() = 0;
    virtual uint32_t GetTotalSize() = 0;
    virtual bool HasReceivedHeaders() = 0;

protected:
    ~IWWWStream() = default;
};
