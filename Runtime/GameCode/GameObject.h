#pragma once

#include "Runtime/BaseClasses/EditorExtension.h"
#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/BaseClasses/ObjectLink.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Core/RefCountedString.h"
#include "Runtime/Core/String.h"
#include "Runtime/GameCode/Component.h"

#include <iterator>

class AwakeFromLoadQueue;
class Transform;
struct MessageArgument;
template <class T>
class PPtr;

inline MessageIdentifier kOnLayersChanged("OnLayersChanged");
inline MessageIdentifier kOnDidAddComponent("OnDidAddComponent", 0, "Component");
inline MessageIdentifier kOnDidRemoveComponent("OnDidRemoveComponent", 0, "Component");
inline MessageIdentifier kOnDidReorderComponents("OnDidReorderComponents");

/// A component and the number of its class, by which components are found without reading their own memory.
struct ComponentPair
{
    ComponentPair() = default;
    ComponentPair(Component* component) : component(component) { UpdateTypeIndex(); }
    void UpdateTypeIndex() { typeIndex = component ? component->GetRuntimeTypeIndex() : kNoRuntimeTypeIndex; }

    static const char* GetTypeString() { return "ComponentPair"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(component, "component");
        if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
            UpdateTypeIndex();
    }

    uint32_t typeIndex = kNoRuntimeTypeIndex;
    ObjectLink<Component> component;
};

/// The components of a class and of those derived from it, in their order. A loop goes by their index, so it may change
/// the list.
template <class T>
class ComponentRange
{
public:
    explicit ComponentRange(const dynamic_array<ComponentPair>& components) : m_Components(components) { SkipOthers(); }

    ComponentRange begin() const { return *this; }
    std::default_sentinel_t end() const { return {}; }

    T& operator*() const { return static_cast<T&>(*m_Components[m_Index].component); }
    ComponentRange& operator++()
    {
        ++m_Index;
        SkipOthers();
        return *this;
    }
    bool operator==(std::default_sentinel_t) const { return m_Index >= m_Components.size(); }

private:
    void SkipOthers()
    {
        const NativeTypeRecord& type = T::GetClassType();
        while (m_Index < m_Components.size() &&
               m_Components[m_Index].typeIndex - type.runtimeTypeIndex >= type.descendantCount)
            ++m_Index;
    }

    const dynamic_array<ComponentPair>& m_Components;
    size_t m_Index = 0;
};

/// A thing in a scene: a named, tagged container of components. The first is its transform, which also places it in the
/// tree of game objects.
///
///     if (Light* light = gameObject.GetComponent<Light>())
///
/// It is active while it and all its ancestors are switched on; components learn of changes through
/// AwakeFromLoad(kAwakeActivated) and Deactivate. Main thread only.
class GameObject : public EditorExtension
{
    DECLARE_NATIVE_CLASS(GameObject, EditorExtension, 1)
    DECLARE_OBJECT_TRANSFER()

public:
    GameObject(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    const char* GetName() const override { return m_Name.c_str(); }
    void SetName(const char* name) override;
    void SetHideFlags(uint32_t hideFlags) override; ///< for all components, too

    // --- Components ---

    size_t GetComponentCount() const { return m_Components.size(); }
    Component& GetComponentPtrAtIndex(size_t index) const { return *m_Components[index].component; }
    int32_t GetComponentIndex(const Component* component) const; ///< -1 when it is not here

    /// The first of the class or of one derived from it; null when there is none.
    Component* QueryComponentByType(const NativeTypeRecord& type) const;
    /// The first of exactly this class.
    Component* QueryComponentExactType(const NativeTypeRecord& type) const;
    template <class T>
    T* GetComponent() const
    {
        return static_cast<T*>(QueryComponentByType(T::GetClassType()));
    }
    /// All of the class or of one derived from it: `for (Light& light : gameObject.GetComponents<Light>())`.
    template <class T = Component>
    ComponentRange<T> GetComponents() const
    {
        return ComponentRange<T>(m_Components);
    }
    /// Null only while the game object is being put together.
    Transform* GetTransform() const { return m_Transform; }

    /// Adds a component with all those that it requires, which come first. For script components, `scriptClass` is the
    /// script. Returns null when the rules forbid it: then nothing was added, and `error` says why. Scripts run
    /// meanwhile and may destroy anything, even the component: then the answer is null as well.
    ///
    ///     gameObject.AddComponentInternal(&Light::GetClassType());
    ///
    /// With `dontAwake`, the caller awakes the components. `added` gets them in their order.
    Component* AddComponentInternal(const NativeTypeRecord* type, ScriptingClassPtr scriptClass = nullptr,
                                    core::string* error = nullptr, bool dontAwake = false,
                                    dynamic_array<PPtr<Component>>* added = nullptr);

    // Bare operations on the list, without rules. ObjectDestruction.h removes by the rules.
    void AppendComponent(Component& component);
    void AddComponentAtFront(Component& component);
    void AppendComponentForClone(Component& component);
    void RemoveComponentAtIndex(size_t index);
    /// A transform of another class takes the place of the present one, which is deleted.
    void ReplaceTransformComponent(Transform& transform);

    // --- Identity and grouping ---

    uint32_t GetLayer() const { return m_Layer; }
    void SetLayer(uint32_t layer); ///< 0 to 31
    uint32_t GetTag() const { return m_Tag; }
    void SetTag(uint32_t tag);

    bool IsStatic() const { return false; } ///< players keep nothing of what was baked
    bool IsStaticBatchable() const { return false; }
    void SetIsStatic(bool) {}
    /// The mask of the object's scene: cameras with the same mask see it.
    uint64_t GetSceneCullingMask() const;

    /// Copies everything but the components, and reserves room for as many.
    static void CopyFieldsForClone(const GameObject& source, GameObject& destination);

    // --- Activity ---

    /// Whether it and all its ancestors are switched on. Assets never are active.
    bool IsActive() const;
    bool IsSelfActive() const { return m_IsActive; }
    bool IsActiveIgnoringCache() const;

    void Activate();
    void Deactivate(DeactivateOperation operation = kNormalDeactivate);
    void SetActive(bool active);
    void SetActiveRecursively(bool active);
    /// Call it when the transform has got another parent.
    void ReevaluateActiveState();

    bool IsActivating() const { return m_ActivationState & kActivatingMask; }
    /// Returns true while its descendants are being activated or deactivated, which happens first.
    bool IsActivatingChildren() const { return m_ActivationState & (kActivatingChildren | kDeactivatingChildren); }
    bool IsDeactivating() const { return m_ActivationState & (kDeactivatingChildren | kDeactivatingComponents); }
    bool IsDestroying() const { return m_ActivationState == kDestroying; }

    /// From here on, nobody activates the object or adds components.
    void WillDestroyGameObject();

    // --- Messages ---

    /// Every component whose class answers the message gets it. A receiver may destroy the game object.
    void SendMessage(const MessageIdentifier& message, MessageArgument argument);
    bool WillHandleMessage(const MessageIdentifier& message) const;

    /// The messages that any component handles, as bits of the implemented mask.
    uint32_t GetSupportedMessages() const { return m_SupportedMessages; }
    /// Call it after the components have changed, or the script of one.
    void RecomputeSupportedMessages();

private:
    friend class GameObjectManager;

    enum ActivationState : uint32_t
    {
        kIdle = 0,
        kActivatingChildren = 1,
        kActivatingComponents = 2,
        kDeactivatingChildren = 4,
        kDeactivatingComponents = 8,
        kActivatingMask = 15,
        kDestroying = 16,
    };
    static constexpr uint8_t kUnknown = 255;

    void FindTransform(); ///< call it when the list of components has changed
    void SetupAddedComponent(Component& component);
    const GameObject* GetParentGameObject() const;
    bool ShouldBeActive() const;
    void UpdateActiveListMembership();
    void SetSelfActive(bool active);
    void BringHierarchyIntoLine(DeactivateOperation operation);
    void ActivateAwakeRecursively(DeactivateOperation operation, AwakeFromLoadQueue& queue);
    void TellComponentsOfActivation(bool isActive, DeactivateOperation operation, AwakeFromLoadQueue& queue);

    Transform* m_Transform = nullptr; // one of the components. Nearly everybody asks for it.
    dynamic_array<ComponentPair> m_Components;
    uint32_t m_Layer = 0;
    uint16_t m_Tag = 0;
    bool m_IsActive = false;
    mutable uint8_t m_IsActiveCached = false; // or kUnknown
    uint32_t m_ActivationState = kIdle;
    uint32_t m_SupportedMessages = 0;
    RefCountedString m_Name;
    ListNode<GameObject> m_ActiveNode{this};
};

inline Transform& Component::GetTransform() const
{
    return *m_GameObject->GetTransform();
}

/// Sends the message to every game object that is active when its turn comes.
void BroadcastMessageToAllGameObjects(const MessageIdentifier& message, MessageArgument argument);

/// Sends the message to a component or any other object, if its class answers it.
void SendMessageToObject(Object& object, const MessageIdentifier& message, MessageArgument argument);
