#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/Tests/TransformSystem.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
std::mt19937 s_Random;
int s_Nesting;

int Below(size_t count)
{
    return int(s_Random() % count);
}

void Meddle();

/// Whatever it hears of, it does something to somebody.
class Busybody : public Behaviour
{
    DECLARE_NATIVE_CLASS(Busybody, Behaviour, 5701)
    DECLARE_OBJECT_TRANSFER()

public:
    Busybody(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    static void InitializeClass()
    {
        MessageHandler& handler = GetMessageHandler();
        for (const MessageIdentifier* message : {&kOnBeforeTransformParentChanged, &kOnTransformParentChanged,
                                                 &kOnTransformChildrenChanged, &kOnRectTransformDimensionsChange})
            handler.Register<Busybody, &Busybody::Hear>(*message);
    }

    void AddToManager() override
    {
        GetBehaviourManager().AddBehaviour(m_Node, 0);
        Hear();
    }
    void RemoveFromManager() override
    {
        GetBehaviourManager().RemoveBehaviour(m_Node);
        Hear();
    }
    void WillDestroyComponent() override { Hear(); }
    void Update() override { Hear(); }
    void Hear()
    {
        if (s_Nesting < 4 && Below(3) == 0)
            Meddle();
    }

private:
    BehaviourListNode m_Node{this};
};
template <class TransferFunction>
void Busybody::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Busybody)
REGISTER_NATIVE_CLASS(Busybody, "Test", {.initialize = &Busybody::InitializeClass})

void MeddleWith(GameObject& gameObject, GameObject& other, bool isCrowded)
{
    Transform* transform = gameObject.GetTransform();
    Transform* otherTransform = other.GetTransform();
    if (!transform || !otherTransform)
        return; // they are being put together
    const Vector3f position(float(Below(5)), 0, 0);
    RectTransform* rectTransform = dynamic_object_cast<RectTransform>(transform);
    switch (Below(18))
    {
    case 0:
    case 1:
        transform->SetParent(Below(3) == 0 ? nullptr : otherTransform,
                             Below(2) ? Transform::kKeepWorldPose : Transform::kKeepLocalPose);
        break;
    case 2:
        gameObject.SetActive(Below(2));
        break;
    case 3:
        gameObject.SetActiveRecursively(Below(2));
        break;
    case 4:
        if (isCrowded || Below(4) == 0)
            DestroyObjectImmediate(&gameObject);
        break;
    case 5:
        DestroyObjectImmediate(&gameObject.GetComponentPtrAtIndex(Below(gameObject.GetComponentCount())));
        break;
    case 6:
        if (!isCrowded)
            CloneObject(Below(2) ? static_cast<Object&>(gameObject) : *transform);
        break;
    case 7:
        if (!isCrowded)
            InstantiateObjectWithParent(gameObject, *otherTransform, Below(2));
        break;
    case 8:
        if (!isCrowded)
            InstantiateObjectWithParentAt(gameObject, *otherTransform, position, Quaternionf::kIdentity);
        break;
    case 9:
        if (gameObject.GetComponentCount() < 4)
            gameObject.AddComponentInternal(&Busybody::GetClassType());
        break;
    case 10:
        gameObject.AddComponentInternal(Below(2) ? &RectTransform::GetClassType() : &Transform::GetClassType());
        break;
    case 11:
        transform->SetSiblingIndex(Below(4));
        break;
    case 12:
        if (Busybody* busybody = gameObject.GetComponent<Busybody>())
            busybody->SetEnabled(Below(2));
        break;
    case 13:
        transform->SetPosition(position);
        break;
    case 14:
        transform->DetachChildren();
        break;
    case 15:
        if (rectTransform)
            rectTransform->SetSizeDelta(Vector2f(position.x, 1));
        break;
    case 16:
        if (rectTransform)
            rectTransform->GetAnchoredPosition();
        break;
    default:
        RectTransform::UpdateChangedRectTransforms();
    }
}

void Meddle()
{
    const dynamic_array<GameObject*> gameObjects = FindAllObjects<GameObject>();
    if (gameObjects.empty())
        return;
    ++s_Nesting;
    MeddleWith(*gameObjects[Below(gameObjects.size())], *gameObjects[Below(gameObjects.size())],
               gameObjects.size() > 60);
    --s_Nesting;
}

void ExpectWhole(const GameObject& gameObject)
{
    const Transform* transform = gameObject.GetTransform();
    ASSERT_NE(transform, nullptr);
    ASSERT_FALSE(gameObject.IsActivating() || gameObject.IsDestroying());
    ASSERT_EQ(gameObject.IsActive(), gameObject.IsActiveIgnoringCache());
    for (Component& component : gameObject.GetComponents())
    {
        ASSERT_EQ(component.GetGameObjectPtr(), &gameObject);
        if (const Busybody* busybody = dynamic_object_cast<Busybody>(&component))
        {
            ASSERT_EQ(busybody->IsAddedToManager(), gameObject.IsActive() && busybody->GetEnabled());
        }
    }
    const TransformAccess access = transform->GetTransformAccess();
    ASSERT_EQ(access.hierarchy->transformPointers[access.index], transform);
    uint32_t deepChildCount = 1;
    for (const Transform& child : transform->GetChildren())
    {
        ASSERT_EQ(child.GetParent(), transform);
        const TransformAccess childAccess = child.GetTransformAccess();
        ASSERT_EQ(childAccess.hierarchy, access.hierarchy);
        deepChildCount += access.hierarchy->deepChildCount[childAccess.index];
    }
    ASSERT_EQ(access.hierarchy->deepChildCount[access.index], deepChildCount);
}

struct InterferenceTest : testing::Test, TransformSystem
{
    CapturedLog log;
};
} // namespace

TEST_F(InterferenceTest, AnybodyMayDoAnythingInAnyCallback)
{
    for (int step = 0; step < 20000; ++step)
    {
        s_Random.seed(step);
        if (FindAllObjects<GameObject>().size() < 20)
            Add(std::to_string(step).c_str()).GetGameObject().AddComponentInternal(&Busybody::GetClassType());
        if (step % 10 == 0)
            GetBehaviourManager().Update();
        Meddle();
        for (const GameObject* gameObject : FindAllObjects<GameObject>())
            ASSERT_NO_FATAL_FAILURE(ExpectWhole(*gameObject)) << "step " << step;
        log.TakeText();
    }
}
