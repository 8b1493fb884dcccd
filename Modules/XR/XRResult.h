#pragma once

#include <cstdint>

/// The results that plug-ins and the engine return to each other in everything that concerns XR.
enum XRResult : uint32_t
{
    kXRSuccess = 0,
    kXRFailure = 1, ///< also for what a plug-in doesn't offer
    kXRInvalidArguments = 2,
    kXRNotSupported = 3
};

/// Stands for a function that a plug-in lacks, and fails.
template <class... Arguments>
void SetProviderFunction(XRResult (*&function)(Arguments...), XRResult (*given)(Arguments...))
{
    function = given ? given : [](Arguments...) { return kXRFailure; };
}
