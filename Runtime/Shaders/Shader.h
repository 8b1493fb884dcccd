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
};
