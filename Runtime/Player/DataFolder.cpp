#include "Runtime/Player/DataFolder.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/FileOperations.h"

#include <algorithm>
#include <utility>

using core::string;

namespace
{
string* s_DataFolder;
InitializeCleanupRecord s_Record(nullptr,
                                 [](void*) { DeleteWithLabel(std::exchange(s_DataFolder, nullptr), kMemManager); });

string FindDataFolder()
{
    const string candidates[] = {
        AppendPathName(GetApplicationPath(), "Contents/Resources/Data"),
        AppendPathName(GetApplicationPath(), "Contents/Data"),
        AppendPathName(GetApplicationFolder(), "Data"),
    };
    const string* found = std::find_if(std::begin(candidates), std::end(candidates), &IsPlayerDataFolder);
    return found == std::end(candidates) ? string() : *found;
}
} // namespace

string GetDataFolder()
{
    if (!s_DataFolder)
        s_DataFolder = NewWithLabel<string>(kMemManager, FindDataFolder());
    return *s_DataFolder;
}

bool IsPlayerDataFolder(core::string_ref folder)
{
    return IsFileCreated(AppendPathName(folder, "globalgamemanagers")) ||
           IsFileCreated(AppendPathName(folder, "boot.config")) ||
           IsFileCreated(AppendPathName(folder, "data.quarn3d"));
}
