#include "Host/NativeSymbols.h"

#include <algorithm>
#include <cinttypes>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cxxabi.h>
#include <dlfcn.h>
#include <elf.h>
#include <execinfo.h>
#include <fcntl.h>
#include <link.h>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>
#include <vector>

namespace
{
using FileHeader = ElfW(Ehdr);
using SectionHeader = ElfW(Shdr);
using Symbol = ElfW(Sym);

struct Function
{
    uint64_t begin; ///< counts from where the library lies in memory, as all addresses here
    uint64_t end;
    const char* name;
};

/// The functions that a library's file lists. The dynamic linker only knows those that others may call. It asks for no
/// memory: signal handlers may use it.
class LibraryFile
{
public:
    explicit LibraryFile(const char* path);
    LibraryFile(const LibraryFile&) = delete;
    ~LibraryFile() { munmap(const_cast<char*>(m_Bytes.data()), m_Bytes.size()); }

    template <class Visit>
    void ForEachFunction(Visit visit) const;

private:
    template <class T>
    std::span<const T> View(const SectionHeader& section) const;

    std::string_view m_Bytes;
};

LibraryFile::LibraryFile(const char* path)
{
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    struct stat status;
    void* bytes = MAP_FAILED;
    if (file >= 0 && fstat(file, &status) == 0 && status.st_size > 0)
        bytes = mmap(nullptr, status.st_size, PROT_READ, MAP_PRIVATE, file, 0);
    if (file >= 0)
        close(file);
    if (bytes != MAP_FAILED)
        m_Bytes = std::string_view(static_cast<char*>(bytes), status.st_size);
}

template <class T>
std::span<const T> LibraryFile::View(const SectionHeader& section) const
{
    if (section.sh_offset > m_Bytes.size() || section.sh_size > m_Bytes.size() - section.sh_offset)
        return {};
    return {reinterpret_cast<const T*>(m_Bytes.data() + section.sh_offset), section.sh_size / sizeof(T)};
}

template <class Visit>
void LibraryFile::ForEachFunction(Visit visit) const
{
    if (m_Bytes.size() < sizeof(FileHeader) || memcmp(m_Bytes.data(), ELFMAG, SELFMAG) != 0)
        return;
    const auto* header = reinterpret_cast<const FileHeader*>(m_Bytes.data());
    const auto sections =
        View<SectionHeader>({.sh_offset = header->e_shoff, .sh_size = header->e_shnum * sizeof(SectionHeader)});
    for (const SectionHeader& section : sections)
    {
        if (section.sh_type != SHT_SYMTAB || section.sh_link >= sections.size())
            continue;
        const std::span<const char> names = View<char>(sections[section.sh_link]);
        if (names.empty() || names.back() != '\0')
            continue;
        for (const Symbol& symbol : View<Symbol>(section))
            if (ELF64_ST_TYPE(symbol.st_info) == STT_FUNC && symbol.st_size != 0 && symbol.st_name < names.size())
                visit(Function{symbol.st_value, symbol.st_value + symbol.st_size, &names[symbol.st_name]});
    }
}

/// The same, for many questions.
class SymbolTable
{
public:
    explicit SymbolTable(const char* path);

    const char* Find(uint64_t address) const;

private:
    const LibraryFile m_File; // has the names
    std::vector<Function> m_Functions;
};

SymbolTable::SymbolTable(const char* path) : m_File(path)
{
    m_File.ForEachFunction([this](const Function& function) { m_Functions.push_back(function); });
    std::sort(m_Functions.begin(), m_Functions.end(),
              [](const Function& a, const Function& b) { return a.begin < b.begin; });
}

const char* SymbolTable::Find(uint64_t address) const
{
    const auto after =
        std::upper_bound(m_Functions.begin(), m_Functions.end(), address,
                         [](uint64_t wanted, const Function& function) { return wanted < function.begin; });
    return after != m_Functions.begin() && address < after[-1].end ? after[-1].name : nullptr;
}

/// Where code lies.
struct Place
{
    const char* library = nullptr; ///< null when the address lies in none
    const char* file = nullptr;
    uint64_t address = 0;
    const char* exportedName = nullptr;
};

Place FindPlace(const void* address)
{
    Dl_info symbol;
    link_map* library = nullptr;
    if (!dladdr1(address, &symbol, reinterpret_cast<void**>(&library), RTLD_DL_LINKMAP) || !library)
        return {};
    return {symbol.dli_fname, *library->l_name ? library->l_name : "/proc/self/exe",
            uintptr_t(address) - library->l_addr, symbol.dli_sname};
}
} // namespace

[[gnu::noinline]] int Host::CaptureBacktrace(void** frames, int capacity)
{
    void** end = frames + std::max(backtrace(frames, capacity), 0);
    void** caller = std::find(frames, end, __builtin_return_address(0)); // before it: this function and its helpers
    std::copy(caller, end, frames);
    return int(end - caller);
}

const char* Host::FindFunctionName(const void* address)
{
    const Place place = FindPlace(address);
    if (!place.library)
        return nullptr;
    static std::mutex s_Mutex;
    static auto& s_Tables = *new std::map<std::string, SymbolTable>; // never freed, since callers keep the names
    const std::lock_guard lock(s_Mutex);
    const char* name = s_Tables.try_emplace(place.file, place.file).first->second.Find(place.address);
    return name ? name : place.exportedName;
}

void Host::WriteBacktrace(int descriptor, void* const* frames, int count)
{
    constexpr int kMostFrames = 256, kMostFiles = 16;
    count = std::min(count, kMostFrames);
    Place places[kMostFrames];
    const char* names[kMostFrames];
    for (int i = 0; i < count; ++i)
    {
        places[i] = FindPlace(static_cast<char*>(frames[i]) - (i > 0)); // where the call stands
        names[i] = places[i].exportedName ? places[i].exportedName : "";
    }

    // Each file is searched once, which takes milliseconds. Endless recursion has hundreds of calls.
    std::optional<LibraryFile> files[kMostFiles]; // have the names
    int fileCount = 0;
    for (int i = 0; i < count && fileCount < kMostFiles; ++i)
    {
        const auto isInFile = [&](const Place& place) { return place.file == places[i].file; };
        if (!places[i].file || std::any_of(places, places + i, isInFile))
            continue;
        files[fileCount++]
            .emplace(places[i].file)
            .ForEachFunction(
                [&](const Function& function)
                {
                    for (int j = i; j < count; ++j)
                        if (function.begin <= places[j].address && places[j].address < function.end &&
                            isInFile(places[j]))
                            names[j] = function.name;
                });
    }

    for (int i = 0; i < count; ++i)
    {
        if (!places[i].library)
            continue;
        char start[PATH_MAX + 32];
        const int size = snprintf(start, sizeof(start), "%s(+0x%" PRIx64 ") ", places[i].library, places[i].address);
        const iovec pieces[] = {
            {start, size_t(size)}, {const_cast<char*>(names[i]), strlen(names[i])}, {const_cast<char*>("\n"), 1}};
        [[maybe_unused]] const ssize_t written = writev(descriptor, pieces, int(std::size(pieces)));
    }
}

std::string Host::DemangleFunctionName(const char* name)
{
    int status = 0;
    char* readable = abi::__cxa_demangle(name, nullptr, nullptr, &status);
    const std::string result(status == 0 ? readable : name);
    free(readable);
    return result;
}
