/*
 * Feeds lists of startup methods through data files and checks which are called, when and in what
 * order. Fake function pointers take the place of the scripting runtime: looking up a class
 * creates a ScriptClass, and invoking a method appends its class name to s_Called. The test writes
 * the JSON files, has them read, then fires callbacks or executes one load type directly, and
 * takes s_Called after each step. The files must be read first, since the calls come from them.
 */
#include "Runtime/Player/RuntimeInitializeOnLoadManager.h"

#include "GameData/DataFolder.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Files/LocalFileSystem.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/TrenoxFunctions.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Player/RuntimeInitializeOnLoadManagerInitializer.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TemporaryFolder.h"

#include <gmock/gmock.h>

#include <deque>

namespace
{
std::string s_Called;

/// Every class there is has three methods, of which "Run" comes second.
struct ScriptClass
{
    struct Method
    {
        const ScriptClass* owner;
        const char* name;
        uint32_t parameterCount;
    };
    std::string name;
    // Just the last one fits: a lookup by name alone would pick the Run with a parameter, and the
    // fake invoke would report it.
    Method methods[3] = {{this, "Other", 0}, {this, "Run", 1}, {this, "Run", 0}};
};
// Classes and methods are handed out as raw addresses, and methods point back at their owner. A
// deque leaves its elements in place when it grows at the end; a vector could move them.
std::deque<ScriptClass> s_Classes;

const ScriptClass::Method& MethodOf(const TrenoxMethod* method)
{
    return *reinterpret_cast<const ScriptClass::Method*>(method);
}

/// For the tests that follow: they have a real runtime.
struct SavedScriptingRuntime
{
// Makes a member of the same name as each function pointer and keeps the global's present value in
// it. RESTORE writes it back on destruction.
#define SAVE(result, name, parameters) result(*name) parameters = ::name;
#define RESTORE(result, name, parameters) ::name = name;
    TRENOX_API(SAVE)
    ~SavedScriptingRuntime()
    {
        TRENOX_API(RESTORE)
    }
#undef SAVE
#undef RESTORE
};

void InstallScriptingRuntime()
{
    trenox_get_corlib = [] { return reinterpret_cast<TrenoxImage*>(1); };
    trenox_class_from_name = [](const TrenoxImage*, const char* nameSpace, const char* name)
    {
        if (std::string(name) == "Missing")
            return static_cast<TrenoxClass*>(nullptr);
        // The namespace is put before the name without a separator, so "2." and "Ab" give "2.Ab".
        // A second lookup of a name makes a second class.
        return reinterpret_cast<TrenoxClass*>(&s_Classes.emplace_back(std::string(nameSpace) + name));
    };
    trenox_class_get_parent = [](TrenoxClass*) { return static_cast<TrenoxClass*>(nullptr); };
    trenox_class_get_methods = [](TrenoxClass* scriptClass, void** iterator)
    {
        // The caller's iterator, which must begin as null, serves as the index itself: 0, 1 and 2
        // give methods, 3 gives null and ends the walk.
        size_t& index = reinterpret_cast<size_t&>(*iterator);
        const ScriptClass& owner = *reinterpret_cast<ScriptClass*>(scriptClass);
        return reinterpret_cast<const TrenoxMethod*>(index < 3 ? &owner.methods[index++] : nullptr);
    };
    trenox_method_get_name = [](const TrenoxMethod* method) { return MethodOf(method).name; };
    trenox_method_get_param_count = [](const TrenoxMethod* method) { return MethodOf(method).parameterCount; };
    trenox_method_is_generic = trenox_method_is_inflated =
        trenox_method_is_instance = [](const TrenoxMethod*) { return false; };
    trenox_runtime_invoke = [](const TrenoxMethod* method, void*, void**, TrenoxObject**)
    {
        EXPECT_EQ(MethodOf(method).parameterCount, 0u);
        s_Called += MethodOf(method).owner->name + " ";
        return static_cast<TrenoxObject*>(nullptr);
    };
}

std::string TakeCalled()
{
    return std::exchange(s_Called, std::string());
}
} // namespace

TEST(RuntimeInitializeOnLoadManager, CallsWhatTheBuildLists)
{
    ObjectSystem objects;
    VirtualFileSystem fileSystem(NewWithLabel<LocalFileSystem>(kMemFile));
    SetFileSystem(&fileSystem);
    TemporaryFolder folder;
    fileSystem.SetCurrentDirectory(folder.GetPath());
    // Must come before the fakes are installed, or they would be what is saved and restored.
    const SavedScriptingRuntime runtime;
    InstallScriptingRuntime();
    SetManagerPtrInContext(kMonoManager, MakeObject<MonoManager>());

    RuntimeInitializeOnLoadManagerInitializer::ReadDataFiles(); // there are none

    GameData::DataFolder data;
    data.assemblies = {{"Game.dll"}, {"Engine.dll", 2}};
    constexpr int kAfter = 0, kBeforeAwake = 1;
    const auto add = [&](const char* nameSpace, const char* name, int type, bool isEngineClass = false,
                         const char* assembly = "mscorlib") {
        data.initializeOnLoadCalls.push_back({assembly, nameSpace, name, "Run", type, isEngineClass});
    };
    add("", "A", kAfter, false, "mscorlib.dll");
    add("2.", "Ab", kAfter);
    add("1.", "Ab", kAfter);
    add("", "A", kAfter);
    add("", "Missing", kAfter);
    add("", "B", kAfter, true);
    for (int type = kBeforeAwake; type <= 4; ++type)
        add("", ("Type" + std::to_string(type)).c_str(), type);
    const std::map<std::string, std::string> files = data.Files();
    for (const char* name : {"RuntimeInitializeOnLoads.json", "ScriptingAssemblies.json"})
        folder.Write(name, files.at(name));
    RuntimeInitializeOnLoadManagerInitializer::ReadDataFiles();
    EXPECT_EQ(GetAssemblyCount(), 2);
    EXPECT_EQ(GetAssemblyType(1), 2);

    RuntimeInitializeOnLoadManager::ExecuteInitializeOnLoad(kInitializeAfterFirstScene);
    // The engine class B goes first although it was added after them; the others keep the order of
    // the list. Missing is passed over, and A runs twice because it is listed twice, once with and
    // once without the .dll ending.
    EXPECT_EQ(TakeCalled(), "B A 2.Ab 1.Ab A ");

    RuntimeInitializeOnLoadManager::InitializeClass();
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.engineGraphicsInitialized.Invoke();
    EXPECT_EQ(TakeCalled(), "Type4 Type2 ");
    callbacks.firstSceneStarting.Invoke();
    EXPECT_EQ(TakeCalled(), "Type3 ");
    AwakeFromLoadQueue queue;
    Transform& transform = *MakeObject<Transform>();
    queue.Add(transform);
    // The same transform serves all four rounds, so the two modes that expect no hierarchy come
    // before those that expect one.
    for (const auto& [mode, called] :
         {std::pair(kLoadSceneSingle, ""), std::pair(kLoadSceneAdditive, ""), std::pair(kLoadSceneFirst, "Type1 "),
          std::pair(kLoadSceneRestart, "Type4 Type2 Type3 Type1 ")})
    {
        callbacks.sceneAwake.Invoke(1, queue, mode, 0);
        EXPECT_EQ(TakeCalled(), called) << mode;
        EXPECT_EQ(transform.HasHierarchy(), *called != '\0') << mode;
    }
    RuntimeInitializeOnLoadManager::CleanupClass();
    callbacks.firstSceneStarting.Invoke();
    EXPECT_EQ(TakeCalled(), "");

    // Files without a list change nothing.
    for (const char* text : {"[{\"className\": \"A\"}]", "{\"root\": null}", "{\"root\": [", ""})
    {
        folder.Write("RuntimeInitializeOnLoads.json", text);
        RuntimeInitializeOnLoadManagerInitializer::ReadDataFiles();
    }
    // The list read earlier is still in use after the four unusable files.
    RuntimeInitializeOnLoadManager::ExecuteInitializeOnLoad(kInitializeBeforeAwake);
    EXPECT_EQ(TakeCalled(), "Type1 ");

    folder.Write("RuntimeInitializeOnLoads.json", "{}");
    folder.Write("ScriptingAssemblies.json", "{\"names\": [\"Game.dll\"");
    testing::internal::CaptureStdout();
    RuntimeInitializeOnLoadManagerInitializer::ReadDataFiles();
    // The text breaks off after 21 bytes: 11 up to the bracket and 10 for the quoted name.
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::HasSubstr("'ScriptingAssemblies.json' is damaged at byte 21"));
    SetFileSystem(nullptr);
}
