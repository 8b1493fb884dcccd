/*
 * Pushes versions for rising frames and checks which one a frame finds and when the others are
 * released, which each version notes by adding its letter to a string.
 */
#include "Runtime/GfxDevice/FrameVersionedList.h"

#include <gtest/gtest.h>
#include <string>

TEST(FrameVersionedListTest, KeepsWhatTheGpuStillReads)
{
    // Static, because a local class cannot use automatic variables of the function around it.
    static std::string s_Released;
    struct Letter : FrameVersionedList::Version
    {
        Letter(uint64_t frame, char inName) : Version(frame), name(inName) {}
        void Release() override
        {
            s_Released += name;
            delete this;
        }
        char name;
    };
    FrameVersionedList* list = FrameVersionedList::Create();
    const auto find = [&](uint64_t frame) { return static_cast<Letter*>(list->Find(frame))->name; };
    EXPECT_EQ(list->Find(1), nullptr);
    for (const auto& [frame, name] : {std::pair(1, 'a'), {2, 'b'}, {2, 'c'}, {4, 'd'}, {6, 'e'}})
        list->Push(new Letter(frame, name));
    // The second version for frame 2 replaces the first, which no frame can find any more.
    EXPECT_EQ(s_Released, "b");
    // A frame finds the newest version that is not later than itself: frame 5 gets the one of
    // frame 4.
    EXPECT_EQ(std::string({find(1), find(2), find(3), find(5), find(6), find(9)}), "accdee");

    FrameVersionedList::ReleaseCompletedFrames(4);
    // A version goes once the frame of its successor is complete. The last one stays until the
    // list is closed.
    EXPECT_EQ(s_Released, "bca");
    EXPECT_EQ(find(5), 'd');
    list->Close();
    FrameVersionedList::ReleaseCompletedFrames(5);
    EXPECT_EQ(s_Released, "bca");
    FrameVersionedList::ReleaseCompletedFrames(6);
    EXPECT_EQ(s_Released, "bcade");
}
