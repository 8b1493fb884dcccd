#pragma once

#include "Runtime/Core/String.h"

/// The proxy by which the user's settings reach an address, as "host:port", and what it asks for, as "user:password" or
/// nothing. Returns false when there is none. Any thread.
bool GetSystemProxyForURL(core::string_ref url, core::string& proxy, core::string& credentials);
