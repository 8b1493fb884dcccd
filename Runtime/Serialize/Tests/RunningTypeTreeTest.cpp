/*
 * Tests the layouts obtained by running an object's Transfer, and the services that use the same
 * pass. Node::Transfer feeds the type tree, the copy and the walk over the hierarchy, so a change
 * to it shifts the expectations of several tests. Script components add the layout of their
 * managed class to the native part. The last two tests stand apart: one lets threads race for the
 * values of a cache, the other parses and formats managed type names.
 */
#include "Runtime/Serialize/RunningTypeTree.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Serialize/ConcurrentValueCache.h"
#include "Runtime/Serialize/ManagedTypeName.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

#include <thread>

namespace
{
class Node : public NamedObject
{
    DECLARE_NATIVE_CLASS(Node, NamedObject, 5101)
    DECLARE_OBJECT_TRANSFER()
public:
    using NamedObject::NamedObject;

    dynamic_array<PPtr<Node>> m_Children;
    PPtr<Node> m_Friend;
    dynamic_array<uint16_t> m_Weights;
    // Left out of Transfer, so a copy can't carry it over and it counts the wake-ups of this very
    // object.
    int awakened = 0;

    void AwakeFromLoad(AwakeFromLoadMode) override { ++awakened; }
};

template <class TransferFunction>
void Node::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    // The flag makes these references edges of the hierarchy. m_Friend goes without it, so
    // CollectHierarchyInstanceIDs doesn't follow that one.
    transfer.Transfer(m_Children, "m_Children", kMetaHierarchy);
    transfer.Transfer(m_Friend, "m_Friend");
    transfer.Transfer(m_Weights, "m_Weights");
}
IMPLEMENT_OBJECT_TRANSFER(Node)

class OtherNode : public Node
{
    DECLARE_NATIVE_CLASS(OtherNode, Node, 5102)
public:
    using Node::Node;
};

REGISTER_NATIVE_CLASS(Node, "Test")
REGISTER_NATIVE_CLASS(OtherNode, "Test")

struct RunningTypeTreeTest : testing::Test, ObjectSystem
{
};
} // namespace

TEST_F(RunningTypeTreeTest, TreesAreSharedAndCompared)
{
    Node *a = MakeObject<Node>(), *b = MakeObject<Node>();
    TypeTree treeOfA, treeOfB, other;
    GenerateTypeTree(*a, 0, treeOfA);
    GenerateTypeTree(*b, 0, treeOfB);
    // Other flags get tree data of their own, even though the nodes compare equal.
    GenerateTypeTree(*b, kTransferWithoutHierarchy, other);
    EXPECT_EQ(&treeOfA.GetData(), &treeOfB.GetData());
    EXPECT_NE(&treeOfA.GetData(), &other.GetData());
    EXPECT_TRUE(TypeTreesEqual(treeOfA.Root(), other.Root()));

    const TypeTreeIterator pathID = FindTypeTreeNodeByPath(treeOfA.Root(), "m_Friend.m_PathID");
    ASSERT_TRUE(pathID);
    EXPECT_STREQ(pathID.Type(), "SInt64");
    // A name has to match in full; the beginning of m_Friend finds nothing.
    EXPECT_FALSE(FindTypeTreeNodeByPath(treeOfA.Root(), "m_Fri"));
    // The offset counts from the start of the object, so a tree made from a can be checked against
    // b.
    EXPECT_EQ(FindTypeTreeNodeByPath(treeOfA.Root(), "m_Weights").ByteOffset(),
              reinterpret_cast<char*>(&b->m_Weights) - reinterpret_cast<char*>(b));

    // Padding counts, numbering does not.
    const TypeTreeIterator weights = FindTypeTreeNodeByPath(other.Root(), "m_Weights");
    // This writes into the data of other, which treeOfA doesn't share, so only one side of the
    // comparison changes.
    weights->m_Index = 100;
    EXPECT_TRUE(TypeTreesEqual(treeOfA.Root(), other.Root()));
    // Flipping the bit makes the trees differ whether it was set before or not.
    weights->m_MetaFlag ^= kMetaAligned;
    EXPECT_FALSE(TypeTreesEqual(treeOfA.Root(), other.Root()));
    DeleteObjectInternal(a);
    DeleteObjectInternal(b);
}

TEST_F(RunningTypeTreeTest, CopiesTheStoredStateOfAnObject)
{
    // other is an OtherNode behind a Node pointer, so the type check in CopySerialized has to go
    // by the real class of the object.
    Node *source = MakeObject<Node>(), *destination = MakeObject<Node>(), *other = MakeObject<OtherNode>();
    source->SetName("Lamp");
    // Once copied, destination lists itself as a child, which is the ring for the walk below. The
    // null entry has to survive the copy but adds no ID.
    source->m_Children = {PPtr<Node>(destination), PPtr<Node>()};
    source->m_Friend = other;
    source->m_Weights = {1, 2, 3};
    CopySerialized(*source, *destination);
    EXPECT_STREQ(destination->GetName(), "Lamp");
    EXPECT_EQ(destination->m_Children, source->m_Children);
    EXPECT_EQ(destination->m_Friend, source->m_Friend);
    EXPECT_EQ(destination->m_Weights, source->m_Weights);
    EXPECT_EQ(destination->awakened, 1);

    CapturedLog log;
    CopySerialized(*source, *other);
    EXPECT_EQ(log.GetText(), "Source and Destination Types do not match\n");
    // A mismatch ends the copy before the destination is awakened.
    EXPECT_EQ(other->awakened, 0);

    // Friends don't belong to the hierarchy; rings end.
    core::hash_set<int32_t> found;
    CollectHierarchyInstanceIDs(*source, found);
    // These are source and destination, counted once although destination is reached from both.
    EXPECT_EQ(found.size(), 2u);
    EXPECT_FALSE(found.contains(other->GetInstanceID()));
    for (Node* node : {source, destination, other})
        DeleteObjectInternal(node);
}

struct ScriptTypeTreeTest : testing::Test, ScriptingSystem
{
    // The script gets its class and is awakened before the component is attached to it. Each call
    // makes a new MonoScript, so two components of one class have different scripts.
    static MonoBehaviour& MakeComponent(const char* scriptClass)
    {
        MonoScript* script = MakeObject<MonoScript>();
        script->Init(FindGameClass(scriptClass));
        script->AwakeFromLoad(kAwakeDefault);
        MonoBehaviour& component = *MakeObject<MonoBehaviour>();
        component.GetScriptHost().SetScript(script);
        return component;
    }
};

TEST_F(ScriptTypeTreeTest, EachScriptClassHasALayoutOfItsOwn)
{
    MonoBehaviour &tracer = MakeComponent("Game.Tracer"), &other = MakeComponent("Game.Tracer"),
                  &counter = MakeComponent("Game.Counter");
    TypeTree treeOfTracer, treeOfOther, treeOfCounter;
    EXPECT_TRUE(GenerateTypeTree(tracer, 0, treeOfTracer));
    EXPECT_TRUE(GenerateTypeTree(other, 0, treeOfOther));
    EXPECT_TRUE(GenerateTypeTree(counter, 0, treeOfCounter));
    // Sharing goes by the managed class, as the two tracers have separate script objects.
    EXPECT_EQ(&treeOfTracer.GetData(), &treeOfOther.GetData());
    EXPECT_NE(&treeOfTracer.GetData(), &treeOfCounter.GetData());

    TypeTree native;
    // Without a script the result is false, yet the native fields are still in the tree.
    EXPECT_FALSE(GenerateTypeTree(*MakeObject<MonoBehaviour>(), 0, native));
    EXPECT_TRUE(FindTypeTreeNodeByPath(native.Root(), "m_Script.m_PathID"));

    TypeTree alone;
    EXPECT_TRUE(GenerateTypeTreeForManagedClass(FindGameClass("Game.Tracer"), 0, alone));
    // The root is named by the class alone, without its namespace.
    EXPECT_STREQ(alone.Root().Type(), "Tracer");
    EXPECT_FALSE(GenerateTypeTreeForManagedClass(nullptr, 0, alone));
    // Starts after the call with null, so the text below stems from the abstract class only.
    CapturedLog log;
    EXPECT_FALSE(GenerateTypeTreeForManagedClass(FindGameClass("Game.Signal"), 0, alone));
    EXPECT_EQ(log.GetText(), "'Game.Signal' class is abstract and cannot be instantiated!\n");
}

TEST(ConcurrentValueCache, AllThreadsGetTheSameValues)
{
    constexpr int kKeys = 500, kThreads = 4;
    ConcurrentValueCache<int, int> cache(kMemTypeTree);
    // One list per thread, so the threads fill them without a lock.
    std::vector<int> seen[kThreads];
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
        threads.emplace_back(
            [&, thread]
            {
                for (int key = 0; key < kKeys; ++key)
                {
                    // Another thread may insert between the two calls, so the value to keep is the
                    // one FindOrInsert returns. For key 5 the threads offer 20, 21, 22 and 23, and
                    // whichever is stored first has to reach them all.
                    const std::optional<int> found = cache.Find(key);
                    seen[thread].push_back(found ? *found : cache.FindOrInsert(key, key * kThreads + thread));
                }
            });
    // The lists may be compared only after the threads have ended.
    for (std::thread& thread : threads)
        thread.join();
    for (const std::vector<int>& values : seen)
        EXPECT_EQ(values, seen[0]);
    EXPECT_EQ(cache.Find(kKeys - 1), seen[0].back());
    cache.Clear();
    EXPECT_FALSE(cache.Find(1));
}

TEST(ManagedTypeName, ReadsItsTextForm)
{
    ManagedTypeName name;
    // The first part ends at the space; the rest is split at its last dot.
    EXPECT_TRUE(ParseManagedTypeName("Game.Code Game.Units.Tank", name));
    EXPECT_EQ(name, (ManagedTypeName{"Game.Code", "Game.Units", "Tank"}));
    EXPECT_EQ(FormatManagedTypeName(name), "Game.Code Game.Units.Tank");
    // Parts that the text lacks keep what name held before, here the assembly and namespace of the
    // tank.
    EXPECT_TRUE(ParseManagedTypeName("Ship", name));
    EXPECT_EQ(name, (ManagedTypeName{"Game.Code", "Game.Units", "Ship"}));
    // Nothing, a blank and plain numbers are refused.
    for (const char* text : {"", "0", "1234", " "})
        EXPECT_FALSE(ParseManagedTypeName(text, name)) << text;
    // Digits after a leading zero are taken as a name, unlike 1234.
    EXPECT_TRUE(ParseManagedTypeName("012", name));
}
