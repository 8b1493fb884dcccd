/*
 * Binds the script class's internal calls to XRMeshSubsystem. Most calls only convert arguments
 * and results between the script's form and the engine's. Mesh transforms are different: scripts
 * get the address of a native list, read it through GetLength and GetData, and must end with
 * Dispose.
 */
#include "Modules/XR/Meshes/XRMeshSubsystemCalls.h"

#include "Modules/XR/Meshes/XRMeshSubsystem.h"
#include "Modules/XR/XRScriptingClasses.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Graphics/Mesh.h"

// Joined to the method name as adjacent string literals, so the trailing colons or slash belong to
// the prefix.
#define SUBSYSTEM "QuarnEngine.XR.XRMeshSubsystem::"
#define TRANSFORMS "QuarnEngine.XR.XRMeshSubsystem/MeshTransformList::"

template <>
ScriptingClassPtr GetScriptingClassOf<MeshInfo>()
{
    return GetXRModuleScriptingClasses().MeshInfo;
}

// Scripts hold the address of the base class.
using Receiver = NativeReceiver<SubsystemInstance>;

static XRMeshSubsystem& Get(Receiver receiver)
{
    // The cast isn't checked at run time, so these calls may be bound only to methods of
    // XRMeshSubsystem.
    return static_cast<XRMeshSubsystem&>(*receiver);
}

/// The transforms of meshes. Scripts read the list by its address, and give it back.
using MeshTransformList = dynamic_array<XRMeshTransform>;

static bool GetMeshInfosAsList(Receiver self, ListResults<MeshInfo, "meshInfos"> meshInfos)
{
    dynamic_array<MeshInfo> infos(kMemTempAlloc);
    const bool isKnown = Get(self).GetMeshInfos(infos);
    // On failure the script's list keeps its old contents.
    if (isKnown)
        meshInfos.Fill(infos);
    return isKnown;
}

// Null means that the plug-in couldn't tell, an empty array that there is nothing to list. Both
// listing calls share the same memory of known meshes: one that was reported as added here is no
// longer new to GetMeshInfosAsList.
static ScriptingArrayPtr GetMeshInfosAsFixedArray(Receiver self)
{
    dynamic_array<MeshInfo> infos(kMemTempAlloc);
    if (!Get(self).GetMeshInfos(infos))
        return nullptr;
    return StructArrayToScripting(infos.data(), infos.size(), GetScriptingClassOf<MeshInfo>());
}

static void GenerateMeshAsync(Receiver self, const MeshId& id, PPtr<Mesh> mesh, PPtr<Component> meshCollider,
                              uint32_t attributes, ScriptingObjectPtr onMeshGenerationComplete, uint32_t options)
{
    // Passes instance IDs instead of pointers, because the mesh or the collider may be destroyed
    // while the job runs.
    Get(self).GenerateMeshAsync(id, mesh.GetInstanceID(), meshCollider.GetInstanceID(), attributes,
                                onMeshGenerationComplete, options);
}

static void* GetUpdatedMeshTransforms(Receiver self)
{
    // The first label is for the list object, the second goes to its constructor. The script owns
    // the result, which is empty rather than null when the plug-in fails.
    auto* const transforms = NewWithLabel<MeshTransformList>(kMemVR, kMemVR);
    Get(self).GetUpdatedMeshTransforms(*transforms);
    return transforms;
}

void BindXRMeshSubsystem()
{
    BindInternalCall<&GetMeshInfosAsList>(SUBSYSTEM "GetMeshInfosAsList");
    BindInternalCall<&GetMeshInfosAsFixedArray>(SUBSYSTEM "GetMeshInfosAsFixedArray");
    BindInternalCall<&GenerateMeshAsync>(SUBSYSTEM "GenerateMeshAsync_Injected");
    BindInternalCall(SUBSYSTEM "get_meshDensity", [](Receiver self) { return Get(self).GetMeshDensity(); });
    BindInternalCall(SUBSYSTEM "set_meshDensity",
                     [](Receiver self, float density) { Get(self).SetMeshDensity(density); });
    BindInternalCall(SUBSYSTEM "SetBoundingVolume_Injected",
                     [](Receiver self, const Vector3f& origin, const Vector3f& extents)
                     { return Get(self).SetBoundingVolume(origin, extents); });

    BindInternalCall<&GetUpdatedMeshTransforms>(SUBSYSTEM "GetUpdatedMeshTransforms");
    // Counts transforms, not bytes: 3 of them give 3, though they fill 192 bytes.
    BindInternalCall(TRANSFORMS "GetLength",
                     [](void* list) { return int32_t(static_cast<MeshTransformList*>(list)->size()); });
    // The address points into the list itself, so it is valid only until Dispose.
    BindInternalCall(TRANSFORMS "GetData",
                     [](void* list) { return static_cast<void*>(static_cast<MeshTransformList*>(list)->data()); });
    // Must use the label with which GetUpdatedMeshTransforms made the list.
    BindInternalCall(TRANSFORMS "Dispose",
                     [](void* list) { DeleteWithLabel(static_cast<MeshTransformList*>(list), kMemVR); });
}
