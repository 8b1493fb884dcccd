#include "Host/Preferences.h"
#include "Host/Bundle.h"
#include "Tests/Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

using Host::Property;

TEST(Preferences, KeepEachValueAsItIs)
{
    TemporaryFolder folder;
    const std::string file = folder / "Library/Preferences/com.example.game.plist";
    const Host::PropertyMap values = {
        {"", int64_t(0)},
        {"a", int64_t(-1)},
        {"b", INT64_MIN},
        {"c", INT64_MAX},
        {"d", double(0.1f)},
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
    EXPECT_TRUE(std::signbit(std::get<double>(*preferences.Get("f"))));
    EXPECT_EQ(preferences.GetNames().size(), values.size());
}

TEST(Preferences, ShowDefaultsBelowValues)
{
    TemporaryFolder folder;
    Host::Preferences preferences(folder / "p.plist");
    preferences.RegisterDefaults({{"a", int64_t(1)}, {"b", int64_t(2)}});
    preferences.RegisterDefaults({{"b", int64_t(3)}});
    preferences.Set("a", "set");
    EXPECT_EQ(preferences.Get("a"), Property("set"));
    EXPECT_EQ(preferences.Get("b"), Property(int64_t(3)));
    EXPECT_EQ(preferences.GetNames(), (std::vector<std::string>{"a", "b"}));
    for (const std::string& name : preferences.GetNames())
        preferences.Remove(name);
    EXPECT_EQ(preferences.Get("a"), Property(int64_t(1)));
    ASSERT_TRUE(preferences.Synchronize());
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

    folder.Write("p.plist.new", "bplist00 half a fi");
    EXPECT_EQ(Host::Preferences(file).Get("a"), Property(int64_t(1)));

    folder.Write("p.plist", "bplist00 half a fi");
    preferences.Set("b", int64_t(2));
    ASSERT_TRUE(preferences.Synchronize());
    EXPECT_EQ(Host::Preferences(file).Get("a"), Property(int64_t(1)));

    std::string zeroInName = Host::EncodePropertyList({{"name", int64_t(1)}});
    zeroInName[zeroInName.find("name") + 1] = 0;
    folder.Write("p.plist", zeroInName);
    EXPECT_EQ(Host::Preferences(file).Get("n"), Property(int64_t(1)));

    // A folder that cannot be made: nothing is lost, the next call may succeed.
    folder.Write("file", "");
    Host::Preferences homeless(folder / "file/p.plist");
    homeless.Set("a", int64_t(1));
    EXPECT_FALSE(homeless.Synchronize());
    EXPECT_EQ(homeless.Get("a"), Property(int64_t(1)));

    // A file that cannot be replaced: what was written beside it goes.
    std::filesystem::create_directory(folder / "q.plist");
    Host::Preferences blocked(folder / "q.plist");
    blocked.Set("a", int64_t(1));
    EXPECT_FALSE(blocked.Synchronize());
    EXPECT_FALSE(std::filesystem::exists(folder / "q.plist.new"));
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
    EXPECT_EQ(game.GetInfo().at("NSHighResolutionCapable"), Property(int64_t(1)));

    // A plug-in may do without a description.
    const std::string plugin = folder.Write("Foo.bundle/Contents/MacOS/Foo", "");
    EXPECT_EQ(Host::Bundle(folder / "Foo.bundle").FindExecutable(), plugin);
    EXPECT_EQ(Host::Bundle(folder / "None.bundle").FindExecutable(), "");
}
