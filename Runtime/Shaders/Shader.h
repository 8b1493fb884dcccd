#pragma once

#include "Runtime/BaseClasses/NamedObject.h"

/// What the graphics device runs to draw something.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class Shader : public NamedObject
{
    DECLARE_NATIVE_CLASS(Shader, NamedObject, 48)

public:
    using NamedObject::NamedObject;

    /// Whether the device can run it, rather than the error shader in its place.
    bool IsSupported() const { return false; }

    /// Shaders run their best part up to this level of detail.
    static void SetGlobalMaximumLOD(int32_t maximum) {}

    // The engine's own: what stands in for a shader that is missing, broken, or still loading.
    static void LoadDefaultShaders() {}
    static void ClearDefaultShaders() {} ///< their objects are gone
    static void ReleaseErrorRuntimeShader() {}

    /// Shaders that have failed while something was drawn look for another part that works.
    static void HandleShaderErrors() {}
};
