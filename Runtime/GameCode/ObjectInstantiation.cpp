#include "Runtime/GameCode/ObjectInstantiation.h"

#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/ScriptHost.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Runtime/Serialize/StreamedBinaryRead.h"
#include "Runtime/Serialize/StreamedBinaryWrite.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <algorithm>

namespace
{
/// Takes the data of one object after the other on its way to the clone, in the same memory.
class MemoryStream final : public MemoryCacheWriter
{
public:
    MemoryStream() : MemoryCacheWriter(m_Data) {}

    bool CompleteWriting(uint64_t) override { return true; } // the next object needs the room again

private:
    dynamic_array<uint8_t> m_Data{kMemTempAlloc};
};

/// One copy of an object, with all that belongs to it.
class ObjectCloner final : InstanceIDRemapper
{
public:
    /// The clones have all their data, but are not awake. Null when the class cannot be copied.
    Object* CloneObjectImpl(Object& source, Transform* parent);

    /// All clones, ready to awake.
    void AddClonesTo(AwakeFromLoadQueue& queue) const;

private:
    struct ClonePair
    {
        int32_t sourceID;
        Object* source;
        Object* clone;
    };

    template <class T>
    T* ProduceClone(T& source);
    void CloneTransformHierarchy(Transform& source, Transform* parent);
    Transform& CloneGameObject(Transform& source);
    void CopyData();
    Object* FindClone(int32_t sourceID) const;
    int32_t Remap(int32_t instanceID, uint32_t metaFlags) override;

    dynamic_array<ClonePair> m_Pairs{kMemTempAlloc}; // by sourceID, once all are there
};

Transform* FindTransform(Object& object)
{
    if (const GameObject* gameObject = dynamic_object_cast<GameObject>(&object))
        return gameObject->GetTransform();
    const Component* component = dynamic_object_cast<Component>(&object);
    return component && component->GetGameObjectPtr() ? component->GetGameObject().GetTransform() : nullptr;
}
} // namespace

// --- Making the clones ---

Object* ObjectCloner::CloneObjectImpl(Object& source, Transform* parent)
{
    if (Transform* transform = FindTransform(source))
        CloneTransformHierarchy(*transform, parent);
    else
        ProduceClone(source);
    std::ranges::sort(m_Pairs, {}, &ClonePair::sourceID);

    // Scripts run meanwhile: constructors, and what they do before and after they are stored.
    {
        const DestructionBan ban;
        CopyData();
    }

    // GameObject::SetHideFlags would change the flags of its components, too.
    if (&source.GetType() == &GameObject::GetClassType() && !source.IsPersistent())
        for (const ClonePair& pair : m_Pairs)
            pair.clone->Object::SetHideFlags(pair.source->GetHideFlags() & ~uint32_t(kHideFlagIsResetting));
    return FindClone(source.GetInstanceID());
}

template <class T>
T* ObjectCloner::ProduceClone(T& source)
{
    ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
    Object* clone = Object::Produce(source.GetType(), source.GetType(), 0, kMemBaseObject, kCreateObjectLocked);
    if (clone)
        m_Pairs.push_back({source.GetInstanceID(), &source, clone});
    return static_cast<T*>(clone);
}

/// The components in their order. Returns the clone of the transform, which is one of them.
Transform& ObjectCloner::CloneGameObject(Transform& source)
{
    Transform* transform = nullptr;
    if (const GameObject* gameObject = source.GetGameObjectPtr())
    {
        GameObject& clone = *ProduceClone(*source.GetGameObjectPtr());
        GameObject::CopyFieldsForClone(*gameObject, clone);
        for (Component& component : gameObject->GetComponents())
        {
            Component& componentClone = *ProduceClone(component);
            clone.AppendComponentForClone(componentClone);
            if (&component == &source)
                transform = static_cast<Transform*>(&componentClone);
        }
    }
    return transform ? *transform : *ProduceClone(source); // files may hold transforms that nobody lists
}

void ObjectCloner::CloneTransformHierarchy(Transform& source, Transform* parent)
{
    const TransformChangeDispatch& changes = TransformChangeDispatch::Get();
    const TransformCopyFilter filter = {.systems = changes.GetTypeSystemsMask(),
                                        .changed = ~0ull, // all are new
                                        .hierarchySystems =
                                            TransformHierarchyChangeDispatch::Get().GetTypeSystemsMask()};
    const TransformAccess access = source.GetTransformAccess();
    const uint32_t count = access.hierarchy->deepChildCount[access.index];
    if (parent)
        parent->EnsureHierarchyCapacity(count); // which may be the source's hierarchy, too
    const auto [from, sourceRoot] = source.GetTransformAccess();
    TransformHierarchy& to =
        parent ? *parent->GetTransformAccess().hierarchy : *TransformHierarchy::Create(count, kMemTransform);
    const uint32_t firstSlot = to.CopySubtree(*from, sourceRoot, filter).first;

    dynamic_array<Transform*> sourcePerSlot(kMemTempAlloc);
    sourcePerSlot.resize_uninitialized(to.capacity);
    dynamic_array<uint32_t> sourceToCloneSlot(kMemTempAlloc);
    sourceToCloneSlot.resize_uninitialized(from->capacity);
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
        uint32_t sourceSlot = sourceRoot;
        for (uint32_t slot = firstSlot; slot != TransformHierarchy::kNoIndex; slot = to.nextIndex[slot])
        {
            sourcePerSlot[slot] = from->transformPointers[sourceSlot];
            sourceToCloneSlot[sourceSlot] = slot;
            to.transformPointers[slot] = &CloneGameObject(*sourcePerSlot[slot]);
            to.parentIndices[slot] = slot != firstSlot ? sourceToCloneSlot[from->parentIndices[sourceSlot]]
                                     : parent          ? parent->GetTransformAccessUnsynced().index
                                                       : TransformHierarchy::kNoIndex;
            sourceSlot = from->nextIndex[sourceSlot];
        }
    }
    Transform::RelinkClonedHierarchy(to, sourcePerSlot.data(), sourceToCloneSlot.data(), firstSlot);

    Transform& root = *to.transformPointers[firstSlot];
    RuntimeScene* scene = (parent ? parent : &source)->GetScene();
    if (parent)
        parent->AppendClonedChild(root);
    else if (scene)
        scene->AttachRootTransform(root);
    if (scene && root.GetGameObjectPtr())
        NotifyGameObjectSceneChanged(root.GetGameObject(), scene, nullptr);
    TransformChangeDispatch::Get().QueueHierarchy(to);
}

// --- Their data ---

void ObjectCloner::CopyData()
{
    // All script objects must be there before references to them are set.
    for (const ClonePair& pair : m_Pairs)
        if (const ManagedHostAttribute* attribute = ManagedHostAttribute::Of(pair.source->GetType()))
            attribute->getHost(*pair.clone)->CopyScriptFrom(*attribute->getHost(*pair.source));

    MemoryStream stream;
    for (const ClonePair& pair : m_Pairs)
    {
        const NativeTypeRecord* type = &pair.source->GetType();
        if (type == &Transform::GetClassType() || type == &GameObject::GetClassType())
            continue; // they are complete

        StreamedBinaryWrite write(kTransferWithoutHierarchy);
        write.GetWriter().InitWrite(stream);
        pair.source->VirtualTransferStreamedWrite(write);
        write.GetWriter().CompleteWriting();

        const uint64_t size = write.GetWriter().GetPosition();
        MemoryCacheReader data(stream.GetAddressOfMemory(), size);
        StreamedBinaryRead read(kTransferWithoutHierarchy | kTransferWithoutCallbacks);
        read.GetReader().InitRead(data, 0, size);
        pair.clone->VirtualTransferStreamedRead(read);
        read.GetReader().End();

        PPtrRemapTransfer remap(kTransferWithoutHierarchy | kTransferWithoutCallbacks, *this, true, true);
        pair.clone->VirtualTransferRemapPPtrs(remap);
    }
}

Object* ObjectCloner::FindClone(int32_t sourceID) const
{
    const ClonePair* pair = std::ranges::lower_bound(m_Pairs, sourceID, {}, &ClonePair::sourceID);
    return pair != m_Pairs.end() && pair->sourceID == sourceID ? pair->clone : nullptr;
}

int32_t ObjectCloner::Remap(int32_t instanceID, uint32_t)
{
    const Object* clone = FindClone(instanceID);
    return clone ? clone->GetInstanceID() : instanceID;
}

// --- Their life ---

void ObjectCloner::AddClonesTo(AwakeFromLoadQueue& queue) const
{
    for (const ClonePair& pair : m_Pairs)
    {
        if (m_Pairs.size() == 1)
            pair.clone->AwakeFromLoadThreaded(); // an asset's data may lie in a file of their own
        ReportObjectChanged(pair.clone);
        queue.Add(*pair.clone);
    }
}

template <class Place>
static Object* Instantiate(Object& source, Transform* parent, Place place)
{
    ObjectCloner cloner;
    Object* clone = cloner.CloneObjectImpl(source, parent);
    if (!clone)
        return nullptr;
    clone->SetName((core::string(source.GetName(), kMemTempAlloc) + "(Clone)").c_str());

    // From here on scripts run, and may destroy anything or replace transforms.
    const int32_t cloneID = clone->GetInstanceID();
    const PPtr<Transform> father(parent);
    Transform* transform = FindTransform(*clone);
    const PPtr<GameObject> owner(transform == clone ? transform->GetGameObjectPtr() : nullptr);
    AwakeFromLoadQueue queue;
    cloner.AddClonesTo(queue);
    if (transform)
        place(*transform);
    queue.AwakeFromLoad(kAwakeInstantiated);

    parent = father;
    if (parent)
    {
        ReportObjectChanged(parent);
        TransformHierarchyChangeDispatch::Get().NotifyAncestors(parent->GetTransformAccess(), kHierarchyChangeChildren);
        if (GameObject* gameObject = parent->GetGameObjectPtr())
            gameObject->SendMessage(kOnTransformChildrenChanged, {});
    }
    const GameObject* gameObject = owner;
    return gameObject ? gameObject->GetTransform() : Object::FindLoaded(cloneID);
}

Object* CloneObject(Object& source)
{
    return Instantiate(source, nullptr, [](Transform&) {});
}

static void LogPersistentParent()
{
    LogError("Cannot instantiate objects with a parent which is persistent. New object will be created without a "
             "parent.");
}

namespace
{
/// Where a transform is in the world, for another one to take.
struct WorldPose
{
    explicit WorldPose(Transform& transform)
    {
        transform.GetPositionAndRotation(position, rotation);
        scale = transform.GetWorldScale();
        if (RectTransform* rectTransform = dynamic_object_cast<RectTransform>(&transform))
            rectTransform->GetWorldPositionAndRectSize(position, rectSize);
    }

    void ApplyTo(Transform& transform) const
    {
        if (SetWorldPoseOfTransformAccess(transform.GetTransformAccess(), position, rotation, scale))
            transform.PrepareHierarchyForChanges();
        if (RectTransform* rectTransform = dynamic_object_cast<RectTransform>(&transform))
            rectTransform->RestoreWorldPositionAndSize(position, rectSize, false);
    }

    Vector3f position;
    Quaternionf rotation;
    Matrix3x3f scale;
    Vector2f rectSize;
};
} // namespace

static void Place(Transform& clone, const Vector3f& position, const Quaternionf& rotation)
{
    if (!clone.Is<RectTransform>())
    {
        clone.SetPositionAndRotation(position, rotation);
        return;
    }
    const PPtr<Transform> self(&clone);
    clone.AwakeFromLoad(kAwakeDefault); // else its anchors would move it when it awakes
    if (self)
        clone.SetPositionAndRotation(position, rotation);
    RectTransform::UpdateChangedRectTransforms();
}

Object* InstantiateObjectWithParent(Object& source, Transform& parent, bool instantiateInWorldSpace)
{
    if (parent.IsPersistent())
    {
        LogPersistentParent();
        return CloneObject(source);
    }
    Transform* transform = instantiateInWorldSpace ? FindTransform(source) : nullptr;
    if (!transform)
        return Instantiate(source, &parent, [](Transform&) {});
    if (RectTransform* rectTransform = dynamic_object_cast<RectTransform>(transform))
    {
        const PPtr<Object> original(&source);
        const PPtr<Transform> father(&parent);
        rectTransform->GetRect(); // scripts hear of it, if it was out of date
        if (!original || !father)
            return nullptr;
    }
    const WorldPose pose(*transform);
    return Instantiate(source, &parent, [&](Transform& clone) { pose.ApplyTo(clone); });
}

Object* InstantiateObjectAt(Object& source, const Vector3f& position, const Quaternionf& rotation)
{
    return Instantiate(source, nullptr, [&](Transform& clone) { Place(clone, position, rotation); });
}

Object* InstantiateObjectWithParentAt(Object& source, Transform& parent, const Vector3f& position,
                                      const Quaternionf& rotation)
{
    const GameObject* gameObject = parent.GetGameObjectPtr();
    const bool isDestroying = gameObject && gameObject->IsDestroying();
    if (isDestroying)
        LogErrorObject(gameObject->GetInstanceID(), "Cannot instantiate objects with a parent which is being "
                                                    "destroyed. New object will be created without a parent.");
    else if (parent.IsPersistent())
        LogPersistentParent();
    const bool hasParent = !isDestroying && !parent.IsPersistent();
    return Instantiate(source, hasParent ? &parent : nullptr,
                       [&](Transform& clone) { Place(clone, position, rotation); });
}
