/*
 * Finds, opens and keeps track of native plug-ins, and passes the engine's events on to the
 * functions they export. A name is resolved to a path, the library is opened, and its entry points
 * are looked up once and put into a list. A plug-in that is new there then gets its load call, the
 * current graphics device and its shader extension, in this order. Later events walk the list and
 * reach the plug-ins that have the function in question. Listed plug-ins are never removed.
 */
#include "Runtime/Mono/Plugins/NativePluginLoader.h"

#include "Host/LibraryFile.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/GfxDevice/ScopedDeviceOwnership.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Mono/Plugins/PluginPath.h"
#include "Runtime/Mono/Plugins/ShaderCompilerExtensions.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Threads/Mutex.h"

#include <dlfcn.h>
#include <map>

namespace
{
/// The functions that a plug-in exports. Those that it lacks are null.
struct PluginEntryPoints
{
    void (*setGraphicsDevice)(void* nativeDevice, int32_t renderer, int32_t event);
    void (*renderEvent)(int32_t eventID);
    int32_t (*getAudioEffectDefinitions)(void*** definitions);
    void (*load)(PluginInterfaceRegistry* interfaces);
    void (*renderingExtEvent)(int32_t eventID, void* data);
    bool (*renderingExtQuery)(int32_t queryID);
    ShaderCompilerExtEvent shaderCompilerExtEvent;
};

// The library handle serves as the plug-in's identity.
struct LoadedPlugin
{
    void* library;
    PluginEntryPoints entryPoints;
};

struct LoadedPlugins
{
    Mutex mutex; // held while plug-ins are told of something; they may load others meanwhile
    dynamic_array<LoadedPlugin> plugins{kMemManager};
};
LazyStaticObject<LoadedPlugins> s_Loaded(kMemManager, "Managers", "NativePlugins");

struct PluginPaths
{
    Mutex mutex;
    std::map<core::string, core::string, std::less<>> byName; // entries stay, and stay where they are
};
LazyStaticObject<PluginPaths> s_Paths(kMemManager, "Managers", "NativePluginPaths");

bool IsOpenGL(GfxDeviceType renderer)
{
    return renderer == kGfxDeviceOpenGLES2 || renderer == kGfxDeviceOpenGLES3 || renderer == kGfxDeviceOpenGLCore;
}

PluginEntryPoints FindEntryPoints(void* library)
{
    // Nothing is initialised here: each field gets its value, possibly null, from one of the lines
    // below. A new field needs such a line too.
    PluginEntryPoints found;
    const auto find = [library]<class Function>(Function*& function, const char* name)
    { function = reinterpret_cast<Function*>(LookupPluginSymbol(library, name)); };
    find(found.setGraphicsDevice, "QuarnSetGraphicsDevice");
    find(found.renderEvent, "QuarnRenderEvent");
    find(found.getAudioEffectDefinitions, "QuarnGetAudioEffectDefinitions");
    find(found.load, "QuarnPluginLoad"); // its counterpart, QuarnPluginUnload, is never called
    find(found.renderingExtEvent, "QuarnRenderingExtEvent");
    find(found.renderingExtQuery, "QuarnRenderingExtQuery");
    find(found.shaderCompilerExtEvent, "QuarnShaderCompilerExtEvent");
    return found;
}

/// Returns false when it is there already.
bool AddToList(void* library, const PluginEntryPoints& entryPoints)
{
    // The search and the insertion share one lock. If two threads open the same library at once,
    // only one of them gets true and goes on to initialise the plug-in.
    Mutex::AutoLock lock(s_Loaded->mutex);
    for (const LoadedPlugin& plugin : s_Loaded->plugins)
        if (plugin.library == library)
            return false;
    s_Loaded->plugins.push_back({library, entryPoints});
    return true;
}

void RegisterLoadedPlugin(void* library)
{
    const PluginEntryPoints entryPoints = FindEntryPoints(library);
    // A library that was opened before stops here, so a plug-in's load function runs only once.
    if (!AddToList(library, entryPoints))
        return;
    if (entryPoints.load)
    {
        ScopedDeviceOwnership ownership;
        entryPoints.load(&GetPluginInterfaceTable());
        // OpenGL state belongs to the context, which the plug-in may have used while loading. The
        // device must not rely on what it remembers of that state.
        GfxDevice* device = GetGfxDeviceThreadLocal();
        if (device && IsOpenGL(device->GetRenderer()))
            device->InvalidateState();
    }
    GfxDevice* device = GetRealGfxDevice(); // the one in front of it belongs to the main thread
    // The device may have been created before the plug-in was loaded. The plug-in missed that
    // event, so it is sent to it alone.
    if (device && entryPoints.setGraphicsDevice)
    {
        ScopedDeviceOwnership ownership;
        entryPoints.setGraphicsDevice(device->GetNativeGfxDevice(), device->GetRenderer(), kPluginDeviceInitialize);
    }
    if (entryPoints.shaderCompilerExtEvent)
    {
        RegisterShaderCompilerExtension(entryPoints.shaderCompilerExtEvent);
        Shader::NotifyPluginKeywordsAdded();
    }
}

/// Calls `visit` with one of the functions of every plug-in that has it.
template <class Function, class Visitor>
void ForEachEntryPoint(Function* PluginEntryPoints::*entryPoint, Visitor visit)
{
    // The walk goes by index and asks for the size in each round, because a called function may
    // load another plug-in and so grow the array. Iterators would not survive that. Plug-ins added
    // this way are visited in the same walk.
    Mutex::AutoLock lock(s_Loaded->mutex);
    for (size_t i = 0; i < s_Loaded->plugins.size(); ++i)
        if (Function* function = s_Loaded->plugins[i].entryPoints.*entryPoint)
            visit(function);
}

/// Scripts may name a library as other systems do, such as "Foo.dll".
core::string_ref WithoutLibraryEnding(core::string_ref name)
{
    for (const core::string_ref ending : {".dll", ".so", ".lib", ".dylib", ".bundle"})
        if (core::EndsWithCaseInsensitive(name, ending))
            return name.substr(0, name.size() - ending.size());
    return name;
}

/// The name itself when there is no such plug-in.
const core::string& ResolvePluginPath(core::string_ref name)
{
    Mutex::AutoLock lock(s_Paths->mutex);
    auto& paths = s_Paths->byName;
    const auto known = paths.find(name);
    if (known != paths.end())
        return known->second;
    core::string path = FindPluginPath(name);
    // Getting the name back means that nothing was found. The full name goes first, so a plug-in
    // whose real name contains such an ending is still found.
    if (path == name)
        path = FindPluginPath(WithoutLibraryEnding(name));
    // The result is kept whatever it was, so the search is not repeated for this name. The
    // reference outlives the lock because a std::map doesn't move its entries.
    return paths.emplace(name, std::move(path)).first->second;
}
} // namespace

void* OpenPluginLibrary(const char* path, bool logErrors)
{
    const char* reason;
    // RTLD_NOW resolves all symbols at once. A library with an unresolved one fails here, where it
    // can be logged, and not at some later call.
    void* library = Host::OpenLibrary(path, RTLD_NOW, &reason);
    if (!library && logErrors)
        LogWarning("Plugins: Couldn't open %s, error: %s", path, reason);
    return library;
}

void ClosePluginLibrary(void* library)
{
    dlclose(library);
}

void* LookupPluginSymbol(void* library, const char* name)
{
    return dlsym(library, name);
}

// Returns the path when the plug-in is open and otherwise the caller's own pointer. `library` may
// be null; if given, it is set to null on failure. The returned path stays valid, as it points
// into the table of paths.
const char* FindAndLoadPlugin(const char* name, void** library, bool logErrors)
{
    const core::string& path = ResolvePluginPath(name);
    void* opened = path.empty() || path == name ? nullptr : OpenPluginLibrary(path.c_str(), logErrors);
    if (library)
        *library = opened;
    if (!opened)
        return name;
    RegisterLoadedPlugin(opened);
    return path.c_str();
}

void LoadPreloadedPlugins()
{
    const BuildSettings* settings = GetBuildSettingsPtr();
    if (!settings)
        return;
    for (const core::string& name : settings->preloadedPlugins)
    {
        FindAndLoadPlugin(name.c_str(), nullptr, true);
        // Sent after each name to all plug-ins loaded so far, with no native device. With two
        // plug-ins in the list, the first one hears it twice.
        PluginsSetGraphicsDevice(nullptr, kGfxDeviceNull, kPluginDeviceInitialize);
    }
}

void PluginsSetGraphicsDevice(void* nativeDevice, GfxDeviceType renderer, PluginDeviceEvent event)
{
    // The callbacks of the graphics interface come first, which also records the renderer. A
    // plug-in that asks for it within setGraphicsDevice thus gets the new one.
    SendDeviceEventToPluginCallbacks(renderer, event);
    ForEachEntryPoint(&PluginEntryPoints::setGraphicsDevice,
                      [&](auto* setGraphicsDevice) { setGraphicsDevice(nativeDevice, renderer, event); });
}

void PluginsRenderEvent(int32_t eventID)
{
    GfxDevice* device = GetRealGfxDevice();
    if (!device)
        return;
    ForEachEntryPoint(&PluginEntryPoints::renderEvent,
                      [&](auto* renderEvent)
                      {
                          // Each plug-in is bracketed on its own, so the device can restore its
                          // state before the next one draws.
                          device->BeforePluginRender();
                          renderEvent(eventID);
                          device->AfterPluginRender();
                      });
}

int32_t GetLoadedPluginCount()
{
    Mutex::AutoLock lock(s_Loaded->mutex);
    return int32_t(s_Loaded->plugins.size());
}

int32_t CallPluginAudioEffectDefinitions(int32_t index, void*** definitions)
{
    Mutex::AutoLock lock(s_Loaded->mutex);
    const auto& plugins = s_Loaded->plugins;
    // The cast turns a negative index into a huge number, so one comparison refuses both ends of
    // the range. A plug-in without the function counts as having 0 definitions, and `definitions`
    // is then left untouched.
    const auto getDefinitions =
        size_t(index) < plugins.size() ? plugins[index].entryPoints.getAudioEffectDefinitions : nullptr;
    return getDefinitions ? getDefinitions(definitions) : 0;
}

void SendRenderingExtEvent(int32_t eventID, void* data)
{
    ForEachEntryPoint(&PluginEntryPoints::renderingExtEvent, [&](auto* send) { send(eventID, data); });
}

void SendRenderingExtEventThroughDevice(void* data)
{
    constexpr uint32_t kEventID = 6;
    GfxDevice* device = GetGfxDevice();
    // The plug-in's function isn't called here but handed to the device together with the event
    // number and the data.
    ForEachEntryPoint(&PluginEntryPoints::renderingExtEvent,
                      [&](auto* send) { device->InsertCustomMarkerCallback(send, kEventID, 0, data, 0); });
}

bool QueryRenderingExtensions(int32_t queryID, RenderingExtQueryMode mode)
{
    // An unknown mode is refused before a plug-in is asked.
    if (mode != kQueryNobodyAgrees && mode != kQueryAnyoneAgrees && mode != kQueryForEffect)
        return false;
    bool isAnyone = false, hasAgreed = false;
    ForEachEntryPoint(&PluginEntryPoints::renderingExtQuery,
                      [&](auto* query)
                      {
                          isAnyone = true;
                          // The call stands on the right of |=, so every plug-in with the function
                          // is asked even after one has agreed.
                          hasAgreed |= query(queryID);
                      });
    // Without a plug-in to ask, the answer is false in every mode. If one says no and another yes,
    // kQueryAnyoneAgrees gives true and kQueryNobodyAgrees false. kQueryForEffect gives false, as
    // only the calls matter.
    return isAnyone && (mode == kQueryAnyoneAgrees ? hasAgreed : mode == kQueryNobodyAgrees && !hasAgreed);
}
