#pragma once

#include "Modules/XR/Meshes/XRMeshOutput.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

#include <atomic>

class CollisionMesh;
class Mesh;
class XRMeshSubsystem;

enum MeshGenerationStatus : uint32_t
{
    kMeshGenerationSuccess = 0,
    kMeshGenerationAlreadyInProgress = 2,
    kMeshGenerationCanceled = 3, ///< the subsystem doesn't run, or has stopped meanwhile
    kMeshGenerationFailed = 4    ///< the plug-in has no such mesh
};

enum MeshGenerationOptions : uint32_t
{
    kMeshKeepsItsPlace = 1 ///< the vertices stay as the plug-in gives them; the result says where the mesh lies
};

/// The result that scripts get.
struct MeshGenerationResult
{
    /// Sets the objects that are still there.
    void SetObjects(int32_t meshID, int32_t colliderID);

    MeshId id = {};
    ScriptingObjectPtr mesh = nullptr;
    ScriptingObjectPtr meshCollider = nullptr;
    uint32_t status = kMeshGenerationSuccess;
    uint32_t attributes = 0;
    uint64_t passThrough = 0;
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf(0, 0, 0, 0);
    Vector3f scale = Vector3f::kZero;
};
static_assert(sizeof(MeshGenerationResult) == 88);

/// One mesh on its way from the plug-in to a script. XRMeshSubsystem uses it again for others.
///
/// A background job asks the plug-in for the geometry, brings it to its place, and prepares it for collisions. Then the
/// main thread writes it into the mesh, and tells the script.
class XRMeshGenerationRequest
{
public:
    XRMeshGenerationRequest(XRMeshSubsystem& subsystem) : m_Subsystem(subsystem) {}
    XRMeshGenerationRequest(const XRMeshGenerationRequest&) = delete;

    void Start(const MeshId& id, int32_t meshID, int32_t colliderID, uint32_t attributes, ScriptingObjectPtr delegate,
               uint32_t options);
    /// Cancels the request: the script will hear of no mesh. What the job has begun goes on.
    void Cancel();
    /// Waits for the job, whose last step then waits among the main thread's tasks.
    void WaitForJob() const;

    const MeshId& GetId() const { return m_Id; }

private:
    // Called in the job
    void Run();
    void Acquire();
    void BringToItsPlace(const SharedMeshData& current);
    void CopyGeometry(const SharedMeshData& source);
    void Cook();

    // Called on the main thread
    void Finish();
    void WriteMesh(Mesh& mesh);
    void TellScript();

    XRMeshSubsystem& m_Subsystem;
    MeshId m_Id;
    int32_t m_MeshID;
    int32_t m_ColliderID;
    bool m_HasCollider;
    bool m_IsCanceled;
    std::atomic<uint32_t> m_Status;
    ScriptingGCHandle m_Delegate;
    JobFence m_Fence;
    SharedObjectRef<const SharedMeshData> m_CurrentData; // null: the vertices stay as the plug-in gives them

    XRMeshOutput m_Output;
    XRMeshLayout m_Layout;                 // what is written
    dynamic_array<uint8_t> m_Copy{kMemVR}; // arrays of the layout that are neither the plug-in's nor the output's
    CollisionMesh* m_CollisionMesh;
};
