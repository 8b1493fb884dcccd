#include "Modules/Animation/StateMachine/ControllerMemory.h"

ControllerMemory::ControllerMemory(const ControllerConstant& controller) : controller(controller.number)
{
    for (const StateMachineConstant* machine : controller.m_StateMachineArray)
        stateMachines.emplace_back().Current().index = machine->m_DefaultState;
    for (const LayerConstant* layer : controller.m_LayerArray)
        layers.push_back({.weight = layer->m_DefaultWeight});

    const ValueArrayConstant* layout = controller.m_Values;
    if (!layout)
        return;
    for (const ValueConstant& value : layout->m_ValueArray)
        switch (value.m_Type)
        {
        case kFloatValue:
            parameters.floats.push_back(0);
            break;
        case kIntValue:
            parameters.ints.push_back(0);
            break;
        case kBoolValue:
        case kTriggerValue:
            parameters.bools.push_back(false);
            break;
        }
    const auto copy = [](const auto& defaults, auto& values)
    { std::copy_n(defaults.begin(), std::min<size_t>(defaults.size(), values.size()), values.begin()); };
    if (const ValueArray* defaults = controller.m_DefaultValues)
    {
        copy(defaults->m_FloatValues, parameters.floats);
        copy(defaults->m_IntValues, parameters.ints);
        copy(defaults->m_BoolValues, parameters.bools);
    }
    parameters.restingFloats = parameters.floats;
}
