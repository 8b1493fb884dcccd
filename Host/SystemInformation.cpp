#include "Host/SystemInformation.h"

#include "Host/LinuxSystemInformation.h"

static const Host::SystemInformation* s_Override;

const Host::SystemInformation& Host::SystemInformation::Get()
{
    static const LinuxSystemInformation& s_ThisMachine = *new LinuxSystemInformation; // used until the end
    return s_Override ? *s_Override : s_ThisMachine;
}

void Host::SystemInformation::Override(const SystemInformation* other)
{
    s_Override = other;
}
