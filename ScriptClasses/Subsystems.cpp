/*
 * Keeps the script objects that stand for the engine's subsystems and their descriptors. The
 * engine hands over each object with its native pointer, Add puts it in one of two shared lists,
 * and Forget cuts the objects of a list loose when the engine clears it. Lookups go through
 * AskForAll first, which makes sure that both lists exist.
 */
#include "ScriptClasses/Subsystems.h"

#include <algorithm>

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.SubsystemsModule.dll";

// Null until somebody asks for them.
static List<IntegratedSubsystemDescriptor*>* s_Descriptors;
static List<IntegratedSubsystem*>* s_Subsystems;

/// Cuts the ties to subsystems that are gone, or get new objects.
template <class T>
static void Forget(List<T*>*& list)
{
    // Game code may still hold these objects. With a null pointer, IntegratedSubsystem::IsRunning
    // returns false without calling the engine.
    if (list)
        for (T* each : *list)
            each->m_Ptr = nullptr;
    list = nullptr;
}

// Makes the list at the first entry, since the engine may hand over objects before anybody has
// asked for a list.
template <class T>
static void Add(List<T*>*& list, void* native, T* object)
{
    object->m_Ptr = native;
    if (!list)
        list = New<List<T*>>();
    list->Add(object);
}

static void AskForAll()
{
    // The call can bring descriptors in through InitializeManagedDescriptor, which makes the list;
    // hence the second test below. An empty list also counts as asked, so the call is not repeated
    // until ClearManagedDescriptors drops the list.
    if (!s_Descriptors)
        CallEngine<"QuarnEngine.SubsystemManager::StaticConstructScriptingClassMap">();
    if (!s_Descriptors)
        s_Descriptors = New<List<IntegratedSubsystemDescriptor*>>();
    if (!s_Subsystems)
        s_Subsystems = New<List<IntegratedSubsystem*>>();
}

List<IntegratedSubsystemDescriptor*>* SubsystemManager::GetAllSubsystemDescriptors()
{
    AskForAll();
    // This is the shared list itself, not a copy: what a caller removes is missing from later
    // answers too.
    return s_Descriptors;
}

List<IntegratedSubsystem*>* SubsystemManager::GetAllSubsystems()
{
    AskForAll();
    // Leaves out objects whose native pointer has become null. The result replaces the shared
    // list, so lists handed out earlier stay as they are, while later additions show up in the
    // newest one.
    auto* const living = New<List<IntegratedSubsystem*>>();
    for (IntegratedSubsystem* subsystem : *s_Subsystems)
        if (subsystem->m_Ptr)
            living->Add(subsystem);
    return s_Subsystems = living;
}

IntegratedSubsystem* IntegratedSubsystemDescriptor::Create()
{
    void* const native = CallEngine<"QuarnEngine.SubsystemDescriptorBindings::Create", void*>(m_Ptr);
    if (!native)
        return nullptr;
    // The engine returns only a native pointer. Its object comes in through
    // InitializeIntegratedSubsystem, so it is looked up by that pointer, and the result is null if
    // no object has it.
    for (IntegratedSubsystem* subsystem : *SubsystemManager::GetAllSubsystems())
        if (subsystem->m_Ptr == native)
        {
            subsystem->subsystemDescriptor = this;
            return subsystem;
        }
    return nullptr;
}

static const auto s_IntegratedSubsystem =
    Class<IntegratedSubsystem, System::Object>("QuarnEngine.IntegratedSubsystem", kAssembly).ConstructedAtBirth();
static const auto s_IntegratedSubsystemDescriptor =
    Class<IntegratedSubsystemDescriptor, System::Object>("QuarnEngine.IntegratedSubsystemDescriptor", kAssembly)
        .ConstructedAtBirth();
static const auto s_SubsystemManager =
    Class<void, System::Object>("QuarnEngine.SubsystemManager", kAssembly)
        .StaticMethod("ReloadSubsystemsStarted", [] {})
        .StaticMethod("ReloadSubsystemsCompleted", [] {})
        .StaticMethod("ClearSubsystems", [] { Forget(s_Subsystems); })
        .StaticMethod("InitializeIntegratedSubsystem",
                      [](void* native, IntegratedSubsystem* subsystem)
                      {
                          // Add comes first because it sets m_Ptr, which the player reads from the
                          // object that SetHandle passes.
                          Add(s_Subsystems, native, subsystem);
                          CallEngine<"QuarnEngine.IntegratedSubsystem::SetHandle">(subsystem, subsystem);
                      });
static const auto s_SubsystemDescriptorStore =
    Class<void, System::Object>("QuarnEngine.SubsystemsImplementation.SubsystemDescriptorStore", kAssembly)
        .StaticMethod("ClearManagedDescriptors", [] { Forget(s_Descriptors); })
        .StaticMethod("InitializeManagedDescriptor", [](void* native, IntegratedSubsystemDescriptor* descriptor)
                      { Add(s_Descriptors, native, descriptor); });
static const auto s_ExampleSubsystem =
    Class<Subsystems::ExampleSubsystem, IntegratedSubsystem>("QuarnEngine.Subsystems.ExampleSubsystem", kAssembly)
        .ConstructedAtBirth();
static const auto s_ExampleSubsystemDescriptor =
    Class<Subsystems::ExampleSubsystemDescriptor, IntegratedSubsystemDescriptor>(
        "QuarnEngine.Subsystems.ExampleSubsystemDescriptor", kAssembly)
        .ConstructedAtBirth();

} // namespace QuarnEngine
