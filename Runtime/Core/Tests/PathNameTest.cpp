/*
 * Checks functions that work on paths as plain text, without touching a file system. Tables pair a
 * path with its expected result for finding parents and for normalizing, and single checks cover
 * joining, splitting and folder prefixes. Most of the cases concern doubled, leading and trailing
 * separators, where the functions differ from one another.
 */
#include "Runtime/Core/PathName.h"

#include <gtest/gtest.h>

namespace
{
struct Case
{
    const char* path;
    const char* expected;
};
} // namespace

TEST(PathName, Joins)
{
    EXPECT_EQ(AppendPathName("a/", "/b"), "a/b");
    EXPECT_EQ(AppendPathName("a", "b"), "a/b");
    // At most one slash is dropped at the joint: the one before b goes, and both after a stay.
    EXPECT_EQ(AppendPathName("a//", "/b"), "a//b");
    // An empty side adds no separator.
    EXPECT_EQ(AppendPathName("", "b"), "b");
    EXPECT_EQ(AppendPathName("a/", ""), "a/");
}

TEST(PathName, FindsParents)
{
    // The first entry names its type so that the list's type can be deduced. Trailing and repeated
    // slashes are skipped around the removed part, and a root slash is kept if a name followed it:
    // "//c/" gives "/", but "///" gives nothing.
    for (const auto& [path, expected] :
         {Case{"a/b/c", "a/b"}, {"a/b/c/", "a/b"}, {"a//c", "a"}, {"/c", "/"}, {"//c/", "/"}, {"c", ""}, {"///", ""}})
        EXPECT_EQ(DeleteLastPathNameComponent(path), expected) << path;
    EXPECT_EQ(DeleteLastPathNameComponents("/a/b/c", 2), "/a");
}

TEST(PathName, TakesApart)
{
    // A trailing slash means an empty last component here, although DeleteLastPathNameComponent
    // looks past it.
    EXPECT_EQ(GetLastPathNameComponent("a/b/"), "");
    EXPECT_EQ(GetLastPathNameComponent("abc"), "abc");
    EXPECT_EQ(GetPathNameExtension("dir.x/file.tar.gz"), "gz");
    // A dot in a folder's name does not start an extension.
    EXPECT_EQ(GetPathNameExtension("dir.x/file"), "");
    EXPECT_EQ(DeletePathNameExtension("dir.x/file.tar.gz"), "dir.x/file.tar");
    EXPECT_EQ(DeletePathNameExtension("dir.x/file"), "dir.x/file");
    // A leading dot counts as the start of an extension, so nothing is left of such a name.
    EXPECT_EQ(DeletePathNameExtension(".bashrc"), "");
    EXPECT_EQ(GetPathAfterFirstSeparator("a/b/c"), "b/c");
    EXPECT_EQ(TrimLeadingSlash("/a"), "a");
    // Two leading slashes are left alone, and so is a path that is nothing but a slash.
    EXPECT_EQ(TrimLeadingSlash("//a"), "//a");
    EXPECT_EQ(TrimLeadingSlash("/"), "/");
}

TEST(PathName, KnowsFolders)
{
    EXPECT_TRUE(IsPathUnder("Data/File", "data/"));
    // The prefix must end at a separator or at the end of the path, not inside a name.
    EXPECT_FALSE(IsPathUnder("Data/File", "Data/Fi"));
    EXPECT_TRUE(IsPathUnder("Data", "Data"));
    EXPECT_FALSE(IsPathUnder("", "Data"));
    // The folder matches without regard to case, and a backslash also ends it. One slash then
    // joins the rest to the new root.
    EXPECT_EQ(RemapPathRoot("Data\\a/b", "data", "x/"), "x/a/b");
    EXPECT_EQ(RemapPathRoot("Other\\a", "data", "x"), "Other\\a");

    EXPECT_EQ(SkipPathPrefix("Data//a", "data", kPrefixAtStart, true), "a");
    // The prefix is not at the start, so only the leading slash is taken off.
    EXPECT_EQ(SkipPathPrefix("/x/Data/a", "Data", kPrefixAtStart, false), "x/Data/a");
    EXPECT_EQ(SkipPathPrefix("/x/Data/a", "Data", kPrefixAnywhere, false), "a");
}

TEST(PathName, Normalizes)
{
    // A ".." removes the name before it, if there is one. In "a/../.." the first removes a and the
    // second has nothing left to remove, so it stays.
    for (const auto& [path, expected] : {Case{"a//b/./c/../d", "a/b/d"},
                                         {"/../a", "/../a"},
                                         {"../a", "../a"},
                                         {"../../a", "../../a"},
                                         {"a/./b/", "a/b/"},
                                         {"a/../..", ".."},
                                         {"/.", "/"},
                                         {"a/..", ""}})
        EXPECT_EQ(NormalizePath(path), expected) << path;
}
