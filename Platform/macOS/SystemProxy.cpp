/*
 * Turns the proxy that the host finds for a URL into text, and clears both results first, so that
 * they are empty when it returns false.
 */
#include "Platform/macOS/SystemProxy.h"

#include "Host/SystemProxy.h"
#include "Runtime/Core/Format.h"

bool GetSystemProxyForURL(core::string_ref url, core::string& proxy, core::string& credentials)
{
    proxy.clear();
    credentials.clear();
    const std::optional<Host::Proxy> found = Host::FindProxyForURL(std::string_view(url));
    if (!found)
        return false;
    proxy = core::Format("%s:%d", found->host.c_str(), found->port);
    // A password without a user name is left out.
    if (!found->user.empty())
        credentials = core::Format("%s:%s", found->user.c_str(), found->password.c_str());
    return true;
}
