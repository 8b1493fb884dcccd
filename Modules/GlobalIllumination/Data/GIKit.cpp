/*
 * Points the kit at an allocator that is a member here, so the destructor must unhook it before
 * that member goes away.
 */
#include "Modules/GlobalIllumination/Data/GIKit.h"

#include "Runtime/Logging/LogEntry.h"

GIKit::GIKit()
{
    Geo::SetAllocator(&m_Allocator);
    Geo::SetLogHandler(
        [](int severity, const char* message)
        {
            if (severity >= Geo::kSeverityError)
                LogError("%s", message);
            else
                LogMessage("%s", message);
        });
}

GIKit::~GIKit()
{
    Geo::SetLogHandler(nullptr);
    Geo::SetAllocator(nullptr);
}
