#include "Runtime/Transform/Transform.h"

#include "GameData/Scene.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Transform/Tests/TransformSystem.h"
#include "Runtime/Transform/TransformPath.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

namespace
{
struct TransformTest : testing::Test, TransformSystem
{
    void Load()
    {
        folder.Write("scene", file.Bytes());
        ASSERT_TRUE(LoadScene("scene"));
    }
    static Transform& Find(const char* name) { return *FindGameObject(name).GetTransform(); }

    /// Such as "a(b c(d))", roots in the order of the scene.
    static std::string Describe(const Transform& transform)
    {
        std::string text = transform.GetName();
        for (uint32_t i = 0; i < transform.GetChildCount(); ++i)
            text += (i == 0 ? "(" : " ") + Describe(transform.GetChild(i));
        return transform.GetChildCount() ? text + ")" : text;
    }
    std::string DescribeScene() const
    {
        std::string text;
        for (const Transform& root : scene.GetRoots())
            text += (text.empty() ? "" : " ") + Describe(root);
        return text;
    }

    GameData::SerializedFile file;
    CapturedLog log;
};
} // namespace

TEST_F(TransformTest, IsStoredAsItIs)
{
    GameData::AddGameObject(file, "");
    GameData::StoredObject& stored = file.objects[1];
    Transform& transform = *MakeObject<Transform>();
    EXPECT_EQ(DescribeLayout(transform), DescribeLayout(stored));

    stored["m_LocalPosition"]["y"] = 4;
    stored["m_LocalRotation"]["x"] = 0.5F;
    stored["m_GameObject"] = GameData::ObjectRef();
    ReadStored(transform, stored);
    EXPECT_EQ(transform.GetLocalPosition().y, 4);
    EXPECT_EQ(WriteStored(transform), StoredBytes(stored));

    transform.SetLocalScale(Vector3f(1, 2, 3)); // what is stored is what lives
    stored["m_LocalScale"]["y"] = 2;
    stored["m_LocalScale"]["z"] = 3;
    EXPECT_EQ(WriteStored(transform), StoredBytes(stored));
    stored["m_LocalScale"]["z"] = 8;
    transform.SetHasChanged(false);
    ReadStoredWithTypeTree(transform, stored, GameData::ByteOrder::Big);
    EXPECT_EQ(transform.GetLocalScale().z, 8);
    EXPECT_FALSE(transform.GetHasChanged());
    transform.AwakeFromLoad(kAwakeDefault);
    EXPECT_TRUE(transform.GetHasChanged());
}

TEST_F(TransformTest, LoadsATreeIntoOneHierarchy)
{
    const GameData::GameObjectRef root = GameData::AddGameObject(file, "root", {.scale = {2, 2, 2}});
    const GameData::GameObjectRef child =
        GameData::AddGameObject(file, "child", {.parent = root, .position = {1, 0, 0}});
    GameData::AddGameObject(file, "leaf", {.parent = child, .position = {1, 0, 0}, .rotation = {0, 0, 0, 0}});
    GameData::AddGameObject(file, "twin", {.parent = root, .position = {NAN, INFINITY, 3}, .rotation = {0, 0, 0, 2}});
    Load();
    EXPECT_EQ(DescribeScene(), "root(child(leaf) twin)");
    EXPECT_EQ(Find("leaf").GetPosition(), Vector3f(4, 0, 0));
    EXPECT_EQ(Find("leaf").GetLocalRotation(), Quaternionf::kIdentity);
    EXPECT_EQ(Find("twin").GetLocalPosition(), Vector3f(0, 0, 3));
    EXPECT_EQ(Find("twin").GetLocalRotation(), Quaternionf::kIdentity);
    for (const char* name : {"root", "child", "leaf", "twin"})
        EXPECT_EQ(Find(name).GetHierarchyCapacity(), 4u);
    EXPECT_EQ(Find("twin").GetTransformAccess().index, 3u);
}

TEST_F(TransformTest, MendsDamagedLinks)
{
    using Ref = GameData::ObjectRef;
    const auto add = [&](const char* name, GameData::GameObjectRef parent = {})
    { return GameData::AddGameObject(file, name, {.parent = parent}); };
    const auto children = [&](GameData::GameObjectRef object) -> GameData::Field&
    { return file[object.transform]["m_Children"]; };
    const auto father = [&](GameData::GameObjectRef object) -> GameData::Field&
    { return file[object.transform]["m_Father"]; };

    const GameData::GameObjectRef a = add("a"), b = add("b", a), c = add("c", a);
    children(a) = std::vector<Ref>{b.transform, {0, 999}, c.transform, b.transform, a.gameObject}; // twice, and rubbish
    const GameData::GameObjectRef d = add("d"), e = add("e");
    father(e) = d.transform;                     // which does not list it
    children(d) = std::vector<Ref>{c.transform}; // which has another father
    const GameData::GameObjectRef f = add("f"), g = add("g", f), h = add("h", g);
    father(f) = h.transform; // a ring
    children(h) = std::vector<Ref>{f.transform};
    const GameData::GameObjectRef i = add("i");
    father(i) = i.transform;
    children(i) = std::vector<Ref>{i.transform};
    file[add("j", i).gameObject]["m_Component"][0]["component"] = Ref{0, 999};
    Load();

    std::vector<std::string> roots;
    for (const Transform& root : scene.GetRoots())
        roots.push_back(Describe(root));
    std::ranges::sort(roots);
    ASSERT_EQ(roots.size(), 6u);
    EXPECT_EQ(roots[0], "a(b c)");
    EXPECT_EQ(roots[1], "d");
    EXPECT_EQ(roots[2], "e");
    EXPECT_TRUE(roots[3] == "f(g(h))" || roots[3] == "g(h(f))" || roots[3] == "h(f(g))") << roots[3];
    EXPECT_EQ(roots[4], "i");
    EXPECT_EQ(roots[5], "j"); // with a new transform: whoever refers to the old one finds nothing
    dynamic_array<int32_t> transforms;
    Object::FindAllDerivedObjectIDs(Transform::GetClassType(), transforms, true);
    EXPECT_EQ(transforms.size(), 10u);
}

/// Each object on its own, as assets awake while a scene is loaded.
TEST_F(TransformTest, MendsPrefabs)
{
    const GameData::ObjectRef prefab = GameData::AddGameObject(file, "prefab");
    file[prefab]["m_Component"][0]["component"] = GameData::ObjectRef{0, 999};
    folder.Write("assets", file.Bytes());
    const int32_t instanceID = GetPersistentManager()->GetInstanceIDFromPathAndFileID("assets", prefab.pathID);
    LoadProgress progress;
    GetPersistentManager()->LoadObjectsThreaded(&instanceID, 1, progress);
    ASSERT_TRUE(GetPersistentManager()->TryLockIntegrationMutex());
    GetPersistentManager()->LoadFromActivationQueue(instanceID);
    ASSERT_TRUE(Object::FindLoaded(instanceID));
    EXPECT_TRUE(static_cast<GameObject*>(Object::FindLoaded(instanceID))->GetTransform());
}

TEST_F(TransformTest, IsFoundByPath)
{
    Transform& root = Add("root");
    Transform& a = Add("a", &root);
    Transform& b = Add("b", &a);
    Transform& secondA = Add("a", &root);
    Transform& c = Add("c", &secondA);
    const struct
    {
        Transform& from;
        const char* path;
        Transform* found;
    } cases[] = {{root, "", &root},    {root, "a/b", &b},     {root, "a/c", &c},     {root, "a/", &a},
                 {b, "..", &a},        {b, "../../a/c", &c},  {root, "..", nullptr}, {root, "../a", nullptr},
                 {b, "/root/a/b", &b}, {root, "/a", nullptr}, {root, "b", nullptr},  {root, "..a", nullptr},
                 {root, "A", nullptr}};
    for (const auto& [from, path, found] : cases)
        EXPECT_EQ(FindRelativeTransformWithPath(from, path), found) << path;

    EXPECT_EQ(FindTransformWithAbsolutePath("b"), &b);
    EXPECT_EQ(FindTransformWithAbsolutePath("roo"), nullptr);
    EXPECT_EQ(FindTransformWithAbsolutePath("/"), nullptr);
    a.GetGameObject().SetActive(false);
    EXPECT_EQ(FindRelativeTransformWithPath(root, "a", true), &secondA);
    EXPECT_EQ(FindTransformWithAbsolutePath("root/a/b"), nullptr);

    std::string endless;
    for (int i = 0; i < 3000; ++i)
        endless += "b/../";
    EXPECT_EQ(FindRelativeTransformWithPath(a, endless.c_str()), nullptr);

    // Back and forth among equal names, which must not take for ever.
    for (int i = 0; i < 10; ++i)
        Add("a", &root);
    std::string zigzag;
    for (int i = 0; i < 100; ++i)
        zigzag += "a/../";
    EXPECT_EQ(FindRelativeTransformWithPath(root, (zigzag + "a/b").c_str()), &b);
    EXPECT_EQ(FindRelativeTransformWithPath(root, (zigzag + "?").c_str()), nullptr);

    EXPECT_EQ(CalculateTransformPath(b, &root), "a/b");
    EXPECT_EQ(CalculateTransformPath(b, &b), "");
    EXPECT_EQ(CalculateTransformPath(b, &c), "root/a/b");
    EXPECT_EQ(FindChildRecursive(root, "c"), &c);
    EXPECT_EQ(b.GetDepth(), 2u);
    EXPECT_TRUE(b.IsChildOf(root) && b.IsChildOf(b) && !root.IsChildOf(b));
}
