#pragma once

#include "Runtime/Core/String.h"

/// How a web request reaches a server.
struct ProxySettings
{
    core::string proxy;       ///< "host:port"; empty: directly
    core::string noProxy;     ///< hosts that are reached directly, with commas between them
    core::string credentials; ///< "user:password"
};

/// The environment's QUARN_PROXYSERVER and QUARN_NOPROXY come before the system's settings. Asked for every hop anew.
ProxySettings GetProxySettings(core::string_ref url);
