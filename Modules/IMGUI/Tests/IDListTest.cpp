#include "Runtime/GUI/IDList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

TEST(IDListTest, ControlsKeepTheirNumbersWhenOthersComeAndGo)
{
    // Kinds of controls in a pass, and whose numbers they have in the next one: '+' is a new one. First, a button
    // appears above a slider.
    const struct
    {
        const char *before, *after, *owners;
    } cases[] = {
        {"sb", "bsb", "10+"},  {"xxb", "txxb", "+012"},          {"bsb", "sb", "12"}, {"sb", "bs", "10"},
        {"bxs", "sxb", "210"}, {"abcabc", "abccabc", "012534+"}, {"", "ab", "++"},
    };
    for (const auto& [before, after, owners] : cases)
    {
        SCOPED_TRACE(after);
        IDList list;
        uint32_t nextID = 1;
        const auto ask = [&](const std::string& kinds)
        {
            list.BeginPass();
            std::vector<int32_t> ids;
            for (const char kind : kinds)
                ids.push_back(list.GetControlID(kind, true, nextID));
            return ids;
        };
        const std::vector<int32_t> old = ask(before);
        const std::vector<int32_t> ids = ask(after);
        EXPECT_EQ(ask(after), ids);
        std::string found;
        for (const int32_t id : ids)
        {
            const size_t owner = std::find(old.begin(), old.end(), id) - old.begin();
            found += owner == old.size() ? '+' : char('0' + owner);
        }
        EXPECT_EQ(found, owners);
        EXPECT_EQ(ask(before), old);
    }
}
