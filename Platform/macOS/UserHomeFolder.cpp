/*
 * Gives the home folder that the HOME environment variable names.
 */
#include "Platform/macOS/UserHomeFolder.h"

#include <cstdlib>

core::string GetUserHomeFolder()
{
    return core::string(getenv("HOME"));
}
