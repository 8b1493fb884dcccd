/*
 * Finds native code that was compiled ahead for script methods, and serves the libraries that
 * contain it. A delegate leads to its method, the method to a signature, and the signature's hash
 * is the symbol that is looked up in the loaded libraries. In the other direction, a library gets
 * KrallResolveSymbol when it is loaded and asks through it for internal calls and plugin
 * functions. One service object, shared by all threads and guarded by two mutexes, keeps
 * libraries, functions, shared memory and results.
 */
#include "Runtime/Mono/KrallCompilerService.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Mono/Plugins/PluginPath.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <bit>

namespace
{
struct SharedMemory
{
    void* block;
    uint32_t size;
    uint32_t alignment;
};

class Service
{
public:
    Service();
    ~Service();

    void AddFunction(const char* name, void* function);
    void* FindFunction(core::string_ref name);

    bool LoadCompiledLibrary(const char* path);
    /// Whether there are libraries of compiled code. The first call loads the game's own.
    bool HasCompiledLibraries();
    void* FindCompiledFunction(const char* symbol);
    /// Returns null, with an error, when it cannot be loaded.
    void* GetImportedLibrary(const core::string& name);

    void* GetSharedMemory(const Hash128& key, uint32_t size, uint32_t alignment);

    uint32_t AddRequest();
    void SetResult(uint32_t request, void* function);
    void* GetResult(uint32_t request);

private:
    struct Library
    {
        core::string name; // the path of a compiled one
        void* handle;
        bool isCompiled;
    };

    bool LoadCompiledLibraryByName(const core::string& name);
    Library* FindLibrary(core::string_ref name);

    // Where both are needed, this one is locked before m_Mutex: a library's initializer runs under
    // it and may call KrallResolveSymbol, which locks m_Mutex. HasCompiledLibraries holds it while
    // LoadCompiledLibrary locks it again, so the same thread must be able to do that.
    Mutex m_LoadMutex; // one compiled library is loaded at a time
    bool m_HasDiscovered = false;

    Mutex m_Mutex;                                   // guards what follows, and is never held while others are called
    dynamic_array<Library> m_Libraries{kMemManager}; // in load order
    core::hash_map<core::string_ref, void*> m_Functions; // names of internal calls last for ever
    core::hash_map<Hash128, SharedMemory> m_SharedMemory;
    // Null until a function is found. Entries are never removed, so a request stays a valid index.
    dynamic_array<void*> m_Results{kMemManager}; // by request
};
LazyStaticObject<Service> s_Service(kMemManager, "Managers", "KrallCompilerService");

// Starts at 0 on each thread; setting it affects the calling thread only.
thread_local uint32_t t_ExecutionMode = 0;

const InitializeCleanupRecord s_Record(
    [](void*)
    {
        scripting_add_internal_call_hook([](const char* name, void (*function)(), uint64_t)
                                         { s_Service->AddFunction(name, reinterpret_cast<void*>(function)); });
    },
    nullptr);

Service::Service()
{
    AddFunction("krall_abort", reinterpret_cast<void*>(&ReportKrallJobException));
    AddFunction("krall_get_dispatch_info", reinterpret_cast<void*>(&KrallCompilerService::GetCurrentExecutionMode));
}

// Frees the shared blocks, so pointers from GetSharedMemory last as long as the service.
Service::~Service()
{
    for (const auto& [key, memory] : m_SharedMemory)
        FreeWithLabel(memory.block, kMemManager);
}

void Service::AddFunction(const char* name, void* function)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Functions.insert_or_assign(name, function);
}

void* Service::FindFunction(core::string_ref name)
{
    Mutex::AutoLock lock(m_Mutex);
    const auto found = m_Functions.find(name);
    return found != m_Functions.end() ? found->second : nullptr;
}

// Call it with m_Mutex held, and don't use the result after the list changes: it points into the
// array.
Service::Library* Service::FindLibrary(core::string_ref name)
{
    Library* found = std::find_if(m_Libraries.begin(), m_Libraries.end(),
                                  [&](const Library& library) { return library.name == name; });
    return found != m_Libraries.end() ? found : nullptr;
}

bool Service::LoadCompiledLibrary(const char* path)
{
    Mutex::AutoLock loading(m_LoadMutex);
    void* old = nullptr;
    {
        Mutex::AutoLock lock(m_Mutex);
        if (Library* library = FindLibrary(path); library && library->isCompiled)
        {
            old = library->handle;
            m_Libraries.erase(library);
        }
    }
    // Loading a path again replaces its library: the old one is closed before the file is opened
    // anew. If that fails, the path is no longer in the list.
    if (old)
        ClosePluginLibrary(old);

    void* library = OpenPluginLibrary(path, false);
    if (!library)
        return false;
    using Resolver = void* (*)(const char* name);
    const auto initialize = reinterpret_cast<void (*)(Resolver)>(LookupPluginSymbol(library, "krall.initialize"));
    if (!initialize)
    {
        ClosePluginLibrary(library);
        return false;
    }
    // Comes before the library is listed, so that no other thread finds a function whose imports
    // are still unresolved. m_Mutex must be free here, as the resolver locks it.
    initialize(&KrallCompilerService::KrallResolveSymbol);
    Mutex::AutoLock lock(m_Mutex);
    m_Libraries.push_back({core::string(path), library, true});
    return true;
}

bool Service::LoadCompiledLibraryByName(const core::string& name)
{
    const core::string path = FindPluginPath(name);
    // A path that equals the name counts as not found, and nothing is opened.
    return path != name && LoadCompiledLibrary(path.c_str());
}

bool Service::HasCompiledLibraries()
{
    Mutex::AutoLock loading(m_LoadMutex);
    // Set before loading, so the search happens once even if it finds nothing. Other threads wait
    // at m_LoadMutex until it is complete.
    if (!std::exchange(m_HasDiscovered, true))
    {
        LoadCompiledLibraryByName("lib_krall_generated");
        // Example: with 0_0, 0_1 and 1_0 present, group 0 counts to 2 and fails at 0_2, group 1
        // counts to 1, and group 2 fails at 2_0 with a count of 0, which ends the search. A gap in
        // the numbers therefore hides what comes after it.
        for (int i = 0, count = 1; count > 0; ++i)
            for (count = 0; LoadCompiledLibraryByName(core::Format("lib_krall_%d_%d", i, count));)
                ++count;
    }
    Mutex::AutoLock lock(m_Mutex);
    return std::any_of(m_Libraries.begin(), m_Libraries.end(),
                       [](const Library& library) { return library.isCompiled; });
}

void* Service::FindCompiledFunction(const char* symbol)
{
    Mutex::AutoLock lock(m_Mutex);
    // The library that was loaded first wins. Imported plugins are in the same list and are
    // skipped.
    for (const Library& library : m_Libraries)
        if (void* function = library.isCompiled ? LookupPluginSymbol(library.handle, symbol) : nullptr)
            return function;
    return nullptr;
}

void* Service::GetImportedLibrary(const core::string& name)
{
    {
        Mutex::AutoLock lock(m_Mutex);
        if (const Library* library = FindLibrary(name))
            return library->handle;
    }
    void* handle = nullptr;
    FindAndLoadPlugin(name.c_str(), &handle, true);
    // A failure isn't remembered, so the next import of the same name tries again and logs again.
    if (!handle)
    {
        LogError("Unable to load plugin `%s`", name.c_str());
        return nullptr;
    }
    Mutex::AutoLock lock(m_Mutex);
    m_Libraries.push_back({name, handle, false});
    return handle;
}

void* Service::GetSharedMemory(const Hash128& key, uint32_t size, uint32_t alignment)
{
    Mutex::AutoLock lock(m_Mutex);
    const auto [entry, isNew] = m_SharedMemory.try_emplace(key);
    SharedMemory& memory = entry->second;
    // The first request for a key fixes size and alignment. Example: after 64 bytes aligned to 8,
    // asking for 128 bytes with the same key returns null and leaves the block as it was.
    if (isNew)
        memory = {CallocateWithLabel(1, size, alignment, kMemManager), size, alignment};
    return memory.size == size && memory.alignment == alignment ? memory.block : nullptr;
}

uint32_t Service::AddRequest()
{
    Mutex::AutoLock lock(m_Mutex);
    m_Results.push_back(nullptr);
    return uint32_t(m_Results.size() - 1);
}

void Service::SetResult(uint32_t request, void* function)
{
    Mutex::AutoLock lock(m_Mutex);
    // No range check: the request must come from AddRequest. GetResult does check, as its number
    // comes from scripts.
    m_Results[request] = function;
}

void* Service::GetResult(uint32_t request)
{
    Mutex::AutoLock lock(m_Mutex);
    return request < m_Results.size() ? m_Results[request] : nullptr;
}

void LogFromCompiledCode(uint32_t mode, const char* message, const char* file, int32_t line)
{
    LogEntry entry;
    entry.message = message ? message : "";
    entry.file = file ? file : "";
    entry.line = line;
    entry.mode = mode;
    SubmitLogEntry(entry);
}

void LogServiceError(const char* message)
{
    // An index into kModes of KrallLog, where it selects the error mode.
    constexpr int32_t kErrorType = 2;
    KrallCompilerService::KrallLog(nullptr, kErrorType, message, nullptr, 0);
}

/// The method that a delegate calls, as scripts see it. Null, with an error, when there is none.
ScriptingObjectPtr GetMethodOfDelegate(ScriptingObjectPtr delegate)
{
    // Anything with a method of this name passes as a delegate; the type itself isn't checked.
    const ScriptingMethodPtr getter =
        delegate ? FindScriptingMethodByName(scripting_object_get_class(delegate), "get_Method") : nullptr;
    if (!getter)
    {
        LogServiceError("The passed object to KrallCompilerService::CompileAsync is not a delegate");
        return nullptr;
    }
    ScriptingInvocation invocation(delegate, getter);
    // The caller gets one error message below instead of the exception.
    invocation.logExceptions = false;
    ScriptingExceptionPtr exception = nullptr;
    const ScriptingObjectPtr method = invocation.Invoke(&exception);
    if (exception || !method)
    {
        LogServiceError(
            "Unable to get the target Method from the delegate Object in KrallCompilerService::CompileAsync");
        return nullptr;
    }
    return method;
}
} // namespace

// Despite the name, the completion runs before this returns. When there is no method, no compiled
// library or no matching function, it isn't called at all.
void KrallCompilerService::CompileAsync(ScriptingObjectPtr delegate, uint64_t context, Completion completion)
{
    const ScriptingObjectPtr method = GetMethodOfDelegate(delegate);
    if (!method || !s_Service->HasCompiledLibraries())
        return;
    const core::string signature = GetMethodSignature(method);
    if (signature.empty())
        return;
    Hash128 hash;
    hash.Append(signature.data(), signature.size());
    // The symbol is the hash as text, so a library's function is found only if it was named from
    // exactly the same signature.
    if (void* function = s_Service->FindCompiledFunction(Hash128ToString(hash).c_str()))
        completion(context, kCompiled, function);
}

uint32_t KrallCompilerService::CompileAsyncDelegateMethod(ScriptingObjectPtr delegate)
{
    // The request number travels as the context, so the callback needs no captures. Its result is
    // there when this returns; a failed lookup leaves null, which looks the same as a result that
    // isn't ready.
    const uint32_t request = s_Service->AddRequest();
    CompileAsync(delegate, request,
                 [](uint64_t context, uint32_t, void* function) { s_Service->SetResult(uint32_t(context), function); });
    return request;
}

void* KrallCompilerService::GetAsyncCompiledAsyncDelegateMethod(uint32_t request)
{
    return s_Service->GetResult(request);
}

core::string KrallCompilerService::GetMethodSignature(ScriptingObjectPtr methodObject)
{
    core::string signature(kMemTempAlloc);
    const ScriptingMethodPtr method = methodObject ? scripting_method_get_from_reflection(methodObject) : nullptr;
    if (!method)
        return signature;
    // The result has the form Class::Method(First|Second), with assembly-qualified type names, or
    // Class::Method() without parameters. Any change to this format changes the hashes, and
    // compiled functions are no longer found.
    signature = GetScriptingTypeAssemblyQualifiedName(scripting_class_get_type(scripting_method_get_class(method)));
    signature.append("::").append(scripting_method_get_name(method)).append("(");
    for (uint32_t i = 0; i < scripting_method_get_param_count(method); ++i)
    {
        if (i > 0)
            signature += '|';
        signature += GetScriptingTypeAssemblyQualifiedName(scripting_method_get_param(method, i));
    }
    signature += ')';
    return signature;
}

bool KrallCompilerService::LoadKrallLibrary(const char* path)
{
    return path && s_Service->LoadCompiledLibrary(path);
}

void* KrallCompilerService::KrallResolveSymbol(const char* name)
{
    constexpr core::string_ref kImport = "#dllimport:";
    core::string_ref symbol = name;
    if (!symbol.starts_with(kImport))
    {
        void* function = s_Service->FindFunction(symbol);
        if (!function)
            LogError("Unable to find internal function `%s`", name);
        return function;
    }

    symbol.remove_prefix(kImport.size());
    // Example: "#dllimport:physics|step" gives the library "physics" and the function "step".
    // Without a bar, the whole rest is the library's name and the function's name stays empty.
    const size_t bar = symbol.find('|');
    const core::string libraryName(symbol.substr(0, bar));
    const core::string functionName(bar == symbol.npos ? "" : symbol.substr(bar + 1));
    void* library = s_Service->GetImportedLibrary(libraryName);
    if (!library)
        return nullptr;
    void* function = LookupPluginSymbol(library, functionName.c_str());
    if (!function)
        LogError("Unable to load function `%s` from plugin `%s`", functionName.c_str(), libraryName.c_str());
    return function;
}

void* KrallCompilerService::GetOrCreateSharedMemory(const Hash128& key, uint32_t size, uint32_t alignment)
{
    constexpr uint32_t kDefaultAlignment = 4;
    // Zero stands for the default. Other values must be powers of two: 16 is accepted, while 12
    // gives null, as does a size of 0.
    if (alignment == 0)
        alignment = kDefaultAlignment;
    return size > 0 && std::has_single_bit(alignment) ? s_Service->GetSharedMemory(key, size, alignment) : nullptr;
}

core::string_ref KrallCompilerService::AnswerNativeQuery(core::string_ref query)
{
    constexpr core::string_ref kIsAvailable = "$is_native_api_available ";
    if (query.starts_with("$request_set_protocol_version_editor "))
        return "0";
    if (!query.starts_with(kIsAvailable))
        return "";
    // The prefix ends with a space, so what remains is the bare name and must match as a whole.
    query.remove_prefix(kIsAvailable.size());
    return query == "LoadKrallLibrary" || query == "KrallManagedDebuggerPluginV1" ? "True" : "";
}

uint32_t KrallCompilerService::GetCurrentExecutionMode()
{
    return t_ExecutionMode;
}

void KrallCompilerService::SetCurrentExecutionMode(uint32_t mode)
{
    t_ExecutionMode = mode;
}

void KrallCompilerService::KrallLog(void*, int32_t type, const char* message, const char* file, int32_t line)
{
    // Indexed by type: 1 gives the warning mode. The cast turns a negative type into a large
    // number, so it fails the range check like 3 does, and only the stack trace flag remains.
    constexpr uint32_t kModes[] = {kScriptLog, kWarningBit12, kErrorBit11};
    LogFromCompiledCode(kNoStackTrace | (uint32_t(type) < std::size(kModes) ? kModes[type] : 0), message, file, line);
}

void KrallCompilerService::KrallRuntimeLog(void*, int32_t type, const char* message, const char* file, int32_t line)
{
    // Unlike KrallLog, this uses the script error mode and asks for a stack trace.
    constexpr uint32_t kModes[] = {kScriptLog, kWarning, kScriptError};
    LogFromCompiledCode(kStackTraceIncluded | (uint32_t(type) < std::size(kModes) ? kModes[type] : 0), message, file,
                        line);
}
