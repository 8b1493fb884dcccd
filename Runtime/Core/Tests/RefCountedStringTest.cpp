/*
 * Checks strings that share or borrow their characters, mostly by comparing addresses instead of
 * contents. Names found in the common block of type tree strings are used in place, and other text
 * is shared between copies. Assigning from a string's own text is tested for both kinds.
 */
#include "Runtime/Core/RefCountedString.h"
#include "Runtime/Core/CommonTypeTreeStrings.h"
#include "Runtime/Core/String.h"

#include <gtest/gtest.h>

TEST(CommonTypeTreeStrings, KeepTheirOffsets)
{
    // Adding or removing a name inside the block would shift the later offsets and fail here.
    const std::pair<const char*, int> cases[] = {
        {"AABB", 0}, {"float", 161}, {"m_Name", 427}, {"PPtr<Transform>", 718}, {"Hash128", 1161}, {"", 1169}};
    for (const auto& [name, offset] : cases)
        EXPECT_EQ(InternTypeTreeString(core::string(name)), CommonTypeTreeStrings + offset) << name;
    // The search minds case, and a name that is not in the block gives null.
    EXPECT_EQ(InternTypeTreeString(core::string("m_name")), nullptr);
    EXPECT_EQ(InternTypeTreeString(CommonTypeTreeString("Array")), CommonTypeTreeStrings + 49);
}

TEST(RefCountedString, SharesItsText)
{
    RefCountedString a("Main Camera");
    const char* text = a.c_str();
    {
        RefCountedString b = a, c;
        c = b;
        EXPECT_EQ(c.c_str(), text);
        a = a;
        // Letting go of one reference must leave the text alive for b and c.
        a.Release();
        EXPECT_EQ(a.c_str(), nullptr);
        a = std::move(c);
    }
    EXPECT_EQ(a, "Main Camera");
    // The new text is a part of the old one, so it must be copied before the old text is released.
    a.Assign(core::string_ref(a).substr(5), kMemString);
    EXPECT_EQ(a, "Camera");
}

TEST(RefCountedString, BorrowsCommonNames)
{
    RefCountedString name("float");
    // The same address shows that no copy was made.
    EXPECT_EQ(name.c_str(), CommonTypeTreeString("float"));
    name.Assign(core::string_ref(name).substr(0, 2), kMemString);
    EXPECT_EQ(name, "fl");
    name.Assign("", kMemString);
    // Empty text leads to the same pointer as a string that was never assigned.
    EXPECT_EQ(name.c_str(), RefCountedString().c_str());
}
