#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Shaders/FastPropertyName.h"

/// Programs that compute on the graphics device without drawing. Each is a kernel, known by its number.
// Provisional: has no kernels, and is not registered: references to such an object lead nowhere.
class ComputeShader : public NamedObject
{
    DECLARE_NATIVE_CLASS(ComputeShader, NamedObject, 72)

public:
    using NamedObject::NamedObject;

    // Values are every kernel's, buffers one's.
    void SetInt(FastPropertyName name, int32_t value) {}
    void SetFloat(FastPropertyName name, float value) {}
    bool SetBuffer(int32_t kernel, FastPropertyName name, GfxBufferID buffer);

    /// Runs so many groups of threads.
    bool Dispatch(int32_t kernel, int32_t x, int32_t y, int32_t z);
};
