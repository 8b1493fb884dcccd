/*
 * Tests flags, values and printing of the command line. A fixture sets the arguments for a test
 * and clears them afterwards, so that nothing carries over to the next one.
 */
#include "Runtime/Core/CommandLine.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{
class CommandLineTest : public testing::Test
{
protected:
    template <class... Arguments>
    void Start(Arguments... arguments)
    {
        // The member keeps the array of pointers alive until the destructor has set an empty
        // command line.
        m_Arguments = {"/player", arguments...};
        InitCommandLineFlags(m_Arguments.size(), m_Arguments.begin());
    }
    ~CommandLineTest() override { InitCommandLineFlags(0, nullptr); }

private:
    dynamic_array<const char*> m_Arguments;
};
} // namespace

TEST_F(CommandLineTest, SetsFlags)
{
    Start("--BatchMode");
    EXPECT_TRUE(IsBatchmode());
    EXPECT_FALSE(IsHeadless());
    // Neither a longer name nor a word without a dash sets the flag.
    Start("-batchmodex", "batchmode");
    EXPECT_FALSE(IsBatchmode());
    Start("-batchmode", "-nographics");
    EXPECT_TRUE(IsHeadless());
    Start("-runEditorTests");
    EXPECT_TRUE(IsRunningTests());
    EXPECT_FALSE(IsInteractiveSession());
}

TEST_F(CommandLineTest, FindsValues)
{
    // "-" and "-5" count as values. The list for "a" ends at the empty argument, and the second
    // "-a" is not added to it.
    Start("-logfile", "-", "-nolog", "-offset", "-5", "3", "-x", "-A", "1", "", "2", "-a", "4");
    EXPECT_EQ(GetCommandLineArgumentValue("LogFile"), "-");
    EXPECT_EQ(GetCommandLineArgumentValue("nolog"), "");
    EXPECT_THAT(GetCommandLineArgumentValues("offset"), ElementsAre("-5", "3"));
    EXPECT_THAT(GetCommandLineArgumentValues("a"), ElementsAre("1"));
}

TEST_F(CommandLineTest, HidesThePassword)
{
    // The argument behind the password key is hidden even though it starts with a dash.
    Start("-password", "-secret", "-y");
    testing::internal::CaptureStdout();
    PrintCommandLineArguments();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "/player\n-password\n(hidden)\n-y\n");
}
