#include "Runtime/Mono/Scripting.h"
#include "TestFolders.h"
#include "Tests/Support/ScriptingSystem.h"

#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <string>

// InternalCalls.txt lists the calls that scripts may make, in groups: a class, then its methods. Whoever binds one call
// of a group binds all of it, or a script fails far from here. "(in part)" behind the class is for groups that wait for
// something. Where a class has several groups, each is built for itself.
//
// Behind a call stand the floats and doubles that it returns and takes, in this order: "float(double)". Scripts count
// on them: they would read garbage from a function that returns another type.

namespace
{
using BoundCalls = std::map<std::string, uint64_t>; // with what GetPassedNumbers says
BoundCalls& GetBoundCalls()
{
    static BoundCalls& s_Calls = *new BoundCalls;
    return s_Calls;
}
const bool s_IsListening = (scripting_add_internal_call_hook([](const char* name, void (*)(), uint64_t numbers)
                                                             { GetBoundCalls()[name] = numbers; }),
                            true); // before the runtime starts

/// Such as " float(double)"
std::string DescribeNumbers(uint64_t numbers)
{
    static const std::string s_Names[] = {"", "float", "double"};
    const std::string& returned = s_Names[numbers & 3];
    std::string taken;
    while (numbers >>= 2)
        if (numbers & 3)
            taken = s_Names[numbers & 3] + (taken.empty() ? "" : ", ") + taken;
    return (returned + taken).empty() ? "" : ' ' + returned + (taken.empty() ? "" : '(' + taken + ')');
}

struct InternalCallNamesTest : testing::Test, ScriptingSystem
{
};
} // namespace

TEST_F(InternalCallNamesTest, ClassesHaveAllTheirCalls)
{
    const BoundCalls& calls = GetBoundCalls();
    BoundCalls strangers = calls;
    std::ofstream list(TEST_BUILD_FOLDER "/script-calls.txt");
    for (const auto& [name, numbers] : calls)
        list << name << '\n';

    std::ifstream groups(INTERNAL_CALL_NAMES);
    std::string className, missing;
    bool isWhole = true;
    size_t found = 0;
    const auto endGroup = [&]
    {
        EXPECT_FALSE(isWhole && found && !missing.empty()) << className << " lacks" << missing;
        EXPECT_FALSE(!isWhole && missing.empty()) << className << " has everything: it is no longer there in part";
        missing.clear();
        found = 0;
    };
    for (std::string line; std::getline(groups, line);)
    {
        if (line[0] == ' ')
        {
            const std::string method = line.substr(4, line.find(' ', 4) - 4), name = className + "::" + method;
            strangers.erase(name);
            if (const auto call = calls.find(name); call != calls.end())
            {
                EXPECT_EQ(method + DescribeNumbers(call->second), line.substr(4)) << className;
                ++found;
            }
            else
                missing += ' ' + method;
            continue;
        }
        endGroup();
        className = line.substr(0, line.find(' '));
        isWhole = className.size() == line.size();
    }
    endGroup();

    for (const auto& [name, numbers] : strangers)
        EXPECT_FALSE(name.starts_with("Quarn")) << name << " is bound, but InternalCalls.txt has no such call";
}
