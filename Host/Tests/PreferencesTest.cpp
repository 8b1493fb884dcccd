/*
 * Checks that Preferences keeps its values through other processes, damage, crashes and a full
 * disk. An object holds values in memory and Synchronize merges its changes with the file, so most
 * checks open a second object on the same path to see what was really saved. Files beside it with
 * the endings .new, .old and .damaged stand for stages of saving and recovery, and the tests put
 * them there or look for them. The replaced flock and the file size limit make system calls fail
 * on demand. The last test reads bundle descriptions with the same Property type.
 */
#include "Host/Preferences.h"
#include "Host/Bundle.h"
#include "Tests/Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <csignal>
#include <filesystem>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

using Host::Property;

TEST(Preferences, KeepEachValueAsItIs)
{
    TemporaryFolder folder;
    const std::string file = folder / "Library/Preferences/com.example.game.plist";
    // Values at the edges: the limits of the integers, numbers that rounding would change, a
    // control character that XML 1.0 can't hold, zero bytes in data, and a string longer than
    // 65535, whose length needs more than two bytes.
    const Host::PropertyMap values = {
        {"", int64_t(0)},
        {"a", int64_t(-1)},
        {"b", INT64_MIN},
        {"c", INT64_MAX},
        {"d", double(0.1F)},
        {"e", 1e-300},
        {"f", -0.0},
        {"g", ""},
        {"h \xC3\xA9 \xF0\x9F\x98\x80", "<&> \xF0\x9F\x98\x80 \x01\n"},
        {"i", std::vector<uint8_t>{0, 255, 0}},
        {"j", std::string(70000, 'x')},
    };
    {
        Host::Preferences preferences(file);
        for (const auto& [name, value] : values)
            preferences.Set(name, value);
        ASSERT_TRUE(preferences.Synchronize());
    }
    Host::Preferences preferences(file);
    for (const auto& [name, value] : values)
        EXPECT_EQ(preferences.Get(name), value) << name;
    // -0.0 equals 0.0, so the comparison above wouldn't notice a lost sign.
    EXPECT_TRUE(std::signbit(std::get<double>(*preferences.Get("f"))));
    EXPECT_EQ(preferences.GetNames().size(), values.size());
}

TEST(Preferences, ShowDefaultsBelowValues)
{
    TemporaryFolder folder;
    Host::Preferences preferences(folder / "p.plist");
    preferences.RegisterDefaults({{"a", int64_t(1)}, {"b", int64_t(2)}});
    // A second registration replaces the default of b but leaves that of a.
    preferences.RegisterDefaults({{"b", int64_t(3)}});
    preferences.Set("a", "set");
    EXPECT_EQ(preferences.Get("a"), Property("set"));
    EXPECT_EQ(preferences.Get("b"), Property(int64_t(3)));
    EXPECT_EQ(preferences.GetNames(), (std::vector<std::string>{"a", "b"}));
    for (const std::string& name : preferences.GetNames())
        preferences.Remove(name);
    EXPECT_EQ(preferences.Get("a"), Property(int64_t(1)));
    ASSERT_TRUE(preferences.Synchronize());
    // The default is visible only in the object that registered it: it has not been written to the
    // file.
    EXPECT_EQ(Host::Preferences(folder / "p.plist").Get("a"), std::nullopt);
}

TEST(Preferences, OfTwoProcessesAreMerged)
{
    TemporaryFolder folder;
    const std::string file = folder / "p.plist";
    Host::Preferences one(file), two(file);
    one.Set("a", int64_t(1));
    one.Set("b", int64_t(1));
    ASSERT_TRUE(one.Synchronize());
    two.Set("b", int64_t(2));
    ASSERT_TRUE(two.Synchronize());
    // Saving also reads: two gets a from the file, while its own change to b wins over the 1 that
    // one had written. Later one gets b = 2 in the same way, although it once set 1 itself,
    // because only changes since the last save count.
    EXPECT_EQ(two.Get("a"), Property(int64_t(1)));
    one.Remove("a");
    ASSERT_TRUE(one.Synchronize());
    EXPECT_EQ(one.Get("b"), Property(int64_t(2)));
    ASSERT_TRUE(two.Synchronize());
    EXPECT_EQ(two.Get("a"), std::nullopt);
}

// What a crash leaves behind while the new file is being written, and a file that something else has damaged.
TEST(Preferences, SurviveUnfinishedAndDamagedFiles)
{
    TemporaryFolder folder;
    const std::string file = folder / "p.plist";
    Host::Preferences preferences(file);
    preferences.Set("a", int64_t(1));
    ASSERT_TRUE(preferences.Synchronize());

    // A half-written new file must be ignored as long as the real one is whole.
    folder.Write("p.plist.new", "bplist00 half a fi");
    EXPECT_EQ(Host::Preferences(file).Get("a"), Property(int64_t(1)));

    folder.Write("p.plist", "bplist00 half a fi");
    EXPECT_NE(Host::Preferences(file).TakeProblem(), "");
    preferences.Set("b", int64_t(2));
    // The file no longer holds a, but this object still does and writes it again together with b.
    // The broken file is moved aside first.
    ASSERT_TRUE(preferences.Synchronize());
    EXPECT_EQ(Host::Preferences(file).Get("a"), Property(int64_t(1)));
    EXPECT_EQ(Host::Preferences(file).TakeProblem(), "");
    EXPECT_EQ(std::filesystem::file_size(file + ".damaged"), 18u); // what is left of it may still be of use

    // After a power cut the disk may lack the newest file: the one before stands in for it.
    preferences.WaitForDisk();
    // Rebuilds the state after such a power cut: the former file under its second name, and one of
    // nothing but zeros in its place.
    std::filesystem::rename(file, file + ".old");
    folder.Write("p.plist", std::string(100, 0));
    Host::Preferences restarted(file);
    EXPECT_EQ(restarted.Get("a"), Property(int64_t(1)));
    EXPECT_EQ(restarted.TakeProblem(), "");
    restarted.Set("c", int64_t(3));
    ASSERT_TRUE(restarted.Synchronize());
    restarted.WaitForDisk();
    // The former file is given up once the new one is known to be on the disk.
    EXPECT_FALSE(std::filesystem::exists(file + ".old"));
    EXPECT_EQ(Host::Preferences(file).Get("a"), Property(int64_t(1)));

    // Somebody tidies up, or copies files to and fro.
    std::filesystem::remove(file);
    // Nothing was changed since the last save, yet the missing file has to be written again.
    ASSERT_TRUE(restarted.Synchronize());
    EXPECT_EQ(Host::Preferences(file).Get("a"), Property(int64_t(1)));

    std::string zeroInName = Host::EncodePropertyList({{"name", int64_t(1)}});
    // The stored name becomes "n", a zero and "me"; it is then found under the part before the
    // zero.
    zeroInName[zeroInName.find("name") + 1] = 0;
    folder.Write("p.plist", zeroInName);
    EXPECT_EQ(Host::Preferences(file).Get("n"), Property(int64_t(1)));

    // A folder that cannot be made: nothing is lost, the next call may succeed.
    folder.Write("file", "");
    // A plain file stands where the folder should be, so it can't be created.
    Host::Preferences homeless(folder / "file/p.plist");
    homeless.Set("a", int64_t(1));
    EXPECT_FALSE(homeless.Synchronize());
    EXPECT_EQ(homeless.Get("a"), Property(int64_t(1)));

    // What cannot be read may be whole: it stays as it is.
    std::filesystem::create_directory(folder / "q.plist");
    // A directory can be opened but not read as a file. This is an error and not damage, so
    // nothing may be moved aside or overwritten.
    Host::Preferences blocked(folder / "q.plist");
    blocked.Set("a", int64_t(1));
    EXPECT_FALSE(blocked.Synchronize());
    EXPECT_NE(blocked.TakeProblem(), "");
    EXPECT_FALSE(blocked.Synchronize());
    EXPECT_EQ(blocked.TakeProblem(), ""); // told once
    EXPECT_TRUE(std::filesystem::is_directory(folder / "q.plist"));
}

static bool s_HasLocks = true;
/// Stands in for the system's.
int flock(int file, int operation) noexcept
{
    // Goes to the kernel directly, as calling flock here would end up in this function again.
    if (s_HasLocks)
        return int(syscall(SYS_flock, file, operation));
    errno = ENOTSUP;
    return -1;
}

TEST(Preferences, AreSavedOnDrivesWithoutLocks)
{
    TemporaryFolder folder;
    const std::string file = folder / "p.plist";
    Host::Preferences preferences(file);
    preferences.Set("a", int64_t(1));
    s_HasLocks = false;
    EXPECT_TRUE(preferences.Synchronize());
    preferences.WaitForDisk();
    // The switch is shared by the whole program, so it is set back for whatever runs next.
    s_HasLocks = true;
    EXPECT_EQ(Host::Preferences(file).Get("a"), Property(int64_t(1)));
}

TEST(Preferences, LoseNothingThatWasSaved)
{
    TemporaryFolder folder;
    const std::string file = folder / "p.plist";

    // Another process is ended while it saves again and again.
    for (int run = 0; run < 20; ++run)
    {
        int told[2];
        ASSERT_EQ(pipe(told), 0);
        const pid_t player = fork();
        if (player == 0)
        {
            Host::Preferences preferences(file);
            for (int64_t number = 1;; ++number)
            {
                // All names get the same number, so a file mixing two saves would show.
                for (int i = 0; i < 50; ++i)
                    preferences.Set("name " + std::to_string(i), number);
                // The number is told only after its save has succeeded; what the parent reads is
                // therefore a promise that must hold.
                if (!preferences.Synchronize() || write(told[1], &number, sizeof(number)) != sizeof(number))
                    _exit(1);
            }
        }
        // With this end open in the parent, the loop that empties the pipe would never see its
        // end.
        close(told[1]);
        int64_t number = 0, saved = 0;
        // Waits for the first save, so that there is something to find however early the process
        // is ended.
        EXPECT_EQ(read(told[0], &saved, sizeof(saved)), sizeof(saved));
        // From 0 to 3.8 ms, so that the runs stop the process at different stages of saving.
        usleep(useconds_t(run * 200));
        kill(player, SIGKILL);
        waitpid(player, nullptr, 0);
        while (read(told[0], &number, sizeof(number)) == sizeof(number))
            saved = number;
        close(told[0]);
        const Host::Preferences preferences(file);
        for (int i = 0; i < 50; ++i)
        {
            const std::optional<Property> value = preferences.Get("name " + std::to_string(i));
            // The process may die between saving a number and telling it: if 7 was the last one
            // told, the file may hold 7 or 8.
            EXPECT_TRUE(value == Property(saved) || value == Property(saved + 1)) << run;
        }
    }

    // The disk is full, and then it isn't any more.
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    Host::Preferences preferences(file);
    const std::optional<Property> before = preferences.Get("name 0");
    preferences.Set("name 0", std::string(100000, 'x'));
    Host::Preferences other(file);
    other.Set("other", int64_t(1));
    EXPECT_TRUE(other.Synchronize());
    // Writing beyond 10000 bytes now fails, with SIGXFSZ ignored so that it doesn't end the
    // process. The hard limit stays, or the soft one couldn't be raised again.
    const rlimit full = {.rlim_cur = 10000, .rlim_max = limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_FALSE(preferences.Synchronize());
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(Host::Preferences(file).Get("name 0"), before);
    // The failed save has kept its change, so the next one writes it, and merges in what the other
    // object saved in the meantime.
    EXPECT_TRUE(preferences.Synchronize());
    EXPECT_EQ(Host::Preferences(file).Get("name 0"), preferences.Get("name 0"));
    EXPECT_EQ(Host::Preferences(file).Get("other"), Property(int64_t(1)));
}

TEST(Bundle, IsDescribedByItsPropertyList)
{
    TemporaryFolder folder;
    folder.Write("Game.app/Contents/Info.plist", R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist>
<plist version="1.0"><dict>
    <key>CFBundleIdentifier</key><string>com.example.game</string>
    <key>CFBundleExecutable</key><string>My &amp; Game</string>
    <key>NSHighResolutionCapable</key><true/>
    <key>Languages</key><array><string>en</string></array>
</dict></plist>)");
    const std::string executable = folder.Write("Game.app/Contents/MacOS/My & Game", "");
    const Host::Bundle game(folder / "Game.app");
    EXPECT_EQ(game.GetIdentifier(), "com.example.game");
    EXPECT_EQ(game.FindExecutable(), executable);
    // A true in the list is read as the integer 1.
    EXPECT_EQ(game.GetInfo().at("NSHighResolutionCapable"), Property(int64_t(1)));

    // A plug-in may do without a description.
    const std::string plugin = folder.Write("Foo.bundle/Contents/MacOS/Foo", "");
    // Without a property list the executable is expected to have the bundle's name without its
    // extension.
    EXPECT_EQ(Host::Bundle(folder / "Foo.bundle").FindExecutable(), plugin);
    EXPECT_EQ(Host::Bundle(folder / "None.bundle").FindExecutable(), "");
}
