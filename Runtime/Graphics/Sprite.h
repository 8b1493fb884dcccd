#pragma once

#include "Runtime/BaseClasses/NamedObject.h"

/// A part of a texture, ready to be drawn in 2D.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class Sprite : public NamedObject
{
    DECLARE_NATIVE_CLASS(Sprite, NamedObject, 213)

public:
    using NamedObject::NamedObject;
};
