/*
 * Defines a complete small subsystem kind: the function tables that plug-ins see, the instance and
 * the descriptor. A descriptor object serves as a prototype first: it registers the plug-in
 * interfaces and reads the entries under "examples" in a manifest into new descriptors. Each of
 * those can then create an ExampleSubsystem, which holds a plug-in's functions in `provider`.
 * There are three data layouts, so the tables are templates.
 */
#pragma once

#include "Modules/Subsystems/SubsystemInstance.h"

// A kind of subsystem that serves no device. It shows what one needs, and how plug-ins that were built for older
// versions of its interface go on working: see ExampleProvider.cpp.

struct ExampleDataV1
{
    // Plug-ins are compiled against these layouts, so existing fields must keep their order and
    // type. Each version repeats the former one and appends a field: with 8-byte pointers,
    // theString lies at offset 8 and theDouble at 16.
    bool theBool = false;
    float theFloat = 0;
};
struct ExampleDataV2
{
    bool theBool = false;
    float theFloat = 0;
    const char* theString = nullptr;
};
struct ExampleData
{
    bool theBool = false;
    float theFloat = 0;
    const char* theString = nullptr;
    double theDouble = 0;
};

/// The functions of a plug-in for the subsystem.
template <class Data>
struct ExampleProviderOf
{
    void* userData = nullptr;
    int32_t (*fnA)(void* handle, void* userData, const Data* data) = nullptr;
    int32_t (*fnB)(void* handle, void* userData, void* argument) = nullptr;
};
using ExampleProviderV1 = ExampleProviderOf<ExampleDataV1>;
using ExampleProviderV2 = ExampleProviderOf<ExampleDataV2>;
using ExampleProvider = ExampleProviderOf<ExampleData>;

/// The functions for plug-ins, in each version.
template <class Provider>
struct ExampleInterface
{
    SubsystemResult (*RegisterLifecycleProvider)(const char* pluginName, const char* id,
                                                 const QuarnLifecycleProvider* provider);
    int32_t (*RegisterExampleProvider)(void* handle, const Provider* provider);
    int32_t (*PrintExample)(void* handle, const char* tag);
    int32_t (*PrintBool)(void* handle, const bool* value);
};
void RegisterExampleInterfaces();

class ExampleSubsystem : public SubsystemInstance
{
public:
    ScriptingClassPtr GetScriptingClass() const override;

    // These defaults return 0, so fnA and fnB can be called before a plug-in has supplied its own.
    ExampleProvider provider = {nullptr, [](void*, void*, const ExampleData*) { return 0; },
                                [](void*, void*, void*) { return 0; }};
    ExampleData data;
    bool flag = false; ///< for scripts
};

class ExampleSubsystemDescriptor : public SubsystemDescriptor
{
public:
    uint32_t GetLegacyVRKind() const override { return 1; }
    std::unique_ptr<SubsystemInstance> CreateInstance() const override { return std::make_unique<ExampleSubsystem>(); }
    // Runs on the prototype, which stays as it is; the results are separate objects in the list.
    std::unique_ptr<SubsystemDescriptorList> ParseDescriptors(JSONRead& manifest) const override
    {
        return ReadSubsystemDescriptors<ExampleSubsystemDescriptor>(manifest, GetManifestKey());
    }
    ScriptingClassPtr GetScriptingClass() const override;
    void RegisterPluginInterfaces() const override { RegisterExampleInterfaces(); }
    const char* GetManifestKey() const override { return "examples"; }

    static const char* GetTypeString() { return "ExampleSubsystemDescriptor"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        // The names are manifest keys, so changing one stops existing manifests from setting that
        // flag.
        SubsystemDescriptor::Transfer(transfer);
        transfer.Transfer(supportsEditorMode, "supportsEditorMode");
        transfer.Transfer(disableBackbufferMSAA, "disableBackbufferMSAA");
        transfer.Transfer(stereoscopicBackbuffer, "stereoscopicBackbuffer");
        transfer.Transfer(usePBufferEGL, "usePBufferEGL");
    }

    bool supportsEditorMode = false;
    bool disableBackbufferMSAA = false;
    bool stereoscopicBackbuffer = false;
    bool usePBufferEGL = false;
};
