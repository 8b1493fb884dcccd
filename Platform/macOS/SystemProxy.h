#pragma once

#include "Runtime/Core/String.h"

/// Finds the proxy that the user's settings name for an address, as "host:port", and the login for it, as
/// "user:password" or empty. Returns false when there is none. Any thread.
bool GetSystemProxyForURL(core::string_ref url, core::string& proxy, core::string& credentials);
