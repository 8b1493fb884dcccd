/*
 * Builds the table of functions through which a plug-in reaches the engine's input code, and
 * registers it. OfSubsystem turns a handle back into its XRInputSubsystem; OfDefinition and the
 * SetState functions work on the definition or state that a callback was given. These wrappers
 * check their first argument for null and answer with an error value, so the member functions
 * behind them needn't.
 */
#include "Modules/XR/Input/XRInputPluginSDK.h"

#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/XR/Input/XRInputSubsystem.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

#include <type_traits>

// Each function of the interface is one of the engine's, for what comes as its first argument.

/// Calls a function of a subsystem for a plug-in.
template <auto kFunction>
struct OfSubsystem;
// The specialization takes the parameter types from the member function's own type, so Call has
// the signature of its table entry: a handle, then those parameters. A member that no longer fits
// its entry fails to compile.
template <class... Parameters, XRResult (XRInputSubsystem::*kFunction)(Parameters...)>
struct OfSubsystem<kFunction>
{
    static XRResult Call(void* handle, Parameters... arguments)
    {
        if (!handle)
            return kXRInvalidArguments;
        // Two casts are needed: the handle was made from a SubsystemInstance pointer, and a void
        // pointer has to go back to that type first. XRInputSubsystem has two bases, so a direct
        // cast could give a wrong address.
        auto& subsystem = static_cast<XRInputSubsystem&>(*static_cast<SubsystemInstance*>(handle));
        return (subsystem.*kFunction)(arguments...);
    }
};

/// Calls a function of a device's definition for a plug-in. Functions that add something return its index.
template <auto kFunction>
struct OfDefinition;
template <class Result, class... Parameters, Result (XRInputDeviceDefinition::*kFunction)(Parameters...)>
struct OfDefinition<kFunction>
{
    static Result Call(XRInputDeviceDefinition* definition, Parameters... arguments)
    {
        if (definition)
            return (definition->*kFunction)(arguments...);
        // The error has to suit the return type: SetName gives kXRInvalidArguments, but
        // AddFeature, whose result is an index, gives kInvalidXRFeature.
        return std::is_same_v<Result, XRResult> ? Result(kXRInvalidArguments) : Result(kInvalidXRFeature);
    }
};

// One template serves the entries for typed values: its address taken for SetStateBinary makes T
// bool, for SetStateAxis1D float.
template <class T>
static XRResult SetState(XRInputDeviceState* state, uint32_t featureIndex, T value)
{
    return state ? state->Set(featureIndex, value) : kXRInvalidArguments;
}

static XRResult SetStateCustom(XRInputDeviceState* state, uint32_t featureIndex, const void* bytes, uint32_t size)
{
    return state ? state->SetCustom(featureIndex, bytes, size) : kXRInvalidArguments;
}

static XRResult SetStateTime(XRInputDeviceState* state, int64_t time)
{
    return state ? state->SetTime(time) : kXRInvalidArguments;
}

static XRResult GetVRDeviceNativePtr(void* handle, void** nativePtr)
{
    // The handle only has to be there, since the device comes from GetVRDeviceInterface and not
    // from the subsystem. On an error *nativePtr is left as it was.
    if (!handle || !nativePtr)
        return kXRInvalidArguments;
    VRDeviceInterface* const device = GetVRDeviceInterface();
    if (!device)
        return kXRFailure;
    *nativePtr = device->GetNativePtr();
    return kXRSuccess;
}

void RegisterXRInputInterfaces()
{
    using Subsystem = XRInputSubsystem;
    using Definition = XRInputDeviceDefinition;
    // Static, since its address is handed on and must stay valid after this function returns.
    // Designated initializers have to follow the order of declaration, and an entry left out would
    // be null.
    static XRInputPluginSDK s_Current = {
        .RegisterLifecycleProvider = &SubsystemRegistry::RegisterLifecycleProvider,
        .RegisterInputProvider = &OfSubsystem<&Subsystem::RegisterInputProvider>::Call,
        .ReportDeviceConnected = &OfSubsystem<&Subsystem::ReportDeviceConnected>::Call,
        .ReportDeviceDisconnected = &OfSubsystem<&Subsystem::ReportDeviceDisconnected>::Call,
        .ReportDeviceCharacteristicsChanged = &OfSubsystem<&Subsystem::ReportDeviceCharacteristicsChanged>::Call,
        .ReportTrackingOriginChanged = &OfSubsystem<&Subsystem::ReportTrackingOriginChanged>::Call,
        .SetTrackingBoundary = &OfSubsystem<&Subsystem::SetTrackingBoundary>::Call,
        .GetVRDeviceNativePtr = &GetVRDeviceNativePtr,

        .SetName = &OfDefinition<&Definition::SetName>::Call,
        .SetCharacteristics = &OfDefinition<&Definition::SetCharacteristics>::Call,
        .SetManufacturer = &OfDefinition<&Definition::SetManufacturer>::Call,
        .SetSerialNumber = &OfDefinition<&Definition::SetSerialNumber>::Call,
        .SetCanQueryForDeviceStateAtTime = &OfDefinition<&Definition::SetCanQueryForDeviceStateAtTime>::Call,
        .AddFeature = &OfDefinition<&Definition::AddFeature>::Call,
        .AddCustomFeature = &OfDefinition<&Definition::AddCustomFeature>::Call,
        .AddFeatureWithUsageHint = &OfDefinition<&Definition::AddFeatureWithUsageHint>::Call,
        .AddUsageHint = &OfDefinition<&Definition::AddUsageHint>::Call,

        .SetStateCustom = &SetStateCustom,
        .SetStateBinary = &SetState,
        .SetStateDiscreteStates = &SetState,
        .SetStateAxis1D = &SetState,
        .SetStateAxis2D = &SetState,
        .SetStateAxis3D = &SetState,
        .SetStateRotation = &SetState,
        .SetStateBone = &SetState,
        .SetStateHand = &SetState,
        .SetStateEyes = &SetState,
        .SetStateTime = &SetStateTime};
    GetPluginInterfaceTable().registerInterfaceByHalves(0x2B53FA871CDA6802, 0x942BCA0C8EF13193, &s_Current);
    RegisterOlderXRInputInterfaces(s_Current);
}
