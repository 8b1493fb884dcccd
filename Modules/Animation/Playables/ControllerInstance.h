#pragma once

#include "Modules/Animation/Playables/AnimatorControllerPlayable.h"

#include <vector>

/// A controller while it is played.
struct AnimatorControllerPlayable::Instance
{
    Instance(const ControllerConstant& constant, std::shared_ptr<const ClipBindingSet> clips);

    /// Several layers may play one machine.
    struct Machine
    {
        int32_t owner = -1;     ///< the layer that the others follow, or none: then it doesn't run
        uint32_t clipCount = 0; ///< of the largest state
        dynamic_array<StateMachineLayer> layers{kMemAnimation}; ///< by slots
        StateMachineOutput output;
    };

    const ControllerConstant& constant;
    std::shared_ptr<const ClipBindingSet> clips;
    ControllerMemory memory;
    std::vector<Machine> machines;
    dynamic_array<LayerStateMixer*> mixers{kMemAnimation}; ///< for each layer; null for one without a machine
    dynamic_array<bool> consumedTriggers{kMemAnimation};
    BlendTreeEvaluator blendTrees;
    bool usesIK = false;
};
