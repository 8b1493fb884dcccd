#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Serialize/TransferFamilies.h"

#include <cstddef>
#include <initializer_list>

struct EventEntry;
template <class T>
class dynamic_array;

/// Why an object awakes.
enum AwakeFromLoadMode : int32_t
{
    kAwakeDefault = 0,      ///< created or changed from code
    kAwakeFromFile = 3,     ///< loaded from a file
    kAwakeInstantiated = 4, ///< cloned, or added as a component
    kAwakeActivated = 8,    ///< a component became active with its game object
    kAwakeAnimated = 16,    ///< a value was written by an animation
};

enum HideFlags : uint32_t
{
    kHideFlagSurvivesScenes = 4, ///< the object stays when scene objects are destroyed
    kHideFlagDontUnload = 32,    ///< the object stays when unused assets are unloaded
    kHiddenAndNeverSaved = 61,   ///< the flags of objects that the engine makes for itself
    kHideFlagIsResetting = 64,   ///< the object is being reset: its callbacks may not destroy it
};

/// The events of an object, as its callbacks are told.
enum ObjectEvent : int32_t
{
    kObjectBecameVisible = 0,
    kObjectBecameInvisible = 1,
    kObjectWillBeDestroyed = 2,
    kObjectAnimatorEvent = 3,
};

/// Stands in the body of every native class:
///
///     class TagManager : public GlobalGameManager
///     {
///         DECLARE_NATIVE_CLASS(TagManager, GlobalGameManager, 78)
///         DECLARE_OBJECT_TRANSFER()
///     public:
///         TagManager(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}
///
/// The number is the class ID in stored files. The source file makes the class known to the engine: see
/// ClassRegistration.h.
#define DECLARE_NATIVE_CLASS(Class, Base, id)                                                                          \
public:                                                                                                                \
    using Super = Base;                                                                                                \
    static constexpr char kClassName[] = #Class;                                                                       \
    static constexpr int32_t kPersistentTypeID = id;                                                                   \
    static const NativeTypeRecord& GetClassType()                                                                      \
    {                                                                                                                  \
        return s_ClassType;                                                                                            \
    }                                                                                                                  \
    const NativeTypeRecord& GetType() const override                                                                   \
    {                                                                                                                  \
        return s_ClassType;                                                                                            \
    }                                                                                                                  \
    static inline NativeTypeRecord s_ClassType;                                                                        \
                                                                                                                       \
private:

/// The root of every native class: assets, settings, managers, game objects and components.
///
/// An object is known by its instance ID. The object registry owns it from its registration until it is destroyed;
/// never call `delete` on one. Objects may be made on any thread, and are registered, awoken and destroyed on the main
/// thread.
class Object
{
public:
    static constexpr char kClassName[] = "Object";
    static constexpr int32_t kPersistentTypeID = 0;
    static const NativeTypeRecord& GetClassType() { return s_ClassType; }
    static inline NativeTypeRecord s_ClassType;

    Object(MemLabelId label, ObjectCreationMode mode);
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    // The order of the virtual operations is part of the engine's interface.
protected:
    virtual ~Object() = default;

public:
    virtual void MainThreadCleanup() {} ///< the object has just been unregistered
    virtual void AwakeFromLoad(AwakeFromLoadMode mode) {}
    virtual void AwakeFromLoadThreaded() {} ///< on the loading thread, once the fields are read
    virtual void CheckConsistency() {}      ///< mends fields that don't fit together, before awakening
    virtual void Reset() {}                 ///< stored fields take their defaults
    virtual void ResetFromComponents() {}   ///< after Reset: defaults taken from other components
    virtual bool IsScriptInstance() const { return false; }
    virtual const NativeTypeRecord& GetType() const { return s_ClassType; }
    virtual const char* GetName() const { return ""; }
    virtual void SetName(const char* name) {}
    virtual void SetHideFlags(uint32_t hideFlags);
    virtual size_t GetRuntimeMemorySize() const { return 0; } ///< beyond the object itself
    virtual void SetCachedScriptingObject(ScriptingObjectPtr wrapper);
    virtual bool HasScriptData() const { return false; }
    virtual void VirtualTransferStreamedWrite(StreamedBinaryWrite& transfer) {}
    virtual void VirtualTransferStreamedRead(StreamedBinaryRead& transfer) {}
    virtual void VirtualTransferRemapPPtrs(PPtrRemapTransfer& transfer) {}
    virtual void VirtualTransferTypeTree(TypeTreeGenerator& transfer) {}
    virtual void VirtualTransferSafeRead(SafeBinaryRead& transfer) {}

    template <class TransferFunction>
    void Transfer(TransferFunction&)
    {
    }

    int32_t GetInstanceID() const { return m_InstanceID; }
    MemLabelId GetMemoryLabel() const { return {int32_t(m_Flags & kLabelMask)}; }
    uint32_t GetHideFlags() const { return (m_Flags >> kHideFlagsShift) & kHideFlagsMask; }
    bool HasHideFlag(HideFlags flag) const { return GetHideFlags() & flag; }

    /// Whether the object belongs to a serialized file.
    bool IsPersistent() const { return m_Flags & kPersistentBit; }
    void SetIsPersistent(bool persistent);

    uint32_t GetRuntimeTypeIndex() const { return m_Flags >> kTypeIndexShift; }
    void SetRuntimeTypeIndexFromType();
    bool IsDerivedFrom(const NativeTypeRecord& type) const
    {
        return GetRuntimeTypeIndex() - type.runtimeTypeIndex < type.descendantCount;
    }
    template <class T>
    bool Is() const
    {
        return IsDerivedFrom(T::GetClassType());
    }

    /// Scripts read the instance ID straight out of native objects, at this offset in every class.
    static constexpr size_t GetInstanceIDOffset() { return sizeof(void*); }

    // Callbacks hear what happens to the object. The same callback may be added twice.
    using EventCallback = void (*)(void* userData, Object* sender, int32_t event);
    void AddEvent(EventCallback callback, void* userData);
    void RemoveEvent(EventCallback callback, void* userData);
    bool HasEvent(EventCallback callback, void* userData) const;
    void InvokeEvent(int32_t event);

    /// The script object that stands for this one, kept alive as long as this one lives.
    const ScriptingGCHandle& GetScriptingHandle() const { return m_ScriptingHandle; }

    // --- The object registry. Its operations belong to the main thread, unless they say otherwise. ---

    /// Makes an object of a class. Without an instance ID it gets a fresh one. Returns null when the class is abstract,
    /// or not derived from the requested one. Any thread may call it.
    static Object* Produce(const NativeTypeRecord& requested, const NativeTypeRecord& type, int32_t instanceID,
                           MemLabelId label, ObjectCreationMode mode);

    /// The object with this ID. One that is stored and not in memory is loaded. Null when there is none.
    static Object* IDToPointer(int32_t instanceID);
    /// Never loads, but finds what a loading thread has read. Any thread may call it.
    static Object* IDToPointerThreadSafe(int32_t instanceID);
    /// Finds the object behind a stored link that is being read. On a loading thread the object may still be empty, to
    /// be read later.
    static Object* IDToPointerForRead(int32_t instanceID, bool threaded);
    /// 0 for null.
    static int32_t PointerToID(const Object* object) { return object ? object->m_InstanceID : 0; }
    /// Never loads. Only the main thread, and threads that hold the registry, may call it.
    static Object* FindLoaded(int32_t instanceID);

    static int32_t AllocateNextInstanceID();
    /// Returns the lowest ID; the others follow in steps of 2. Any thread may call it.
    static int32_t AllocateInstanceIDs(uint32_t count);
    void AllocateAndAssignInstanceID();
    void AllocateAndAssignInstanceIDNoLock();
    void RegisterWithExistingInstanceID();
    /// Registers one of a batch of loaded objects; the caller holds the registry for writing.
    void RegisterLoadedObject();

    /// Finds all objects of a class and of those derived from it.
    static void FindObjectsOfType(const NativeTypeRecord& type, dynamic_array<Object*>& objects, bool sorted);
    static size_t CountObjectsOfType(const NativeTypeRecord& type);
    static void FindAllDerivedObjectIDs(const NativeTypeRecord& type, dynamic_array<int32_t>& instanceIDs, bool sorted);
    /// Does the same for several classes. Each object comes once.
    static void FindAllDerivedObjectIDs(std::initializer_list<const NativeTypeRecord*> types,
                                        dynamic_array<int32_t>& instanceIDs);

    static void InitializeRegistry();
    static void CleanupRegistry();

private:
    friend void UnregisterObject(Object* object);
    friend void DeleteUnregisteredObject(Object* object);
    friend class PersistentManager; // gives loaded objects their IDs

    void EnterRegistry();

    static constexpr uint32_t kLabelMask = 0xFFF;
    static constexpr uint32_t kHideFlagsShift = 13;
    static constexpr uint32_t kHideFlagsMask = 0x7F;
    static constexpr uint32_t kPersistentBit = 1u << 20;
    static constexpr uint32_t kTypeIndexShift = 21;

    int32_t m_InstanceID = 0; // 0 while the object is not registered; negative: made at run time
    uint32_t m_Flags;
    EventEntry* m_Events = nullptr;
    ScriptingGCHandle m_ScriptingHandle;
};

// --- Destruction. All run the destructor and free the memory; null does nothing. ---

/// Takes the object out of the registry: nobody finds it any more. Its callbacks are told, and its script object
/// becomes empty.
void UnregisterObject(Object* object);
/// Only destroys the object, which must have been taken out before. Any thread may call it.
void DeleteUnregisteredObject(Object* object);
/// Destroys the object. If it comes from a file, the file no longer lists it either.
void DeleteObjectInternal(Object* object);
void DeleteObjectLocked(Object* object);
void DeleteObjectNoLock(Object* object); ///< the caller holds the registry for writing
/// Destroys the object if it is in memory. With `forget`, a stored object is read again when somebody asks for it.
void DestroyObjectByInstanceID(int32_t instanceID, bool forget);

/// Holds the object registry. The same thread may nest; a reader cannot become a writer.
class ObjectRegistryLock
{
public:
    enum Side
    {
        kRead,
        kWrite
    };
    explicit ObjectRegistryLock(Side side);
    ObjectRegistryLock(const ObjectRegistryLock&) = delete;
    ~ObjectRegistryLock();

private:
    enum Held
    {
        kNothing, ///< an outer lock holds the registry
        kReadSide,
        kWriteSide,
        kWriteInsteadOfReadSide
    };
    Held m_Held = kNothing;
};

/// Sets the IDs of objects that are in memory already to 0.
void FilterLoadedInstanceIDs(int32_t* instanceIDs, size_t count);

/// A function that is asked for a stored object before its file is. Null removes it.
using ObjectLookupHook = Object* (*)(int32_t instanceID, void* userData);
void SetObjectLookupHook(ObjectLookupHook hook, void* userData);

enum ExecutionRestrictions : uint32_t
{
    kNoDestruction = 1, ///< while cameras render and physics calls back: nothing may be destroyed at once
    kNoMessages = 2,    ///< while loaded objects awake
    kNoRendering = 4,   ///< while scripts check their values: no camera may render
    kParentChanges = 8, ///< for a single transform: its parent is being changed
};
uint32_t GetExecutionRestrictions();
uint32_t SetExecutionRestrictions(uint32_t restrictions); ///< returns the previous ones
uint32_t GetObjectExecutionRestrictions(int32_t instanceID);
uint32_t SetObjectExecutionRestrictions(int32_t instanceID, uint32_t restrictions);

template <class T>
T* dynamic_object_cast(Object* object)
{
    return object && object->Is<T>() ? static_cast<T*>(object) : nullptr;
}
