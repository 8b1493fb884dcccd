/*
 * Checks how raw stack traces are shortened into readable text, and how a script exception arrives
 * at the log listeners. The first test runs pairs of raw and expected text through one function.
 * The second replaces the runtime's native stack trace function with one that gives known frames,
 * listens to the log, and puts both back at the end.
 */
#include "Runtime/Mono/ScriptingStackTrace.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Tests/Support/LoadingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <string>
#include <utility>

namespace
{
struct ScriptingStackTraceTest : testing::Test, LoadingSystem
{
};
struct ScriptingExceptionTest : testing::Test, ScriptingSystem
{
};
} // namespace

TEST_F(ScriptingStackTraceTest, IsShortenedForReaders)
{
    // Paths below this folder are shortened to relative ones, such as Scripts/Door.cs.
    const core::string project = core::string(folder.GetPath());
    // Every line that is kept ends in a newline, even if the raw text had none. A leading "at",
    // the offset in brackets and an unknown file name are dropped, and "in path:7" becomes "(at
    // path:7)". In the last case everything from RenderGameViewCameras on is cut, so Game:Run is
    // missing.
    const std::pair<core::string, core::string> cases[] = {
        {"", ""},
        {" in ", "in\n"},
        {"  at Game.Door.Open () [0x0001a] in " + project + "/Scripts/Door.cs:7 \r\n",
         "Game.Door.Open () (at Scripts/Door.cs:7)\n"},
        {"Game.Door:Open ()  in <filename unknown>:0", "Game.Door:Open ()\n"},

        // Of the engine's own frames the outermost one stays, without its place.
        {"QuarnEngine.Debug:Log (object) (at Debug.cs:3)\nQuarnEngine.Door:Open () (at Door.cs:5)\nGame:Run () (at "
         "G.cs:1)",
         "QuarnEngine.Door:Open ()\nGame:Run () (at G.cs:1)\n"},
        {"System.Threading.Thread:Start () (at Thread.cs:5)\n", "System.Threading.Thread:Start ()\n"},
        {"System.Threading.Thread:Start () (at Thread.cs:5)", "System.Threading.Thread:Start () (at Thread.cs:5)\n"},

        {"Game:Run ()\n\nin (unmanaged) main\n(wrapper managed-to-native) Game:Call ()\n"
         "at <0x00000> <unknown method>\n[Door.cpp line 7]",
         "Game:Run ()\n"},
        {"Game:Draw ()\nQuarnEditor.EditorGUIUtility:RenderGameViewCameras ()\nGame:Run ()", "Game:Draw ()\n"},
    };
    for (const auto& [raw, expected] : cases)
        EXPECT_EQ(PostprocessStacktrace(raw), expected);
}

TEST_F(ScriptingExceptionTest, ReachesTheLogWithItsNativeFrames)
{
    // Gives two frames, 11 and 12, and the image name "U". The buffers are made with trenox_alloc
    // because they are handed over to the caller.
    const auto tellFrames = [](const TrenoxObject*, uintptr_t** addresses, int* count, char** imageUUID, char**)
    {
        *addresses = static_cast<uintptr_t*>(trenox_alloc(2 * sizeof(uintptr_t)));
        (*addresses)[0] = 11;
        (*addresses)[1] = 12;
        *count = 2;
        *imageUUID = static_cast<char*>(trenox_alloc(2));
        (*imageUUID)[0] = 'U';
        (*imageUUID)[1] = 0;
    };
    // Gets the target string as its user pointer and overwrites it, so the text shows the latest
    // exception entry. The frames travel as an address in extraValue2, with their count in
    // extraValue3.
    const auto describe = [](void* text, const LogEntry& entry, LogType type, bool)
    {
        if (type != kLogTypeException)
            return;
        const auto* frames = reinterpret_cast<const uintptr_t*>(entry.extraValue2);
        std::string& all = *static_cast<std::string*>(text);
        all = std::string(entry.exceptionClassName) + "|" + entry.message + "|" + entry.extraText1 + entry.extraText2;
        for (uint32_t i = 0; i < entry.extraValue3; ++i)
            all += " " + std::to_string(frames[i]);
    };
    std::string logged;
    auto& listeners = GlobalCallbacks::Get().logEntrySubmitted;
    listeners.Register(describe, &logged);
    auto* const original = std::exchange(trenox_native_stack_trace, tellFrames);
    // The prefix goes in front of the class name within the message, while the class name is also
    // passed on its own.
    LogScriptingException(CreateArgumentException("%d keys", 2), 0, "Door: ");
    EXPECT_EQ(logged, "ArgumentException|Door: ArgumentException: 2 keys|U 11 12");
    // Without an exception an entry is still logged, with the prefix as its message and no class
    // or frames.
    LogScriptingException(nullptr, 0, "Door: ");
    EXPECT_EQ(logged, "|Door: |");
    // Both are global and would outlast the test; the listener also points to the local string.
    trenox_native_stack_trace = original;
    listeners.Unregister(describe, &logged);
}
