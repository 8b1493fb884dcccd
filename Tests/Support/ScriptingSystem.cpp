#include "Tests/Support/ScriptingSystem.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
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

    SetScriptingAssemblies({"QuarnEngine.dll",
                            "QuarnEngine.CoreModule.dll",
                            "QuarnEngine.AssetBundleModule.dll",
                            "QuarnEngine.GameCenterModule.dll",
                            "QuarnEngine.InputLegacyModule.dll",
                            "QuarnEngine.PhysicsModule.dll",
                            "QuarnEngine.Physics2DModule.dll",
                            "QuarnEngine.SpriteMaskModule.dll",
                            "QuarnEngine.AudioModule.dll",
                            "QuarnEngine.GridModule.dll",
                            "QuarnEngine.TilemapModule.dll",
                            "QuarnEngine.AnimationModule.dll",
                            "QuarnEngine.DirectorModule.dll",
                            "QuarnEngine.InputModule.dll",
                            "QuarnEngine.VehiclesModule.dll",
                            "QuarnEngine.VideoModule.dll",
                            "QuarnEngine.ClothModule.dll",
                            "QuarnEngine.SpriteShapeModule.dll",
                            "QuarnEngine.StreamingModule.dll",
                            "QuarnEngine.TerrainModule.dll",
                            "QuarnEngine.TerrainPhysicsModule.dll",
                            "QuarnEngine.ParticleSystemModule.dll",
                            "QuarnEngine.TextRenderingModule.dll",
                            "QuarnEngine.IMGUIModule.dll",
                            "QuarnEngine.AIModule.dll",
                            "Game.dll"},
                           {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 16});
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
