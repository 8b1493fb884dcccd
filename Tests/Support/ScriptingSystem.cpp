#include "Tests/Support/ScriptingSystem.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "TestFolders.h"
#include "Tests/Support/CapturedLog.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <string>

TestScripts::TestScripts()
{
    // The runtime cannot be started twice. Its end runs the finalizers, which let go of native values.
    static const bool s_IsRunning = LoadTrenoxAPI(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib") &&
                                    InitializeScriptingRuntime("", "", 0, nullptr) &&
                                    atexit(&CleanupScriptingRuntime) == 0;
    EXPECT_TRUE(s_IsRunning);

    constexpr int32_t kOfEngine = 2, kOfGame = 16;
    dynamic_array<core::string> names = {"QuarnEngine.dll"};
    for (const char* module : {"Core",
                               "AssetBundle",
                               "GameCenter",
                               "InputLegacy",
                               "Physics",
                               "Physics2D",
                               "SpriteMask",
                               "Audio",
                               "Grid",
                               "Tilemap",
                               "Animation",
                               "Director",
                               "Input",
                               "Vehicles",
                               "Video",
                               "Cloth",
                               "SpriteShape",
                               "Streaming",
                               "Terrain",
                               "TerrainPhysics",
                               "ParticleSystem",
                               "TextRendering",
                               "TextCoreFontEngine",
                               "IMGUI",
                               "AI",
                               "UI",
                               "UIElements",
                               "QuarnWebRequest",
                               "QuarnAnalytics",
                               "VFX",
                               "Subsystems",
                               "XR",
                               "VirtualTexturing"})
        names.push_back(core::Format("QuarnEngine.%sModule.dll", module));
    dynamic_array<int32_t> types;
    types.resize(names.size(), kOfEngine);
    names.push_back("Game.dll");
    types.push_back(kOfGame);
    SetScriptingAssemblies(names, types);
    MakeObject<MonoManager>()->AwakeFromLoad(kAwakeFromFile);
}

ScriptingClassPtr TestScripts::FindGameClass(const char* name)
{
    const std::string path = name;
    const size_t point = path.rfind('.');
    return FindScriptingClassOrError("Game.dll", path.substr(0, point).c_str(), path.substr(point + 1).c_str());
}

ScriptingObjectPtr TestScripts::RunScript(const char* className, const char* method)
{
    ScriptingInvocation invocation(FindGameClass(className), method);
    invocation.logExceptions = false;
    ScriptingExceptionPtr exception = nullptr;
    const ScriptingObjectPtr result = invocation.InvokeChecked(&exception);
    if (exception)
    {
        CapturedLog log;
        LogScriptingException(exception, 0);
        ADD_FAILURE() << log.GetText();
    }
    return result;
}
