#include "Modules/Analytics/Identity/DeviceInfo.h"

#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/Format.h"

core::string GetEngineFullVersion()
{
    return core::Format("%s_%s", kEngineVersion, ENGINE_REVISION);
}
