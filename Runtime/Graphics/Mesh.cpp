#include "Runtime/Graphics/Mesh.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/RenderNodes/BatchRendererGroupChangeRegistry.h"
#include "Runtime/Core/GenerationalIndexList.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Graphics/CollisionMeshBaking.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Runtime/Threads/CurrentThread.h"

#include <utility>

REGISTER_NATIVE_CLASS(Mesh, "Core")

namespace
{
LazyStaticObject<GenerationalIndexList> s_MeshIDs(kMemResource, "Rendering", "MeshIDGenerator");

void NoteChange(int32_t meshID)
{
    GetBatchRendererGroupChangeRegistry().NotifyChanged(kRenderResourceMesh, meshID);
}
void NoteRelease(int32_t meshID)
{
    GetBatchRendererGroupChangeRegistry().NotifyReleased(kRenderResourceMesh, meshID);
}
} // namespace

uint32_t AllocateMeshID()
{
    return s_MeshIDs->Allocate();
}

void ReleaseMeshID(uint32_t id)
{
    if (id != 0)
        s_MeshIDs->Free(id);
}

Mesh::Mesh(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode)
    , m_SharedData(NewWithLabel<SharedMeshData>(label, label))
    , m_RenderingData(NewWithLabel<SharedMeshRenderingData>(label, label))
    , m_BonesAABB(label)
    , m_BoneNameHashes(label)
{
    m_SharedData->subMeshes.emplace_back();
}

Mesh* Mesh::Create()
{
    return CreateEngineObject<Mesh>();
}

Mesh::~Mesh()
{
    if (m_Baking)
        m_Baking->Finish();
    DropStreamedUpload();
    if (m_RenderingData) // only if the mesh was never registered
        m_RenderingData->Release();
    m_SharedData->Release();
}

void Mesh::MainThreadCleanup()
{
    SendToUsers(kOnDidModifyMeshDelete);
    m_Users.Clear();
    while (!m_Listeners.IsEmpty())
    {
        MeshListener& listener = *m_Listeners.GetFirst();
        listener.m_MeshNode.Unlink();
        listener.OnMeshDestroyed();
    }
    NoteRelease(GetInstanceID());
    DropStreamedUpload();
    if (SharedMeshRenderingData* data = std::exchange(m_RenderingData, nullptr))
        data->Release();
    m_BlendShapeBuffers.Release();
    m_BoneWeightBuffers.Release();
    m_State &= ~(kVerticesDirty | kIndicesDirty);
    ReleaseMeshID(std::exchange(m_MeshID, 0));
}

size_t Mesh::GetRuntimeMemorySize() const
{
    return m_RenderingData->GetTotalSize();
}

// --- The records ---

SharedMeshData* Mesh::AcquireSharedMeshData() const
{
    m_SharedData->AddRef();
    return m_SharedData;
}

SharedMeshRenderingData* Mesh::AcquireSharedMeshRenderingData() const
{
    m_RenderingData->AddRef();
    return m_RenderingData;
}

void Mesh::SetSharedMeshData(SharedMeshData& data)
{
    data.AddRef();
    std::exchange(m_SharedData, &data)->Release();
    m_BlendShapeBuffers.Release();
    DropSkinCaches();
}

SharedMeshData& Mesh::UnshareMeshData()
{
    if (!m_SharedData->IsOnlyReference())
    {
        auto* copy = NewWithLabel<SharedMeshData>(GetMemoryLabel(), *m_SharedData, GetMemoryLabel());
        std::exchange(m_SharedData, copy)->Release();
    }
    NoteChange(GetInstanceID());
    return *m_SharedData;
}

SharedMeshRenderingData& Mesh::UnshareMeshRenderingData()
{
    if (!m_RenderingData->IsOnlyReference())
    {
        auto* fresh = NewWithLabel<SharedMeshRenderingData>(GetMemoryLabel(), GetMemoryLabel());
        std::exchange(m_RenderingData, fresh)->Release();
    }
    return *m_RenderingData;
}

void Mesh::DropDamagedGeometry()
{
    LogErrorObject(GetInstanceID(), "The stored data of mesh '%s' is damaged. It stays empty.", GetName());
    auto* empty = NewWithLabel<SharedMeshData>(GetMemoryLabel(), GetMemoryLabel());
    empty->subMeshes.emplace_back();
    std::exchange(m_SharedData, empty)->Release();
    m_BonesAABB.clear_dealloc();
}

// --- Who hears of changes ---

void Mesh::ReportChange()
{
    if (!(m_State & kNotificationsSuspended) && s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(this);
}

void Mesh::SendToUsers(const MessageIdentifier& message)
{
    if (!(m_State & (kClearing | kNotificationsSuspended)))
        m_Users.SendMessage(message, MessageArgument(this));
}

void Mesh::SetChannelsDirty(uint32_t channels, bool indicesChanged, uint32_t options)
{
    AssertMainThread();
    ReportChange();
    m_State |= (channels ? kVerticesDirty : 0) | (indicesChanged ? kIndicesDirty : 0);
    if (indicesChanged || channels & 1 << kChannelPosition)
    {
        m_CollisionMeshData.MarkDirty();
        if (!(options & kMeshEditKeepBoneBounds))
            m_BonesAABB.clear_dealloc();
    }
    if (channels & kBlendChannels)
        DropSkinCaches();
    if (!(options & kMeshEditSilent))
        SendToUsers(kOnDidModifyMesh);
    NoteChange(GetInstanceID());
}

void Mesh::MarkModified()
{
    SendToUsers(kOnDidModifyMeshBounds);
    if (m_State & kNotificationsSuspended)
        return;
    // A listener may go while it hears of it.
    IntrusiveList<MeshListener> heard;
    while (!m_Listeners.IsEmpty())
    {
        MeshListener& listener = *m_Listeners.GetFirst();
        heard.PushBack(listener.m_MeshNode);
        listener.OnMeshModified();
    }
    m_Listeners.Append(heard);
}

void Mesh::NotifyBoundsChanged()
{
    ReportChange();
    MarkModified();
}

void Mesh::MarkDynamic()
{
    if (m_State & kDynamic)
        return;
    m_State |= kDynamic;
    SetChannelsDirty(GetAvailableChannels(), kIndicesChanged);
}

void Mesh::ResumeNotifications()
{
    m_State &= ~kNotificationsSuspended;
    ReportChange();
}

// --- Instances ---

Mesh* GetInstantiatedMesh(Mesh* mesh, Component& owner)
{
    if (mesh && mesh->m_OwnerID == owner.GetInstanceID())
        return mesh;
    if (!IsPlaying())
        LogErrorObject(owner.GetInstanceID(),
                       "Instantiating mesh due to calling MeshFilter.mesh during edit mode. This will leak meshes. "
                       "Please use MeshFilter.sharedMesh instead.");
    Mesh* instance = mesh;
    if (!mesh || mesh->GetSharedMeshData().vertices.GetData())
    {
        instance = NewWithLabel<Mesh>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
        instance->AllocateAndAssignInstanceID();
    }
    if (mesh && instance != mesh)
    {
        CopySerialized(*mesh, *instance);
        instance->SetName((core::string(mesh->GetName()) + " Instance").c_str());
        instance->m_OwnerID = owner.GetInstanceID();
        return instance;
    }
    instance->Reset();
    instance->SetName(owner.GetName());
    instance->m_OwnerID = owner.GetInstanceID();
    instance->AwakeFromLoad(kAwakeInstantiated);
    return instance;
}
