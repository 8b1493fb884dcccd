/*
 * Hands plug-ins a table of plain functions through which they report meshes and register their
 * callbacks. Most of them forward to an XRMeshOutput or a list that the engine passed into the
 * callback, and do nothing when that pointer is null.
 */
#include "Modules/XR/Meshes/XRMeshPluginSDK.h"

#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/XR/Meshes/XRMeshSubsystem.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

static XRMeshInfo* AllocateMeshInfos(dynamic_array<XRMeshInfo>* infos, uint64_t count)
{
    if (!infos)
        return nullptr;
    // Emptied first, so a second call replaces the first one's entries instead of adding to them.
    infos->clear();
    infos->reserve(count);
    infos->resize(count);
    return infos->data();
}

static void AddMeshTransforms(dynamic_array<XRMeshTransform>* transforms, const XRMeshTransform* added, uint64_t count)
{
    // Appends, so a plug-in may deliver its transforms in several calls.
    if (transforms && added)
        transforms->insert(transforms->end(), added, added + count);
}

static XRMeshLayout* AllocateMesh(XRMeshOutput* output, uint64_t vertexCount, uint64_t indexCount, uint32_t indexFormat,
                                  uint32_t attributes, uint32_t topology)
{
    return output ? output->AllocateMesh(vertexCount, indexCount, indexFormat, attributes, topology) : nullptr;
}

static void SetMesh(XRMeshOutput* output, const XRMeshLayout* layout)
{
    if (output)
        output->SetMesh(layout);
}

static void SetMeshUserData(XRMeshOutput* output, uint64_t userData)
{
    if (output)
        output->userData = userData;
}

static XRResult RegisterMeshProvider(void* handle, const XRMeshProviderCallbacks* provider)
{
    // The void pointer was made from a SubsystemInstance, so it must become one again before the
    // cast down to the derived class.
    return handle
               ? static_cast<XRMeshSubsystem*>(static_cast<SubsystemInstance*>(handle))->RegisterMeshProvider(provider)
               : kXRFailure;
}

void RegisterXRMeshInterfaces()
{
    // Static, so that the address given to the table outlives this call.
    static XRMeshPluginSDK s_Current = {.AllocateMeshInfos = &AllocateMeshInfos,
                                        .AddMeshTransforms = &AddMeshTransforms,
                                        .AllocateMesh = &AllocateMesh,
                                        .SetMesh = &SetMesh,
                                        .SetMeshUserData = &SetMeshUserData,
                                        .RegisterMeshProvider = &RegisterMeshProvider,
                                        .RegisterLifecycleProvider = &SubsystemRegistry::RegisterLifecycleProvider};
    GetPluginInterfaceTable().registerInterfaceByHalves(0xEDE929DFD83A492A, 0xB70BE1F8BA304C69, &s_Current);
    RegisterOlderXRMeshInterfaces(s_Current);
}
