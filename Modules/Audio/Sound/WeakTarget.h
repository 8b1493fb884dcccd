#pragma once

#include "Runtime/GfxDevice/SharedObject.h"

/// The link between a thing and its handles. When the thing ends, it clears the target, and all handles read as empty
/// from then on.
template <class T>
class WeakTarget final : public SharedObject
{
public:
    /// Makes the link. The first reference to it is that of the thing itself.
    static SharedObjectRef<WeakTarget> Create(T* thing)
    {
        return Adopt(NewWithLabel<WeakTarget>(kMemAudio, kMemAudio, thing));
    }
    WeakTarget(MemLabelId label, T* thing) : SharedObject(label), target(thing) {}

    T* target; // for the main thread alone

private:
    ~WeakTarget() override = default;
};
