/*
 * Tests that archives mounted into a namespace by jobs show up as files under "ns:/", hide one
 * another and go away again. The fixture starts the job system and writes an archive "levels"
 * whose file "level" holds "forest". A test mounts it, waits for the fence of the mount's job, and
 * then reads through the global file system. Messages are captured, so a test can also compare the
 * log.
 */
#include "Runtime/Files/Archives/ArchiveMountManager.h"
#include "GameData/Archive.h"
#include "Runtime/Files/ContentNamespaceRegistry.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/LoadingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct ArchiveMountManagerTest : testing::Test, LoadingSystem
{
    ArchiveMountManagerTest()
    {
        InitializeJobSystem();
        WriteArchive("levels", "forest");
    }
    // A test's own manager is gone by now, since locals of the test body die before the fixture;
    // the job system must outlast it.
    ~ArchiveMountManagerTest()
    {
        ShutdownJobSystem();
        DestroyJobSystem();
    }

    void WriteArchive(const char* name, const char* level)
    {
        GameData::Archive archive;
        archive.nodes = {{"level", level, 4}};
        archive.blockKinds = {GameData::BlockKind::Stored};
        folder.Write(name, archive.Bytes());
    }

    CapturedLog log;
};
} // namespace

TEST_F(ArchiveMountManagerTest, ArchivesAppearAndVanishInOrder)
{
    ArchiveMountManager manager;
    const uint64_t space = GetContentNamespaceRegistry().GetOrCreate("game");
    const uint64_t levels = manager.MountAsync(space, "levels", "first");
    const uint64_t same = manager.MountAsync(space, "levels", "");
    EXPECT_EQ(manager.GetMountedArchives(space), (dynamic_array<uint64_t>{levels, same}));
    // Only the later job is waited for, yet the earlier mount is checked next: mounts have to
    // finish in the order of the calls.
    WaitForFence(manager.Get(same)->job);
    const ArchiveMountManager::Mount& mount = *manager.Get(levels);
    EXPECT_EQ(mount.GetStatus(), ArchiveMountManager::kMounted);
    EXPECT_EQ(mount.GetPath(), "ns:/game/first/");
    EXPECT_EQ(mount.GetFiles().size(), 1u);
    EXPECT_EQ(mount.GetCompression(), 0u);
    core::string text;
    EXPECT_TRUE(ReadTextFile(text, "ns:/game/first/level"));
    EXPECT_EQ(text, "forest");
    // This one comes from `same`, whose empty name puts its files directly under the namespace.
    EXPECT_TRUE(IsFileCreated("ns:/game/level"));

    WaitForFence(manager.UnmountAsync(levels));
    EXPECT_FALSE(IsFileCreated("ns:/game/first/level"));
    EXPECT_EQ(manager.Get(levels), nullptr);
    // Unmounts without waiting for the mount, which may still be under way.
    WaitForFence(manager.UnmountAsync(manager.MountAsync(space, "levels", "short")));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ArchiveMountManagerTest, TheLastOfOneNameHidesTheOthers)
{
    WriteArchive("patch", "desert");
    ArchiveMountManager manager;
    const uint64_t space = GetContentNamespaceRegistry().GetOrCreate("game");
    const auto mount = [&](const char* archive)
    {
        const uint64_t handle = manager.MountAsync(space, archive, "");
        WaitForFence(manager.Get(handle)->job);
        return handle;
    };
    const auto readLevel = []
    {
        core::string text;
        ReadTextFile(text, "ns:/game/level");
        return text;
    };
    // Declarators are evaluated from left to right, so `again` is mounted last.
    const uint64_t levels = mount("levels"), patch = mount("patch"), again = mount("levels");
    dynamic_array<FileEntryInfo> files;
    GetFileSystem()->Enumerate("ns:/", files, kRecursive);
    // Three mounts offer the same path, but it is listed once.
    EXPECT_EQ(files.size(), 1);
    // Taking away the hidden `levels` changes nothing, as `again` still gives "forest". Without
    // `again` the "desert" of `patch` shows, and without `patch` there is nothing to read.
    for (const auto& [gone, level] : {std::pair(levels, "forest"), {again, "desert"}, {patch, ""}})
    {
        WaitForFence(manager.UnmountAsync(gone));
        EXPECT_EQ(readLevel(), level);
    }
}

TEST_F(ArchiveMountManagerTest, WhatIsNotThereFails)
{
    ArchiveMountManager manager;
    const uint64_t missing = manager.MountAsync(GetContentNamespaceRegistry().GetOrCreate("game"), "none", "");
    const uint64_t nameless = manager.MountAsync(GetContentNamespaceRegistry().GetOrCreate(""), "levels", "");
    WaitForFence(manager.Get(nameless)->job);
    EXPECT_EQ(manager.Get(missing)->GetStatus(), ArchiveMountManager::kFailed);
    EXPECT_EQ(manager.Get(nameless)->GetStatus(), ArchiveMountManager::kFailed);
    EXPECT_TRUE(manager.Get(missing)->GetFiles().empty());
    // The whole text is compared, so the order of the messages counts too.
    EXPECT_EQ(log.GetText(), "Trying to mount archive 'none' which does not exist.\n"
                             "Archive 'levels' cannot be mounted in a namespace without a name.\n"
                             "Archive not loaded 'none'.\n");
}
