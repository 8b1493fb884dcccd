#include "Host/NativeSymbols.h"

#include <algorithm>
#include <cstdint>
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
#include <span>
#include <string_view>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace
{
using FileHeader = ElfW(Ehdr);
using SectionHeader = ElfW(Shdr);
using Symbol = ElfW(Sym);

/// The functions that a library file lists. The dynamic linker only knows those that others may call.
class SymbolTable
{
public:
    explicit SymbolTable(const char* path);

    /// The address counts from where the library lies in memory.
    const char* Find(uint64_t address) const;

private:
    struct Function
    {
        uint64_t begin;
        uint64_t end;
        const char* name;
    };

    template <class T>
    std::span<const T> View(const SectionHeader& section) const;
    void AddFunctions(const SectionHeader& symbolSection, const SectionHeader& nameSection);

    std::string_view m_File; // mapped for as long as the process lives, since callers keep the names
    std::vector<Function> m_Functions;
};

std::string_view MapFile(const char* path)
{
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    struct stat status;
    void* bytes = MAP_FAILED;
    if (file >= 0 && fstat(file, &status) == 0 && status.st_size > 0)
        bytes = mmap(nullptr, status.st_size, PROT_READ, MAP_PRIVATE, file, 0);
    if (file >= 0)
        close(file);
    return bytes == MAP_FAILED ? std::string_view() : std::string_view(static_cast<char*>(bytes), status.st_size);
}

SymbolTable::SymbolTable(const char* path) : m_File(MapFile(path))
{
    if (m_File.size() < sizeof(FileHeader) || memcmp(m_File.data(), ELFMAG, SELFMAG) != 0)
        return;
    const auto* header = reinterpret_cast<const FileHeader*>(m_File.data());
    const auto sections =
        View<SectionHeader>({.sh_offset = header->e_shoff, .sh_size = header->e_shnum * sizeof(SectionHeader)});
    for (const SectionHeader& section : sections)
        if (section.sh_type == SHT_SYMTAB && section.sh_link < sections.size())
            AddFunctions(section, sections[section.sh_link]);
    std::sort(m_Functions.begin(), m_Functions.end(),
              [](const Function& a, const Function& b) { return a.begin < b.begin; });
}

template <class T>
std::span<const T> SymbolTable::View(const SectionHeader& section) const
{
    if (section.sh_offset > m_File.size() || section.sh_size > m_File.size() - section.sh_offset)
        return {};
    return {reinterpret_cast<const T*>(m_File.data() + section.sh_offset), section.sh_size / sizeof(T)};
}

void SymbolTable::AddFunctions(const SectionHeader& symbolSection, const SectionHeader& nameSection)
{
    const std::span<const char> names = View<char>(nameSection);
    if (names.empty() || names.back() != '\0')
        return;
    for (const Symbol& symbol : View<Symbol>(symbolSection))
        if (ELF64_ST_TYPE(symbol.st_info) == STT_FUNC && symbol.st_size != 0 && symbol.st_name < names.size())
            m_Functions.push_back({symbol.st_value, symbol.st_value + symbol.st_size, &names[symbol.st_name]});
}

const char* SymbolTable::Find(uint64_t address) const
{
    const auto after =
        std::upper_bound(m_Functions.begin(), m_Functions.end(), address,
                         [](uint64_t wanted, const Function& function) { return wanted < function.begin; });
    return after != m_Functions.begin() && address < after[-1].end ? after[-1].name : nullptr;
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
    Dl_info symbol;
    link_map* library = nullptr;
    if (!dladdr1(address, &symbol, reinterpret_cast<void**>(&library), RTLD_DL_LINKMAP) || !library)
        return nullptr;

    static std::mutex s_Mutex;
    static auto& s_Tables = *new std::map<std::string, SymbolTable>;
    const std::lock_guard lock(s_Mutex);
    const char* path = *library->l_name ? library->l_name : "/proc/self/exe";
    const SymbolTable& table = s_Tables.try_emplace(path, path).first->second;
    const char* name = table.Find(uintptr_t(address) - library->l_addr);
    return name ? name : symbol.dli_sname;
}

std::string Host::DemangleFunctionName(const char* name)
{
    int status = 0;
    char* readable = abi::__cxa_demangle(name, nullptr, nullptr, &status);
    const std::string result(status == 0 ? readable : name);
    free(readable);
    return result;
}
