/*
 * Times calls between native code and scripts, in both directions, with Google Benchmark. The
 * engine's benchmarks each set up a Scripts object before their loop, so that starting the runtime
 * is not timed. Calls into scripts are timed one a round; calls out of them are timed in bulk, by
 * one script method that is given kCallCount, with rounds times kCallCount as the items. RunLua
 * builds a loop of the same length in a Lua state of its own, so its items can be set beside those
 * of UsePropertyFromScript and GetHitsFromScript.
 */
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Mono/TextAsset.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"

#include <benchmark/benchmark.h>
#include <lua.hpp>

// What the engine adds when it calls a script method, and what the way from its objects to the scripts' costs. What
// scripts pay for a call of the engine, beside Lua and C functions that check their arguments.

namespace
{
// Bases are built before members, so the scripting system stands before the class is looked up.
// `counter` must stay above `add`, whose initialiser uses it: members are initialised in the order
// of their declaration.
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
        // Built anew each round, so its cost is part of the result. The method was found
        // beforehand and is passed in, which keeps the search by name out of the loop.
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
// Wall time decides, as the CPU time measured by default is that of the main thread and would
// leave out work on other threads.
BENCHMARK(GetWrappers)->Arg(100)->Arg(100'000)->ArgName("objects")->UseRealTime();

constexpr int32_t kCallCount = 1000; // in one script method
constexpr int32_t kHitCount = 1000;

/// Reads and sets it.
void UsePropertyFromScript(benchmark::State& state)
{
    Scripts scripts;
    const ScriptingObjectPtr object = GetOrCreateScriptingWrapper(MakeObject<TextAsset>());
    for (auto _ : state)
    {
        ScriptingInvocation invocation(Scripts::FindGameClass("Game.ManyCalls"), "UseProperty");
        invocation.AddObject(object);
        invocation.AddInt(kCallCount);
        invocation.Invoke();
    }
    state.SetItemsProcessed(state.iterations() * kCallCount);
}
BENCHMARK(UsePropertyFromScript);

void GetHitsFromScript(benchmark::State& state)
{
    static const std::vector<Vector3f> s_Hits(kHitCount, Vector3f(1, 2, 3));
    // The library may call this function several times to find the number of rounds, but a static
    // is initialised once. The comma drops the result of the binding and leaves true. `s_Hits` is
    // static as well, because the bound function outlives this call and reads it without a
    // capture.
    static const bool s_IsBound =
        (BindInternalCall("Game.Engine::FindManyHits",
                          [](ListResults<Vector3f, "results"> results) { return results.Fill(std::span(s_Hits)); }),
         true);
    benchmark::DoNotOptimize(s_IsBound);
    Scripts scripts;
    for (auto _ : state)
    {
        ScriptingInvocation invocation(Scripts::FindGameClass("Game.ManyCalls"), "GetHits");
        invocation.AddInt(kCallCount);
        invocation.Invoke();
    }
    state.SetItemsProcessed(state.iterations() * kCallCount);
}
BENCHMARK(GetHitsFromScript);

/// Runs a loop whose body uses `object`, with flags, and `hits`, a table.
void RunLua(benchmark::State& state, const char* body)
{
    struct ObjectInLua
    {
        lua_Integer flags = 0;
        static ObjectInLua& Check(lua_State* lua)
        {
            // Raises a Lua error unless argument 1 is a userdata with the metatable "Object", so
            // the cast is reached with the right type only.
            return *static_cast<ObjectInLua*>(luaL_checkudata(lua, 1, "Object"));
        }
        static int GetFlags(lua_State* lua) { return lua_pushinteger(lua, Check(lua).flags), 1; }
        static int SetFlags(lua_State* lua) { return Check(lua).flags = luaL_checkinteger(lua, 2), 0; }
        static int FindHits(lua_State* lua)
        {
            luaL_checktype(lua, 1, LUA_TTABLE);
            for (int i = 1; i <= kHitCount; ++i)
            {
                // Pushes hits[i]. Each number then lies above it, which is why the table is at -2,
                // and lua_setfield pops the number again. The lua_pop below removes the table, so
                // the stack does not grow over the 1000 rounds.
                lua_rawgeti(lua, 1, i);
                for (const char* field : {"x", "y", "z"})
                {
                    lua_pushnumber(lua, 1);
                    lua_setfield(lua, -2, field);
                }
                lua_pop(lua, 1);
            }
            return 0;
        }
    };
    lua_State* lua = luaL_newstate();
    luaL_openlibs(lua);
    const luaL_Reg methods[] = {
        {"GetFlags", &ObjectInLua::GetFlags}, {"SetFlags", &ObjectInLua::SetFlags}, {nullptr, nullptr}};
    new (lua_newuserdatauv(lua, sizeof(ObjectInLua), 0)) ObjectInLua;
    luaL_newmetatable(lua, "Object");
    luaL_newlib(lua, methods);
    lua_setfield(lua, -2, "__index");
    lua_setmetatable(lua, -2);
    lua_setglobal(lua, "object");
    lua_register(lua, "FindHits", &ObjectInLua::FindHits);

    // The chunk fills `hits` once and returns a function that holds the loop. Both names are
    // locals of the chunk, so the loop reaches them as upvalues and not through the table of
    // globals.
    const std::string script = "local object, hits = object, {} for i = 1, " + std::to_string(kHitCount) +
                               " do hits[i] = {x = 0, y = 0, z = 0} end return function() for i = 1, " +
                               std::to_string(kCallCount) + " do " + body + " end end";
    if (luaL_dostring(lua, script.c_str()) != LUA_OK)
        state.SkipWithError(lua_tostring(lua, -1));
    for (auto _ : state)
    {
        // lua_call takes the function off the stack, so a copy is called and the original stays on
        // top for the next round.
        lua_pushvalue(lua, -1);
        lua_call(lua, 0, 0);
    }
    state.SetItemsProcessed(state.iterations() * kCallCount);
    lua_close(lua);
}
// In Lua `~ 1` is an exclusive or: the flags go from 0 to 1 and back, so each call stores a
// changed value.
BENCHMARK_CAPTURE(RunLua, UseProperty, "object:SetFlags(object:GetFlags() ~ 1)");
BENCHMARK_CAPTURE(RunLua, GetHits, "FindHits(hits)");
} // namespace
