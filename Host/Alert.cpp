#include "Host/Alert.h"

#include <cstdio>

// Provisional: there are no windows yet, so no message is ever shown.
bool Host::ShowAlert(const char* header, const char* message)
{
    fprintf(stderr, "%s%s%s\n", header, *message ? "\n" : "", message);
    return false;
}
