#include "Runtime/GameCode/GameObject.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObjectManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

// --- Stored form ---

namespace
{
/// Layout version 4 named the class of every component; today they know it themselves.
struct OldComponentEntry
{
    static const char* GetTypeString() { return "pair"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(classID, "first");
        transfer.Transfer(component, "second");
    }

    int32_t classID = 0;
    ObjectLink<Component> component;
};

constexpr uint32_t kComponentsMetaFlags = kMetaHidden | kMetaHierarchy | kMetaComponents;
} // namespace

template <class TransferFunction>
void GameObject::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(6);

    bool lacksComponent = false;
    if (!transfer.HasFlag(kTransferWithoutHierarchy))
    {
        if (transfer.IsVersionSmallerOrEqual(4))
        {
            dynamic_array<OldComponentEntry> entries(kMemTempAlloc);
            transfer.Transfer(entries, "m_Component", kComponentsMetaFlags);
            m_Components.clear();
            for (const OldComponentEntry& entry : entries)
                if (entry.component)
                    m_Components.emplace_back(entry.component);
        }
        else
        {
            transfer.Transfer(m_Components, "m_Component", kComponentsMetaFlags);
            lacksComponent = erase_if(m_Components, [](const ComponentPair& pair) { return !pair.component; }) > 0;
        }
        FindTransform();
    }

    transfer.Transfer(m_Layer, "m_Layer");
    core::string name(m_Name.c_str(), kMemTempAlloc);
    transfer.Transfer(name, "m_Name");
    if (lacksComponent)
        LogWarning("GameObject contains a component type that is not recognized\nIt is '%s'", name.c_str());
    if constexpr (TransferFunction::kIsReading)
    {
        constexpr uint32_t kHighestLayer = 31;
        m_Layer = m_Layer > kHighestLayer ? 0 : m_Layer;
        m_Name.Assign(name, kMemString);
    }
    transfer.Transfer(m_Tag, "m_Tag");
    transfer.Transfer(m_IsActive, "m_IsActive");
    if constexpr (TransferFunction::kIsReading)
        m_IsActiveCached = kUnknown; // at once: a child that awakes first asks its ancestors
}
IMPLEMENT_OBJECT_TRANSFER(GameObject)

// --- Life ---

static GameObjectManager* s_GameObjectManager;

REGISTER_NATIVE_CLASS(GameObject, "Core",
                      {.initialize = [] { s_GameObjectManager = new GameObjectManager; },
                       .cleanup =
                           []
                       {
                           delete s_GameObjectManager;
                           s_GameObjectManager = nullptr;
                       }})

GameObjectManager& GetGameObjectManager()
{
    return *s_GameObjectManager;
}

void GameObjectManager::Add(GameObject& gameObject)
{
    m_ListsByTag[gameObject.GetTag()].PushBack(gameObject.m_ActiveNode);
}

GameObject::GameObject(MemLabelId label, ObjectCreationMode mode) : Super(label, mode), m_Components(label) {}

void GameObject::MainThreadCleanup()
{
    m_ActiveNode.Unlink(); // the destructor may run on another thread
}

void GameObject::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode == kAwakeFromFile)
        m_IsActiveCached = kUnknown;
    RecomputeSupportedMessages();
    UpdateActiveListMembership();
}

/// Files may hold any links. A component is listed once, and by one game object, which is its own and has one
/// transform.
void GameObject::CheckConsistency()
{
    ComponentPair* end = m_Components.begin();
    for (const ComponentPair& pair : m_Components)
    {
        Component& component = *pair.component;
        const GameObject* owner = component.GetGameObjectPtr();
        const bool isOfOther = owner && owner != this && owner->GetComponentIndex(&component) >= 0;
        const auto excludesIt = [&](const ComponentPair& kept)
        { return kept.component == &component || (component.Is<Transform>() && kept.component->Is<Transform>()); };
        if (isOfOther || std::any_of(m_Components.begin(), end, excludesIt))
            continue;
        component.SetGameObjectInternal(this);
        *end++ = pair;
    }
    m_Components.erase(end, m_Components.end());
    FindTransform();
}

void GameObject::Reset()
{
    m_Layer = 0;
    m_Tag = 0;
}

void GameObject::WillDestroyGameObject()
{
    m_ActivationState = kDestroying;
    for (size_t i = 0; i < m_Components.size(); ++i)
        m_Components[i].component->WillDestroyComponent();
}

void GameObject::CopyFieldsForClone(const GameObject& source, GameObject& destination)
{
    destination.m_Layer = source.m_Layer;
    destination.m_Tag = source.m_Tag;
    destination.m_IsActive = source.m_IsActive;
    destination.m_Name = source.m_Name;
    destination.m_IsActiveCached = kUnknown;
    destination.m_Components.reserve(source.m_Components.size());
}

// --- Identity and grouping ---

void GameObject::SetName(const char* name)
{
    m_Name.Assign(name, GetMemoryLabel());
    ReportObjectChanged(this);
}

void GameObject::SetHideFlags(uint32_t hideFlags)
{
    Super::SetHideFlags(hideFlags);
    for (const ComponentPair& pair : m_Components)
        pair.component->SetHideFlags(hideFlags);
}

void GameObject::SetLayer(uint32_t layer)
{
    if (layer > 31)
    {
        LogError("A game object can only be in one layer. The layer needs to be in the range [0...31]");
        return;
    }
    m_Layer = layer;
    SendMessage(kOnLayersChanged, {});
    ReportObjectChanged(this);
}

void GameObject::SetTag(uint32_t tag)
{
    m_Tag = uint16_t(tag);
    UpdateActiveListMembership();
    SendMessage(kOnLayersChanged, {});
    ReportObjectChanged(this);
}

uint64_t GameObject::GetSceneCullingMask() const
{
    const Transform* transform = GetTransform();
    const RuntimeScene* scene = transform ? transform->GetScene() : nullptr;
    if (!scene)
        scene = GetSceneManager().GetActiveScene();
    return scene ? scene->GetCullingMask() : ~0ull;
}

// --- Components ---

int32_t GameObject::GetComponentIndex(const Component* component) const
{
    for (size_t i = 0; i < m_Components.size(); ++i)
        if (m_Components[i].component == component)
            return int32_t(i);
    return -1;
}

Component* GameObject::QueryComponentByType(const NativeTypeRecord& type) const
{
    for (const ComponentPair& pair : m_Components)
        if (pair.typeIndex - type.runtimeTypeIndex < type.descendantCount)
            return pair.component;
    return nullptr;
}

Component* GameObject::QueryComponentExactType(const NativeTypeRecord& type) const
{
    for (const ComponentPair& pair : m_Components)
        if (pair.typeIndex == type.runtimeTypeIndex)
            return pair.component;
    return nullptr;
}

void GameObject::FindTransform()
{
    m_Transform = GetComponent<Transform>();
}

void GameObject::AppendComponent(Component& component)
{
    m_Components.emplace_back(&component);
    FindTransform();
    SetupAddedComponent(component);
}

void GameObject::AddComponentAtFront(Component& component)
{
    m_Components.insert(m_Components.begin(), ComponentPair(&component));
    FindTransform();
    SetupAddedComponent(component);
}

void GameObject::AppendComponentForClone(Component& component)
{
    m_Components.emplace_back(&component);
    FindTransform();
    component.SetGameObjectInternal(this);
}

void GameObject::SetupAddedComponent(Component& component)
{
    component.SetGameObjectInternal(this);
    component.SetHideFlags(GetHideFlags());
    RecomputeSupportedMessages();
    ReportObjectChanged(&component);
    ReportObjectChanged(this);
    component.AwakeFromLoad(IsActive() ? kAwakeActivated : kAwakeDefault); // last: scripts may destroy both
}

void GameObject::RemoveComponentAtIndex(size_t index)
{
    Component* component = m_Components[index].component;
    m_Components.erase(m_Components.begin() + index);
    FindTransform();
    component->SetGameObjectInternal(nullptr);
    ReportObjectChanged(component);
    ReportObjectChanged(this);
    SendMessage(kOnDidRemoveComponent, MessageArgument(component));
    RecomputeSupportedMessages();
}

void GameObject::ReplaceTransformComponent(Transform& transform)
{
    Transform* replaced = GetTransform();
    m_Components.front() = ComponentPair(&transform);
    FindTransform();
    transform.TakePlaceOf(*replaced);
    SetupAddedComponent(transform);
    replaced->SetGameObjectInternal(nullptr);
    DeleteObjectInternal(replaced);
}

// --- Messages ---

void GameObject::SendMessage(const MessageIdentifier& message, MessageArgument argument)
{
    if (GetExecutionRestrictions() & kNoMessages)
        LogWarningObject(GetInstanceID(),
                         "SendMessage cannot be called during Awake, CheckConsistency, or OnValidate (%s: %s)",
                         GetName(), message.GetName());

    const MessageHandler& handler = GetMessageHandler();
    const int32_t instanceID = GetInstanceID();
    for (size_t i = 0; i < m_Components.size(); ++i)
    {
        if (!handler.SupportsMessage(m_Components[i].typeIndex, message))
            continue;
        handler.InvokeMessage(m_Components[i].component, message.GetID(), argument);
        if (Object::FindLoaded(instanceID) != this)
            return; // the receiver destroyed the game object
    }
}

bool GameObject::WillHandleMessage(const MessageIdentifier& message) const
{
    const MessageHandler& handler = GetMessageHandler();
    return std::ranges::any_of(m_Components,
                               [&](const ComponentPair& pair) {
                                   return handler.SupportsMessage(pair.typeIndex, message) &&
                                          handler.WillAnswerMessage(pair.component, message);
                               });
}

void BroadcastMessageToAllGameObjects(const MessageIdentifier& message, MessageArgument argument)
{
    dynamic_array<int32_t> gameObjects(kMemTempAlloc);
    Object::FindAllDerivedObjectIDs(GameObject::GetClassType(), gameObjects, true);
    for (const int32_t instanceID : gameObjects)
        if (GameObject* gameObject = static_cast<GameObject*>(Object::FindLoaded(instanceID));
            gameObject && gameObject->IsActive())
            gameObject->SendMessage(message, argument);
}

void SendMessageToObject(Object& object, const MessageIdentifier& message, MessageArgument argument)
{
    const MessageHandler& handler = GetMessageHandler();
    if (handler.SupportsMessage(object.GetRuntimeTypeIndex(), message))
        handler.InvokeMessage(&object, message.GetID(), argument);
}

void GameObject::RecomputeSupportedMessages()
{
    if (m_ActivationState == kDestroying)
        return;
    uint32_t messages = 0;
    for (const ComponentPair& pair : m_Components)
        messages |= pair.component->GetImplementedMessageMask();
    if (messages == m_SupportedMessages)
        return;
    m_SupportedMessages = messages;
    for (const ComponentPair& pair : m_Components)
        pair.component->SupportedMessagesDidChange(messages);
}
