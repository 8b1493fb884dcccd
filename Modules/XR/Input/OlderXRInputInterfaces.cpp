#include "Modules/XR/Input/XRInputPluginSDK.h"

#include "Modules/Subsystems/SubsystemInstance.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

#include <algorithm>
#include <iterator>

// --- What plug-ins of older versions do for their subsystem ---

/// The callbacks of the first and the second version.
struct XRInputProviderCallbacksGen1
{
    void* userData;
    XRResult (*OnUpdate)(void* handle, void* userData, uint32_t updateType);
    XRResult (*DescribeDevice)(void* handle, void* userData, uint32_t deviceId, XRInputDeviceDefinition* definition);
    XRResult (*UpdateDeviceState)(void* handle, void* userData, uint32_t deviceId, uint32_t updateType,
                                  XRInputDeviceState* state);
    XRResult (*HandleEvent)(void* handle, void* userData, uint32_t code, uint32_t deviceId, void* buffer,
                            uint32_t size);
};

/// The callbacks of the third version.
struct XRInputProviderCallbacksGen3 : XRInputProviderCallbacksGen1
{
    XRResult (*QueryDeviceStateAtTime)(void* handle, void* userData, int64_t time, uint32_t deviceId,
                                       XRInputDeviceState* state);
};

using Older = XRInputProviderCallbacksGen3;

static decltype(XRInputPluginSDK::RegisterInputProvider) s_RegisterCurrent;

namespace
{
/// Calls the same function of the older provider.
template <auto kFunction>
struct Forward;
template <class Class, class... Parameters, XRResult (*Class::*kFunction)(void*, void*, Parameters...)>
struct Forward<kFunction>
{
    static XRResult Call(void* handle, void* provider, Parameters... arguments)
    {
        const Older& older = *static_cast<const Older*>(provider);
        return (older.*kFunction)(handle, older.userData, arguments...);
    }
};
} // namespace

static XRResult OnUpdate(void* handle, void* provider, uint32_t updateType)
{
    const Older& older = *static_cast<const Older*>(provider);
    if (updateType == 0 && older.OnUpdate) // once a frame was all there was
        older.OnUpdate(handle, older.userData, updateType);
    return kXRSuccess;
}

static XRResult DescribeDevice(void* handle, void* provider, uint32_t deviceId, XRInputDeviceDefinition* definition)
{
    Forward<&Older::DescribeDevice>::Call(handle, provider, deviceId, definition);
    return kXRSuccess; // the answer had no meaning
}

// Older providers got these calls as events, all through one function.

static XRResult SendEvent(void* handle, void* provider, XREventCode code, uint32_t deviceId, void* buffer = nullptr,
                          uint32_t size = 0)
{
    return Forward<&Older::HandleEvent>::Call(handle, provider, code, deviceId, buffer, size);
}

static XRResult Recenter(void* handle, void* provider)
{
    return SendEvent(handle, provider, kXREventRecenter, kNoXRDevice);
}

static XRResult SendHapticImpulse(void* handle, void* provider, uint32_t deviceId, uint32_t channel, float amplitude,
                                  float duration)
{
    XRHapticImpulse impulse = {channel, amplitude, duration};
    return SendEvent(handle, provider, kXREventHapticImpulse, deviceId, &impulse, sizeof(impulse));
}

static XRResult SendHapticBuffer(void* handle, void* provider, uint32_t deviceId, uint32_t channel, uint32_t size,
                                 const uint8_t* bytes)
{
    XRHapticBuffer buffer = {channel, std::min(size, XRHapticBuffer::kMaxSize), {}};
    std::copy_n(bytes, buffer.size, buffer.bytes);
    return SendEvent(handle, provider, kXREventHapticBuffer, deviceId, &buffer, sizeof(buffer));
}

static XRResult GetHapticCapabilities(void* handle, void* provider, uint32_t deviceId,
                                      XRHapticCapabilities* capabilities)
{
    return SendEvent(handle, provider, kXREventHapticCapabilities, deviceId, capabilities, sizeof(*capabilities));
}

static XRResult StopHaptics(void* handle, void* provider, uint32_t deviceId)
{
    return SendEvent(handle, provider, kXREventStopHaptics, deviceId);
}

static XRResult RegisterOlderProvider(void* handle, const Older& provider)
{
    Older* const kept = static_cast<SubsystemInstance*>(handle)->TrackAllocation(provider);
    const XRInputProviderCallbacks current = {
        .userData = kept,
        .OnUpdate = &OnUpdate,
        .DescribeDevice = provider.DescribeDevice ? &DescribeDevice : nullptr,
        .UpdateDeviceState = provider.UpdateDeviceState ? &Forward<&Older::UpdateDeviceState>::Call : nullptr,
        .HandleEvent = provider.HandleEvent ? &Forward<&Older::HandleEvent>::Call : nullptr,
        .Recenter = &Recenter,
        .SendHapticImpulse = &SendHapticImpulse,
        .SendHapticBuffer = &SendHapticBuffer,
        .GetHapticCapabilities = &GetHapticCapabilities,
        .StopHaptics = &StopHaptics,
        .QueryDeviceStateAtTime =
            provider.QueryDeviceStateAtTime ? &Forward<&Older::QueryDeviceStateAtTime>::Call : nullptr};
    return s_RegisterCurrent(handle, &current);
}

static XRResult RegisterInputProviderGen3(void* handle, const XRInputProviderCallbacksGen3* provider)
{
    return handle && provider ? RegisterOlderProvider(handle, *provider) : kXRInvalidArguments;
}

static XRResult RegisterInputProviderGen1(void* handle, const XRInputProviderCallbacksGen1* provider)
{
    return handle && provider ? RegisterOlderProvider(handle, {*provider, nullptr}) : kXRInvalidArguments;
}

// --- What the engine does for them ---

/// Devices had roles before they had characteristics.
static XRResult SetDeviceRole(XRInputDeviceDefinition* definition, uint32_t role)
{
    constexpr uint32_t kHand = kXRHeldInHand | kXRTrackedDevice | kXRController;
    constexpr uint32_t kCharacteristics[] = {0,
                                             kXRHeadMounted | kXRTrackedDevice,
                                             kHand | kXRLeft,
                                             kHand | kXRRight,
                                             kXRHeldInHand | kXRController,
                                             kXRTrackedDevice | kXRTrackingReference,
                                             kXRTrackedDevice,
                                             kXRController};
    if (!definition)
        return kXRInvalidArguments;
    return definition->SetCharacteristics(role < std::size(kCharacteristics) ? kCharacteristics[role] : 0);
}

/// The interface of a version from 1 to 3: each one added functions between those of the last.
template <uint32_t kVersion, class RegisterInputProvider>
static void RegisterOlderInterface(const XRInputPluginSDK& current, RegisterInputProvider registerInputProvider,
                                   uint64_t guidHigh, uint64_t guidLow)
{
    using Function = void (*)();
    static Function s_Functions[25];
    Function* end = s_Functions;
    const auto add = [&](auto... functions) { ((*end++ = reinterpret_cast<Function>(functions)), ...); };

    add(current.RegisterLifecycleProvider, registerInputProvider, current.ReportDeviceConnected,
        current.ReportDeviceDisconnected, current.GetVRDeviceNativePtr);
    add(current.SetName, &SetDeviceRole, current.SetManufacturer, current.SetSerialNumber);
    if (kVersion >= 3)
        add(current.SetCanQueryForDeviceStateAtTime);
    add(current.AddFeature, current.AddCustomFeature, current.AddFeatureWithUsageHint, current.AddUsageHint);
    add(current.SetStateCustom, current.SetStateBinary, current.SetStateDiscreteStates, current.SetStateAxis1D,
        current.SetStateAxis2D, current.SetStateAxis3D, current.SetStateRotation);
    if (kVersion >= 2)
        add(current.SetStateBone, current.SetStateHand, current.SetStateEyes);
    if (kVersion >= 3)
        add(current.SetStateTime);
    GetPluginInterfaceTable().registerInterfaceByHalves(guidHigh, guidLow, s_Functions);
}

void RegisterOlderXRInputInterfaces(const XRInputPluginSDK& current)
{
    s_RegisterCurrent = current.RegisterInputProvider;
    RegisterOlderInterface<1>(current, &RegisterInputProviderGen1, 0x4F420C21716B48C0, 0xA99D839EBBF644AD);
    RegisterOlderInterface<2>(current, &RegisterInputProviderGen1, 0x48B62A9135904F53, 0x80502C4C08608226);
    RegisterOlderInterface<3>(current, &RegisterInputProviderGen3, 0x48B62A9135904F53, 0x80502C4C08608192);
}
