#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/Tests/TransformSystem.h"
#include "Tests/Support/ScriptingSystem.h"

#include <functional>
#include <gtest/gtest.h>

namespace
{
/// What happens when "+Name" awakes, as "*Name" from a file, and before "-Name" is destroyed.
std::function<void(const std::string& event, Component& component)> s_OnEvent;

class Pointer : public Component
{
    DECLARE_NATIVE_CLASS(Pointer, Component, 5601)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    void AwakeFromLoad(AwakeFromLoadMode mode) override
    {
        if (mode == kAwakeInstantiated)
            Tell("+");
        else if (mode == kAwakeFromFile)
            Tell("*");
    }
    void CheckConsistency() override
    {
        if (text == "damaged")
            text = "mended";
    }
    void WillDestroyComponent() override { Tell("-"); }

    PPtr<Object> target;
    core::string text;

private:
    void Tell(const char* event)
    {
        if (s_OnEvent)
            s_OnEvent(std::string(event) + GetName(), *this);
    }
};

template <class TransferFunction>
void Pointer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(target, "target");
    transfer.Transfer(text, "text");
}
IMPLEMENT_OBJECT_TRANSFER(Pointer)
REGISTER_NATIVE_CLASS(Pointer, "Test")

struct ObjectInstantiationTest : testing::Test, TransformSystem
{
    ObjectInstantiationTest()
    {
        child.SetLocalPosition({0, 0, 5});
        branch.SetLocalPosition({1, 0, 0});
    }
    ~ObjectInstantiationTest() { s_OnEvent = nullptr; }

    static Pointer& Point(const Transform& from, Object& to)
    {
        Pointer& pointer = *MakeObject<Pointer>();
        from.GetGameObject().AppendComponent(pointer);
        pointer.target = &to;
        return pointer;
    }
    static Transform& AsTransform(Object* clone)
    {
        return clone->Is<Transform>() ? static_cast<Transform&>(*clone)
                                      : *static_cast<GameObject&>(*clone).GetTransform();
    }

    Transform& root = Add("Root");
    Transform& branch = Add("Branch", &root);
    Transform& twin = Add("Twin", &branch);
    Transform& child = Add("Child", &branch);
    CapturedLog log;
};
} // namespace

TEST_F(ObjectInstantiationTest, InnerReferencesLeadToClonesAndOthersStay)
{
    Pointer& first = Point(branch, child);
    first.text = "a text that is too long to be kept inline";
    Point(branch, root.GetGameObject());
    Pointer& third = Point(child, first);
    child.GetGameObject().SetLayer(7);
    child.GetGameObject().SetActive(false);
    branch.GetGameObject().SetHideFlags(3);

    const GameObject& clone = *CloneObject(branch.GetGameObject());
    EXPECT_STREQ(clone.GetName(), "Branch(Clone)");
    EXPECT_EQ(clone.GetHideFlags(), 3u);
    EXPECT_EQ(clone.GetTransform()->GetParent(), nullptr);
    EXPECT_EQ(clone.GetTransform()->GetScene(), &scene);
    EXPECT_EQ(clone.GetTransform()->GetLocalPosition(), Vector3f(1, 0, 0));

    ASSERT_EQ(clone.GetTransform()->GetChildCount(), 2u);
    EXPECT_STREQ(clone.GetTransform()->GetChild(0).GetName(), "Twin");
    const Transform& childClone = clone.GetTransform()->GetChild(1);
    EXPECT_STREQ(childClone.GetName(), "Child");
    EXPECT_EQ(childClone.GetGameObject().GetLayer(), 7u);
    EXPECT_FALSE(childClone.GetGameObject().IsSelfActive());

    ASSERT_EQ(clone.GetComponentCount(), 3u);
    const Pointer& firstClone = static_cast<Pointer&>(clone.GetComponentPtrAtIndex(1));
    EXPECT_EQ(firstClone.target, PPtr<Object>(&childClone));
    EXPECT_EQ(firstClone.text, first.text);
    EXPECT_EQ(static_cast<Pointer&>(clone.GetComponentPtrAtIndex(2)).target, PPtr<Object>(&root.GetGameObject()));
    EXPECT_EQ(childClone.GetGameObject().GetComponent<Pointer>()->target, PPtr<Object>(&firstClone));
    EXPECT_EQ(third.target, PPtr<Object>(&first));

    // A component comes with its game object.
    const Pointer& pointerClone = *CloneObject(third);
    EXPECT_STREQ(pointerClone.GetGameObject().GetName(), "Child(Clone)");
    EXPECT_EQ(pointerClone.target, PPtr<Object>(&first));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ObjectInstantiationTest, ClonesLieWhereTheyAreWanted)
{
    const Quaternionf quarterTurn = EulerToQuaternion(Vector3f(0, 1.5707964F, 0));
    Transform& parent = Add("Parent");
    parent.SetLocalPosition({10, 0, 0});
    parent.SetLocalRotation(quarterTurn);
    parent.SetLocalScale({2, 2, 2});
    GameObject& source = child.GetGameObject();

    const Transform& local = AsTransform(InstantiateObjectWithParent(source, parent, false));
    EXPECT_EQ(local.GetLocalPosition(), Vector3f(0, 0, 5));
    const Transform& world = AsTransform(InstantiateObjectWithParent(source, parent, true));
    EXPECT_LT(Magnitude(world.GetPosition() - child.GetPosition()), 0.0001F);
    EXPECT_LT(Magnitude(world.GetWorldScaleLossy() - Vector3f(1, 1, 1)), 0.0001F);
    const Transform& placed = AsTransform(InstantiateObjectWithParentAt(source, parent, {1, 2, 3}, quarterTurn));
    EXPECT_LT(Magnitude(placed.GetPosition() - Vector3f(1, 2, 3)), 0.0001F);
    EXPECT_NEAR(placed.GetLocalRotation().y, 0, 0.0001F);
    EXPECT_EQ(placed.GetParent(), &parent);
    EXPECT_EQ(parent.GetChildCount(), 3u);
    EXPECT_EQ(AsTransform(InstantiateObjectAt(source, {4, 5, 6}, quarterTurn)).GetLocalPosition(), Vector3f(4, 5, 6));

    // A rectangle learns late that it was moved.
    GameObject& panel = Add("Panel").GetGameObject();
    panel.AddComponentInternal(&RectTransform::GetClassType());
    panel.GetTransform()->SetLocalPosition({30, 40, 0});
    EXPECT_EQ(AsTransform(CloneObject(panel)).GetLocalPosition(), Vector3f(30, 40, 0));

    // Into the source itself.
    const Transform& inner = AsTransform(InstantiateObjectWithParent(branch.GetGameObject(), child, false));
    EXPECT_EQ(inner.GetParent(), &child);
    EXPECT_EQ(inner.GetChildCount(), 2u);
    EXPECT_EQ(inner.GetChild(1).GetChildCount(), 0u);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ObjectInstantiationTest, ClonesOfAssetsComeToLife)
{
    GameObject& asset = *MakeObject<GameObject>();
    Transform& transform = *MakeObject<Transform>();
    asset.SetIsPersistent(true);
    transform.SetIsPersistent(true);
    transform.Reset();
    asset.AppendComponent(transform);
    asset.Activate();
    ASSERT_FALSE(asset.IsActive());

    const GameObject& clone = *CloneObject(asset);
    EXPECT_TRUE(clone.IsActive());
    EXPECT_FALSE(clone.IsPersistent());
    EXPECT_EQ(clone.GetTransform()->GetScene(), &scene);
}

TEST_F(ObjectInstantiationTest, ClonesOfDamagedComponentsDoNoHarm)
{
    // No game object lists this one.
    s_OnEvent = [](const std::string& event, Component&) { ADD_FAILURE() << event; };
    EXPECT_TRUE(CloneObject(*MakeObject<Pointer>()));

    // This one's turn to be checked comes later.
    Point(child, root).text = "damaged";
    GameObject* clone = nullptr;
    s_OnEvent = [&](const std::string& event, Component&)
    {
        if (event == "*Twin")
            clone = CloneObject(child.GetGameObject());
    };
    AwakeFromLoadQueue queue;
    queue.Add(Point(twin, root));
    queue.PersistentManagerAwakeFromLoad();
    ASSERT_TRUE(clone);
    EXPECT_EQ(clone->GetComponent<Pointer>()->text, "mended");
}

TEST_F(ObjectInstantiationTest, UnusableParentsAreLeftOut)
{
    Transform& parent = Add("Parent");
    Point(parent, root);
    s_OnEvent = [&](const std::string& event, Component&)
    {
        if (event == "-Parent")
            InstantiateObjectWithParentAt(child, parent, {1, 2, 3}, Quaternionf::kIdentity);
    };
    DestroyObjectImmediate(&parent.GetGameObject());
    EXPECT_EQ(FindGameObject("Child(Clone)").GetTransform()->GetPosition(), Vector3f(1, 2, 3));
    EXPECT_EQ(log.TakeText(), "Cannot instantiate objects with a parent which is being destroyed. New object will be "
                              "created without a parent.\n");

    root.SetIsPersistent(true);
    EXPECT_EQ(AsTransform(InstantiateObjectWithParent(child, root, false)).GetParent(), nullptr);
    root.SetIsPersistent(false);
    EXPECT_EQ(log.TakeText(), "Cannot instantiate objects with a parent which is persistent. New object will be "
                              "created without a parent.\n");
}

TEST_F(ObjectInstantiationTest, CallbacksMayDestroyClonesAndSources)
{
    for (const Transform* transform : {&branch, &twin, &child})
        Point(*transform, root);
    Transform* source = &branch;
    const auto cloneWhile = [&](std::function<GameObject&(GameObject & awaking)> findDoomed)
    {
        s_OnEvent = [&](const std::string& event, Component& component)
        {
            if (event == "+Twin")
                DestroyObjectImmediate(&findDoomed(component.GetGameObject()));
        };
        Object* clone = InstantiateObjectWithParent(*source, root, true);
        s_OnEvent = nullptr;
        return static_cast<Transform*>(clone);
    };
    const auto findParent = [](GameObject& awaking) -> GameObject&
    { return awaking.GetTransform()->GetParent()->GetGameObject(); };

    EXPECT_EQ(cloneWhile([](GameObject& awaking) -> GameObject& { return awaking; })->GetChildCount(), 1u);
    EXPECT_EQ(cloneWhile(findParent), nullptr);
    source = cloneWhile([&](GameObject&) -> GameObject& { return source->GetGameObject(); });
    ASSERT_EQ(source->GetChildCount(), 2u);
    EXPECT_EQ(cloneWhile([&](GameObject&) -> GameObject& { return root.GetGameObject(); }), nullptr);
    EXPECT_EQ(scene.GetRootCount(), 0u);
    EXPECT_EQ(log.GetText(), "");
}

namespace
{
struct ScriptInstantiationTest : testing::Test, ScriptingSystem
{
    static ScriptingObjectPtr& Field(const Component& script, const char* name)
    {
        const ScriptingObjectPtr instance = script.GetScriptingHandle().Resolve();
        const auto field = scripting_class_get_field_from_name(scripting_object_get_class(instance), name);
        return *reinterpret_cast<ScriptingObjectPtr*>(reinterpret_cast<char*>(instance) +
                                                      scripting_field_get_offset(field));
    }
    static Object* GetCar(const Component& train, int index)
    {
        ScriptingInvocation invocation(train.GetScriptingHandle().Resolve(), "GetCar");
        invocation.AddInt(index);
        return GetCachedPtrFromScriptingWrapper(invocation.Invoke());
    }

    CapturedLog log;
};
} // namespace

TEST_F(ScriptInstantiationTest, FieldsOfScriptsLeadToClones)
{
    GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass("Game.Locomotive"));
    Transform& track = *CreateActiveGameObjectWithComponents("Track", {"Transform"})->GetTransform();
    GameObject& source = *CreateActiveGameObjectWithComponents("Train", {"Transform"});
    Transform& car = *CreateActiveGameObjectWithComponents("Car", {"Transform"})->GetTransform();
    car.SetParent(source.GetTransform());
    const Component& train = *source.AddComponentInternal(&MonoBehaviour::GetClassType(), FindGameClass("Game.Train"));
    Field(train, "locomotive") = source.GetComponentPtrAtIndex(1).GetScriptingHandle().Resolve();
    Field(train, "track") = GetOrCreateScriptingWrapper(&track);
    for (Transform* each : {&track, &car})
    {
        ScriptingInvocation invocation(train.GetScriptingHandle().Resolve(), "AddCar");
        invocation.AddObject(GetOrCreateScriptingWrapper(each));
        invocation.Invoke();
    }

    const GameObject& clone = *CloneObject(source);
    ASSERT_EQ(clone.GetComponentCount(), 3u);
    const Component& trainClone = clone.GetComponentPtrAtIndex(2);
    EXPECT_EQ(GetCachedPtrFromScriptingWrapper(Field(trainClone, "locomotive")), &clone.GetComponentPtrAtIndex(1));
    EXPECT_EQ(GetCachedPtrFromScriptingWrapper(Field(trainClone, "track")), &track);
    EXPECT_EQ(GetCar(trainClone, 0), &track);
    EXPECT_EQ(GetCar(trainClone, 1), &clone.GetTransform()->GetChild(0));
    EXPECT_EQ(GetCar(train, 1), &car);
    EXPECT_EQ(log.GetText(), "");
}
