/*
 * Opens the script assemblies, finds script classes in them and maps native classes to script
 * classes and back. SetScriptingAssemblies must store the list before AwakeFromLoad runs, which
 * opens the assemblies, sets up the class caches, calls the scripts' start-up methods, binds the
 * native types and then announces that scripts are loaded. One index stands for the same assembly
 * in the names, the types and the images. Lookups of hashes and of native types by script class
 * are binary searches, so those arrays must stay sorted.
 */
#include "Runtime/Mono/MonoManager.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/NativeTypeTransfer.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingStackTrace.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

namespace
{
// These live outside the manager, so the list can be set, counted and asked for types before a
// manager exists.
dynamic_array<core::string> s_AssemblyNames;
dynamic_array<int32_t> s_AssemblyTypes;
void ForgetAssemblies(void*)
{
    s_AssemblyNames.clear_dealloc();
    s_AssemblyTypes.clear_dealloc();
}
// Only the cleanup function is given; there is nothing to do at initialization.
InitializeCleanupRecord s_ForgetAssemblies(nullptr, &ForgetAssemblies);

/// Assemblies of these types are searched for what the first one lacks.
constexpr int32_t kSearchedAssemblyTypes = 6;
// Has no bit in common with kSearchedAssemblyTypes (32 & 6 is 0), so an assembly without a type is
// left out of the wider search.
constexpr int32_t kNoAssemblyType = 32;

// FindModuleClass tries these in order and takes the first hit, so the order decides when a module
// has one class name in two namespaces. A native class whose script class lies in a namespace not
// listed here gets no match.
constexpr const char* kNamespaces[] = {
    "QuarnEngine",
    "QuarnEngine.Audio",
    "QuarnEngine.Playables",
    "QuarnEngine.Playables.Audio",
    "QuarnEngine.Q2D",
    "QuarnEngine.AI",
    "QuarnEngine.Profiling",
    "QuarnEngine.XR",
    "QuarnEngine.Rendering",
    "QuarnEngine.Experimental.Rendering",
    "QuarnEngine.Animations",
    "QuarnEngine.Tilemaps",
    "QuarnEngine.Experimental.Q2D",
    "QuarnEngine.Video",
    "QuarnEngine.VFX",
};

/// An array that is stored as a container of another name.
template <class T>
struct StoredAsSet
{
    // Refers to the caller's array, so reading fills that array directly and the wrapper must not
    // outlive it.
    dynamic_array<T>& values;
    static const char* GetTypeString() { return CommonTypeTreeString("set"); }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.TransferArray(values);
    }
};

// Holds the pairs in a flat array. Nothing here sorts them, so whoever searches them with
// FindSorted must see to their order.
template <class Key, class Value>
struct StoredAsMap
{
    dynamic_array<std::pair<Key, Value>>& entries;
    static const char* GetTypeString() { return CommonTypeTreeString("map"); }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.TransferArray(entries);
    }
};
// Lets the compiler take Key and Value from the array, so that Transfer needn't spell them out.
template <class Key, class Value>
StoredAsMap(dynamic_array<std::pair<Key, Value>>&) -> StoredAsMap<Key, Value>;

// Finds the first entry that isn't less than the key, then tests for equality to tell a hit from
// the next larger key. With keys 2, 5 and 9, a search for 6 stops at 9 and returns an empty Value.
// The entries must be sorted by the same isLess.
template <class Key, class Value>
Value FindSorted(const dynamic_array<std::pair<Key, Value>>& entries, const Key& key,
                 bool (*isLess)(const Key&, const Key&))
{
    const auto* found = std::lower_bound(entries.begin(), entries.end(), key,
                                         [&](const std::pair<Key, Value>& entry, const Key& wanted)
                                         { return isLess(entry.first, wanted); });
    return found != entries.end() && found->first == key ? found->second : Value();
}
} // namespace

MonoManager* GetMonoManager()
{
    return static_cast<MonoManager*>(GetManagerFromContext(kMonoManager));
}

// LoadAssemblies reads the names only when the manager awakes, so a later call would leave the
// images belonging to the old list. The lengths aren't compared; a name without a type counts as
// kNoAssemblyType.
void SetScriptingAssemblies(const dynamic_array<core::string>& names, const dynamic_array<int32_t>& types)
{
    s_AssemblyNames = names;
    s_AssemblyTypes = types;
}

int32_t GetAssemblyCount()
{
    return int32_t(s_AssemblyNames.size());
}

int32_t GetAssemblyType(int32_t index)
{
    // The cast turns a negative index into a huge one, so a single comparison guards both ends.
    return size_t(index) < s_AssemblyTypes.size() ? s_AssemblyTypes[index] : kNoAssemblyType;
}

MonoManager::MonoManager(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    // From here on GetMonoManager returns this object, although no assembly is open before
    // AwakeFromLoad. MonoScript::Rebuild therefore tests for a missing manager and for an empty
    // image list.
    SetManagerPtrInContext(kMonoManager, this);
}

MonoManager::~MonoManager()
{
    // Set first, so that whatever the next two calls reach can already see that scripts must not
    // be called.
    m_IsDestroying = true;
    SetScriptStackTraceProvider(nullptr);
    CleanupScriptingClassCaches();
}

template <class TransferFunction>
void MonoManager::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    StoredAsMap scriptHashes{m_ScriptHashes};
    StoredAsMap runtimeClassHashes{m_RuntimeClassHashes};
    StoredAsSet<PPtr<MonoScript>> scripts{m_ScriptManager.GetScripts()};
    // The order, the names and the version are part of the stored format, so changing them affects
    // data that is already written.
    transfer.Transfer(scriptHashes, "m_ScriptHashes");
    transfer.Transfer(runtimeClassHashes, "m_RuntimeClassHashes");
    transfer.Transfer(scripts, "m_Scripts");
    // These keys are pointers, whose order can differ from run to run, so the stored order is of
    // no use for the search. The script hashes have plain values as keys and stay as read;
    // FindScriptHash counts on their stored order.
    if constexpr (TransferFunction::kIsReading)
        std::sort(m_RuntimeClassHashes.begin(), m_RuntimeClassHashes.end(),
                  [](const auto& a, const auto& b) { return a.first < b.first; });
}
IMPLEMENT_OBJECT_TRANSFER(MonoManager)
REGISTER_NATIVE_CLASS(MonoManager, "Core")

void MonoManager::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // Set before any assembly is opened, so that it is in place when the first script code runs
    // further down.
    trenox_set_find_plugin_callback([](const char* name) { return FindAndLoadPlugin(name); });
    LoadAssemblies();
    // This follows LoadAssemblies because script classes are looked up in the images that it
    // opens. The old entries are dropped before new ones are made.
    CleanupScriptingClassCaches();
    SetupScriptingClassCaches();

    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    ScriptingInvocation(classes.QuarnSynchronizationContext_InitializeSynchronizationContext).InvokeChecked();
    if (const ScriptingMethodPtr method = FindScriptingMethodInClass("QuarnEngine.dll", "QuarnEngine",
                                                                     "UnhandledExceptionHandler", "RegisterUECatcher"))
        ScriptingInvocation(method).Invoke();
    if (classes.StackTraceUtility_SetProjectFolder)
    {
        core::string folder(GetFileSystem()->GetCurrentDirectory());
        // A folder "/games/demo" is passed as "/games/demo/", but an empty one stays empty, as a
        // lone slash would name the root.
        if (!folder.empty())
            folder += '/';
        ScriptingInvocation invocation(classes.StackTraceUtility_SetProjectFolder);
        invocation.AddString(folder);
        invocation.Invoke();
    }

    BindNativeTypes();
    SetScriptStackTraceProvider(&ExtractScriptingStackTraceForLog);
    // Comes last, so that listeners find the classes, the native types and the log's stack traces
    // ready.
    GlobalCallbacks::Get().scriptsLoaded.Invoke();
}

void MonoManager::LoadAssemblies()
{
    m_AssemblyIndices.clear();
    m_AssemblyImages.clear();
    // Each listed name gets a slot, even if its assembly fails to open, so that an index means the
    // same here as in the names and types.
    m_AssemblyImages.resize(s_AssemblyNames.size());
    for (size_t i = 0; i < s_AssemblyNames.size(); ++i)
    {
        const core::string& name = s_AssemblyNames[i];
        const TrenoxAssembly* assembly =
            name.empty() ? nullptr : trenox_domain_assembly_open(scripting_domain_get(), name.c_str());
        m_AssemblyImages[i] = assembly ? trenox_assembly_get_image(assembly) : nullptr;
        // The slot stays null and the name isn't entered in m_AssemblyIndices, so FindClass treats
        // the assembly as unknown. An empty name ends up here as well.
        if (!m_AssemblyImages[i])
        {
            PrintfConsole("There is no script assembly '%s', which 'ScriptingAssemblies.json' lists.\n", name.c_str());
            continue;
        }
        m_AssemblyIndices.insert(name, int32_t(i));
        // The listed name is one key and its bare file name another: "Scripts/Game.dll" is found
        // under exactly that and under "Game".
        m_AssemblyIndices.insert(core::string(DeletePathNameExtension(GetLastPathNameComponent(name))), int32_t(i));
    }
}

ScriptingClassPtr MonoManager::FindClass(core::string_ref assembly, const char* nameSpace, const char* name) const
{
    // The core library comes from the runtime itself and is answered before the table of listed
    // assemblies is asked.
    if (assembly == "mscorlib.dll" || assembly == "mscorlib")
        return scripting_image_class_from_name(scripting_get_corlib(), nameSpace, name);

    const auto index = m_AssemblyIndices.find(assembly);
    if (index == m_AssemblyIndices.end())
        return nullptr;
    // The image can't be null here, because only assemblies that were opened have an entry in the
    // table.
    ScriptingClassPtr found = scripting_image_class_from_name(m_AssemblyImages[index->second], nameSpace, name);
    // A miss is final for any assembly but the first; only index 0 goes on to the wider search.
    if (found || index->second != 0)
        return found;
    // Stops at the first hit, so the list order decides between classes of the same name. Types
    // are tested by bits: 2 & 6 is 2, so type 2 is searched, while 16 & 6 is 0, so type 16 is
    // passed over.
    for (size_t i = 1; i < m_AssemblyImages.size() && !found; ++i)
        if (m_AssemblyImages[i] && (GetAssemblyType(int32_t(i)) & kSearchedAssemblyTypes))
            found = scripting_image_class_from_name(m_AssemblyImages[i], nameSpace, name);
    return found;
}

ScriptingClassPtr MonoManager::FindModuleClass(const char* className, const char* moduleName) const
{
    const core::string assembly = core::Format("QuarnEngine.%sModule.dll", moduleName);
    // Module "Physics" gives "QuarnEngine.PhysicsModule.dll". If that isn't open, one test here
    // saves a failing lookup for every namespace.
    if (m_AssemblyIndices.find(assembly) == m_AssemblyIndices.end())
        return nullptr;
    for (const char* nameSpace : kNamespaces)
        if (const ScriptingClassPtr found = FindClass(assembly, nameSpace, className))
            return found;
    return nullptr;
}

// Fills two tables. m_ClassesByNativeType gives each Object type its own script class or the one
// inherited from its base; m_NativeTypesByClass holds only direct pairs. So several native types
// can lead to one script class, but that class leads back to a single type.
void MonoManager::BindNativeTypes()
{
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    const CommonScriptingClasses& common = GetCommonScriptingClasses();
    const ScriptingClassPtr objectClass = scripting_class_from_name("QuarnEngine.dll", "QuarnEngine", "Object");

    m_ClassesByNativeType.clear();
    m_ClassesByNativeType.resize(TypeRegistry::GetRuntimeTypes().size());
    m_NativeTypesByClass.clear();
    // A pair with either side missing is skipped, so a class or type that isn't there simply has
    // no entry.
    const auto bind = [&](ScriptingClassPtr scriptClass, const NativeTypeRecord* type)
    {
        if (scriptClass && type)
            m_NativeTypesByClass.push_back({scriptClass, type});
    };

    // Base classes come first, so that a class without a script class of its own finds that of its base.
    for (const NativeTypeRecord* type : TypeRegistry::GetRuntimeTypes())
    {
        if (!type->IsDerivedFrom(Object::GetClassType()))
            continue;
        const ScriptingClassPtr own = FindModuleClass(type->className, type->moduleName);
        ScriptingClassPtr& scriptClass = m_ClassesByNativeType[type->runtimeTypeIndex];
        // A matching name isn't enough: a class that doesn't derive from the script Object is
        // ignored, and the type takes its base's class instead.
        if (own && objectClass && scripting_class_is_subclass_of(own, objectClass))
        {
            scriptClass = own;
            bind(own, type);
            // Hangs the type on the script class itself too, a second way from class to type
            // beside the sorted array.
            scripting_class_set_userdata(own, const_cast<NativeTypeRecord*>(type));
        }
        else if (type->base)
        {
            // This carries down a whole chain: if only A has a script class, B under A takes it,
            // and C under B then takes it from B's slot.
            scriptClass = m_ClassesByNativeType[type->base->runtimeTypeIndex];
        }
    }
    bind(FindModuleClass("Collision", "Physics"), TypeRegistry::FindTypeByName("Collision"));
    bind(FindModuleClass("Collision2D", "Physics2D"), TypeRegistry::FindTypeByName("Collision2D"));
    bind(common.boolean, TypeRegistry::FindTypeByName("bool"));
    bind(common.int32, TypeRegistry::FindTypeByName("int"));
    bind(common.single, TypeRegistry::FindTypeByName("float"));
    // Scriptable objects are MonoBehaviours natively, so this script class also leads to that
    // type. Like the pairs above, it is entered only for lookups by script class and leaves
    // m_ClassesByNativeType alone.
    bind(classes.ScriptableObject, TypeRegistry::FindTypeByName("MonoBehaviour"));

    const auto isBefore = [](const ClassOfNativeType& a, const ClassOfNativeType& b)
    { return a.scriptClass < b.scriptClass; };
    // The stable sort keeps equal classes in the order they were bound, and unique keeps the first
    // of them, so the earliest binding wins: (X, T1), (Y, T2), (X, T3) with X before Y becomes (X,
    // T1), (Y, T2).
    std::stable_sort(m_NativeTypesByClass.begin(), m_NativeTypesByClass.end(), isBefore);
    m_NativeTypesByClass.erase(std::unique(m_NativeTypesByClass.begin(), m_NativeTypesByClass.end(),
                                           [](const ClassOfNativeType& a, const ClassOfNativeType& b)
                                           { return a.scriptClass == b.scriptClass; }),
                               m_NativeTypesByClass.end());
}

const NativeTypeRecord* MonoManager::FindNativeTypeForClass(ScriptingClassPtr scriptClass) const
{
    const ClassOfNativeType* found = std::lower_bound(
        m_NativeTypesByClass.begin(), m_NativeTypesByClass.end(), scriptClass,
        [](const ClassOfNativeType& entry, ScriptingClassPtr wanted) { return entry.scriptClass < wanted; });
    // The search may stop at a neighbouring class or at the end, hence both tests. A null class
    // finds nothing, because bind never enters one.
    return found != m_NativeTypesByClass.end() && found->scriptClass == scriptClass ? found->nativeType : nullptr;
}

ScriptingImagePtr MonoManager::GetAssemblyImage(int32_t index) const
{
    // Null means either an index outside the list or a listed assembly that couldn't be opened.
    return size_t(index) < m_AssemblyImages.size() ? m_AssemblyImages[index] : nullptr;
}

core::string MonoManager::GetAssemblyName(int32_t index) const
{
    // The image decides, not the list: a listed assembly that failed to open has an empty name
    // here.
    return GetAssemblyImage(index) ? s_AssemblyNames[index] : core::string();
}

int32_t MonoManager::GetAssemblyIndexFromImage(ScriptingImagePtr image) const
{
    const ScriptingImagePtr* found = std::find(m_AssemblyImages.begin(), m_AssemblyImages.end(), image);
    return found != m_AssemblyImages.end() ? int32_t(found - m_AssemblyImages.begin()) : -1;
}

Hash128 MonoManager::FindScriptHash(const Hash128& key) const
{
    // The first word decides and the second breaks ties, so {1, 9} comes before {2, 0}. The plus
    // sign turns the lambda into a function pointer, from which the template can deduce its types.
    return FindSorted(
        m_ScriptHashes, key,
        +[](const Hash128& a, const Hash128& b)
        { return a.words[0] != b.words[0] ? a.words[0] < b.words[0] : a.words[1] < b.words[1]; });
}

Hash128 MonoManager::FindRuntimeClassHash(const NativeTypeRecord& type) const
{
    const NativeTypeRecord* key = &type;
    // Compares addresses, just as the sort in Transfer does; the two must agree or the search
    // misses entries.
    return FindSorted(
        m_RuntimeClassHashes, key,
        +[](const NativeTypeRecord* const& a, const NativeTypeRecord* const& b) { return a < b; });
}
