#pragma once

#include "Runtime/BaseClasses/Object.h"

/// The base class of all objects that can be part of a scene or an asset. The player adds nothing to Object.
class EditorExtension : public Object
{
    DECLARE_NATIVE_CLASS(EditorExtension, Object, 18)

public:
    using Object::Object;
};
