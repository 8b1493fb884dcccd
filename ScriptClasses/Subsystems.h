#pragma once

#include "ScriptClasses/QuarnEngine.h"

/// What plug-ins add to the engine, such as displays and input systems for headsets:
///
///     for (auto* descriptor : *SubsystemManager::GetSubsystemDescriptors<XRDisplaySubsystemDescriptor>())
///         if (auto* display = static_cast<XRDisplaySubsystem*>(descriptor->Create()))
///             display->Start();
namespace QuarnEngine
{

struct IntegratedSubsystemDescriptor;

/// A subsystem that has been created. When it goes, this object stays, and its calls throw.
struct IntegratedSubsystem : System::Object
{
    IntegratedSubsystem() {}

    /// Returns 0 if the subsystem runs now.
    int32_t Start() { return CallEngine<"QuarnEngine.IntegratedSubsystem::Start", int32_t>(this); }
    void Stop() { CallEngine<"QuarnEngine.IntegratedSubsystem::Stop">(this); }
    bool IsRunning() { return m_Ptr && CallEngine<"QuarnEngine.IntegratedSubsystem::IsRunning", bool>(this); }
    void Destroy() { CallEngine<"QuarnEngine.SubsystemBindings::DestroySubsystem">(m_Ptr); }

    void* m_Ptr; // first: the player reads it
    IntegratedSubsystemDescriptor* subsystemDescriptor;
};

/// Describes a subsystem that a plug-in offers, and creates it.
struct IntegratedSubsystemDescriptor : System::Object
{
    IntegratedSubsystemDescriptor() {}

    std::string GetId() { return CallEngine<"QuarnEngine.SubsystemDescriptorBindings::GetId", std::string>(m_Ptr); }
    /// Returns the subsystem. There is one of each: the second call returns the same. Returns null if the plug-in
    /// refuses.
    IntegratedSubsystem* Create();

    void* m_Ptr; // first: the player reads it
};

struct SubsystemManager
{
    static List<IntegratedSubsystemDescriptor*>* GetAllSubsystemDescriptors();
    static List<IntegratedSubsystem*>* GetAllSubsystems();

    // Those of one kind

    template <class Descriptor>
    static List<Descriptor*>* GetSubsystemDescriptors()
    {
        return Select<Descriptor>(GetAllSubsystemDescriptors());
    }
    template <class Subsystem>
    static List<Subsystem*>* GetSubsystems()
    {
        return Select<Subsystem>(GetAllSubsystems());
    }

private:
    template <class T, class All>
    static List<T*>* Select(All* all)
    {
        auto* const selected = New<List<T*>>();
        for (auto* each : *all)
            if (T* const wanted = As<T>(each))
                selected->Add(wanted);
        return selected;
    }
};

namespace Subsystems
{
/// A subsystem that serves no device.
struct ExampleSubsystem : IntegratedSubsystem
{
    ExampleSubsystem() {}

    void PrintExample() { CallEngine<"QuarnEngine.Subsystems.ExampleSubsystem::PrintExample">(this); }
    bool GetBool() { return CallEngine<"QuarnEngine.Subsystems.ExampleSubsystem::GetBool", bool>(this); }
};

#define CALL "QuarnEngine.Subsystems.ExampleSubsystemDescriptor::"
struct ExampleSubsystemDescriptor : IntegratedSubsystemDescriptor
{
    ExampleSubsystemDescriptor() {}

    bool SupportsEditorMode() { return CallEngine<CALL "get_supportsEditorMode", bool>(this); }
    bool DisablesBackbufferMSAA() { return CallEngine<CALL "get_disableBackbufferMSAA", bool>(this); }
    bool HasStereoscopicBackbuffer() { return CallEngine<CALL "get_stereoscopicBackbuffer", bool>(this); }
    bool UsesPBufferEGL() { return CallEngine<CALL "get_usePBufferEGL", bool>(this); }
};
#undef CALL
} // namespace Subsystems

} // namespace QuarnEngine
