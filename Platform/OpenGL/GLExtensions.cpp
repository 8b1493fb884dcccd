/*
 * Turns the driver's list of extension names into two bit sets that can be queried by enumerator,
 * and holds a few helpers for identifying the GPU. ParseGLExtensions fills the sets, which are
 * shared by the whole process, and the two Has functions only read them.
 */
#include "Platform/OpenGL/GLExtensions.h"

#include "Host/SystemInformation.h"

#include <algorithm>
#include <bitset>
#include <iterator>

namespace
{
#define NAME(name) #name,
// Expanded from the same list as the enum, so an index here equals the enumerator's value. Set
// relies on that when it uses the index as the bit number.
constexpr std::string_view kNames[] = {KNOWN_GL_EXTENSIONS(NAME)};
constexpr std::string_view kWebNames[] = {KNOWN_WEBGL_EXTENSIONS(NAME)};
#undef NAME

std::bitset<kGLExtensionCount> s_Extensions;
std::bitset<kWebGLExtensionCount> s_WebExtensions;

template <size_t count>
void Set(std::bitset<count>& extensions, const std::string_view (&names)[count], std::string_view name)
{
    const auto* found = std::find(std::begin(names), std::end(names), name);
    if (found != std::end(names))
        extensions.set(size_t(found - names));
}
} // namespace

void ParseGLExtensions(const dynamic_array<std::string_view>& names)
{
    s_Extensions.reset();
    s_WebExtensions.reset();
    for (const std::string_view name : names)
    {
        // The prefix alone picks the list: GL_EXT_sRGB is looked up in kNames, EXT_sRGB in
        // kWebNames. Unknown names change nothing.
        if (name.starts_with("GL_") || name.starts_with("GLX_"))
            Set(s_Extensions, kNames, name);
        else
            Set(s_WebExtensions, kWebNames, name);
    }
}

bool HasGLExtension(GLExtension extension)
{
    return s_Extensions[extension];
}

bool HasWebGLExtension(WebGLExtension extension)
{
    return s_WebExtensions[extension];
}

core::string JoinWithSpaces(const dynamic_array<std::string_view>& names)
{
    constexpr size_t kUsualLength = 32;
    core::string joined;
    joined.reserve(names.size() * kUsualLength);
    for (const std::string_view name : names)
    {
        joined += ' ';
        joined.append(name.data(), name.size());
    }
    return joined;
}

void GetGpuVendorAndDeviceID(uint32_t& vendor, uint32_t& device)
{
    vendor = device = 0;
    const std::vector<Host::DisplayAdapter> adapters = Host::SystemInformation::Get().GetDisplayAdapters();
    if (adapters.empty())
        return;
    const auto find = [&](const char* key)
    {
        const auto found = adapters[0].properties.find(key);
        // A missing key and a value that isn't an int64_t both end up as a null pointer, and so as
        // 0. Only the first adapter is looked at.
        const auto* number = found != adapters[0].properties.end() ? std::get_if<int64_t>(&found->second) : nullptr;
        return number ? uint32_t(*number) : 0;
    };
    vendor = find("vendor-id");
    device = find("device-id");
}

bool IsLegacyES2Gpu(uint32_t level, std::string_view renderer)
{
    constexpr std::string_view kGpus[] = {"Mali-200",    "Mali-300",      "Mali-400",  "Mali-450", "Mali-470",
                                          "PowerVR SGX", "Adreno (TM) 2", "Tegra 3",   "Tegra 4",  "Vivante GC1000",
                                          "GC1000 core", "VideoCore IV",  "Bluestacks"};
    const auto isNamed = [=](std::string_view gpu) { return renderer.find(gpu) != renderer.npos; };
    constexpr uint32_t kES2 = 1;
    // Matches parts of the name, so "Adreno (TM) 2" covers "Adreno (TM) 220" but not "Adreno (TM)
    // 320". At other levels the name doesn't matter.
    return level == kES2 && std::any_of(std::begin(kGpus), std::end(kGpus), isNamed);
}
