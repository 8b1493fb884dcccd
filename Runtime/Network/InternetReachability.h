#pragma once

enum InternetReachability
{
    kNotReachable = 0,
    kReachableViaCarrierDataNetwork = 1,
    kReachableViaLocalAreaNetwork = 2
};

/// A computer is always taken to be in a network.
inline InternetReachability GetInternetReachability()
{
    return kReachableViaLocalAreaNetwork;
}
