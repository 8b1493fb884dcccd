/*
 * Both benchmarks build the same Tree of linked Leaf objects with a GC root at its top, so that
 * all of them can be reached. One calls UnloadUnusedAssets. The other transfers one object after
 * another with SerialSearch as the remapper: Remap gets the links and puts objects not yet reached
 * on a stack, from which the loop takes the next. It only marks objects and unloads none.
 */
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"

#include <benchmark/benchmark.h>
#include <unordered_map>
#include <vector>

// The search for unused assets among a million that are all in use, beside a plain search by one thread.

namespace
{
class Leaf : public NamedObject
{
    DECLARE_NATIVE_CLASS(Leaf, NamedObject, 5402)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    dynamic_array<PPtr<Object>> m_Links;
};
template <class TransferFunction>
void Leaf::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Links, "m_Links");
}
IMPLEMENT_OBJECT_TRANSFER(Leaf)
REGISTER_NATIVE_CLASS(Leaf, "Test")

struct Tree : JobThreads, ScriptingSystem
{
    Tree()
    {
        constexpr size_t kObjectCount = 1'000'000;
        for (size_t i = 0; i < kObjectCount; ++i)
        {
            leaves.push_back(MakeObject<Leaf>());
            // Object i hangs below object (i - 1) / 8, so 1 to 8 are linked from object 0 and 9 to
            // 16 from object 1. The parent's number is smaller, so it exists already.
            if (i > 0)
                leaves[(i - 1) / 8]->m_Links.push_back(leaves.back());
        }
        AddAssetGCRoot(leaves[0]->GetInstanceID());
    }
    ~Tree() { RemoveAssetGCRoot(leaves[0]->GetInstanceID()); }

    std::vector<Leaf*> leaves;
};

void FindUnusedAssets(benchmark::State& state)
{
    Tree tree;
    for (auto _ : state)
        UnloadUnusedAssets();
}
BENCHMARK(FindUnusedAssets)->Unit(benchmark::kMillisecond)->UseRealTime();

struct SerialSearch : InstanceIDRemapper
{
    int32_t Remap(int32_t instanceID, uint32_t) override
    {
        const auto found = isReached.find(instanceID);
        // An object is marked before it is pushed, so it enters the stack once, however many links
        // lead to it. IDs that are not in the map are passed over. The ID is returned unchanged to
        // leave the links as they are.
        if (found != isReached.end() && !found->second)
        {
            found->second = true;
            waiting.push_back(instanceID);
        }
        return instanceID;
    }

    std::unordered_map<int32_t, bool> isReached;
    std::vector<int32_t> waiting;
};

void FindUnusedAssets_Serial(benchmark::State& state)
{
    Tree tree;
    for (auto _ : state)
    {
        SerialSearch search;
        for (const Object* object : FindAllObjects<Object>())
            search.isReached[object->GetInstanceID()] = false;
        // The map has to be filled by now: a root that isn't in it would not be pushed, and the
        // search would end at once.
        search.Remap(tree.leaves[0]->GetInstanceID(), 0);
        PPtrRemapTransfer transfer(0, search, false);
        while (!search.waiting.empty())
        {
            Object* object = Object::FindLoaded(search.waiting.back());
            search.waiting.pop_back();
            object->VirtualTransferRemapPPtrs(transfer);
        }
    }
}
BENCHMARK(FindUnusedAssets_Serial)->Unit(benchmark::kMillisecond)->UseRealTime();
} // namespace
