/*
 * Gives display plug-ins their functions for calling into the engine, gathered in one table of
 * pointers. Apart from GetNativeDevicePointer, which asks the current VR device, the functions
 * here turn the handle back into its XRDisplaySubsystem and pass the call on to that display's
 * frame loop, textures or occlusion meshes. They check pointers and counts first, and report
 * through SubsystemResult, while ids and descriptions go out through pointers.
 * RegisterXRDisplayInterfaces publishes the table, then the older versions.
 */
#include "Modules/XR/Display/XRDisplayPluginSDK.h"

#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/XR/Display/OlderXRDisplayInterfaces.h"
#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

// The cast can't check anything, so callers test the handle for null first, and it has to belong
// to a living display.
static XRDisplaySubsystem& Get(void* handle)
{
    return XRDisplaySubsystem::FromHandle(handle);
}

static SubsystemResult RegisterProvider(void* handle, const XRDisplayProviderCallbacks* provider)
{
    if (!handle || !provider)
        return kSubsystemInvalidArguments;
    Get(handle).frameLoop.RegisterProvider(*provider);
    return kSubsystemSuccess;
}

static SubsystemResult RegisterProviderForGraphicsThread(void* handle,
                                                         const XRGraphicsThreadProviderCallbacks* provider)
{
    if (!handle || !provider)
        return kSubsystemInvalidArguments;
    Get(handle).frameLoop.RegisterProviderForGraphicsThread(*provider);
    return kSubsystemSuccess;
}

static SubsystemResult CreateTexture(void* handle, const QuarnXRRenderTextureDesc* desc, uint32_t* id)
{
    if (!handle || !desc || !id)
        return kSubsystemInvalidArguments;
    // The texture manager takes this as a request: XRTextureManager::ProcessTextureRequests works
    // it off later.
    return Get(handle).textures.RequestCreateTexture(*desc, *id) ? kSubsystemSuccess : kSubsystemFailure;
}

static SubsystemResult QueryTextureDesc(void* handle, uint32_t id, QuarnXRRenderTextureDesc* desc)
{
    if (!handle || !desc)
        return kSubsystemInvalidArguments;
    return Get(handle).textures.QueryTextureDesc(id, *desc) ? kSubsystemSuccess : kSubsystemFailure;
}

static SubsystemResult DestroyTexture(void* handle, uint32_t id)
{
    if (!handle)
        return kSubsystemInvalidArguments;
    // An id of 0 never reaches the texture manager and counts as a failure, not as an invalid
    // argument.
    return id != 0 && Get(handle).textures.RequestDestroyTexture(id) ? kSubsystemSuccess : kSubsystemFailure;
}

static SubsystemResult GetNativeDevicePointer(void* handle, void** nativePtr)
{
    if (!nativePtr)
        return kSubsystemInvalidArguments;
    VRDeviceInterface* const device = GetVRDeviceInterface();
    // XRDisplaySubsystem::IsLegacyRendererDisabled tests the same pointer, so while that returns
    // true, plug-ins get a failure here.
    if (!device)
        return kSubsystemFailure;
    void* const context = device->GetNativeContext();
    *nativePtr = context ? context : device->GetNativePtr();
    return kSubsystemSuccess;
}

// --- What the lenses hide ---

static bool IsMeshSize(uint32_t count)
{
    // Counts from 1 to 65535 pass; 0 and 65536 don't.
    constexpr uint32_t kMost = 65535;
    return count > 0 && count <= kMost;
}

static SubsystemResult CreateOcclusionMesh(void* handle, uint32_t vertexCount, uint32_t indexCount, uint32_t* id)
{
    if (!handle || !id || !IsMeshSize(vertexCount) || !IsMeshSize(indexCount))
        return kSubsystemInvalidArguments;
    *id = Get(handle).occlusionMeshes.Create(vertexCount, indexCount);
    return kSubsystemSuccess;
}

static SubsystemResult DestroyOcclusionMesh(void* handle, uint32_t id)
{
    if (!handle)
        return kSubsystemInvalidArguments;
    Get(handle).occlusionMeshes.Destroy(id);
    return kSubsystemSuccess;
}

static SubsystemResult SetOcclusionMesh(void* handle, uint32_t id, const Vector2f* vertices, uint32_t vertexCount,
                                        const uint32_t* indices, uint32_t indexCount)
{
    // Set comes last in the condition, so it only sees pointers and counts that have passed. If it
    // refuses, the plug-in gets the same result as for a null pointer.
    if (!handle || !vertices || !indices || !IsMeshSize(vertexCount) || !IsMeshSize(indexCount) ||
        !Get(handle).occlusionMeshes.Set(id, {vertices, vertexCount}, {indices, indexCount}))
        return kSubsystemInvalidArguments;
    return kSubsystemSuccess;
}

XRDisplayPluginSDK& GetXRDisplayPluginSDK()
{
    // The entries must keep the order of the fields in XRDisplayPluginSDKOf. DestroyTexture and
    // DestroyOcclusionMesh have the same signature, so the compiler wouldn't notice if they were
    // swapped. The table is static because its address is handed out.
    static XRDisplayPluginSDK s_Interface = {&SubsystemRegistry::RegisterLifecycleProvider,
                                             &RegisterProvider,
                                             &RegisterProviderForGraphicsThread,
                                             &CreateTexture,
                                             &QueryTextureDesc,
                                             &DestroyTexture,
                                             &GetNativeDevicePointer,
                                             &CreateOcclusionMesh,
                                             &DestroyOcclusionMesh,
                                             &SetOcclusionMesh};
    return s_Interface;
}

void RegisterXRDisplayInterfaces()
{
    GetPluginInterfaceTable().registerInterfaceByHalves(0xE0F8D3B3DECC4AE3, 0xABB9EAEF54315FC4,
                                                        &GetXRDisplayPluginSDK());
    RegisterOlderXRDisplayInterfaces();
}
