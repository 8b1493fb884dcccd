/*
 * Makes a uniquely named folder in the system's temporary directory, writes files into it on
 * request and removes the whole tree with the object.
 */
#include "Tests/Support/TemporaryFolder.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

TemporaryFolder::TemporaryFolder()
{
    std::string path = (std::filesystem::temp_directory_path() / "QuarnTest.XXXXXX").string();
    if (!mkdtemp(path.data()))
        abort();
    // Symbolic links are resolved here, since the temporary directory may itself be one.
    m_Path = std::filesystem::canonical(path).string();
}

TemporaryFolder::~TemporaryFolder()
{
    std::error_code ignored;
    std::filesystem::remove_all(m_Path, ignored);
}

std::string TemporaryFolder::Write(std::string_view name, std::string_view contents) const
{
    const std::string path = *this / name;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path, std::ios::binary) << contents;
    return path;
}
