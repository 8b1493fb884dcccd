/*
 * Lets plug-in subsystems stand in for old VR devices. CreateLegacySubsystems picks descriptors by
 * device name and kind and adds their instances to one static list, which the start, stop and
 * destroy functions then walk. The registry may drop instances at other times, so the list is
 * reached through GetInstances, which first removes what the registry no longer knows.
 */
#include "Modules/XR/LegacySubsystems.h"

#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Runtime/Logging/Console.h"

#include <algorithm>

/// Returns the instances without those that scripts or a new device have destroyed.
static dynamic_array<SubsystemInstance*>& GetInstances()
{
    static dynamic_array<SubsystemInstance*> s_Instances(kMemVR);
    erase_if(s_Instances,
             [](const SubsystemInstance* instance) { return !SubsystemRegistry::Get().HasInstance(instance); });
    return s_Instances;
}

uint32_t CreateLegacySubsystems(core::string_ref deviceName, uint32_t kindMask)
{
    if (kindMask == 0)
        return 0;
    uint32_t createdKinds = 0;
    SubsystemRegistry& registry = SubsystemRegistry::Get();
    // This is a copy, so the loop stays valid if creating an instance changes the registry's list.
    const dynamic_array<SubsystemDescriptor*> descriptors = registry.GetNativeDescriptors();
    for (SubsystemDescriptor* descriptor : descriptors)
    {
        const uint32_t kind = descriptor->GetLegacyVRKind();
        // With kindMask 3, a first match of kind 1 makes createdKinds 1, a second of kind 1 is
        // skipped, and one of kind 2 makes it 3. A failed creation leaves its bit clear, so a
        // later descriptor of that kind gets its turn.
        if (!descriptor->overrideLegacyVR || !(kind & kindMask) || (kind & createdKinds) ||
            !core::string_ref(descriptor->id).contains(deviceName))
            continue;
        if (SubsystemInstance* const instance = registry.CreateSubsystemInstance(*descriptor))
        {
            dynamic_array<SubsystemInstance*>& instances = GetInstances();
            // An instance that is already listed isn't added twice, or it would be started and
            // stopped twice.
            if (!contains(instances, instance))
                instances.push_back(instance);
            createdKinds |= kind;
        }
        else
            PrintfConsole("VR Support: couldn't initialize %s\n", descriptor->plugin->libraryName.c_str());
    }
    return createdKinds;
}

bool StartLegacySubsystems()
{
    // Start returns 0 on success. Instances started before a failing one stay started until
    // StopLegacySubsystems.
    return std::ranges::all_of(GetInstances(), [](SubsystemInstance* instance) { return instance->Start() == 0; });
}

void StopLegacySubsystems()
{
    for (SubsystemInstance* instance : GetInstances())
        instance->Stop();
}

void DestroyLegacySubsystems()
{
    // Walks a copy, because GetInstances erases from the list itself and may be reached again
    // while an instance is destroyed.
    for (SubsystemInstance* instance : dynamic_array<SubsystemInstance*>(GetInstances()))
        SubsystemRegistry::Get().DestroySubsystemInstance(instance);
    GetInstances().clear_dealloc();
}
