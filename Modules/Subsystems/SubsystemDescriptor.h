#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Serialize/JSONRead.h"

#include <map>
#include <memory>

class SubsystemInstance;

enum SubsystemResult : uint8_t
{
    kSubsystemSuccess = 0,
    kSubsystemFailure = 1,
    kSubsystemInvalidArguments = 2
};

/// How a plug-in serves a subsystem. `handle` is the SubsystemInstance, which the plug-in hands back to the engine's
/// interfaces; `argument` is the user data, or a ManagedProviderContext where scripts do the work. Part of the
/// interface for plug-ins.
struct QuarnLifecycleProvider
{
    using Callback = int32_t (*)(void* handle, void* argument); ///< 0: success

    void* userData = nullptr;
    Callback Initialize = nullptr;
    Callback Start = nullptr;
    Callback Stop = nullptr;
    Callback Shutdown = nullptr;
};

/// A value that a plug-in's manifest gives for others to read.
struct SubsystemProperty
{
    enum Type : uint32_t
    {
        kString,
        kInteger,
        kDouble,
        kBool
    };

    Type type = kString;
    core::string stringValue;
    union
    {
        int32_t integer;
        double number = 0;
        bool boolean;
    };
};

/// A plug-in, as its manifest describes it.
struct SubsystemPluginRecord
{
    core::string name;
    core::string version;
    core::string libraryName;
    core::string manifestPath;
    /// Whether the plug-in does the work for others, whose subsystems are written in scripts.
    bool supportsManagedProviders = false;
    std::map<core::string, SubsystemProperty> properties;

    void* library = nullptr; ///< while a subsystem needs it. It stays loaded afterwards
};

/// Names the plug-in that runs a subsystem which is written in scripts.
struct SubsystemManagedProviderDescriptor
{
    core::string supportName;
    core::string supportVersion;

    static const char* GetTypeString() { return "SubsystemManagedProviderDescriptor"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(supportName, "supportName");
        transfer.Transfer(supportVersion, "supportVersion");
    }
};

class SubsystemDescriptorList;

/// One subsystem that a plug-in offers, such as a display or an input system. Each kind has a class of its own, with
/// what the manifest tells besides:
///
///     struct XRMeshSubsystemDescriptor : SubsystemDescriptor { ... };
///     SubsystemRegistry::Get().RegisterSubsystemType(std::make_unique<XRMeshSubsystemDescriptor>());
class SubsystemDescriptor
{
public:
    virtual ~SubsystemDescriptor() = default;

    /// Bits of the old VR devices that it can take the place of.
    virtual uint32_t GetLegacyVRKind() const { return 0; }
    virtual std::unique_ptr<SubsystemInstance> CreateInstance() const = 0;
    /// Reads all descriptors of this kind in a manifest: see ReadSubsystemDescriptors.
    virtual std::unique_ptr<SubsystemDescriptorList> ParseDescriptors(JSONRead& manifest) const = 0;
    /// Returns null when scripts don't know the kind.
    virtual ScriptingClassPtr GetScriptingClass() const = 0;
    /// Offers plug-ins the functions of this kind.
    virtual void RegisterPluginInterfaces() const = 0;
    /// The key under which descriptors of this kind stand in a manifest.
    virtual const char* GetManifestKey() const = 0;
    virtual void OnDescriptorLoaded() {}
    virtual void OnDescriptorsCleared() {}

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(id, "id");
        transfer.Transfer(overrideLegacyVR, "overrideLegacyVR");
        transfer.Transfer(managedInfo, "managedInfo");
    }

    core::string id;
    bool overrideLegacyVR = false; ///< it may stand in for an old VR device whose name is part of its ID
    SubsystemManagedProviderDescriptor managedInfo;

    SubsystemPluginRecord* plugin = nullptr;
    QuarnLifecycleProvider lifecycle; ///< empty until the plug-in has registered one
};

class SubsystemDescriptorList
{
public:
    virtual ~SubsystemDescriptorList() = default;
    virtual uint32_t GetCount() const = 0;
    virtual SubsystemDescriptor& GetDescriptor(uint32_t index) = 0;
};

/// Reads the list of descriptors under the key. For ParseDescriptors.
template <class Descriptor>
std::unique_ptr<SubsystemDescriptorList> ReadSubsystemDescriptors(JSONRead& manifest, const char* key)
{
    struct List : SubsystemDescriptorList
    {
        uint32_t GetCount() const override { return uint32_t(descriptors.size()); }
        SubsystemDescriptor& GetDescriptor(uint32_t index) override { return descriptors[index]; }

        dynamic_array<Descriptor> descriptors{kMemSubsystems};
    };
    auto list = std::make_unique<List>();
    manifest.Transfer(list->descriptors, key);
    return list;
}
