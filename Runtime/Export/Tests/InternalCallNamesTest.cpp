#include "Runtime/Mono/Scripting.h"
#include "TestFolders.h"
#include "Tests/Support/ScriptingSystem.h"

#include <fstream>
#include <gtest/gtest.h>
#include <set>
#include <string>

// InternalCalls.txt lists the calls that scripts may make, in groups: a class, then its methods. Whoever binds one call
// of a group binds all of it, or a script fails far from here. "(in part)" behind the class is for groups that wait for
// something. Where a class has several groups, each is built for itself.

namespace
{
std::set<std::string>& GetBoundNames()
{
    static std::set<std::string>& s_Names = *new std::set<std::string>;
    return s_Names;
}
const bool s_IsListening =
    (scripting_add_internal_call_hook([](const char* name, void (*)()) { GetBoundNames().insert(name); }),
     true); // before the runtime starts

struct InternalCallNamesTest : testing::Test, ScriptingSystem
{
};
} // namespace

TEST_F(InternalCallNamesTest, ClassesHaveAllTheirCalls)
{
    std::set<std::string> strangers = GetBoundNames();
    std::ofstream list(TEST_BUILD_FOLDER "/script-calls.txt");
    for (const std::string& name : strangers)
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
            const std::string method = line.substr(4);
            strangers.erase(className + "::" + method);
            if (GetBoundNames().contains(className + "::" + method))
                ++found;
            else
                missing += ' ' + method;
            continue;
        }
        endGroup();
        className = line.substr(0, line.find(' '));
        isWhole = className.size() == line.size();
    }
    endGroup();

    for (const std::string& name : strangers)
        EXPECT_FALSE(name.starts_with("Quarn")) << name << " is bound, but InternalCalls.txt has no such call";
}
