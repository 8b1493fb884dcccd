#pragma once

#include "Runtime/BaseClasses/NamedObject.h"

/// A shader with its properties.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class Material : public NamedObject
{
    DECLARE_NATIVE_CLASS(Material, NamedObject, 21)

public:
    using NamedObject::NamedObject;

    /// Of objects that nobody gave one. Null when there is no shader for it.
    static Material* GetDefaultMaterial() { return nullptr; }
};
