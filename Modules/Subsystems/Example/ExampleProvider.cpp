/*
 * Takes callbacks from plugins through three versions of one interface and prints example data for
 * them. Older providers are wrapped until they have the current form, so RegisterExampleProvider
 * alone stores callbacks. Calls run the other way: current data is cut down, version by version,
 * until the plugin's own function gets the form it knows. The wrappers point to the older
 * providers, which therefore must live on after registration.
 */
#include "Modules/Subsystems/Example/ExampleSubsystem.h"

#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

// The handle must be a SubsystemInstance pointer that belongs to an ExampleSubsystem. It is cast
// to the former first, because a void pointer has to go back to the type it was made from.
static ExampleSubsystem& GetSubsystem(void* handle)
{
    return static_cast<ExampleSubsystem&>(*static_cast<SubsystemInstance*>(handle));
}

static int32_t RegisterExampleProvider(void* handle, const ExampleProvider* provider)
{
    if (!provider)
        return kSubsystemInvalidArguments;
    ExampleProvider& own = GetSubsystem(handle).provider;
    // User data is replaced at each registration, while a null function leaves the one registered
    // before in place.
    own.userData = provider->userData;
    if (provider->fnA)
        own.fnA = provider->fnA;
    if (provider->fnB)
        own.fnB = provider->fnB;
    return kSubsystemSuccess;
}

static int32_t PrintExample(void* handle, const char* tag)
{
    if (!tag)
        return kSubsystemInvalidArguments;
    const ExampleSubsystem& subsystem = GetSubsystem(handle);
    const ExampleData& data = subsystem.data;
    // A null theString is printed as empty text, since %s must not be given a null pointer.
    PrintfConsole("[%s] name: %s\ntheBool:%d\ntheFloat:%f\ntheString:%s\ntheDouble:%f\n\n", tag,
                  subsystem.GetDescriptor().plugin->name.c_str(), data.theBool, data.theFloat,
                  data.theString ? data.theString : "", data.theDouble);
    return kSubsystemSuccess;
}

static int32_t PrintBool(void* handle, const bool* value)
{
    if (!value)
        return kSubsystemInvalidArguments;
    PrintfConsole("name: %s\ntheBool:%d\n\n", GetSubsystem(handle).GetDescriptor().plugin->name.c_str(), *value);
    return kSubsystemSuccess;
}

// --- Older versions ---

/// A provider of the newer version that calls one of the older. Its user data is the older provider.
template <class Newer, class Older>
static ExampleProviderOf<Newer> Adapt(ExampleProviderOf<Older>* older)
{
    // The lambdas below capture nothing, so that they convert to plain function pointers. The
    // older provider reaches them as user data instead, and they pass its own user data on to the
    // plugin. A function that the older provider lacks is not set here either.
    ExampleProviderOf<Newer> newer;
    newer.userData = older;
    if (older->fnA)
        newer.fnA = [](void* handle, void* userData, const Newer* data)
        {
            auto& provider = *static_cast<ExampleProviderOf<Older>*>(userData);
            // Lives on the stack, so the plugin may use the data only during the call. theDouble
            // is not handed on to older versions.
            Older known;
            known.theBool = data->theBool;
            known.theFloat = data->theFloat;
            // Decided at compile time: for an older type without theString, the copy is not
            // compiled at all.
            if constexpr (requires { known.theString; })
                known.theString = data->theString;
            return provider.fnA(handle, provider.userData, &known);
        };
    if (older->fnB)
        newer.fnB = [](void* handle, void* userData, void* argument)
        {
            auto& provider = *static_cast<ExampleProviderOf<Older>*>(userData);
            return provider.fnB(handle, provider.userData, argument);
        };
    return newer;
}

static int32_t RegisterExampleProviderV2(void* handle, const ExampleProviderV2* provider)
{
    if (!provider)
        return kSubsystemInvalidArguments;
    // The wrapper's user data points to what TrackAllocation returns, not to the plugin's own
    // struct, which may be gone after this call. The wrapper itself can be a local, because its
    // fields are copied on registration.
    const ExampleProvider adapted = Adapt<ExampleData>(GetSubsystem(handle).TrackAllocation(*provider));
    return RegisterExampleProvider(handle, &adapted);
}

static int32_t RegisterExampleProviderV1(void* handle, const ExampleProviderV1* provider)
{
    if (!provider)
        return kSubsystemInvalidArguments;
    ExampleSubsystem& subsystem = GetSubsystem(handle);
    // Wraps twice. The user data then forms a chain: from the current form to the tracked second
    // version, from there to the tracked first, and from there to the plugin's own. ExampleData is
    // turned into ExampleDataV2 and then into the first version's data on each call of fnA.
    const ExampleProviderV2 second = Adapt<ExampleDataV2>(subsystem.TrackAllocation(*provider));
    const ExampleProvider adapted = Adapt<ExampleData>(subsystem.TrackAllocation(second));
    return RegisterExampleProvider(handle, &adapted);
}

void RegisterExampleInterfaces()
{
    constexpr auto kRegister = &SubsystemRegistry::RegisterLifecycleProvider;
    // These tables are static because they are registered by address and must outlive this
    // function. They differ in the function that registers a provider and share the rest.
    static ExampleInterface<ExampleProvider> s_Current = {kRegister, &RegisterExampleProvider, &PrintExample,
                                                          &PrintBool};
    static ExampleInterface<ExampleProviderV1> s_Version1 = {kRegister, &RegisterExampleProviderV1, &PrintExample,
                                                             &PrintBool};
    static ExampleInterface<ExampleProviderV2> s_Version2 = {kRegister, &RegisterExampleProviderV2, &PrintExample,
                                                             &PrintBool};
    const auto registerInterface = GetPluginInterfaceTable().registerInterfaceByHalves;
    // Each version has its own pair of numbers, so a plugin that asks by an older pair gets the
    // table whose functions fit its structs. A changed number would cut off the plugins that ask
    // by it.
    registerInterface(0xab695a1c94804266, 0xbdb5a1b347ac54b8, &s_Current);
    registerInterface(0x6785e34220ab4457, 0x85b31fce2c992882, &s_Version1);
    registerInterface(0xd45336c924af4dc4, 0xb8ae8ad29bd13890, &s_Version2);
}
