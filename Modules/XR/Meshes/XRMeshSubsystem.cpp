/*
 * Runs the plug-in's callbacks for scripts and keeps track of the meshes being generated. A
 * request moves from m_RequestPool into m_Generating when a script asks for a mesh, and TakeBack()
 * returns it for reuse. m_KnownMeshes remembers the last successful listing, against which the
 * next one is compared. Stop() cancels requests but leaves them in m_Generating; Shutdown() also
 * sees their jobs through.
 */
#include "Modules/XR/Meshes/XRMeshSubsystem.h"

#include "Modules/XR/XRScriptingClasses.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <utility>

using Provider = XRMeshProviderCallbacks;

XRMeshSubsystem::XRMeshSubsystem()
{
    // Call() doesn't test function pointers for null, so the table is completed before anything
    // can use it.
    RegisterMeshProvider(nullptr);
}

// Null is no plain error: it replaces the previous provider's functions and user data too, and
// still returns kXRFailure.
XRResult XRMeshSubsystem::RegisterMeshProvider(const Provider* provider)
{
    const Provider given = provider ? *provider : Provider();
    m_Provider.userData = given.userData;
    const auto complete = [&](auto... functions)
    { (SetProviderFunction(m_Provider.*functions, given.*functions), ...); };
    complete(&Provider::GetMeshInfos, &Provider::AcquireMesh, &Provider::ReleaseMesh, &Provider::SetMeshDensity,
             &Provider::SetBoundingVolume, &Provider::GetUpdatedMeshTransforms);
    return provider ? kXRSuccess : kXRFailure;
}

ScriptingClassPtr XRMeshSubsystem::GetScriptingClass() const
{
    return GetXRModuleScriptingClasses().XRMeshSubsystem;
}

void XRMeshSubsystem::Stop()
{
    if (IsRunning())
        for (auto& [id, request] : m_Generating)
            request->Cancel();
    SubsystemInstance::Stop();
}

void XRMeshSubsystem::Shutdown()
{
    Stop(); // first: scripts that hear of a mesh may ask for the next one
    for (auto& [id, request] : m_Generating)
        request->WaitForJob();
    // Finished jobs leave their last step among the main thread's tasks. It has to run now, since
    // requests hold a reference to this subsystem.
    if (!m_Generating.empty())
        GetBackgroundJobQueue()->ExecuteMainThreadTasks();
    SubsystemInstance::Shutdown();
}

// --- What there is ---

bool XRMeshSubsystem::GetMeshInfos(dynamic_array<MeshInfo>& infos)
{
    dynamic_array<XRMeshInfo> reported(kMemTempAlloc);
    // On failure m_KnownMeshes stays as it was, so the next successful call still reports
    // everything since the last good one.
    if (Call(&Provider::GetMeshInfos, &reported) != kXRSuccess)
        return false;
    core::hash_set<MeshId> seen;
    for (const XRMeshInfo& mesh : reported)
    {
        seen.insert(mesh.id);
        // A new mesh counts as added even if the plug-in also says that it has changed. If A and B
        // were known and the plug-in reports a changed B and C, the list reads B updated, C added,
        // A removed.
        const bool isNew = m_KnownMeshes.insert(mesh.id).second;
        infos.push_back({mesh.id,
                         isNew             ? MeshInfo::kAdded
                         : mesh.hasChanged ? MeshInfo::kUpdated
                                           : MeshInfo::kUnchanged,
                         mesh.priority});
    }
    for (const MeshId& id : m_KnownMeshes)
        if (!seen.contains(id))
            infos.push_back({id, MeshInfo::kRemoved, 0});
    // By now m_KnownMeshes holds the old and the reported ids together. Taking over seen drops the
    // removed ones, so that a mesh which comes back counts as added again.
    m_KnownMeshes = std::move(seen);
    return true;
}

void XRMeshSubsystem::SetMeshDensity(float density)
{
    m_MeshDensity = density;
    Call(&Provider::SetMeshDensity, density);
}

bool XRMeshSubsystem::SetBoundingVolume(const Vector3f& origin, const Vector3f& extents)
{
    const XRMeshBoundingVolume volume = {0, origin, extents, 0};
    return Call(&Provider::SetBoundingVolume, &volume) == kXRSuccess;
}

void XRMeshSubsystem::GetUpdatedMeshTransforms(dynamic_array<XRMeshTransform>& transforms)
{
    const size_t count = transforms.size();
    // Drops whatever a failing plug-in has appended, but keeps the caller's earlier entries: with
    // 3 before and 2 added, 3 remain.
    if (Call(&Provider::GetUpdatedMeshTransforms, &transforms) != kXRSuccess)
        transforms.resize(count);
}

// --- Meshes on their way ---

void XRMeshSubsystem::GenerateMeshAsync(const MeshId& id, int32_t meshID, int32_t colliderID, uint32_t attributes,
                                        ScriptingObjectPtr delegate, uint32_t options)
{
    // A canceled request also counts until it is taken back, so its id can't be asked for again
    // before that.
    const bool isInProgress = m_Generating.contains(id);
    if (isInProgress || !IsRunning())
    {
        MeshGenerationResult result = {.id = id};
        result.SetObjects(meshID, colliderID);
        result.status = isInProgress ? kMeshGenerationAlreadyInProgress : kMeshGenerationCanceled;
        InvokeMeshReadyDelegate(result, delegate);
        return;
    }
    // Makes a new request only when none is idle, so there are never more than were once needed at
    // the same time.
    if (m_RequestPool.empty())
        m_RequestPool.push_back(std::make_unique<XRMeshGenerationRequest>(*this));
    std::unique_ptr<XRMeshGenerationRequest>& request = m_Generating[id];
    request = std::move(m_RequestPool.back());
    m_RequestPool.pop_back();
    request->Start(id, meshID, colliderID, attributes, delegate, options);
}

XRResult XRMeshSubsystem::AcquireMesh(const MeshId& id, XRMeshOutput& output)
{
    return Call(&Provider::AcquireMesh, &id, &output);
}

void XRMeshSubsystem::ReleaseMesh(const MeshId& id, const XRMeshOutput& output)
{
    // The layout is null when the engine lent the memory; the plug-in then has only its user data
    // to go by.
    Call(&Provider::ReleaseMesh, &id, output.GetProviderLayout(), output.userData);
}

void XRMeshSubsystem::TakeBack(XRMeshGenerationRequest& request)
{
    const auto found = m_Generating.find(request.GetId());
    // Moved out before the erase, which would otherwise destroy the request. It must be in
    // m_Generating under its current id.
    m_RequestPool.push_back(std::move(found->second));
    m_Generating.erase(found);
}

void XRMeshSubsystem::InvokeMeshReadyDelegate(MeshGenerationResult& result, ScriptingObjectPtr delegate)
{
    const ScriptingMethodPtr method = GetXRModuleScriptingClasses().XRMeshSubsystem_InvokeMeshReadyDelegate;
    const ScriptingObjectPtr object = GetScriptingObject();
    if (!method || !object)
        return;
    ScriptingInvocation call(object, method);
    call.AddStruct(&result);
    call.AddObject(delegate);
    call.Invoke();
}
