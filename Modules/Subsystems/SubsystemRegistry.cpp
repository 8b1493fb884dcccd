/*
 * Finds plug-ins by their manifests, keeps their descriptors, and creates, owns and destroys
 * subsystems. DiscoverSubsystems looks for a manifest in each folder entry, and each registered
 * prototype turns its part into descriptors. Plug-ins register lifecycle callbacks under their
 * name and a subsystem ID; ApplyLifecycleProviders copies these into matching descriptors,
 * whichever of the two came first. CreateSubsystemInstance loads the library, initialises the
 * instance and shows it to scripts. Instances point to descriptors and descriptors to plug-in
 * records, so they must be cleared in that order.
 */
#include "Modules/Subsystems/SubsystemRegistry.h"

#include "Modules/Subsystems/SubsystemScriptingClasses.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Modules/AnalyticsInterface.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Player/DataFolder.h"
#include "Runtime/Serialize/JSONDocument.h"
#include "Runtime/Serialize/JSONWrite.h"

#include <algorithm>
#include <cstring>
#include <utility>

using core::string;
using Classes = SubsystemScriptingClasses;

static SubsystemRegistry* s_Registry;

SubsystemRegistry& SubsystemRegistry::Get()
{
    if (!s_Registry)
        s_Registry = NewWithLabel<SubsystemRegistry>(kMemSubsystems);
    return *s_Registry;
}

void SubsystemRegistry::Destroy()
{
    DeleteWithLabel(s_Registry, kMemSubsystems); // plug-ins may still ask for it
    s_Registry = nullptr;
}

SubsystemRegistry::~SubsystemRegistry()
{
    // Shutdown reads the callbacks through the descriptor, so instances have to go while the
    // descriptors still exist.
    ClearInstances();
    ClearDescriptors();
}

// Takes ownership of the prototype. Register kinds before DiscoverSubsystems: a manifest is only
// read by the prototypes known at that time.
void SubsystemRegistry::RegisterSubsystemType(std::unique_ptr<SubsystemDescriptor> prototype)
{
    m_Prototypes.push_back(std::move(prototype));
    m_Prototypes.back()->RegisterPluginInterfaces();
}

// --- Manifests ---

static SubsystemProperty ReadProperty(const JSONValue& value)
{
    // The default type is kString, so null, an array or an object ends up as an empty string.
    // Numbers are told apart by how they are written: 3 becomes kInteger, 3.0 becomes kDouble.
    SubsystemProperty property;
    if (value.IsString())
        property.stringValue = string(value.GetString(), value.GetStringLength());
    else if (value.IsBool())
    {
        property.type = SubsystemProperty::kBool;
        property.boolean = value.GetBool();
    }
    else if (value.IsInt())
    {
        property.type = SubsystemProperty::kInteger;
        property.integer = value.GetInt();
    }
    else if (value.IsDouble())
    {
        property.type = SubsystemProperty::kDouble;
        property.number = value.GetDouble();
    }
    return property;
}

// Parses the text a second time, because the keys under "properties" are free, whereas JSONRead's
// transfers ask for known names. Without such an object the map stays empty; of duplicate keys the
// last one counts.
static void ReadProperties(const string& text, SubsystemPluginRecord& plugin)
{
    JSONDocument document;
    document.Parse<rapidjson::kParseIterativeFlag>(text.c_str(), text.size());
    if (document.HasParseError() || !document.IsObject())
        return;
    const auto properties = document.FindMember("properties");
    if (properties == document.MemberEnd() || !properties->value.IsObject())
        return;
    for (const auto& member : properties->value.GetObject())
        plugin.properties[string(member.name.GetString(), member.name.GetStringLength())] = ReadProperty(member.value);
}

// Starts over from the data folder: all subsystems are shut down and all descriptors replaced, so
// pointers to either are invalid afterwards. Registered lifecycle providers survive.
void SubsystemRegistry::DiscoverSubsystems()
{
    CallSubsystemScript(&Classes::SubsystemManager_ReloadSubsystemsStarted);
    ClearInstances();
    ClearDescriptors();

    const string folder = AppendPathName(GetDataFolder(), "QuarnSubsystems");
    std::set<string> entries;
    if (IsDirectoryCreated(folder))
        GetFolderContentsAtPath(folder, entries, kFullNames, "");
    PrintfConsole("[Subsystems] Discovering subsystems at path %s\n", folder.c_str());
    for (const string& entry : entries)
        DiscoverPlugin(AppendPathName(entry, "QuarnSubsystemsManifest.json"));

    if (GetAnalyticsInterface())
        for (const SubsystemDescriptor* descriptor : m_NativeDescriptors)
        {
            JSONWrite parameters;
            parameters.Transfer(descriptor->id, "id");
            parameters.Transfer(descriptor->plugin->name, "plugin_name");
            parameters.Transfer(descriptor->plugin->version, "version");
            parameters.Transfer(descriptor->plugin->libraryName, "library_name");
            SendAnalyticsEvent("SubsystemInfo", parameters);
        }
    CallSubsystemScript(&Classes::SubsystemManager_ReloadSubsystemsCompleted);
    // The new descriptors start with an empty lifecycle. Providers that plug-ins registered
    // earlier are still stored and get copied in here.
    ApplyLifecycleProviders();
}

void SubsystemRegistry::DiscoverPlugin(const string& manifestPath)
{
    if (!IsFileCreated(manifestPath))
        return;
    string text;
    if (!ReadTextFile(text, manifestPath))
    {
        PrintfConsole("[Subsystems] Failed reading JSON file %s\n", manifestPath.c_str());
        return;
    }

    JSONRead manifest(text);
    auto plugin = std::make_unique<SubsystemPluginRecord>();
    // With broken JSON the record stays blank, so it ends at the check for an empty name below,
    // just like a manifest without one.
    if (!manifest.GetErrorText())
    {
        manifest.Transfer(plugin->name, "name");
        manifest.Transfer(plugin->version, "version");
        manifest.Transfer(plugin->libraryName, "libraryName");
        manifest.Transfer(plugin->supportsManagedProviders, "supportsManagedProviders");
        ReadProperties(text, *plugin);
    }
    if (plugin->name.empty())
    {
        PrintfConsole("[Subsystems] Failed to parse json header for %s (did you forget to include name field?)\n",
                      manifestPath.c_str());
        return;
    }
    plugin->manifestPath = manifestPath;
    if (plugin->libraryName.empty())
        PrintfConsole("[Subsystems] No library name supplied for plugin '%s' - we're assuming this plugin is meant "
                      "only for managed providers. Native providers can't work without the \"libraryName\" field!\n",
                      plugin->name.c_str());

    // The record has its own heap allocation, so the pointers that descriptors keep to it survive
    // growth of m_Plugins. It stays listed even if it yields no descriptors.
    m_Plugins.push_back(std::move(plugin));
    if (m_Prototypes.empty())
        PrintfConsole("[Subsystems] No descriptors registered (did the subsystems get stripped?)\n");
    for (const std::unique_ptr<SubsystemDescriptor>& prototype : m_Prototypes)
        ReadDescriptors(*prototype, *m_Plugins.back(), manifest);
}

// Turns one manifest's entries of one kind into descriptors. The registry keeps pointers into
// `list`, so the list is kept alive in m_DescriptorLists; if all entries are rejected, it is
// dropped on return.
void SubsystemRegistry::ReadDescriptors(SubsystemDescriptor& prototype, SubsystemPluginRecord& plugin,
                                        JSONRead& manifest)
{
    const char* const key = prototype.GetManifestKey();
    std::unique_ptr<SubsystemDescriptorList> list = prototype.ParseDescriptors(manifest);
    if (list->GetCount() == 0)
    {
        PrintfConsole("[Subsystems] No descriptors matched for  %s in %s.\n", key, plugin.manifestPath.c_str());
        return;
    }
    PrintfConsole("[Subsystems] %d '%s' descriptors matched in %s\n", int(list->GetCount()), key,
                  plugin.manifestPath.c_str());
    bool isUsed = false;
    for (uint32_t i = 0; i < list->GetCount(); ++i)
    {
        SubsystemDescriptor& descriptor = list->GetDescriptor(i);
        const SubsystemManagedProviderDescriptor& support = descriptor.managedInfo;
        // Without a library of its own, a plug-in needs another one to run its subsystems. Both
        // name and version must be given: an entry with a supportName but no supportVersion is
        // skipped.
        if (plugin.libraryName.empty() && (support.supportName.empty() || support.supportVersion.empty()))
        {
            PrintfConsole("[Subsystems] Subsystem descriptor for '%s' in plugin '%s' doesn't have valid "
                          "\"managedInfo\" data and the plugin lists no \"libraryName\", so this provider won't be "
                          "available!\n",
                          descriptor.id.c_str(), plugin.name.c_str());
            continue;
        }
        if (strcmp(descriptor.GetManifestKey(), "displays") == 0)
            m_HasDisplayDescriptors = true;
        descriptor.OnDescriptorLoaded();
        // Descriptors of support plug-ins are kept apart: they lend their provider to others and
        // aren't shown to scripts by RebuildManagedMirror.
        descriptor.plugin = &plugin;
        (plugin.supportsManagedProviders ? m_SupportDescriptors : m_NativeDescriptors).push_back(&descriptor);
        isUsed = true;
    }
    if (isUsed)
        m_DescriptorLists.push_back(std::move(list));
}

// Drops the pointers first, then the lists that hold the descriptors, then the plug-in records
// they refer to. Call ClearInstances before it, as instances use both.
void SubsystemRegistry::ClearDescriptors()
{
    m_HasDisplayDescriptors = false;
    for (SubsystemDescriptor* descriptor : m_NativeDescriptors)
        descriptor->OnDescriptorsCleared();
    m_NativeDescriptors.clear();
    m_SupportDescriptors.clear();
    m_DescriptorLists.clear();
    m_Plugins.clear();
    CallSubsystemScript(&Classes::SubsystemDescriptorStore_ClearManagedDescriptors);
}

// --- Who serves a descriptor ---

SubsystemResult SubsystemRegistry::RegisterLifecycleProvider(const char* pluginName, const char* id,
                                                             const QuarnLifecycleProvider* provider)
{
    constexpr size_t kQuarnSubsystemsStringSize = 128;
    if (!pluginName || !id)
        return kSubsystemInvalidArguments;
    // strnlen stops at the limit, so it reads no more than 128 characters of unterminated text.
    // 127 characters pass, 128 don't.
    if (strnlen(pluginName, kQuarnSubsystemsStringSize) == kQuarnSubsystemsStringSize ||
        strnlen(id, kQuarnSubsystemsStringSize) == kQuarnSubsystemsStringSize)
    {
        PrintfConsole("[Subsystems] pluginName or id longer than kQuarnSubsystemsStringSize.\n");
        return kSubsystemInvalidArguments;
    }
    if (!provider || !provider->Initialize || !provider->Start || !provider->Stop || !provider->Shutdown)
    {
        PrintfConsole("[Subsystems] Invalid QuarnLifecycleProvider.\n");
        return kSubsystemInvalidArguments;
    }
    // Copies the provider, so that it outlasts the caller's struct and later discoveries. A second
    // registration for the same pair replaces the first.
    Get().m_Providers[{pluginName, id}] = *provider;
    return Get().ApplyLifecycleProviders() ? kSubsystemSuccess : kSubsystemFailure;
}

const QuarnLifecycleProvider* SubsystemRegistry::FindProvider(const SubsystemDescriptor& descriptor) const
{
    const auto found = m_Providers.find({descriptor.plugin->name, descriptor.id});
    return found != m_Providers.end() ? &found->second : nullptr;
}

bool SubsystemRegistry::ApplyLifecycleProviders()
{
    bool wasApplied = false;
    for (SubsystemDescriptor* descriptor : m_NativeDescriptors)
        if (const QuarnLifecycleProvider* provider = FindProvider(*descriptor))
        {
            PrintfConsole("[Subsystems] %s successfully registered Provider for %s\n", descriptor->plugin->name.c_str(),
                          descriptor->id.c_str());
            descriptor->lifecycle = *provider;
            wasApplied = true;
        }
    // A support plug-in "S" of version "1.0" gives its provider to each native descriptor whose
    // managedInfo names S and 1.0. This pass comes second, so it overrides a provider which such a
    // descriptor got above.
    for (const SubsystemDescriptor* descriptor : m_SupportDescriptors)
        if (const QuarnLifecycleProvider* provider = FindProvider(*descriptor))
        {
            const char* const name = descriptor->plugin->name.c_str();
            const int count = CopyProviderToMatchingDescriptors(*descriptor->plugin, *provider);
            if (count > 0)
                PrintfConsole("[Subsystems] '%s' successfully registered lifecycle provider for '%i' matching managed "
                              "providers\n",
                              name, count);
            else
                PrintfConsole("[Subsystems] '%s' failed to find any matching lifecycle providers - this should only be "
                              "called from the plugin when a matching subsystem is being created, so this failure case "
                              "should never happen!",
                              name);
            wasApplied |= count > 0;
        }
    return wasApplied;
}

// Compares exact text: "1.0" doesn't match "1.0.0". A descriptor without managedInfo matches no
// plug-in, since DiscoverPlugin refuses empty names.
static bool IsSupportedBy(const SubsystemManagedProviderDescriptor& wanted, const SubsystemPluginRecord& plugin)
{
    return wanted.supportName == plugin.name && wanted.supportVersion == plugin.version;
}

// Hands the same callbacks and user data to each matching descriptor; the plug-in can tell them
// apart by the ID in the ManagedProviderContext.
int SubsystemRegistry::CopyProviderToMatchingDescriptors(const SubsystemPluginRecord& support,
                                                         const QuarnLifecycleProvider& provider)
{
    int count = 0;
    for (SubsystemDescriptor* descriptor : m_NativeDescriptors)
        if (IsSupportedBy(descriptor->managedInfo, support))
        {
            descriptor->lifecycle = provider;
            ++count;
        }
    return count;
}

SubsystemPluginRecord* SubsystemRegistry::FindSupportPlugin(const SubsystemManagedProviderDescriptor& wanted) const
{
    for (const std::unique_ptr<SubsystemPluginRecord>& plugin : m_Plugins)
        if (IsSupportedBy(wanted, *plugin))
            return plugin.get();
    return nullptr;
}

// --- Subsystems ---

static bool LoadLibrary(SubsystemPluginRecord& plugin)
{
    if (!plugin.library)
        FindAndLoadPlugin(plugin.libraryName.c_str(), &plugin.library, true);
    return plugin.library != nullptr;
}

/// Whether the plug-in is part of the program.
static bool IsLinkedStatically(const string& libraryName)
{
    // Goes by the extension, in upper or lower case: "libfoo.a" and "Foo.LIB" count, and
    // LoadLibraries then has nothing to load.
    const core::string_ref extension = GetPathNameExtension(libraryName);
    return std::ranges::any_of(std::initializer_list<const char*>{"a", "lib", "cpp"},
                               [&](const char* known) { return core::EqualsIgnoringCase(extension, known); });
}

// Makes the code available that serves the descriptor. Without a supportVersion that is the
// plug-in's own library, unless it is linked in; otherwise it is the library of the support
// plug-in, and the plug-in's own isn't touched.
bool SubsystemRegistry::LoadLibraries(SubsystemDescriptor& descriptor)
{
    const char* const id = descriptor.id.c_str();
    SubsystemPluginRecord& plugin = *descriptor.plugin;
    if (descriptor.managedInfo.supportVersion.empty())
    {
        PrintfConsole("[Subsystems] Loading plugin %s for subsystem %s...\n", plugin.libraryName.c_str(), id);
        if (IsLinkedStatically(plugin.libraryName) || LoadLibrary(plugin))
            return true;
        PrintfConsole("[Subsystems] Unable to load plugin %s for subsystem %s\n", plugin.libraryName.c_str(), id);
        return false;
    }

    SubsystemPluginRecord* const support = FindSupportPlugin(descriptor.managedInfo);
    if (!support)
    {
        PrintfConsole("[Subsystems] Failed to find managed-provider support library '%s' for subsystem provider '%s' "
                      "in plugin '%s' - can't create provider! Did you forget to include the package that supports "
                      "managed providers at this version?\n",
                      descriptor.managedInfo.supportName.c_str(), id, plugin.name.c_str());
        return false;
    }
    const char* const library = support->libraryName.c_str();
    PrintfConsole("[Subsystems] Loading managed-provider support plugin '%s' for subsystem '%s'...\n", library, id);
    if (LoadLibrary(*support))
        return true;
    PrintfConsole("[Subsystems] Unable to load managed-provider support library '%s' for subsystem '%s'\n", library,
                  id);
    return false;
}

static void ShowToScripts(SubsystemInstance& instance)
{
    CallSubsystemScript(&Classes::SubsystemManager_InitializeIntegratedSubsystem, &instance,
                        instance.GetScriptingClass());
}

// Returns the existing instance if the descriptor has one, so callers may share it. Null means
// that loading, creation or initialisation failed.
SubsystemInstance* SubsystemRegistry::CreateSubsystemInstance(SubsystemDescriptor& descriptor)
{
    const char* const id = descriptor.id.c_str();
    for (const std::unique_ptr<SubsystemInstance>& instance : m_Instances)
        if (&instance->GetDescriptor() == &descriptor)
        {
            PrintfConsole("[Subsystems] Subsystem %s already instantiated, returning reference\n", id);
            return instance.get();
        }
    // Loading comes before Initialize, so a plug-in that registers its provider while it loads has
    // filled the lifecycle by then. Without callbacks, Initialize fails.
    if (!LoadLibraries(descriptor))
        return nullptr;

    std::unique_ptr<SubsystemInstance> created = descriptor.CreateInstance();
    if (!created)
    {
        PrintfConsole("[Subsystems] Could not create instance for subsystem %s\n", id);
        return nullptr;
    }
    created->SetDescriptor(descriptor);
    // Any value but 0 is an error. The instance is then destroyed without Shutdown and isn't shown
    // to scripts.
    if (const int32_t error = created->Initialize())
    {
        PrintfConsole("[Subsystems] Failed to initialize subsystem %s [error: %d]\n", id, error);
        return nullptr;
    }
    SubsystemInstance* const instance = created.get();
    // It joins the list before scripts hear of it, so a script that asks for the same descriptor
    // from there gets this instance, not a second one.
    m_Instances.push_back(std::move(created));
    ShowToScripts(*instance);
    return instance;
}

// Compares addresses without following `instance`, so null or a pointer that isn't in the list
// gives false.
bool SubsystemRegistry::HasInstance(const SubsystemInstance* instance) const
{
    return std::ranges::any_of(m_Instances, [&](const auto& each) { return each.get() == instance; });
}

void SubsystemRegistry::DestroySubsystemInstance(SubsystemInstance* instance)
{
    if (!HasInstance(instance))
        return;
    // It goes first: scripts that hear of its end may destroy it once more.
    const auto found = std::ranges::find_if(m_Instances, [&](const auto& each) { return each.get() == instance; });
    // Keeps the object alive until the end of the function, as Shutdown and the lookup of the
    // library still need it.
    const std::unique_ptr<SubsystemInstance> destroyed = std::move(*found);
    m_Instances.erase(found);
    destroyed->Shutdown();
    // Refers to the field in the plug-in's record: clearing it makes LoadLibrary load anew for the
    // next subsystem. It stays set while another instance uses the same library.
    void*& library = destroyed->GetDescriptor().plugin->library;
    if (std::ranges::none_of(m_Instances,
                             [&](const auto& each) { return each->GetDescriptor().plugin->library == library; }))
        library = nullptr;
}

void SubsystemRegistry::ClearInstances()
{
    CallSubsystemScript(&Classes::SubsystemManager_ClearSubsystems);
    while (!m_Instances.empty()) // scripts may still make some
    {
        // The list is swapped out first, so a script that destroys one of these during Shutdown
        // finds nothing and can't free it twice. Subsystems created meanwhile land in the new list
        // and go in the next round.
        const auto instances = std::exchange(m_Instances, decltype(m_Instances)(kMemSubsystems));
        for (const std::unique_ptr<SubsystemInstance>& instance : instances)
            instance->Shutdown();
        for (const std::unique_ptr<SubsystemInstance>& instance : instances)
            instance->GetDescriptor().plugin->library = nullptr;
    }
}

// Makes the scripts' view match the registry again, without touching the native objects. The old
// entries are cleared before new ones are made, and descriptors come before instances.
void SubsystemRegistry::RebuildManagedMirror()
{
    CallSubsystemScript(&Classes::SubsystemDescriptorStore_ClearManagedDescriptors);
    for (SubsystemDescriptor* descriptor : m_NativeDescriptors)
        CallSubsystemScript(&Classes::SubsystemDescriptorStore_InitializeManagedDescriptor, descriptor,
                            descriptor->GetScriptingClass());
    CallSubsystemScript(&Classes::SubsystemManager_ClearSubsystems);
    for (const std::unique_ptr<SubsystemInstance>& instance : m_Instances)
        ShowToScripts(*instance);
}
