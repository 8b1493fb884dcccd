#include "Runtime/Mono/Scripting.h"
#include "TestFolders.h"
#include "Tests/Support/ScriptingSystem.h"

#include <cstring>
#include <cxxabi.h>
#include <dlfcn.h>
#include <elf.h>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <regex>
#include <set>
#include <string>
#include <vector>

// InternalCalls.txt lists the calls that scripts may make, in groups: a class, then its methods. Whoever binds one call
// of a group binds all of it, or a script fails far from here. "(in part)" behind the class is for groups that wait for
// something. Where a class has several groups, each is built for itself.
//
// Behind a call stand the floats and doubles that it returns and takes, in this order: "float(double)". Scripts count
// on them: they would read garbage from a function that returns another type.

namespace
{
using BoundCalls = std::map<std::string, void (*)()>;
BoundCalls& GetBoundCalls()
{
    static BoundCalls& s_Calls = *new BoundCalls;
    return s_Calls;
}
const bool s_IsListening =
    (scripting_add_internal_call_hook([](const char* name, void (*function)()) { GetBoundCalls()[name] = function; }),
     true); // before the runtime starts

/// "float(double)", out of "...Entry<..., false, float, Curve&, double>::Run(TrenoxObject*, double)"
std::string GetNumbers(const std::string& symbol)
{
    const size_t run = std::min(symbol.rfind(">::Run("), symbol.size());
    const size_t canFail = std::max(symbol.rfind(" true, ", run) + 1, symbol.rfind(" false, ", run) + 1); // or 0
    const std::string result = symbol.substr(symbol.find(' ', canFail) + 1, 6);
    std::string numbers = result == "double" ? "double" : result.starts_with("float") ? "float" : "";
    std::string taken;
    static const std::regex s_Number("[( ](float|double)(?=[,)])");
    for (std::sregex_iterator i(symbol.begin() + std::ptrdiff_t(run), symbol.end(), s_Number), end; i != end; ++i)
        taken += (taken.empty() ? "" : ", ") + i->str(1);
    return taken.empty() ? numbers : numbers + '(' + taken + ')';
}

/// The same for all calls, by the addresses of their entry points. Not all of these symbols are exported, but the
/// library's file has them.
std::map<uintptr_t, std::string> ReadNumbers(void (*callOfEngine)())
{
    Dl_info library;
    dladdr(reinterpret_cast<void*>(callOfEngine), &library);
    std::ifstream file(library.dli_fname, std::ios::binary);
    const auto read = [&]<class T>(T, size_t offset, size_t size)
    {
        std::vector<T> items(size / sizeof(T));
        file.seekg(std::streamoff(offset)).read(reinterpret_cast<char*>(items.data()), std::streamsize(size));
        return items;
    };
    const Elf64_Ehdr header = read(Elf64_Ehdr(), 0, sizeof(Elf64_Ehdr))[0];
    const auto sections = read(Elf64_Shdr(), header.e_shoff, header.e_shnum * sizeof(Elf64_Shdr));
    std::map<uintptr_t, std::string> numbers;
    for (const Elf64_Shdr& section : sections)
    {
        if (section.sh_type != SHT_SYMTAB)
            continue;
        const auto names = read(char(), sections[section.sh_link].sh_offset, sections[section.sh_link].sh_size);
        for (const Elf64_Sym& symbol : read(Elf64_Sym(), section.sh_offset, section.sh_size))
        {
            if (!strstr(&names[symbol.st_name], "18InternalCallDetail5Entry"))
                continue;
            const std::unique_ptr<char, decltype(&free)> plain(
                abi::__cxa_demangle(&names[symbol.st_name], nullptr, nullptr, nullptr), &free);
            if (plain) // some generic lambdas are too much for it
                numbers[uintptr_t(library.dli_fbase) + symbol.st_value] = GetNumbers(plain.get());
        }
    }
    return numbers;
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
    for (const auto& [name, function] : calls)
        list << name << '\n';
    const std::map<uintptr_t, std::string> numbers = ReadNumbers(calls.at("QuarnEngine.Object::GetName"));

    std::ifstream groups(INTERNAL_CALL_NAMES);
    std::string className, missing;
    bool isWhole = true;
    size_t found = 0, compared = 0;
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
            const size_t space = std::min(line.find(' ', 4), line.size());
            const std::string method = line.substr(4, space - 4), name = className + "::" + method;
            strangers.erase(name);
            const auto call = calls.find(name);
            if (call == calls.end())
            {
                missing += ' ' + method;
                continue;
            }
            ++found;
            if (const auto known = numbers.find(uintptr_t(call->second)); known != numbers.end())
            {
                EXPECT_EQ(known->second, line.substr(std::min(space + 1, line.size()))) << name;
                ++compared;
            }
            continue;
        }
        endGroup();
        className = line.substr(0, line.find(' '));
        isWhole = className.size() == line.size();
    }
    endGroup();
    EXPECT_GT(compared, calls.size() * 9 / 10) << "the symbols look different now: see GetNumbers";

    for (const auto& [name, function] : strangers)
        EXPECT_FALSE(name.starts_with("Quarn")) << name << " is bound, but InternalCalls.txt has no such call";
}
