#include "Runtime/Mono/ScriptingStackTrace.h"

#include "Tests/Support/LoadingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct ScriptingStackTraceTest : testing::Test, LoadingSystem
{
};
} // namespace

TEST_F(ScriptingStackTraceTest, IsShortenedForReaders)
{
    const core::string project = core::string(folder.GetPath());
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
