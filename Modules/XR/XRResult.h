#pragma once

#include <cstdint>

/// What plug-ins and the engine answer each other in all that concerns XR.
enum XRResult : uint32_t
{
    kXRSuccess = 0,
    kXRFailure = 1, ///< also for what a plug-in doesn't offer
    kXRInvalidArguments = 2,
    kXRNotSupported = 3
};
