#pragma once

#include <string>
#include <string_view>

/// A folder of its own for a test, deleted with all it holds:
///
///     TemporaryFolder folder;
///     std::string file = folder.Write("Data/boot.config", "headless=1");
class TemporaryFolder
{
public:
    TemporaryFolder();
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;

    const std::string& GetPath() const { return m_Path; }
    std::string operator/(std::string_view name) const { return m_Path + "/" + std::string(name); }

    /// Makes a file, with the folders above it. Returns its path.
    std::string Write(std::string_view name, std::string_view contents) const;

private:
    std::string m_Path;
};
