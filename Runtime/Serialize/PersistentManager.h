#pragma once

#include "Runtime/Core/DateTime.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Serialize/LoadingTurn.h"
#include "Runtime/Serialize/Remapper.h"
#include "Runtime/Serialize/SerializedFile.h"
#include "Runtime/Threads/Mutex.h"

#include <memory>

class AwakeFromLoadQueue;
class Object;

enum MakeUnpersistentMode
{
    kForgetObject = 0,
    kDestroyFromFile = 1, ///< the file no longer serves the object
};

/// Tells how far a batch of loads has come, and which objects it has loaded.
struct LoadProgress
{
    using Callback = void (*)(Object& object, void* userData);
    struct Listener
    {
        Callback callback;
        void* userData;
    };

    float* progress = nullptr; ///< read by other threads while loading goes on
    float scale = 1;
    float total = 0; ///< objects expected
    float current = 0;
    dynamic_array<Listener> listeners{kMemSerialization};

    void Advance();
};

enum LoadFileOptions : uint32_t
{
    kPreallocateInstanceIDs = 1, ///< for scenes: IDs follow from path IDs, and the objects are not persistent
    kLoadReferencedObjects = 2,  ///< what the objects refer to in other files is loaded, too
};

/// Owns every serialized file, and gives each stored object an instance ID: the number by which objects in memory refer
/// to it, whether it is loaded or not.
///
/// Loading has two halves. A loading thread makes objects and reads them; they wait in a queue where nobody else sees
/// them. The main thread then integrates them: they become findable, and awake. The calls named "Threaded" do the first
/// half alone, on any thread; the others do both, on the main thread.
///
/// One thread reads objects at a time, and keeps the right to do so for a whole batch of them. Questions about what is
/// stored, and about identities, are answered meanwhile. No lock is held while objects awake.
class PersistentManager
{
public:
    PersistentManager();
    ~PersistentManager();
    PersistentManager(const PersistentManager&) = delete;

    // --- Objects: both halves ---

    /// Loads an object when a reference to it is first followed. Returns null when the object cannot be had.
    Object* ReadObject(int32_t instanceID);
    void LoadObjects(const int32_t* instanceIDs, size_t count, bool sorted = false);
    /// Returns false when the file cannot be opened.
    bool LoadFileCompletely(core::string_ref path);
    /// Reads the stored state into the living object again.
    bool ReloadFromDisk(Object& object);

    // --- Objects: on a loading thread ---

    Object* ReadObjectThreaded(int32_t instanceID);
    /// The object, or an empty one in its place that will be read before it is integrated.
    Object* PreallocateObjectThreaded(int32_t instanceID);
    void LoadObjectsThreaded(const int32_t* instanceIDs, size_t count, LoadProgress& progress, bool sorted = false,
                             bool loadReferencedObjects = false);
    /// With null as `pathIDs`, it loads every object of the file. `instanceIDs` takes what was loaded, unless it is
    /// null.
    bool LoadFileCompletelyThreaded(core::string_ref path, const dynamic_array<int64_t>* pathIDs,
                                    dynamic_array<int32_t>* instanceIDs, uint32_t options, LoadProgress& progress);
    /// Finds an object that a loading thread has read and nobody has integrated yet.
    Object* FindInThreadedActivationQueue(int32_t instanceID);
    void LoadRemainingPreallocatedObjects();

    /// Called for every object that is made from a file: gives the script object that should stand for it, or null for
    /// a new one. `scriptID` is that of a script component. Null removes the hook.
    using ScriptingObjectHook = ScriptingObjectPtr (*)(Object& object, int32_t scriptID, void* userData);
    void SetScriptingObjectHook(ScriptingObjectHook hook, void* userData);

    // --- Integration, on the main thread ---

    /// Takes over everything that waits.
    void IntegrateAllThreadedObjects();
    void ExtractAwakeFromLoadQueue(AwakeFromLoadQueue& queue);
    void ExtractAwakeFromLoadQueueForIDs(const int32_t* instanceIDs, size_t count, AwakeFromLoadQueue& queue);
    /// Takes over one object if it has been read. The caller has the lock, which is free before the object awakes:
    ///
    ///     if (manager.TryLockIntegrationMutex()) // else a loading thread is busy: the next frame will do
    ///         manager.LoadFromActivationQueue(instanceID);
    void LoadFromActivationQueue(int32_t instanceID);
    bool TryLockIntegrationMutex() { return m_IntegrationMutex.TryLock(); }
    /// Appends what waits to be taken over, in the order in which it should awake.
    void GetLoadingInstanceIDs(dynamic_array<int32_t>& instanceIDs);

    // --- Identities ---

    int32_t SerializedObjectIdentifierToInstanceID(const SerializedObjectIdentifier& identifier);
    int32_t GetInstanceIDFromPathAndFileID(core::string_ref path, int64_t pathID);
    bool InstanceIDToSerializedObjectIdentifier(int32_t instanceID, SerializedObjectIdentifier& identifier);

    /// References are stored relative to the file that holds them. Without a file, that is the one that is being read.
    int32_t LocalSerializedObjectIdentifierToInstanceID(const LocalSerializedObjectIdentifier& identifier,
                                                        int32_t fileIndex = -1);
    LocalSerializedObjectIdentifier InstanceIDToLocalSerializedObjectIdentifier(int32_t instanceID);

    void MakeObjectUnpersistent(int32_t instanceID, MakeUnpersistentMode mode);
    void RemoveInstanceID(int32_t instanceID);
    bool RemoveObjectsOfPath(core::string_ref path);

    // --- Stored objects, without reading them. Files are opened as needed. ---

    core::string GetPathName(int32_t instanceID);
    const NativeTypeRecord* GetSerializedType(int32_t instanceID);
    bool IsObjectAvailable(int32_t instanceID);
    void GetAllFileIDs(core::string_ref path, dynamic_array<int64_t>& pathIDs);
    /// Returns null for an object whose class this build lacks.
    const NativeTypeRecord* GetTypeOfStoredObject(core::string_ref path, int64_t pathID);
    void GetLoadedInstanceIDsAtPath(core::string_ref path, dynamic_array<int32_t>& instanceIDs);
    void GetInstanceIDsAtPath(core::string_ref path, dynamic_array<int32_t>& instanceIDs);

    // --- Files ---

    /// Gives a path its number, which it keeps for ever. Returns -1 when it has none and none is wanted.
    int32_t InsertPathName(core::string_ref path, bool create = true);
    core::string SerializedFileIndexToPathName(int32_t fileIndex);
    bool IsStreamLoaded(core::string_ref path) { return FindOpenFile(path) != nullptr; }
    /// Opens the file, unless it is open already. Returns false when that fails: the log says why.
    bool OpenFile(core::string_ref path);
    /// Returns null when it is not open. The caller holds the loading turn for as long as it uses the file.
    const SerializedFile* GetOpenFile(core::string_ref path) { return FindOpenFile(path); }

    /// Opens, under a path name, something that lies in another file, or in a part of one. The caller unloads it again.
    bool LoadExternalStream(core::string_ref pathName, SerializedFile::Source source);
    /// Reads nothing more from the file until it is unloaded. Call it before destroying what came from the file:
    /// otherwise somebody who hears that an object goes, and still refers to it, would load it again.
    void StopServing(core::string_ref path);
    void UnloadStream(core::string_ref path, bool forgetDestroyedObjects);
    void UnloadUnusedStreams();

    /// Opens the path name at another place from now on. The first replacement stays; an empty one ends it.
    void SetPathRemap(core::string_ref pathName, core::string_ref replacement);

    /// Take the turn to keep a file open, or to take what you have loaded out of the queue before a dereference on the
    /// main thread integrates it.
    LoadingTurn& GetLoadingTurn() { return m_Turn; }

    /// Keeps files open or closed over several calls: meanwhile nobody opens, closes or reads any.
    class FilesLock
    {
    public:
        /// With kBetweenObjects, you may not close files that others have opened.
        explicit FilesLock(PersistentManager& manager, LoadingTurn::Entry entry = LoadingTurn::kBetweenBatches)
            : m_Turn(manager.m_Turn, entry), m_Files(manager.m_Mutex)
        {
        }

    private:
        LoadingTurn::AutoLock m_Turn;
        Mutex::AutoLock m_Files;
    };

private:
    /// A file by its number, open or not.
    struct StreamNameSpace
    {
        core::string pathName;
        std::unique_ptr<SerializedFile> stream;
        int64_t highestID = 0;                   ///< that the file has ever held
        dynamic_array<int32_t> localToGlobal;    ///< the numbers of the files it refers to; first its own
        dynamic_array<int64_t> destroyedObjects; ///< which it no longer serves
        bool isServing = true;                   ///< false: no more objects are read until it is closed
        SerializedFileLoadError loadError = kSerializedFileNoError;
        uint64_t failedSize = 0;     ///< of a damaged file: it isn't tried again until it changes
        DateTime failedLastModified; ///< of that file
    };

    /// An object between being made and being integrated.
    struct ThreadedObjectActivation
    {
        Object* object = nullptr;
        bool readStarted = false;
        bool completed = false;
    };

    struct PendingObject;
    struct Interlude;

    StreamNameSpace& GetStream(int32_t fileIndex);
    SerializedFile* FindOpenFile(core::string_ref path);
    void PostLoadStreamNameSpace(int32_t fileIndex);
    void CloseStream(StreamNameSpace& nameSpace);
    core::string RemapToAbsolutePath(core::string_ref pathName);
    SerializedFile* GetSerializedFileIfObjectAvailable(const SerializedObjectIdentifier& identifier);

    Object* ProduceObject(SerializedFile& file, const SerializedObjectIdentifier& identifier, int32_t instanceID);
    Object* ProduceOrFindInActivationQueue(SerializedFile& file, const SerializedObjectIdentifier& identifier,
                                           int32_t instanceID, bool startReading);
    Object* ReadAndActivateObjectThreaded(int32_t instanceID, const SerializedObjectIdentifier& identifier,
                                          bool isPersistent);
    void ReadIntoObject(SerializedFile& file, const SerializedObjectIdentifier& identifier, bool isPersistent,
                        Object& object);
    void ReadObjects(dynamic_array<PendingObject>& objects, bool isPersistent, LoadProgress& progress);
    bool AssignInstanceIDs(const SerializedFile& file, int32_t fileIndex, const dynamic_array<int64_t>& pathIDs,
                           bool preallocate, dynamic_array<int32_t>& instanceIDs);
    bool IsOfOthers(int32_t instanceID);
    Object* FindLoadedOrReading(int32_t instanceID);
    void FilterAlreadyLoadedInstanceIDs(int32_t* instanceIDs, size_t count);
    Object* TakeCompleted(int32_t instanceID, bool isWhole);
    template <class Load>
    bool LoadInInterlude(Load load, AwakeFromLoadQueue& queue);
    template <class Load>
    void LoadAndIntegrate(Load load, LoadingTurn::Entry entry = LoadingTurn::kBetweenObjects);

    LoadingTurn m_Turn;       // whose holder reads objects and closes files; taken before the others
    Mutex m_IntegrationMutex; // guards the queue alone
    Mutex m_Mutex;            // guards files and identities; held briefly

    core::hash_map<int32_t, ThreadedObjectActivation> m_ThreadedObjectActivationQueue{kMemSerialization};
    dynamic_array<StreamNameSpace> m_Streams{kMemSerialization}; // by number; numbers are never given up
    core::hash_map<core::string, int32_t> m_PathNameToIndex{kMemSerialization};
    core::hash_map<core::string, core::string> m_PathRemap{kMemSerialization}; // keys in lower case
    Remapper m_Remapper;

    static inline thread_local constinit int32_t s_ReadingFile = -1; // whose object the thread is reading

    // Only those who have the turn use these.
    Interlude* m_Interlude = nullptr;
    int32_t m_SceneFile = -1; // which is being read with preallocated IDs
    bool m_LoadReferencedObjects = false;
    ScriptingObjectHook m_ScriptingObjectHook = nullptr;
    void* m_ScriptingObjectHookUserData = nullptr;
};

/// Returns null before the engine starts and after it has stopped.
PersistentManager* GetPersistentManager();
void CreatePersistentManager();
void CleanupPersistentManager();
