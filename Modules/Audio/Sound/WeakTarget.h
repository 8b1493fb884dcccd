#pragma once

#include "Runtime/GfxDevice/SharedObject.h"

/// What the handles to a thing share with the thing itself. When it ends, it clears the target, and all handles read as
/// empty from then on.
template <class T>
class WeakTarget final : public SharedObject
{
public:
    /// The thing itself has the first reference.
    static SharedObjectRef<WeakTarget> Create(T* thing)
    {
        return Adopt(NewWithLabel<WeakTarget>(kMemAudio, kMemAudio, thing));
    }
    WeakTarget(MemLabelId label, T* thing) : SharedObject(label), target(thing) {}

    T* target; // the main thread's

private:
    ~WeakTarget() override = default;
};
