/*
 * Opens the film libraries at run time and fills a table with the addresses of their functions.
 * The first call of Get does this, and later calls return the same outcome.
 */
#include "Host/Media/LibAV.h"

#include <dlfcn.h>

// The major version is part of the name, as structures may differ between major versions.
#define LIBRARY(name, version) "lib" name ".so." AV_STRINGIFY(version)

static bool Load(Host::LibAV& libAV)
{
    // The first brings the libraries that it rests on, too.
    void* const format = dlopen(LIBRARY("avformat", LIBAVFORMAT_VERSION_MAJOR), RTLD_NOW | RTLD_LOCAL);
    void* const scale = dlopen(LIBRARY("swscale", LIBSWSCALE_VERSION_MAJOR), RTLD_NOW | RTLD_LOCAL);
    if (!format || !scale)
        return false;
    const auto load = [&](auto& function, const char* name)
    {
        // dlsym also searches the libraries that a handle depends on, which is how those of
        // avcodec and avutil are found.
        void* const address = dlsym(format, name);
        function = reinterpret_cast<std::decay_t<decltype(function)>>(address ? address : dlsym(scale, name));
        return function != nullptr;
    };
#define LIBAV_LOAD(name) load(libAV.name, #name)&&
    if (!(LIBAV_FUNCTIONS(LIBAV_LOAD) true))
        return false;
#undef LIBAV_LOAD
    libAV.av_log_set_level(AV_LOG_QUIET); // errors are returned, too
    return true;
}

const Host::LibAV* Host::LibAV::Get()
{
    static LibAV s_LibAV;
    // Initialized once, even with several threads. A failure is kept as well and not tried again.
    static const bool s_IsLoaded = Load(s_LibAV);
    return s_IsLoaded ? &s_LibAV : nullptr;
}
