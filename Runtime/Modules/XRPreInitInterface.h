#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

/// The demands of an XR runtime on the engine, before there is a graphics device and later. Any thread may call it.
class XRPreInitInterface
{
public:
    enum Flags : uint64_t
    {
        kAllowsLateLatching = 0x20,
        kDebugsLateLatching = 0x40
    };

    // Without such a runtime all of them succeed with 0, or an empty text.
    virtual bool GetPreInitFlags(uint64_t* flags) = 0;
    virtual uint32_t QueryPreInitValue(uint32_t selector, uint64_t argument, uint64_t* value) = 0;
    virtual bool QueryPreInitText1(uint32_t capacity, uint32_t* count, char* buffer) = 0;
    virtual bool QueryPreInitText2(uint32_t capacity, uint32_t* count, char* buffer) = 0;

    /// Whether the game names a library that is loaded before the graphics device.
    virtual bool HasPreInitLibrary() = 0;

protected:
    ~XRPreInitInterface() = default;
};
