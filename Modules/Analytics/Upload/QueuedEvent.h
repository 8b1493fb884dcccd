#pragma once

#include "Runtime/Core/String.h"

#include <cstdint>

/// How the events of a container are put into an upload. The numbers are stored and sent.
enum UploadKind : uint32_t
{
    kUploadLines = 0,
    kUploadObject = 1, ///< one JSON object that holds them all
    kUploadNewLines = 2,
    kUploadRaw = 3, ///< one event, as it is
};

/// An event on its way into a container. It is nothing but text from here on.
struct QueuedEvent
{
    core::string name;  ///< "analytics.appStart.v1"
    core::string line;  ///< one line of JSON
    core::string url;   ///< the event's own address, if it has one
    uint32_t flags = 0; ///< bits of EventPriority
    int32_t kind = kUploadNewLines;
};
