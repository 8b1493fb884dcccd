#pragma once

#include "Modules/Subsystems/SubsystemDescriptor.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

/// A subsystem that somebody has created. What it does lies with the plug-in; each kind has a class of its own, with
/// what the engine needs for it. See SubsystemRegistry. Main thread only.
class SubsystemInstance
{
public:
    SubsystemInstance() = default;
    SubsystemInstance(const SubsystemInstance&) = delete;
    virtual ~SubsystemInstance();

    // These call the plug-in, and return 0 for success. Overrides must call them, too.
    virtual int32_t Initialize();
    virtual int32_t Start(); ///< does nothing when it runs already
    virtual void Stop();
    virtual void Shutdown(); ///< stops it first

    /// The class of the object that scripts get. Null when they don't know it.
    virtual ScriptingClassPtr GetScriptingClass() const = 0;

    bool IsRunning() const { return m_IsRunning; }
    SubsystemDescriptor& GetDescriptor() const { return *m_Descriptor; }
    /// Call it before the subsystem is initialised.
    void SetDescriptor(SubsystemDescriptor& descriptor) { m_Descriptor = &descriptor; }

    /// Sets the object that stands for the subsystem in scripts. The subsystem doesn't keep it alive.
    void SetScriptingObject(ScriptingObjectPtr object);
    ScriptingObjectPtr GetScriptingObject() const { return m_ScriptingObject.Resolve(); } ///< may be null

    /// Memory that goes with the subsystem.
    template <class T>
    T* TrackAllocation(const T& value)
    {
        T* const copy = NewWithLabel<T>(kMemSubsystems, value);
        static_assert(std::is_trivially_destructible_v<T>);
        m_TrackedAllocations.push_back(copy);
        return copy;
    }
    size_t GetTrackedAllocationCount() const { return m_TrackedAllocations.size(); }

private:
    int32_t Call(QuarnLifecycleProvider::Callback callback);

    ScriptingGCHandle m_ScriptingObject;
    dynamic_array<void*> m_TrackedAllocations{kMemSubsystems};
    bool m_IsRunning = false;
    SubsystemDescriptor* m_Descriptor = nullptr;
};

/// Plug-ins get this if scripts do the work.
struct ManagedProviderContext
{
    void* userData;
    char pluginPath[256]; ///< of the manifest
    char id[256];
};
static_assert(sizeof(ManagedProviderContext) == 520);
