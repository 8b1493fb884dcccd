#include "Host/ScriptingRuntime/SourcePlace.h"

#include <backtrace.h>
#include <link.h>
#include <mutex>
#include <string_view>

extern "C" const char __ehdr_start[] __attribute__((visibility("hidden")));

extern "C" decltype(dl_iterate_phdr) __real_dl_iterate_phdr, __wrap_dl_iterate_phdr;

/// The linker has libbacktrace call this. It would read what the compiler has written down about every library of the
/// process, and the player's takes seconds.
extern "C" int __wrap_dl_iterate_phdr(int (*visit)(dl_phdr_info*, size_t, void*), void* data)
{
    struct Visit
    {
        int (*visit)(dl_phdr_info*, size_t, void*);
        void* data;
    } ours = {visit, data};
    return __real_dl_iterate_phdr(
        [](dl_phdr_info* library, size_t size, void* data)
        {
            const Visit& ours = *static_cast<Visit*>(data);
            const bool isThis = library->dlpi_addr == reinterpret_cast<uintptr_t>(__ehdr_start);
            return isThis ? ours.visit(library, size, ours.data) : 0;
        },
        &ours);
}

namespace Scripting
{

static void IgnoreError(void*, const char*, int) {}

static bool IsOfGame(std::string_view file)
{
    const bool isOurs = (file.starts_with("Host/ScriptingRuntime/") || file.starts_with("ScriptClasses/")) &&
                        file.find("/Tests/") == file.npos;
    return !isOurs && !file.starts_with("/usr/");
}

static int KeepPlaceInGame(void* data, uintptr_t, const char* file, int line, const char*)
{
    if (!file || !IsOfGame(file))
        return 0;
    *static_cast<std::string*>(data) = file + (":" + std::to_string(line));
    return 1;
}

std::string FindSourcePlace()
{
    static backtrace_state* const s_State = backtrace_create_state(nullptr, true, &IgnoreError, nullptr);
    static std::mutex s_Mutex; // the first call reads all debug information: other threads wait for that
    const std::lock_guard lock(s_Mutex);
    std::string place;
    backtrace_full(s_State, 0, &KeepPlaceInGame, &IgnoreError, &place);
    return place;
}

} // namespace Scripting
