#pragma once

#include "Runtime/Files/LocalFileSystem.h"

/// Knows where the application's bundle lies, and where the user keeps files.
class MacLocalFileSystem : public LocalFileSystem
{
public:
    core::string GetApplicationPath() override; ///< the bundle: "/Applications/Lantern.app"
    core::string GetApplicationFolder() override;
    core::string GetApplicationDataFolder() override; ///< the bundle's "Contents"
    core::string GetManagedFolder() override;
    core::string GetExecutablePath() override;
    core::string GetCachesFolder() override;
    core::string GetUserDataFolder() override;
    core::string GetSharedDataFolder() override;
    core::string GetLastErrorText() override; ///< of the calling thread's last failed system call
};
