#include "Host/Alert.h"

#include "Host/Desktop.h"

#include <cstdio>

bool Host::ShowAlert(const char* header, const char* message)
{
    if (Desktop::Get().ShowMessage(header, message))
        return true;
    fprintf(stderr, "%s%s%s\n", header, *message ? "\n" : "", message);
    return false;
}
