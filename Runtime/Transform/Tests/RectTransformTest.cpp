#include "Runtime/Transform/RectTransform.h"

#include "GameData/Scene.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Modules/AnimationModuleInterface.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Runtime/Transform/Tests/TransformSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>
#include <ostream>

static void PrintTo(const Vector2f& v, std::ostream* out)
{
    *out << "(" << v.x << ", " << v.y << ")";
}
static void PrintTo(const Rectf& r, std::ostream* out)
{
    *out << "(" << r.x << ", " << r.y << ", " << r.width << ", " << r.height << ")";
}

namespace
{
std::string s_Heard;
std::function<void(const std::string& name)> s_OnHeard;

/// Listens to the messages of rectangles.
class RectListener : public Component
{
    DECLARE_NATIVE_CLASS(RectListener, Component, 5401)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    static void InitializeClass()
    {
        GetMessageHandler().Register<RectListener, &RectListener::OnResized>(kOnRectTransformDimensionsChange);
    }
    void OnResized()
    {
        const std::string name = GetName();
        s_Heard += name + " ";
        if (s_OnHeard)
            s_OnHeard(name);
    }
};
template <class TransferFunction>
void RectListener::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(RectListener)
REGISTER_NATIVE_CLASS(RectListener, "Test", {.initialize = &RectListener::InitializeClass})

struct RectTransformTest : testing::Test, TransformSystem
{
    RectTransformTest() { s_Heard.clear(); }
    ~RectTransformTest() override { s_OnHeard = nullptr; }

    static RectTransform& AddRect(const char* name, Transform* parent = nullptr)
    {
        Transform& transform = Add(name, parent);
        GameObject& gameObject = transform.GetGameObject();
        gameObject.AddComponentInternal(&RectListener::GetClassType(), nullptr, nullptr);
        gameObject.AddComponentInternal(&RectTransform::GetClassType(), nullptr, nullptr);
        return static_cast<RectTransform&>(*gameObject.GetTransform());
    }
    static std::string TakeHeard() { return std::exchange(s_Heard, ""); }
};
} // namespace

TEST_F(RectTransformTest, FollowsItsParent)
{
    RectTransform& parent = AddRect("parent");
    RectTransform& child = AddRect("child", &parent);
    parent.SetSizeDelta(Vector2f(200, 100));
    EXPECT_EQ(parent.GetRect(), Rectf(-100, -50, 200, 100));

    child.SetAnchorMin(Vector2f(0, 0));
    child.SetAnchorMax(Vector2f(0.5F, 1));
    child.SetPivot(Vector2f(0, 1));
    child.SetSizeDelta(Vector2f(-10, 20));
    child.SetAnchoredPosition(Vector2f(3, 4));
    EXPECT_EQ(child.GetRect(), Rectf(0, -120, 90, 120));
    EXPECT_EQ(child.GetLocalPosition(), Vector3f(-97, 54, 0));

    TakeHeard();
    parent.SetSizeDelta(Vector2f(400, 100));
    EXPECT_EQ(TakeHeard(), "child parent ");
    EXPECT_EQ(child.GetRect().width, 190);
    EXPECT_EQ(child.GetLocalPosition(), Vector3f(-197, 54, 0));
    EXPECT_FALSE(parent.SetPivot(Vector2f(0.5F, std::nextafter(0.5F, 1.0F))));
    EXPECT_TRUE(parent.SetPivot(Vector2f(0.5F, 0.500001F)));
    EXPECT_FALSE(child.SetAnchorMin(Vector2f(-0.0F, 0)));
}

TEST_F(RectTransformTest, TakesTheSizeOfItsSprite)
{
    RectTransform& rect = AddRect("banner");
    SpriteRenderer& renderer = *MakeObject<SpriteRenderer>();
    rect.GetGameObject().AppendComponent(renderer);
    rect.ResetFromComponents();
    EXPECT_EQ(rect.GetSizeDelta(), Vector2f(1, 1));
    auto* banner = CreateEngineObject<Sprite>();
    banner->Initialize({.rect = Rectf(0, 0, 64, 32), .pivot = Vector2f(0.5F, 0)});
    renderer.SetSprite(banner);
    rect.ResetFromComponents();
    EXPECT_EQ(rect.GetSizeDelta(), Vector2f(0.64F, 0.32F));
    EXPECT_EQ(rect.GetPivot(), Vector2f(0.5F, 0));
}

TEST_F(RectTransformTest, LearnsWhereItWasMoved)
{
    RectTransform& parent = AddRect("parent");
    RectTransform& child = AddRect("child", &parent);
    child.SetLocalPosition(Vector3f(7, 8, 9));
    EXPECT_EQ(child.GetAnchoredPosition(), Vector2f(7, 8));
    child.SetAnchoredPosition(Vector2f(1, 2));
    EXPECT_EQ(child.GetLocalPosition(), Vector3f(1, 2, 9));

    child.SetPosition(Vector3f(20, 0, 0));
    RectTransform::UpdateChangedRectTransforms();
    parent.SetAnchoredPosition(Vector2f(5, 5)); // which takes the child along
    EXPECT_EQ(child.GetAnchoredPosition(), Vector2f(20, 0));
    child.SetLocalPositionZ(3);
    EXPECT_EQ(child.GetLocalPosition(), Vector3f(20, 0, 3));
}

TEST_F(RectTransformTest, KeepsItsPlaceAndSizeInTheWorld)
{
    RectTransform& wide = AddRect("wide");
    wide.SetSizeDelta(Vector2f(300, 300));
    RectTransform& narrow = AddRect("narrow");
    narrow.SetPosition(Vector3f(50, 0, 0));
    RectTransform& child = AddRect("child", &wide);
    child.SetAnchorMin(Vector2f(0, 0)); // as wide as the parent, and as high as it is
    child.SetAnchorMax(Vector2f(1, 0));
    const Vector3f position = child.GetPosition();
    const Vector2f size = child.GetRect().GetSize();

    ASSERT_TRUE(child.SetParent(&narrow));
    EXPECT_EQ(child.GetPosition(), position);
    EXPECT_EQ(child.GetRect().GetSize(), size);

    const Object* clone = InstantiateObjectAt(child.GetGameObject(), Vector3f(1, 2, 3), Quaternionf::kIdentity);
    EXPECT_EQ(static_cast<const GameObject*>(clone)->GetTransform()->GetPosition(), Vector3f(1, 2, 3));

    TakeHeard();
    ASSERT_TRUE(child.SetParent(&wide, Transform::kKeepLocalPose));
    EXPECT_EQ(TakeHeard(), "child ");
}

TEST_F(RectTransformTest, SurvivesWhoeverHearsOfIt)
{
    RectTransform& parent = AddRect("parent");
    RectTransform& child = AddRect("child", &parent);
    child.SetAnchorMax(Vector2f(1, 1));
    AddRect("grandchild", &child);
    s_OnHeard = [&](const std::string& name)
    {
        s_OnHeard = nullptr;
        DestroyObjectImmediate(parent.GetGameObjectPtr());
    };
    TakeHeard();
    EXPECT_TRUE(parent.SetSizeDelta(Vector2f(1, 1)));
    EXPECT_EQ(TakeHeard(), "child ");
    EXPECT_EQ(scene.GetRootCount(), 0u);

    // New ones hear of their first size before they are awake.
    GameObject& source = AddRect("source").GetGameObject();
    s_OnHeard = [](const std::string& name) { DestroyObjectImmediate(&FindGameObject(name.c_str())); };
    EXPECT_EQ(InstantiateObjectAt(source, Vector3f(1, 2, 3), Quaternionf::kIdentity), nullptr);
    EXPECT_EQ(TakeHeard(), "source source(Clone) ");
    GameObject& plain = Add("plain").GetGameObject();
    plain.AddComponentInternal(&RectListener::GetClassType());
    EXPECT_EQ(plain.AddComponentInternal(&RectTransform::GetClassType()), nullptr);
    EXPECT_EQ(scene.GetRootCount(), 1u);
}

TEST_F(RectTransformTest, IsStoredAfterItsTransform)
{
    GameData::SerializedFile file;
    const GameData::GameObjectRef parent = GameData::AddGameObject(file, "parent", {.rect = {{.sizeDelta = {10, 20}}}});
    const GameData::GameObjectRef child = GameData::AddGameObject(
        file, "child", {.parent = parent, .position = {9, 9, 9}, .rect = {{.anchoredPosition = {1, 2}}}});
    RectTransform& transform = *MakeObject<RectTransform>();
    EXPECT_EQ(DescribeLayout(transform), DescribeLayout(file[child.transform]));

    GameData::StoredObject old = file[child.transform];
    old["m_GameObject"] = old["m_Father"] = GameData::ObjectRef();
    old["m_AnchoredPosition"].name = "m_Position";
    ReadStoredWithTypeTree(transform, old);
    EXPECT_EQ(transform.GetAnchoredPosition(), Vector2f(1, 2));

    folder.Write("scene", file.Bytes());
    ASSERT_TRUE(LoadScene("scene"));
    RectTransform& loaded = *FindGameObject("child").GetComponent<RectTransform>();
    EXPECT_EQ(loaded.GetLocalPosition(), Vector3f(1, 2, 9)); // the anchors decide
    EXPECT_EQ(loaded.GetRect(), Rectf(-50, -50, 100, 100));
    EXPECT_EQ(TakeHeard(), "");
}

TEST_F(RectTransformTest, IsAnimated)
{
    struct : AnimationModuleInterface
    {
        void RegisterCustomBinding(const NativeTypeRecord& type, uint32_t index,
                                   const AnimationBindingInterface& custom) override
        {
            EXPECT_EQ(&type, &RectTransform::GetClassType());
            EXPECT_EQ(index, 28u);
            binding = &custom;
        }
        const AnimationBindingInterface* binding = nullptr;
    } animation;
    SetAnimationModuleInterface(&animation);
    RectTransform::RegisterAnimationBinding();
    SetAnimationModuleInterface(nullptr);

    RectTransform& transform = AddRect("rect");
    const auto bind = [&](const char* path)
    {
        GenericBinding generic = {};
        BoundCurve curve = {0, &transform};
        EXPECT_TRUE(animation.binding->GenerateBinding(path, false, generic)) << path;
        EXPECT_EQ(animation.binding->BindValue(transform, generic, curve.propertyIndex), &GetValueType(kFloatType));
        return curve;
    };
    const struct
    {
        const char* path;
        std::function<float()> get;
    } cases[] = {{"m_LocalPosition.z", [&] { return transform.GetLocalPosition().z; }},
                 {"m_AnchoredPosition.x", [&] { return transform.GetAnchoredPosition().x; }},
                 {"m_AnchoredPosition.y", [&] { return transform.GetAnchoredPosition().y; }},
                 {"m_AnchorMin.x", [&] { return transform.GetAnchorMin().x; }},
                 {"m_AnchorMin.y", [&] { return transform.GetAnchorMin().y; }},
                 {"m_AnchorMax.x", [&] { return transform.GetAnchorMax().x; }},
                 {"m_AnchorMax.y", [&] { return transform.GetAnchorMax().y; }},
                 {"m_SizeDelta.x", [&] { return transform.GetSizeDelta().x; }},
                 {"m_SizeDelta.y", [&] { return transform.GetSizeDelta().y; }},
                 {"m_Pivot.x", [&] { return transform.GetPivot().x; }},
                 {"m_Pivot.y", [&] { return transform.GetPivot().y; }}};
    float value = 1;
    for (const auto& [path, get] : cases)
    {
        const BoundCurve curve = bind(path);
        animation.binding->SetFloatValue(curve, ++value);
        EXPECT_EQ(get(), value) << path;
        EXPECT_EQ(animation.binding->GetFloatValue(curve), value) << path;
    }
    GenericBinding generic = {};
    EXPECT_FALSE(animation.binding->GenerateBinding("m_LocalPosition.x", false, generic));
    EXPECT_FALSE(animation.binding->GenerateBinding("m_Pivot.x", true, generic));
}
