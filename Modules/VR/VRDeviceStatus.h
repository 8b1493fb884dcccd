#pragma once

#include "Runtime/Modules/AnalyticsInterface.h"
#include "Runtime/Serialize/JSONWrite.h"

/// Tells the game's statistics what has changed about the head-mounted display.
template <class T>
void SendVRDeviceStatus(const char* name, const T& value)
{
    if (!GetAnalyticsInterface())
        return;
    JSONWrite parameters;
    parameters.Transfer(value, name);
    SendAnalyticsEvent("deviceStatus", parameters);
}
