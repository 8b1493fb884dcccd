#pragma once

#include "Runtime/GameCode/Behaviour.h"

/// The places where an author wanted light probes. Baking has made LightProbes of them: what is left is a component
/// that scenes have, and that scripts can find.
class LightProbeGroup : public Behaviour
{
    DECLARE_NATIVE_CLASS(LightProbeGroup, Behaviour, 220)
    DECLARE_OBJECT_TRANSFER()

public:
    LightProbeGroup(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void AddToManager() override {}
    void RemoveFromManager() override {}
};
