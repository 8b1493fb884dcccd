#pragma once

#include "Runtime/BaseClasses/NamedObject.h"

/// Shader variants that are made ready together.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class ShaderVariantCollection : public NamedObject
{
    DECLARE_NATIVE_CLASS(ShaderVariantCollection, NamedObject, 200)

public:
    using NamedObject::NamedObject;

    /// So that nothing has to wait for them when they are first used.
    void WarmUp() {}
};
