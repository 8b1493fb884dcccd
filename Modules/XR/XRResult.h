#pragma once

#include <cstdint>

/// The answers that plug-ins and the engine give each other in all that concerns XR.
enum XRResult : uint32_t
{
    kXRSuccess = 0,
    kXRFailure = 1, ///< also for what a plug-in doesn't offer
    kXRInvalidArguments = 2,
    kXRNotSupported = 3
};

/// Plug-ins may lack functions. In their place stands one that fails.
template <class... Arguments>
void SetProviderFunction(XRResult (*&function)(Arguments...), XRResult (*given)(Arguments...))
{
    function = given ? given : [](Arguments...) { return kXRFailure; };
}
