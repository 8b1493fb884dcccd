#pragma once

#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Threads/CurrentThread.h"

/// Gives the main thread what it needs to use the graphics interface itself, although a render thread has it otherwise:
///
///     const ScopedDeviceOwnership ownership;
///
/// Does nothing on other threads, and without a device.
class ScopedDeviceOwnership
{
public:
    ScopedDeviceOwnership()
        : m_Device(CurrentThread::IsMainThread() && !IsRealGfxDeviceThread() ? GetGfxDeviceThreadLocal() : nullptr)
    {
        if (m_Device)
            m_Device->AcquireThreadOwnership();
    }
    ScopedDeviceOwnership(const ScopedDeviceOwnership&) = delete;
    ~ScopedDeviceOwnership()
    {
        if (m_Device)
            m_Device->ReleaseThreadOwnership();
    }

private:
    GfxDevice* m_Device;
};
