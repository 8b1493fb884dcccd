#pragma once

#include "Modules/Subsystems/SubsystemInstance.h"

/// Knows the subsystems that plug-ins offer, and those that have been created. Each plug-in has a folder with a
/// "QuarnSubsystemsManifest.json" under "QuarnSubsystems", beside the game's data; it is loaded when one of its
/// subsystems is first wanted. Main thread only.
///
///     SubsystemRegistry& registry = SubsystemRegistry::Get();
///     for (SubsystemDescriptor* descriptor : registry.GetNativeDescriptors())
///         if (SubsystemInstance* subsystem = registry.CreateSubsystemInstance(*descriptor))
///             subsystem->Start();
class SubsystemRegistry
{
public:
    static SubsystemRegistry& Get();
    /// Destroys the registry with all subsystems. The next one to ask gets an empty registry.
    static void Destroy();

    SubsystemRegistry() = default;
    SubsystemRegistry(const SubsystemRegistry&) = delete;
    ~SubsystemRegistry();

    /// Adds a kind of subsystems. Its prototype reads the descriptors.
    void RegisterSubsystemType(std::unique_ptr<SubsystemDescriptor> prototype);

    /// Reads all manifests again. Destroys the subsystems and descriptors that there were.
    void DiscoverSubsystems();
    bool HasDisplayDescriptors() const { return m_HasDisplayDescriptors; }
    /// The descriptors of everything that can be created, in the order in which they were found.
    const dynamic_array<SubsystemDescriptor*>& GetNativeDescriptors() const { return m_NativeDescriptors; }
    const dynamic_array<std::unique_ptr<SubsystemPluginRecord>>& GetPlugins() const { return m_Plugins; }

    /// Makes a subsystem, and loads its plug-in if need be. Returns null, with the reason on the console, when that
    /// fails. There is one subsystem for each descriptor: asking again returns the same one.
    SubsystemInstance* CreateSubsystemInstance(SubsystemDescriptor& descriptor);
    /// Destroys a subsystem. Nothing happens for null, and for one that is gone.
    void DestroySubsystemInstance(SubsystemInstance* instance);
    /// Whether the subsystem is still there.
    bool HasInstance(const SubsystemInstance* instance) const;

    /// Gives scripts new objects for all descriptors and subsystems.
    void RebuildManagedMirror();

    /// Plug-ins tell here who serves a descriptor, through the first function of each kind's interface. The names are
    /// shorter than 128 characters.
    static SubsystemResult RegisterLifecycleProvider(const char* pluginName, const char* id,
                                                     const QuarnLifecycleProvider* provider);

private:
    using ProviderKey = std::pair<core::string, core::string>; // of the plug-in and the descriptor

    void DiscoverPlugin(const core::string& manifestPath);
    void ReadDescriptors(SubsystemDescriptor& prototype, SubsystemPluginRecord& plugin, JSONRead& manifest);
    bool ApplyLifecycleProviders();
    const QuarnLifecycleProvider* FindProvider(const SubsystemDescriptor& descriptor) const;
    int CopyProviderToMatchingDescriptors(const SubsystemPluginRecord& support, const QuarnLifecycleProvider& provider);
    SubsystemPluginRecord* FindSupportPlugin(const SubsystemManagedProviderDescriptor& wanted) const;
    bool LoadLibraries(SubsystemDescriptor& descriptor);
    void ClearInstances();
    void ClearDescriptors();

    std::map<ProviderKey, QuarnLifecycleProvider> m_Providers;
    dynamic_array<std::unique_ptr<SubsystemPluginRecord>> m_Plugins{kMemSubsystems};
    dynamic_array<std::unique_ptr<SubsystemDescriptor>> m_Prototypes{kMemSubsystems};
    dynamic_array<std::unique_ptr<SubsystemDescriptorList>> m_DescriptorLists{kMemSubsystems}; // own the descriptors
    dynamic_array<SubsystemDescriptor*> m_NativeDescriptors{kMemSubsystems};
    dynamic_array<SubsystemDescriptor*> m_SupportDescriptors{kMemSubsystems}; // of plug-ins that serve scripts
    dynamic_array<std::unique_ptr<SubsystemInstance>> m_Instances{kMemSubsystems};
    bool m_HasDisplayDescriptors = false;
};
