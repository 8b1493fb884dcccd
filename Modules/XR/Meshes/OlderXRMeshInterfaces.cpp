/*
 * Keeps plug-ins built against two earlier mesh interfaces working with the current one.
 * RegisterOlderXRMeshInterfaces publishes a function table for each version. When a plug-in
 * registers its provider there, the callbacks are wrapped in a current XRMeshProviderCallbacks
 * whose user data is the older table, and Forward unwraps them at each call. What a version
 * doesn't know is answered with kXRNotSupported.
 */
#include "Modules/XR/Meshes/XRMeshPluginSDK.h"

#include "Modules/Subsystems/SubsystemInstance.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

/// The functions with which plug-ins of the second version serve their subsystem. Those of the first version have only
/// the first three.
struct XRMeshProviderCallbacksGen2
{
    // Plug-ins fill this table in by position, so neither the order nor the types of the fields
    // may change.
    void* userData;
    XRResult (*GetMeshInfos)(void* handle, void* userData, dynamic_array<XRMeshInfo>* infos);
    XRResult (*AcquireMesh)(void* handle, void* userData, const MeshId* id, XRMeshOutput* output);
    XRResult (*ReleaseMesh)(void* handle, void* userData, const MeshId* id, const XRMeshGeometry* geometry,
                            uint64_t meshUserData);
    XRResult (*SetMeshDensity)(void* handle, void* userData, float density);
    XRResult (*SetBoundingVolume)(void* handle, void* userData, const XRMeshBoundingVolume* volume);
};
struct XRMeshProviderCallbacksGen1
{
    // These fields match the beginning of the second version's table, and decltype keeps their
    // types the same.
    void* userData;
    decltype(XRMeshProviderCallbacksGen2::GetMeshInfos) GetMeshInfos;
    decltype(XRMeshProviderCallbacksGen2::AcquireMesh) AcquireMesh;
    decltype(XRMeshProviderCallbacksGen2::ReleaseMesh) ReleaseMesh;
};

/// Adapts the functions of either version for the engine.
template <class Callbacks>
struct OlderXRMeshPluginSDK
{
    // Plug-ins find these functions by their place: SetMesh is at index 2 and RegisterMeshProvider
    // at index 4. Inserting or moving a field would make them call the wrong function.
    decltype(XRMeshPluginSDK::AllocateMeshInfos) AllocateMeshInfos;
    decltype(XRMeshPluginSDK::AllocateMesh) AllocateMesh;
    void (*SetMesh)(XRMeshOutput* output, const XRMeshGeometry* geometry);
    decltype(XRMeshPluginSDK::SetMeshUserData) SetMeshUserData;
    XRResult (*RegisterMeshProvider)(void* handle, const Callbacks* provider);
    decltype(XRMeshPluginSDK::RegisterLifecycleProvider) RegisterLifecycleProvider;
};

using Older = XRMeshProviderCallbacksGen2;

// Must be set before RegisterOlderInterface runs, as that reads the engine's functions from it.
static const XRMeshPluginSDK* s_Current;

namespace
{
/// Calls the same function of the older provider.
template <auto kFunction>
struct Forward;
// Deduces the parameters from the member pointer, so that Call has the signature of the current
// callback. For SetMeshDensity, Call(handle, provider, 3) becomes older.SetMeshDensity(handle,
// older.userData, 3).
template <class... Parameters, XRResult (*Older::*kFunction)(void*, void*, Parameters...)>
struct Forward<kFunction>
{
    static XRResult Call(void* handle, void* provider, Parameters... arguments)
    {
        // The provider is the user data that RegisterOlderProvider has set, thus the older table.
        // The plug-in's own user data is inside it and is what the plug-in gets back.
        const Older& older = *static_cast<const Older*>(provider);
        return (older.*kFunction)(handle, older.userData, arguments...);
    }
};
} // namespace

// Forward can't serve here directly, because the current callback takes a layout and the older one
// a geometry. A null layout stays null in the conversion.
static XRResult ReleaseMesh(void* handle, void* provider, const MeshId* id, const XRMeshLayout* layout,
                            uint64_t meshUserData)
{
    return Forward<&Older::ReleaseMesh>::Call(handle, provider, id, layout,
                                              meshUserData); // a layout begins with the geometry
}

static XRResult RegisterOlderProvider(void* handle, const Older& provider, bool hasDensityAndVolume)
{
    // Being generic, this one lambda converts to the differing callback types for density, volume
    // and transforms.
    const auto isNotSupported = [](void*, void*, auto) { return kXRNotSupported; };
    // A callback that the plug-in left null stays null here, since a forwarder in its place would
    // call a null pointer. The table goes through TrackAllocation because the provider may be a
    // local variable of the caller, as in RegisterMeshProviderGen1.
    XRMeshProviderCallbacks current = {
        .userData = static_cast<SubsystemInstance*>(handle)->TrackAllocation(provider),
        .GetMeshInfos = provider.GetMeshInfos ? &Forward<&Older::GetMeshInfos>::Call : nullptr,
        .AcquireMesh = provider.AcquireMesh ? &Forward<&Older::AcquireMesh>::Call : nullptr,
        .ReleaseMesh = provider.ReleaseMesh ? &ReleaseMesh : nullptr,
        .SetMeshDensity = provider.SetMeshDensity ? &Forward<&Older::SetMeshDensity>::Call : nullptr,
        .SetBoundingVolume = provider.SetBoundingVolume ? &Forward<&Older::SetBoundingVolume>::Call : nullptr,
        .GetUpdatedMeshTransforms = isNotSupported};
    // In a table of the first version both members are null, which would look like forgotten
    // callbacks. An explicit answer takes their place.
    if (!hasDensityAndVolume)
    {
        current.SetMeshDensity = isNotSupported;
        current.SetBoundingVolume = isNotSupported;
    }
    return s_Current->RegisterMeshProvider(handle, &current);
}

static XRResult RegisterMeshProviderGen1(void* handle, const XRMeshProviderCallbacksGen1* provider)
{
    if (!handle || !provider)
        return kXRFailure;
    // Members without an initializer, density and volume, become null.
    const Older older = {provider->userData, provider->GetMeshInfos, provider->AcquireMesh, provider->ReleaseMesh};
    return RegisterOlderProvider(handle, older, false);
}

static XRResult RegisterMeshProviderGen2(void* handle, const XRMeshProviderCallbacksGen2* provider)
{
    return handle && provider ? RegisterOlderProvider(handle, *provider, true) : kXRFailure;
}

/// Older plug-ins don't give meshes a place of their own.
static void SetMesh(XRMeshOutput* output, const XRMeshGeometry* geometry)
{
    if (!geometry)
        return;
    // Place and flags keep their defaults, so BringToItsPlace finds an untouched place and leaves
    // the vertices as the plug-in gave them.
    XRMeshLayout layout;
    static_cast<XRMeshGeometry&>(layout) = *geometry;
    s_Current->SetMesh(output, &layout);
}

template <class Callbacks>
static void RegisterOlderInterface(XRResult (*registerMeshProvider)(void*, const Callbacks*), uint64_t guidHigh,
                                   uint64_t guidLow)
{
    // Being static in a template, there is one table for each callback type, and it lives on for
    // plug-ins that keep its address. It is filled in once, at the first call.
    static OlderXRMeshPluginSDK<Callbacks> s_Older = {
        s_Current->AllocateMeshInfos, s_Current->AllocateMesh, &SetMesh,
        s_Current->SetMeshUserData,   registerMeshProvider,    s_Current->RegisterLifecycleProvider};
    GetPluginInterfaceTable().registerInterfaceByHalves(guidHigh, guidLow, &s_Older);
}

void RegisterOlderXRMeshInterfaces(const XRMeshPluginSDK& current)
{
    s_Current = &current;
    // The callback type follows from the function passed in, so each GUID gets the table that fits
    // its version.
    RegisterOlderInterface(&RegisterMeshProviderGen1, 0xAEF802F8A7A948E8, 0x8942B37C1A580F5E);
    RegisterOlderInterface(&RegisterMeshProviderGen2, 0x3007FD5885A346EF, 0x9EEB2C84AA0A9DD9);
}
