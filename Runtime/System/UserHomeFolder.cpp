/*
 * Converts the host's home folder path to a core string.
 */
#include "Runtime/System/UserHomeFolder.h"

#include "Host/Paths.h"

core::string GetUserHomeFolder()
{
    return core::string(Host::GetHomeFolder().c_str());
}
