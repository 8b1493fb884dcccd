/*
 * Compares an ELF file's length with what its program headers promise, before dlopen maps it.
 */
#include "Host/LibraryFile.h"

#include <dlfcn.h>
#include <elf.h>
#include <fcntl.h>
#include <link.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{
struct LibraryFile
{
    explicit LibraryFile(const char* path) : descriptor(open(path, O_RDONLY | O_CLOEXEC)) {}
    // A copy would close the same descriptor twice.
    LibraryFile(const LibraryFile&) = delete;
    ~LibraryFile()
    {
        if (descriptor >= 0)
            close(descriptor);
    }

    template <class Record>
    bool Read(Record& record, uint64_t offset) const
    {
        return pread(descriptor, &record, sizeof(record), off_t(offset)) == ssize_t(sizeof(record));
    }

    const int descriptor;
};

bool IsCutShort(const char* path)
{
    const LibraryFile file(path);
    struct stat status;
    ElfW(Ehdr) header;
    // A file that cannot be opened, or is not ELF, does not count as cut short. dlopen then
    // searches for the name itself or reports its own error.
    if (file.descriptor < 0 || fstat(file.descriptor, &status) != 0 || !file.Read(header, 0) ||
        __builtin_memcmp(header.e_ident, ELFMAG, SELFMAG) != 0)
        return false;
    const auto size = uint64_t(status.st_size);
    for (uint64_t i = 0; i < header.e_phnum; ++i)
    {
        ElfW(Phdr) part;
        // The table of program headers lies beyond the end itself.
        if (!file.Read(part, header.e_phoff + i * sizeof(part)))
            return true;
        // Subtracting avoids a sum that could overflow. In a file of 1000 bytes, a part at 800
        // with 300 bytes is cut short, as 300 > 200.
        if (part.p_type == PT_LOAD && (part.p_offset > size || part.p_filesz > size - part.p_offset))
            return true;
    }
    return false;
}
} // namespace

void* Host::OpenLibrary(const char* path, int mode, const char** reason)
{
    const bool isCutShort = path && IsCutShort(path); // null is the program itself
    void* const library = isCutShort ? nullptr : dlopen(path, mode);
    if (!library && reason)
        *reason = isCutShort ? "its end is missing" : dlerror();
    return library;
}
