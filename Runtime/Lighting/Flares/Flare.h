#pragma once

#include "Runtime/BaseClasses/NamedObject.h"

/// What a lens shows of a bright light: a row of small pictures.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class Flare : public NamedObject
{
    DECLARE_NATIVE_CLASS(Flare, NamedObject, 121)

public:
    using NamedObject::NamedObject;
};
