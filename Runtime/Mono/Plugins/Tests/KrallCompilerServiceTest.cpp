/*
 * Tests how compiled libraries are loaded from a bundle, and how their code looks up functions by
 * name. The fixture points the executable path at a test bundle and installs a local file system
 * for the length of a test. A library that is initialized calls Test.Compiler::Note with its name,
 * which adds to a shared string, so a test can check what was loaded and in which order.
 */
#include "Runtime/Mono/KrallCompilerService.h"

#include "Host/Paths.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/MacLocalFileSystem.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Mono/Scripting.h"
#include "TestFolders.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

using namespace KrallCompilerService;

namespace
{
// Global because the function that fills it is a plain function pointer and can't capture the
// fixture.
std::string s_Loaded;

/// Runs from a bundle with compiled code in "lib_krall_0_0", "lib_krall_0_1", "lib_krall_1_0" and "lib_krall_3_0".
struct KrallCompilerServiceTest : testing::Test, ScriptingSystem
{
    KrallCompilerServiceTest()
    {
        s_Loaded.clear();
        scripting_add_internal_call(
            "Test.Compiler::Note", +[](const char* library) { s_Loaded.append(library).append(" "); });
        Host::OverrideExecutablePath(TEST_BUILD_FOLDER "/PluginTest.app/Contents/MacOS/Test");
        SetFileSystem(&bundleFiles);
    }
    ~KrallCompilerServiceTest()
    {
        // The old file system has to be back before bundleFiles, a member, is destroyed after this
        // body.
        SetFileSystem(loadedFiles);
        Host::OverrideExecutablePath("");
    }

    // Initialized before the constructor's body runs, so it holds the file system from before the
    // switch.
    VirtualFileSystem* loadedFiles = GetFileSystem();
    VirtualFileSystem bundleFiles{NewWithLabel<MacLocalFileSystem>(kMemFile)};
};
} // namespace

TEST_F(KrallCompilerServiceTest, ScriptsFindCompiledFunctions)
{
    CapturedLog log;
    RunScript("Game.CompilerCalls", "CheckCompiledFunctions");
    EXPECT_EQ(log.GetText(), "The passed object to KrallCompilerService::CompileAsync is not a delegate\n");
    EXPECT_EQ(s_Loaded, "lib_krall_0_0 lib_krall_0_1 lib_krall_1_0 ");

    const std::string plugins = TEST_BUILD_FOLDER "/PluginTest.app/Contents/PlugIns/";
    // The second round asks for a library that is already loaded, which has to succeed as well.
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(LoadKrallLibrary((plugins + "lib_krall_3_0.dylib").c_str()));
    EXPECT_FALSE(LoadKrallLibrary((plugins + "libDiary.dylib").c_str())) << "it is no compiled code";
    EXPECT_FALSE(LoadKrallLibrary(nullptr));
}

TEST_F(KrallCompilerServiceTest, CompiledCodeSharesMemory)
{
    RunScript("Game.CompilerCalls", "CheckSharedMemory");
}

TEST_F(KrallCompilerServiceTest, CompiledCodeFindsFunctions)
{
    CapturedLog log;
    EXPECT_TRUE(KrallResolveSymbol("Test.Compiler::Note"));
    // A writable buffer, so that it can turn into "Best.Compiler::Forget" after the registration;
    // the old name must still be found.
    char name[] = "Test.Compiler::Forget";
    scripting_add_internal_call(name, +[] {});
    name[0] = 'B'; // names may be temporary
    EXPECT_TRUE(KrallResolveSymbol("Test.Compiler::Forget"));
    SetCurrentExecutionMode(5);
    EXPECT_EQ(reinterpret_cast<uint32_t (*)()>(KrallResolveSymbol("krall_get_dispatch_info"))(), 5u);
    SetCurrentExecutionMode(0);
    // The plug-in's name stands before the bar and the function's after it. The text shows that
    // the lookup also loaded and set up the plug-in.
    const auto readDiary = reinterpret_cast<const char* (*)()>(KrallResolveSymbol("#dllimport:Diary|ReadDiary"));
    EXPECT_STREQ(readDiary(), "load with graphics\nshaders 4\n");
    EXPECT_EQ(log.TakeText(), "");

    // Without a bar the whole rest is the plug-in's name and the function's name is empty, hence
    // the empty quotes in the third message.
    for (const char* name :
         {"Test.Compiler::Nothing", "#dllimport:Diary|Burn", "#dllimport:Diary", "#dllimport:Nobody|Do"})
        EXPECT_FALSE(KrallResolveSymbol(name));
    EXPECT_EQ(log.GetText(), "Unable to find internal function `Test.Compiler::Nothing`\n"
                             "Unable to load function `Burn` from plugin `Diary`\n"
                             "Unable to load function `` from plugin `Diary`\n"
                             "Unable to load plugin `Nobody`\n");
}
