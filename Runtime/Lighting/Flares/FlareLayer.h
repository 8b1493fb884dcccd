#pragma once

#include "Runtime/GameCode/Behaviour.h"

/// Lets the camera of the same game object show lens flares.
class FlareLayer : public Behaviour
{
    DECLARE_NATIVE_CLASS(FlareLayer, Behaviour, 124)
    DECLARE_OBJECT_TRANSFER()

public:
    FlareLayer(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void AddToManager() override;
    void RemoveFromManager() override;

protected:
    ~FlareLayer() override = default;
};
