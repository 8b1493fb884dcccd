/*
 * Tests the service through which scripts ask for code compiled in advance and for memory shared
 * by key. CheckCompiledFunctions gets the signature of a delegate's method, requests its compiled
 * form and calls that by pointer. CheckSharedMemory covers the rules for size and alignment, then
 * the text commands that the same service answers. The two share no state.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

// Scripts that look for code that was compiled ahead of time.

using namespace QuarnEngine;

namespace
{
#define COMPILER "Quarn.Krall.LowLevel.KrallCompilerService::"

struct TwiceFunction : System::Delegate
{
    // The unused vector puts a type from a second assembly into the signature.
    int32_t Invoke(int32_t number, const Vector3& ignored) { return number + number; }
};
const auto s_TwiceFunction =
    Class<TwiceFunction, System::Delegate>("Game.TwiceFunction").Method("Invoke", &TwiceFunction::Invoke);

void CheckCompiledFunctions()
{
    static InternalCall<int32_t(System::Object*, String*)> s_Compile(COMPILER "CompileAsyncDelegateMethod");
    // Takes the number of a request and returns a pointer to a function from int32_t to int32_t,
    // or null.
    static InternalCall<int32_t (*(int32_t))(int32_t)> s_GetFunction(COMPILER "GetAsyncCompiledAsyncDelegateMethod");
    static InternalCall<String*(System::Object*)> s_GetSignature(COMPILER "GetMethodSignature");

    auto* twice = New<TwiceFunction>();
    const std::string signature = s_GetSignature(twice->GetMethod())->Utf8();
    const std::string suffix = ", Version=0.0.0.0, Culture=neutral, PublicKeyToken=null";
    // The form is type, assembly, "::", method, then the parameters with their assemblies, parted
    // by "|".
    Expect(signature == "Game.TwiceFunction, Game" + suffix + "::Invoke(System.Int32, mscorlib" + suffix +
                            "|QuarnEngine.Vector3, QuarnEngine.CoreModule" + suffix + ")");
    Expect(s_GetSignature(nullptr)->Length() == 0);

    const int32_t request = s_Compile(twice, nullptr);
    Expect(s_GetFunction(request) && s_GetFunction(request)(21) == 42);
    // Something that isn't a delegate still uses up a request number; the failure shows only when
    // its function is asked for, as null. A number not given out yet gives null too.
    Expect(s_Compile(String::New("no delegate"), nullptr) == request + 1);
    Expect(s_GetFunction(request + 1) == nullptr && s_GetFunction(request + 2) == nullptr);
}

void CheckSharedMemory()
{
    static InternalCall<char*(const uint64_t*, uint32_t, uint32_t)> s_GetMemory(COMPILER "GetOrCreateSharedMemory");
    const uint64_t key[] = {1, 2}, otherKey[] = {1, 3};
    char* memory = s_GetMemory(key, 1000, 0);
    Expect(memory[0] == 0 && memory[999] == 0);
    // The same key and size lead to the same block; a greater size or an alignment of 8 gives null
    // instead of a new one.
    Expect(s_GetMemory(key, 1000, 4) == memory);
    Expect(!s_GetMemory(key, 1001, 4) && !s_GetMemory(key, 1000, 8));
    // An empty size and an alignment of 3, not a power of two, are refused. Neither attempt claims
    // the key, so the next call can still create its block.
    Expect(!s_GetMemory(otherKey, 0, 4) && !s_GetMemory(otherKey, 8, 3));
    Expect(uintptr_t(s_GetMemory(otherKey, 8, 256)) % 256 == 0);

    static InternalCall<String*(System::Object*, String*)> s_Ask(COMPILER "GetDisassembly");
    Expect(s_Ask(nullptr, String::New("$is_native_api_available LoadKrallLibrary"))->Utf8() == "True");
    Expect(s_Ask(nullptr, String::New("$is_native_api_available LoadKrallLibrary2"))->Length() == 0);
    Expect(s_Ask(nullptr, String::New("$request_set_protocol_version_editor 7"))->Utf8() == "0");
}

const auto s_CompilerCalls = Class<void, System::Object>("Game.CompilerCalls")
                                 .StaticMethod("CheckCompiledFunctions", &CheckCompiledFunctions)
                                 .StaticMethod("CheckSharedMemory", &CheckSharedMemory);
} // namespace
