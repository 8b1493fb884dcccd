#pragma once

#include "Runtime/Core/String.h"

/// The way on which a web request reaches a server.
struct ProxySettings
{
    core::string proxy;       ///< "host:port". Empty: the server is reached directly.
    core::string noProxy;     ///< hosts that are reached directly, with commas between them
    core::string credentials; ///< "user:password"
};

/// Returns the settings for an address. The environment's QUARN_PROXYSERVER and QUARN_NOPROXY come before the system's.
/// They are read for every hop.
ProxySettings GetProxySettings(core::string_ref url);
