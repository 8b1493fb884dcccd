/*
 * Works out for one address which proxy to use, which hosts go around it and what login it needs.
 */
#include "Modules/WebRequest/Transport/ProxySettings.h"

#include "Platform/macOS/SystemProxy.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Logging/Console.h"

#include <cstdlib>

/// The log shows no password.
static const char* SkipUser(const char* proxy)
{
    // The last '@' counts, because a password may contain one as well: "me:a@b@host:80" is printed
    // as "host:80".
    const size_t user = core::string_ref(proxy).rfind('@');
    return user == core::string_ref::npos ? proxy : proxy + user + 1;
}

ProxySettings GetProxySettings(core::string_ref url)
{
    ProxySettings settings;
    if (core::BeginsWithCaseInsensitive(url, "file://"))
        return settings;

    const char* const proxy = std::getenv("QUARN_PROXYSERVER");
    const char* const noProxy = std::getenv("QUARN_NOPROXY");
    // If QUARN_PROXYSERVER is set, the system isn't even asked, and the credentials stay empty.
    if (proxy || !GetSystemProxyForURL(url, settings.proxy, settings.credentials))
    {
        if (noProxy)
        {
            settings.noProxy = noProxy;
            PrintfConsole("Setting up noproxy from QUARN_NOPROXY environment variable. Setting to: %s\n", noProxy);
        }
        if (proxy)
        {
            settings.proxy = proxy;
            PrintfConsole("Setting up proxyserver from QUARN_PROXYSERVER environment variable. Setting to: %s\n",
                          SkipUser(proxy));
        }
    }
    // Without a list of exceptions, requests to this very machine would go through the proxy too.
    if (!settings.proxy.empty() && settings.noProxy.empty())
        settings.noProxy = "localhost,127.0.0.1";
    return settings;
}
