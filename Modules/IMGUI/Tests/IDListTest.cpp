/*
 * Checks that a control keeps its number from pass to pass while other controls appear, vanish or
 * change places around it. BeginPass opens a pass, and the list is then asked for one control
 * after another. Both tests lay out some controls, then a changed set, and compare the numbers
 * with those of the first pass.
 */
#include "Runtime/GUI/IDList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

TEST(IDListTest, ControlsKeepTheirNumbersWhenOthersComeAndGo)
{
    // Kinds of controls in a pass, and whose numbers they have from its repetition on: '+' is a new one. First, a
    // button appears above a slider.
    const struct
    {
        const char *before, *after, *owners;
    } cases[] = {
        {"sb", "bsb", "+01"},  {"xxb", "txxb", "+012"},          {"bsb", "sb", "12"}, {"sb", "bs", "1+"},
        {"bxs", "sxb", "2++"}, {"abcabc", "abccabc", "012+345"}, {"", "ab", "++"},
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
        ask(after);
        const std::vector<int32_t> ids = ask(after);
        EXPECT_EQ(ask(after), ids);
        std::string found;
        for (const int32_t id : ids)
        {
            // A number that the old pass didn't have is found at the end and gives '+'. For "sb"
            // and then "bsb" the new button gives '+', and the other two are found at 0 and 1:
            // "+01".
            const size_t owner = std::find(old.begin(), old.end(), id) - old.begin();
            found += owner == old.size() ? '+' : char('0' + owner);
        }
        EXPECT_EQ(found, owners);
        EXPECT_EQ(ask(before), old);
    }
}

TEST(IDListTest, NumbersThatOthersHoldGoAlong)
{
    IDList list;
    uint32_t nextID = 1;
    list.BeginPass();
    const int32_t field = list.GetControlID('x', true, nextID);
    list.GetControlID('b', true, nextID);
    list.BeginPass();
    list.GetControlID('b', true, nextID); // a new button, above the field
    int32_t keyboardControl = list.GetControlID('x', true, nextID);
    list.GetControlID('b', true, nextID);
    EXPECT_NE(keyboardControl, field);
    // The field had another number in the changed pass; BeginPass must put the old one back
    // through the pointer.
    list.BeginPass({&keyboardControl});
    EXPECT_EQ(keyboardControl, field);
}
