#include "Host/SystemFonts.h"

#include "Host/Paths.h"

#include <algorithm>
#include <filesystem>

namespace Host
{
std::vector<std::string> GetFontFolders()
{
    namespace fs = std::filesystem;
    std::vector<std::string> roots = {"/usr/share/fonts", "/usr/local/share/fonts"};
    if (const std::string home = GetHomeFolder(); !home.empty())
        roots.push_back(home + "/.local/share/fonts");

    std::vector<std::string> folders;
    for (const std::string& root : roots)
    {
        std::error_code error;
        if (!fs::is_directory(root, error))
            continue;
        const size_t first = folders.size();
        folders.push_back(root);
        constexpr auto kOptions = fs::directory_options::skip_permission_denied;
        for (fs::recursive_directory_iterator entry(root, kOptions, error), end; !error && entry != end;
             entry.increment(error))
            if (std::error_code unknown; entry->is_directory(unknown))
                folders.push_back(entry->path().string());
        std::sort(folders.begin() + first, folders.end());
    }
    return folders;
}
} // namespace Host
