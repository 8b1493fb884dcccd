/*
 * Turns a plug-in's name into a path by trying fixed places inside the application's bundle, and
 * resolves bundles to the executable within them.
 */
#include "Runtime/Mono/Plugins/PluginPath.h"

#include "Host/Bundle.h"
#include "Runtime/Core/FormatIndexed.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/FileOperations.h"

using core::string;
using core::string_ref;

#ifdef __aarch64__
static constexpr char kProcessor[] = "arm64";
#else
static constexpr char kProcessor[] = "x86_64";
#endif

string GetPluginsFolder()
{
    return AppendPathName(GetApplicationPath(), "Contents/PlugIns");
}

string GetBundleExecutablePath(string_ref path)
{
    const string resolved = MakeAbsolutePath(ResolveSymbolicLink(path));
    // A plain file is its own answer; otherwise the path is treated as a bundle and asked for its
    // executable.
    if (IsFileCreated(resolved))
        return resolved;
    return string(Host::Bundle(resolved.c_str()).FindExecutable().c_str());
}

static string FindPluginInFolder(string_ref folder, string_ref name)
{
    const string executable = GetBundleExecutablePath(AppendPathName(folder, string(name) + ".bundle"));
    if (!executable.empty())
        return executable;
    for (const char* prefix : {"", "lib"})
    {
        const string path = AppendPathName(folder, core::FormatIndexed("{0}{1}.dylib", prefix, name));
        if (IsFileCreated(path))
            return path;
    }
    return {};
}

string FindPluginPath(string_ref name)
{
    const string folder = GetPluginsFolder();
    // On arm64 "Foo" is tried as arm64/Foo.bundle, arm64/Foo.dylib and arm64/libFoo.dylib, then as
    // the same three directly in the plug-ins folder.
    string path = FindPluginInFolder(AppendPathName(folder, kProcessor), name);
    if (path.empty())
        path = FindPluginInFolder(folder, name);
    return path.empty() ? string(name) : path;
}
