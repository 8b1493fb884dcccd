/*
 * Carries out one request for a mesh, from the plug-in's data to the script's callback. Start
 * notes everything on the main thread and schedules Run, which in a job acquires the geometry,
 * moves it to its place and cooks it for collisions. Finish then runs on the main thread, writes
 * the Mesh, releases the plug-in's data and calls the delegate. The job doesn't touch engine
 * objects: it works on m_Layout, m_Copy and shared mesh data that Start has taken hold of.
 */
#include "Modules/XR/Meshes/XRMeshGeneration.h"

#include "Modules/XR/Meshes/XRMeshSubsystem.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <cmath>

static ProfilerMarker s_ProcessMeshJob("XR.ProcessMeshJob", kProfilerVr);
static ProfilerMarker s_AcquireMeshData("XR.AcquireMeshData", kProfilerVr);
static ProfilerMarker s_AcquireFromProvider("XR.AcquireFromProvider", kProfilerVr);
static ProfilerMarker s_CopyMeshData("XR.CopyMeshData", kProfilerVr);
static ProfilerMarker s_TransformMeshData("XR.TransformMeshData", kProfilerVr);
static ProfilerMarker s_WriteMeshData("XR.WriteMeshData", kProfilerVr);
static ProfilerMarker s_ReleaseMeshData("XR.ReleaseMeshData", kProfilerVr);

template <class T>
static T* FindObject(int32_t instanceID)
{
    // An ID of 0, an object that isn't loaded and one of another type all give null, so callers
    // have a single case to check.
    return instanceID == 0 ? nullptr : dynamic_object_cast<T>(Object::FindLoaded(instanceID));
}

void MeshGenerationResult::SetObjects(int32_t meshID, int32_t colliderID)
{
    mesh = GetOrCreateScriptingWrapper(FindObject<Mesh>(meshID));
    meshCollider = GetOrCreateScriptingWrapper(FindObject<Component>(colliderID));
}

void XRMeshGenerationRequest::Start(const MeshId& id, int32_t meshID, int32_t colliderID, uint32_t attributes,
                                    ScriptingObjectPtr delegate, uint32_t options)
{
    // A request is used again after TakeBack, so each start must overwrite what the last one left
    // behind.
    m_Id = id;
    m_MeshID = meshID;
    m_ColliderID = colliderID;
    // The job needs just this answer. The collider itself is looked up again in WriteMesh, as it
    // may be gone by then.
    m_HasCollider = FindObject<Component>(colliderID);
    m_IsCanceled = false;
    m_Status = kMeshGenerationSuccess;
    m_Delegate.AcquireStrong(delegate);
    m_Output.Reset(attributes);
    m_Layout = {{}, Vector3f::kZero, Quaternionf(0, 0, 0, 0), Vector3f::kZero}; // stays so without a mesh
    m_CollisionMesh = nullptr;
    // Holding the data keeps them readable for the job, whatever happens to the mesh meanwhile.
    // With kMeshKeepsItsPlace, or without a mesh, the reference stays empty, and that is how
    // Acquire knows not to move anything.
    if (const Mesh* const mesh = FindObject<Mesh>(meshID); mesh && !(options & kMeshKeepsItsPlace))
        m_CurrentData = SharedObjectRef<const SharedMeshData>(&mesh->GetSharedMeshData());

    // The job gets a bare pointer, so the request must stay alive until Finish has run.
    m_Fence = GetBackgroundJobQueue()->ScheduleJob(
        [](void* request) { static_cast<XRMeshGenerationRequest*>(request)->Run(); }, this);
}

// Sets a flag and stops nothing. The job runs to its end and the mesh is still written; TellScript
// then reports the cancellation.
void XRMeshGenerationRequest::Cancel()
{
    m_IsCanceled = true;
}

// Waits for Run alone. Finish is a separate task on the main thread and may still be pending
// afterwards.
void XRMeshGenerationRequest::WaitForJob() const
{
    GetBackgroundJobQueue()->WaitForFence(m_Fence);
}

// --- In the job ---

void XRMeshGenerationRequest::Run()
{
    const ProfilerMarker::AutoSample sample(s_ProcessMeshJob);
    Acquire();
    m_CurrentData = {}; // the mesh would copy its data before writing, if anybody else held them
    // Cooking follows Acquire because it needs the vertices at their final place.
    Cook();
    // Must be the last step: once the task is scheduled, the main thread may finish this request
    // and start it anew.
    GetBackgroundJobQueue()->ScheduleTask(
        [](void* request) { static_cast<XRMeshGenerationRequest*>(request)->Finish(); }, this);
}

void XRMeshGenerationRequest::Acquire()
{
    const ProfilerMarker::AutoSample sample(s_AcquireMeshData);
    {
        const ProfilerMarker::AutoSample providerSample(s_AcquireFromProvider);
        // On failure m_Layout stays as Start set it, without arrays or flags. Cook then finds
        // nothing to do, and WriteMesh leaves an empty mesh.
        if (m_Subsystem.AcquireMesh(m_Id, m_Output) != kXRSuccess)
        {
            m_Status = kMeshGenerationFailed;
            return;
        }
    }
    m_Layout = m_Output.GetLayout();
    if (m_CurrentData)
        BringToItsPlace(*m_CurrentData);
}

void XRMeshGenerationRequest::BringToItsPlace(const SharedMeshData& current)
{
    const XRMeshLayout untouched;
    const bool isThere = m_Layout.position == untouched.position && m_Layout.rotation == untouched.rotation &&
                         m_Layout.scale == untouched.scale;
    // A rotation must have length 1: (0, 0, 1, 0) passes, while (0, 0, 0, 0) is off by 1 and
    // doesn't. The scale's test is negated so that NaN is turned away too. In these cases the
    // vertices stay, and the script gets the place as the plug-in gave it.
    const bool isRotation = std::abs(1 - Dot(m_Layout.rotation, m_Layout.rotation)) <= 1e-6F;
    if (isThere || !isRotation || !(Dot(m_Layout.scale, m_Layout.scale) > 1e-6F))
        return;

    if (m_Layout.flags & XRMeshLayout::kKeepsGeometry)
    {
        if (!current.vertices.GetData())
            return; // only the graphics device has it
        CopyGeometry(current);
    }
    else if (m_Output.GetProviderLayout())
    {
        // The plug-in's arrays mustn't change, so those that depend on the place are copied to
        // m_Copy. UVs, colours and indices don't, and are still read from the plug-in. Memory that
        // the engine allocated for the plug-in needs no copy and is changed directly.
        const ProfilerMarker::AutoSample sample(s_CopyMeshData);
        XRMeshGeometry copy;
        copy.vertexCount = m_Layout.vertexCount;
        PlaceMeshArrays(copy, m_Output.GetAttributes() & (kMeshNormals | kMeshTangents), m_Copy);
        const auto take = [&]<class T>(T*& array, T* own)
        {
            if (array)
                std::copy_n(array, copy.vertexCount, own);
            array = own;
        };
        take(m_Layout.positions, copy.positions);
        take(m_Layout.normals, copy.normals);
        take(m_Layout.tangents, copy.tangents);
    }

    const ProfilerMarker::AutoSample sample(s_TransformMeshData);
    Matrix3x3f rotation;
    QuaternionToMatrix(m_Layout.rotation, rotation);
    for (uint64_t i = 0; i < m_Layout.vertexCount; ++i)
    {
        // Scale comes first, then rotation, then position. With scale 2, half a turn about z and
        // position (0, 0, 5), the corner (1, 0, 0) becomes (2, 0, 0), (-2, 0, 0) and at last (-2,
        // 0, 5).
        if (m_Layout.positions)
            m_Layout.positions[i] =
                rotation.MultiplyVector3(Scale(m_Layout.positions[i], m_Layout.scale)) + m_Layout.position;
        if (m_Layout.normals)
            m_Layout.normals[i] = rotation.MultiplyVector3(m_Layout.normals[i]);
        if (m_Layout.tangents)
        {
            // Normals and tangents are turned, but neither scaled nor moved. The tangent's w isn't
            // part of its direction and passes through unchanged.
            Vector4f& tangent = m_Layout.tangents[i];
            const Vector3f direction = rotation.MultiplyVector3(Vector3f(tangent.x, tangent.y, tangent.z));
            tangent = Vector4f(direction.x, direction.y, direction.z, tangent.w);
        }
    }
    // The place is in the vertices now. If it were still reported, a script that applies it would
    // move the mesh twice.
    m_Layout.position = untouched.position;
    m_Layout.rotation = untouched.rotation;
    m_Layout.scale = untouched.scale;
}

/// Copies the mesh as it is, so that it can be moved.
void XRMeshGenerationRequest::CopyGeometry(const SharedMeshData& source)
{
    const ProfilerMarker::AutoSample sample(s_CopyMeshData);
    // Refers to the geometry part alone, so the new place that the plug-in has put in the layout
    // is kept.
    XRMeshGeometry& geometry = m_Layout;
    // Takes the first submesh, as WriteMesh also writes just one. A mesh without any gives a
    // default SubMesh.
    const SubMesh subMesh = source.subMeshes.empty() ? SubMesh() : source.subMeshes[0];
    const MeshIndices indices = source.GetSubMeshIndices(subMesh);
    geometry.vertexCount = source.vertices.GetVertexCount();
    geometry.indexCount = indices.GetCount();
    geometry.indexFormat = source.indexFormat;
    geometry.topology = subMesh.topology;

    uint32_t attributes = 0;
    constexpr struct
    {
        uint32_t channel;
        MeshVertexAttributes attribute;
    } kChannels[] = {{kChannelNormal, kMeshNormals},
                     {kChannelTangent, kMeshTangents},
                     {kChannelTexCoord0, kMeshUVs},
                     {kChannelColor, kMeshColors}};
    // Goes by the channels that the mesh has, not by those asked for: WriteMesh clears the mesh,
    // and a channel left out here would be lost.
    for (const auto& each : kChannels)
        if (source.vertices.HasChannel(each.channel))
            attributes |= each.attribute;
    PlaceMeshArrays(geometry, attributes, m_Copy);

    const auto extract = [&](uint32_t channel, VertexAttributeFormat format, uint32_t dimension, void* array)
    {
        if (array)
            source.ExtractChannelToArray(channel, format, dimension, array);
    };
    extract(kChannelPosition, kVertexFloat, 3, geometry.positions);
    extract(kChannelNormal, kVertexFloat, 3, geometry.normals);
    extract(kChannelTangent, kVertexFloat, 4, geometry.tangents);
    extract(kChannelTexCoord0, kVertexFloat, 2, geometry.uvs);
    extract(kChannelColor, kVertexUNorm8, 4, geometry.colors);
    // Visit passes the indices in their own width, and the cast follows it. That matches the
    // indexFormat taken from the same source above.
    indices.Visit(
        [&](const auto* first, size_t count)
        { std::copy_n(first, count, static_cast<std::remove_cvref_t<decltype(*first)>*>(geometry.indices)); });
    // The layout is complete from here on. With the flag still set, Cook and Finish would skip it
    // and the mesh wouldn't move.
    m_Layout.flags &= ~XRMeshLayout::kKeepsGeometry;
}

void XRMeshGenerationRequest::Cook()
{
    PhysicsModuleInterface* const physics = GetPhysicsModuleInterface();
    // Collisions need whole triangles and an index format of 0 or 1. With 7 indices, 7 % 3 = 1 and
    // nothing is cooked.
    const bool isSurface = m_Layout.positions && m_Layout.indices && m_Layout.vertexCount != 0 &&
                           m_Layout.indexCount != 0 && m_Layout.indexCount % 3 == 0 && m_Layout.indexFormat <= 1 &&
                           m_Layout.topology == kPrimitiveTriangles;
    if (physics && m_HasCollider && isSurface && !(m_Layout.flags & XRMeshLayout::kKeepsGeometry))
        m_CollisionMesh = physics->CookTriangles({m_Layout.positions, m_Layout.vertexCount}, m_Layout.indices,
                                                 m_Layout.indexCount, m_Layout.indexFormat == 1);
}

// --- On the main thread ---

void XRMeshGenerationRequest::Finish()
{
    // Looked up again by ID, because a script may have destroyed the mesh while the job ran. The
    // collision mesh then has no taker and is released here; otherwise WriteMesh hands it to the
    // mesh.
    Mesh* const mesh = FindObject<Mesh>(m_MeshID);
    if (mesh && !(m_Layout.flags & XRMeshLayout::kKeepsGeometry))
        WriteMesh(*mesh);
    else if (m_CollisionMesh)
        GetPhysicsModuleInterface()->ReleaseTriangleCollisionMesh(m_CollisionMesh);
    TellScript();
}

void XRMeshGenerationRequest::WriteMesh(Mesh& mesh)
{
    constexpr uint64_t kMaxVertexCount16 = 65000;
    const ProfilerMarker::AutoSample sample(s_WriteMeshData);
    const size_t count = m_Layout.vertexCount;
    mesh.MarkDynamic();
    mesh.Clear(false);
    // The mesh's width depends on its vertices, not on the plug-in's format: 65000 still get 16
    // bits, 65001 get 32.
    mesh.SetIndexFormat(count > kMaxVertexCount16 ? kMeshIndices32 : kMeshIndices16);
    if (m_Layout.positions && count != 0)
        mesh.SetVertices(m_Layout.positions, count);
    const auto topology = GfxPrimitiveType(m_Layout.topology);
    // With an unknown topology or index format the mesh gets its vertices, but no indices.
    if (m_Layout.indices && m_Layout.indexCount != 0 && topology <= kPrimitivePoints)
    {
        if (m_Layout.indexFormat == 0)
            mesh.SetIndices(static_cast<const uint16_t*>(m_Layout.indices), m_Layout.indexCount, 0, topology);
        else if (m_Layout.indexFormat == 1)
            mesh.SetIndices(static_cast<const uint32_t*>(m_Layout.indices), m_Layout.indexCount, 0, topology);
    }
    if (m_Layout.normals)
        mesh.SetNormals(m_Layout.normals, count);
    if (m_Layout.uvs)
        mesh.SetUv(0, m_Layout.uvs->GetPtr(), 2, count);
    if (m_Layout.colors)
        mesh.SetColors32(m_Layout.colors, count);
    if (m_Layout.tangents)
        mesh.SetTangents(m_Layout.tangents, count);

    mesh.GetCollisionMeshData().SetTriangleMesh(m_CollisionMesh);
    // Without a cooked mesh the collider isn't touched, and keeps whatever it had.
    if (Component* const collider = FindObject<Component>(m_ColliderID); collider && m_CollisionMesh)
        GetPhysicsModuleInterface()->SetMeshColliderMesh(*collider, &mesh);
}

void XRMeshGenerationRequest::TellScript()
{
    // Copies all that the script will hear, because the request may be in use again when the
    // delegate runs.
    MeshGenerationResult result = {.id = m_Id,
                                   .status = m_IsCanceled ? uint32_t(kMeshGenerationCanceled) : m_Status.load(),
                                   .attributes = m_Output.GetAttributes(),
                                   .passThrough = m_Layout.passThrough,
                                   .position = m_Layout.position,
                                   .rotation = m_Layout.rotation,
                                   .scale = m_Layout.scale};
    // A canceled request doesn't give the script its mesh, even if WriteMesh has just filled it.
    result.SetObjects(m_IsCanceled ? 0 : m_MeshID, m_ColliderID);
    {
        const ProfilerMarker::AutoSample sample(s_ReleaseMeshData);
        // The plug-in may free its arrays now, so this has to come after WriteMesh. It also comes
        // before the delegate, which may end the subsystem and with it the provider.
        m_Subsystem.ReleaseMesh(m_Id, m_Output);
    }
    // Moved to a local variable before the request is given back, since a new Start would
    // overwrite m_Delegate.
    const ScriptingObjectPtr delegate = m_Delegate.Resolve();
    m_Delegate.ReleaseAndClear();

    // The script may ask for the same mesh again, or end the subsystem, and us with it.
    XRMeshSubsystem& subsystem = m_Subsystem;
    // Giving the request back first lets the script ask for the same mesh from its callback. No
    // member may be used after this line, only the local variables.
    subsystem.TakeBack(*this);
    subsystem.InvokeMeshReadyDelegate(result, delegate);
}
