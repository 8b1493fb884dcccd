#pragma once

#include "Modules/WebRequest/WebHeaderList.h"

/// A server's answer to one hop of a request.
struct WebResponse
{
    bool IsError() const { return status > 399; }
    bool IsRedirect() const { return status >= 300 && status <= 308 && status != 304 && status != 306; }
    /// Returns whether the answer leads elsewhere. One with a choice of several places does so only if the server
    /// prefers one.
    bool IsRedirectWithLocation() const { return IsRedirect() && (status != 300 || headers.Find("Location")); }

    int64_t status = 0; ///< 0 while it isn't known
    WebHeaderList headers;
};
