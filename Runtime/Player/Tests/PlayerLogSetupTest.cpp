/*
 * Runs the log setup against a home and a data folder made for the test and checks the files it
 * leaves. The path checks stay in the test process and rewrite app.info between calls. The other
 * tests learn what a child process did by its exit code and by reading the files afterwards, so
 * the files on disk carry the state from one child to the next.
 */
#include "Runtime/Player/PlayerLogSetup.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogFile.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <unistd.h>

using core::string;
using core::string_ref;

namespace
{
// A home and a data folder of its own. What opens a log does so in a child process, since that redirects its output.
class PlayerLogSetupTest : public testing::Test, protected TemporaryFileSystem
{
protected:
    PlayerLogSetupTest()
    {
        setenv("HOME", m_Folder.c_str(), 1);
        CreateDirectory("Data");
        WriteText("Data/boot.config", "");
    }

    static void WriteText(string_ref path, string_ref text) { WriteBytesToFile(text.data(), text.size(), path); }
    static string ReadText(string_ref path)
    {
        string text;
        ReadTextFile(text, path);
        return text;
    }

    /// Sets the log up and writes a line, in the test's folder and with these arguments.
    template <class... Arguments>
    [[noreturn]] void RunPlayer(Arguments... arguments)
    {
        const char* list[] = {"player", arguments...};
        InitCommandLineFlags(std::size(list), list);
        // A relative name such as logs/run.txt has to land in the test's folder. The code 1
        // differs from the 0 and 127 that the tests expect, so a failure here shows.
        if (chdir(m_Folder.c_str()) != 0)
            exit(1);
        SetupPlayerLogFile();
        PrintfConsole("logged\n");
        exit(0);
    }
};

using PlayerLogSetupDeathTest = PlayerLogSetupTest;
} // namespace

TEST_F(PlayerLogSetupTest, NamesTheFolderAfterTheGame)
{
    EXPECT_EQ(GetPlayerLogPath(), m_Folder + "/Library/Logs/Unknown Vendor/Unknown Quarn Application/Player.log");
    // The first two lines that aren't empty name the vendor and the game. Unfit characters turn
    // into underscores. A device name such as con counts as no name, while console is kept.
    const std::pair<const char*, const char*> cases[] = {
        {"Acme:Corp\n .Game.\nmore", "Acme_Corp/_Game_"},
        {"\n\nAcme\r\n Game. ", "Acme\r/Game._"},
        {"con\nCOM1.txt", "Unknown Vendor/Unknown Quarn Application"},
        {"console", "console/Unknown Quarn Application"},
    };
    for (const auto& [info, folders] : cases)
    {
        WriteText("Data/app.info", info);
        EXPECT_EQ(GetPreviousPlayerLogPath(), m_Folder + "/Library/Logs/" + folders + "/Player-prev.log");
    }
}

TEST_F(PlayerLogSetupDeathTest, KeepsThePreviousLog)
{
    CreateDirectoryRecursive(m_Folder + "/Library/Logs/Unknown Vendor/Unknown Quarn Application");
    WriteText(GetPlayerLogPath(), "old");
    EXPECT_EXIT(RunPlayer(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(ReadText(GetPlayerLogPath()), "logged\n");
    EXPECT_EQ(ReadText(GetPreviousPlayerLogPath()), "old");
    // Had this run moved the log aside, the previous one would now read "logged" instead of "old".
    EXPECT_EXIT(RunPlayer("-nolog"), testing::ExitedWithCode(0), "");
    EXPECT_EQ(ReadText(GetPreviousPlayerLogPath()), "old");
}

TEST_F(PlayerLogSetupDeathTest, OpensTheNamedLog)
{
    // The named file is opened despite -nolog, and the backslash separates folders: the next run
    // adds to the same logs/run.txt.
    EXPECT_EXIT(RunPlayer("-nolog", "-logfile", "logs\\run.txt"), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(RunPlayer("-appendlog", "-logfile", "logs/run.txt"), testing::ExitedWithCode(0), "");
    EXPECT_EQ(ReadText("logs/run.txt"), "logged\nlogged\n");
    EXPECT_EXIT(RunPlayer("-logfile", "-"), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(RunPlayer("-logfile"), testing::ExitedWithCode(0), "");
    EXPECT_FALSE(IsFileCreated(GetPlayerLogPath()));

    // run.txt is a file, so nothing can be opened below it and the child ends with 127.
    EXPECT_EXIT(RunPlayer("-logfile", "logs/run.txt/x"), testing::ExitedWithCode(127), "");
    EXPECT_EXIT(RunPlayer("-cleanedLogFile"), testing::ExitedWithCode(127), "");
}
