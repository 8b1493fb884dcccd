#include "Runtime/Player/DataFolder.h"

#include "Runtime/Files/VirtualFileSystem.h"

// Provisional: takes the folder where relative paths start. The search in the application bundle is missing.
core::string GetDataFolder()
{
    return GetFileSystem() ? core::string(GetFileSystem()->GetCurrentDirectory()) : core::string();
}
