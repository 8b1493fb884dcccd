#pragma once

#include "Runtime/Core/String.h"

// The description of the game in the application's bundle.

core::string GetApplicationName();    ///< as the user sees it
core::string GetBundleIdentifier();   ///< such as "com.example.game"; empty outside any bundle
core::string GetBuildNumber();        ///< counts the builds of one version
core::string GetApplicationVersion(); ///< that of the player settings, where the bundle has none

enum SandboxType : int32_t
{
    kNotSandboxed = 1,
    kSandboxed = 2,
};
SandboxType GetSandboxType();
