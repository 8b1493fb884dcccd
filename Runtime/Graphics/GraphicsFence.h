#pragma once

#include "Runtime/GfxDevice/SharedObject.h"

/// A place in the GPU's work that another of its queues can wait for.
// Provisional: no device has any, and scripts cannot ask for one.
class GraphicsFence : public SharedObject
{
public:
    using SharedObject::SharedObject;
};
