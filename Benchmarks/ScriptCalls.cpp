#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Mono/TextAsset.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"

#include <benchmark/benchmark.h>

// What the engine adds when it calls a script method, and what the way from its objects to the scripts' costs.

namespace
{
struct Scripts : JobThreads, ScriptingSystem
{
    ScriptingObjectPtr counter = CreateScriptingObjectConstructed(FindGameClass("Game.Counter"));
    ScriptingMethodPtr add = ScriptingInvocation(counter, "Add").method;
};

void CallScript(benchmark::State& state)
{
    Scripts scripts;
    for (auto _ : state)
    {
        ScriptingInvocation invocation(scripts.counter, scripts.add);
        invocation.AddInt(1);
        benchmark::DoNotOptimize(invocation.InvokeInt());
    }
}
BENCHMARK(CallScript);

void CallScriptThroughBareRuntime(benchmark::State& state)
{
    Scripts scripts;
    for (auto _ : state)
    {
        int32_t step = 1;
        void* arguments[] = {&step};
        ScriptingObjectPtr exception = nullptr;
        benchmark::DoNotOptimize(trenox_runtime_invoke(scripts.add, scripts.counter, arguments, &exception));
    }
}
BENCHMARK(CallScriptThroughBareRuntime);

void GetWrapper(benchmark::State& state)
{
    Scripts scripts;
    TextAsset* object = MakeObject<TextAsset>();
    for (auto _ : state)
        benchmark::DoNotOptimize(GetOrCreateScriptingWrapper(object));
}
BENCHMARK(GetWrapper);

void GetWrappers(benchmark::State& state)
{
    Scripts scripts;
    dynamic_array<int32_t> instanceIDs;
    for (int64_t i = 0; i < state.range(0); ++i)
        instanceIDs.push_back(MakeObject<TextAsset>()->GetInstanceID());
    const ScriptingClassPtr wanted = GetScriptingClassForNativeType(TextAsset::GetClassType());
    for (auto _ : state)
        benchmark::DoNotOptimize(ScriptingWrappersForInstanceIDs(instanceIDs, wanted));
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(GetWrappers)->Arg(100)->Arg(100'000)->ArgName("objects")->UseRealTime();
} // namespace
