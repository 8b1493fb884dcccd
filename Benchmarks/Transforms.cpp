/*
 * Three benchmarks for transforms: reading a world position at the end of a chain of parents,
 * collecting the transforms that moved, and reporting a change that nobody waits for. They start
 * with GameObjects, which brings up job threads and scripting, so it has to outlive the transforms
 * and handles that the loops use.
 */
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace
{
struct GameObjects : JobThreads, ScriptingSystem
{
    static Transform& Add(Transform* parent = nullptr)
    {
        Transform& transform = *CreateActiveGameObjectWithComponents("", {"Transform"})->GetTransform();
        if (parent)
            transform.SetParent(parent, Transform::kKeepLocalPose);
        return transform;
    }
};

void GetWorldPosition(benchmark::State& state)
{
    GameObjects gameObjects;
    Transform* transform = &gameObjects.Add();
    // With depth 4, four transforms hang below the root, one under the other, and the pointer ends
    // at the lowest.
    for (int64_t depth = 0; depth < state.range(0); ++depth)
        transform = &gameObjects.Add(transform);
    for (auto _ : state)
        benchmark::DoNotOptimize(transform->GetPosition());
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(GetWorldPosition)->Arg(4)->ArgName("depth");

/// All of 100,000 transforms have moved, in trees of the given size.
void CollectMovedTransforms(benchmark::State& state)
{
    constexpr int64_t kCount = 100'000;
    GameObjects gameObjects;
    std::vector<Transform*> roots;
    // i = 0 makes a root, so roots.back() is valid for the children that follow. An argument of
    // 1,000 gives 100 roots with 999 children each, 10 gives 10,000 roots with 9 each.
    for (int64_t i = 0; i < kCount; ++i)
        if (i % state.range(0) == 0)
            roots.push_back(&gameObjects.Add());
        else
            gameObjects.Add(roots.back());

    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    TransformChangeSystemHandle system =
        dispatch.RegisterSystemForType("Benchmark", Transform::GetClassType(), kInterestGlobalPosition);
    dynamic_array<TransformAccess> moved;
    float x = 0;
    for (auto _ : state)
    {
        state.PauseTiming();
        // A new x makes the roots move in each round. Only they are set, but the children's global
        // positions change with them, so the dispatch has to return the full kCount.
        ++x;
        for (Transform* root : roots)
            root->SetLocalPosition({x, 0, 0});
        state.ResumeTiming();
        if (dispatch.GetChangedTransforms(system, moved) != kCount)
            state.SkipWithError("Some were lost.");
    }
    state.SetItemsProcessed(state.iterations() * kCount);
    dispatch.UnregisterSystem(system);
}
BENCHMARK(CollectMovedTransforms)->Arg(1000)->Arg(10)->ArgName("tree")->Unit(benchmark::kMicrosecond)->UseRealTime();

/// While scripts follow objects of another class.
void ReportUntrackedChange(benchmark::State& state)
{
    GameObjects gameObjects;
    Transform& transform = gameObjects.Add();
    // No class is registered with this system here; it just has to exist while the changes are
    // reported.
    ObjectDispatcher::DispatchSystem* system = ObjectDispatcher::CreateDispatchSystemHandle();
    for (auto _ : state)
        ReportObjectChanged(&transform);
    ObjectDispatcher::DestroyDispatchSystemHandle(system);
}
BENCHMARK(ReportUntrackedChange);
} // namespace
