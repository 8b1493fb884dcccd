// Files, paths and identities. How objects are loaded stands in PersistentManagerLoading.cpp.

#include "Runtime/Serialize/PersistentManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/FileSystemEntry.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/CacheReaderBase.h"
#include "Runtime/Serialize/SafeBinaryRead.h"
#include "Runtime/Serialize/StoredValueConversions.h"
#include "Runtime/Serialize/TransferFlags.h"

#include <algorithm>

namespace
{
PersistentManager* s_PersistentManager;

ProfilerMarker s_LoadFile("Loading.LoadFile", kProfilerLoading);
ProfilerMarker s_IsObjectAvailable("Loading.IsObjectAvailable", kProfilerLoading);
ProfilerMarker s_MakeObjectUnpersistent("Loading.MakeObjectUnpersistent", kProfilerLoading);

bool IsBuiltInResourcesPath(const core::string& pathName)
{
    return core::EqualsIgnoringCase(pathName, "library/quarn default resources") ||
           core::EqualsIgnoringCase(pathName, "library/quarn editor resources");
}
} // namespace

PersistentManager* GetPersistentManager()
{
    return s_PersistentManager;
}

void CreatePersistentManager()
{
    s_PersistentManager = NewWithLabel<PersistentManager>(kMemManager);
    RegisterStoredValueConversions();
}

void CleanupPersistentManager()
{
    DeleteWithLabel(s_PersistentManager, kMemManager);
    s_PersistentManager = nullptr;
    SafeBinaryRead::CleanupConverters();
}

PersistentManager::PersistentManager() = default;
PersistentManager::~PersistentManager() = default;

// --- Files ---

int32_t PersistentManager::InsertPathName(core::string_ref path, bool create)
{
    // Methods that hold m_Mutex call others that take it again, as GetPathName does, so the mutex
    // must let the same thread in more than once.
    Mutex::AutoLock lock(m_Mutex);
    if (const auto found = m_PathNameToIndex.find(path); found != m_PathNameToIndex.end())
        return found->second;
    if (!create)
        return -1;
    // The number is the index in m_Streams, so entries must never be removed or reordered.
    // Appending may move the table: a StreamNameSpace reference from before a call that creates a
    // name may not be used after it.
    const int32_t fileIndex = int32_t(m_Streams.size());
    m_Streams.emplace_back().pathName = path;
    m_PathNameToIndex.insert(core::string(path), fileIndex);
    return fileIndex;
}

core::string PersistentManager::SerializedFileIndexToPathName(int32_t fileIndex)
{
    Mutex::AutoLock lock(m_Mutex);
    // The cast turns -1 into a huge number, so one comparison catches negative and too large
    // indices, for which the name is empty.
    return size_t(fileIndex) < m_Streams.size() ? m_Streams[fileIndex].pathName : core::string();
}

core::string PersistentManager::RemapToAbsolutePath(core::string_ref pathName)
{
    Mutex::AutoLock lock(m_Mutex);
    // The keys are in lower case, so a remapping holds for every spelling of the name. A
    // replacement is returned as it is, without ResolvePath.
    const auto remapped = m_PathRemap.find(core::ToLower(pathName));
    return remapped != m_PathRemap.end() ? remapped->second : ResolvePath(pathName);
}

void PersistentManager::SetPathRemap(core::string_ref pathName, core::string_ref replacement)
{
    Mutex::AutoLock lock(m_Mutex);
    if (replacement.empty())
        m_PathRemap.erase(core::ToLower(pathName));
    else
        m_PathRemap.insert(core::ToLower(pathName), core::string(replacement));
}

/// Opens the file when it is not open. Without success its stream stays null. The caller holds m_Mutex.
PersistentManager::StreamNameSpace& PersistentManager::GetStream(int32_t fileIndex)
{
    StreamNameSpace& nameSpace = m_Streams[fileIndex];
    if (nameSpace.stream || nameSpace.pathName.empty())
        return nameSpace;

    ProfilerMarker::AutoSample sample(s_LoadFile);
    const core::string path = RemapToAbsolutePath(nameSpace.pathName);
    // Each reference into a damaged file asks for it. It is read, and complained of, once.
    FileSystemEntry entry(path);
    const uint64_t size = entry.GetSize();
    const DateTime lastModified = entry.GetLastModified();
    // A damaged file is left alone until its size or date changes. A missing one is excepted, so
    // each call looks for it again and finds it as soon as it exists.
    const bool hasFailed =
        nameSpace.loadError != kSerializedFileNoError && nameSpace.loadError != kSerializedFileMissing;
    if (hasFailed && size == nameSpace.failedSize && lastModified == nameSpace.failedLastModified)
        return nameSpace;
    nameSpace.failedSize = size;
    nameSpace.failedLastModified = lastModified;

    auto file = std::make_unique<SerializedFile>(kMemSerialization);
    nameSpace.loadError = file->InitializeRead(
        {.path = path, .options = IsBuiltInResourcesPath(nameSpace.pathName) ? kTransferBuiltInResources : 0ul});
    if (nameSpace.loadError != kSerializedFileNoError)
        return nameSpace;
    nameSpace.stream = std::move(file);
    // The stream has to be in the table by now, because its externals are read from there.
    PostLoadStreamNameSpace(fileIndex);
    return m_Streams[fileIndex]; // the table may have grown
}

void PersistentManager::PostLoadStreamNameSpace(int32_t fileIndex)
{
    dynamic_array<int32_t> localToGlobal;
    localToGlobal.push_back(fileIndex);
    // Entry 0 is the file itself, so the local index n means the external n - 1. If file 5 refers
    // to files 2 and 9, the list is {5, 2, 9}, and the local index 2 leads to 9. Files without a
    // number get one here, but are not opened.
    for (const FileIdentifier& external : m_Streams[fileIndex].stream->GetExternals())
        localToGlobal.push_back(InsertPathName(external.pathName));

    StreamNameSpace& nameSpace = m_Streams[fileIndex];
    nameSpace.localToGlobal = std::move(localToGlobal);
    // Keeps the highest ID over closing and reopening, even when the file comes back with a lower
    // one.
    nameSpace.highestID = std::max(nameSpace.highestID, nameSpace.stream->GetHighestID());
}

void PersistentManager::CloseStream(StreamNameSpace& nameSpace)
{
    // The list of destroyed objects, the highest ID and the last error survive, so a reopened file
    // still withholds what was destroyed. Setting `isServing` again ends the effect of
    // StopServing.
    nameSpace.stream.reset();
    nameSpace.localToGlobal.clear();
    nameSpace.isServing = true;
}

// Neither opens the file nor gives an unknown path a number.
SerializedFile* PersistentManager::FindOpenFile(core::string_ref path)
{
    Mutex::AutoLock lock(m_Mutex);
    const int32_t fileIndex = InsertPathName(path, false);
    return fileIndex != -1 ? m_Streams[fileIndex].stream.get() : nullptr;
}

bool PersistentManager::OpenFile(core::string_ref path)
{
    Mutex::AutoLock lock(m_Mutex);
    const StreamNameSpace& nameSpace = GetStream(InsertPathName(path));
    // The path has a number from now on, even if nothing could be opened. Of the failures, just
    // the missing file is logged here.
    if (!nameSpace.stream && nameSpace.loadError == kSerializedFileMissing)
        LogError("Error loading the file '%s'. File does not exist.", RemapToAbsolutePath(path).c_str());
    return nameSpace.stream != nullptr;
}

bool PersistentManager::LoadExternalStream(core::string_ref pathName, SerializedFile::Source source)
{
    // The turn comes before m_Mutex here and in the unloading methods. Taken the other way round,
    // two threads could each wait for the lock that the other holds.
    LoadingTurn::AutoLock turn(m_Turn);
    Mutex::AutoLock lock(m_Mutex);
    const int32_t fileIndex = InsertPathName(pathName);
    if (m_Streams[fileIndex].stream)
    {
        LogError("Trying to load a stream which is already loaded.");
        return false;
    }
    if (!source.reader && !IsFileCreated(source.path))
        return false;

    auto file = std::make_unique<SerializedFile>(kMemSerialization);
    m_Streams[fileIndex].loadError = file->InitializeRead(std::move(source));
    if (m_Streams[fileIndex].loadError != kSerializedFileNoError)
        return false;
    // UnloadUnusedStreams spares files with this mark, because the caller is to unload them.
    file->isExternallyLoaded = true;
    m_Streams[fileIndex].stream = std::move(file);
    PostLoadStreamNameSpace(fileIndex);
    return true;
}

void PersistentManager::StopServing(core::string_ref path)
{
    Mutex::AutoLock lock(m_Mutex);
    const int32_t fileIndex = InsertPathName(path, false);
    // The flag is set for an open file alone. GetStream does not reset it, so on a closed one it
    // would hold back the next opening, too.
    if (fileIndex != -1 && m_Streams[fileIndex].stream)
        m_Streams[fileIndex].isServing = false;
}

void PersistentManager::UnloadStream(core::string_ref path, bool forgetDestroyedObjects)
{
    LoadingTurn::AutoLock turn(m_Turn);
    Mutex::AutoLock lock(m_Mutex);
    const int32_t fileIndex = InsertPathName(path, false);
    if (fileIndex == -1)
        return;
    // Unless they are forgotten, objects destroyed from the file stay unavailable when it is
    // opened again.
    if (forgetDestroyedObjects)
        m_Streams[fileIndex].destroyedObjects.clear_dealloc();
    CloseStream(m_Streams[fileIndex]);
}

// Does not ask whether objects from a file are alive. Their identities stay in m_Remapper, and
// GetStream opens the file again when one is wanted.
void PersistentManager::UnloadUnusedStreams()
{
    LoadingTurn::AutoLock turn(m_Turn);
    Mutex::AutoLock lock(m_Mutex);
    int unloaded = 0, loaded = 0;
    for (StreamNameSpace& nameSpace : m_Streams)
    {
        // Allows a new attempt at damaged files, even unchanged ones.
        nameSpace.loadError = kSerializedFileNoError;
        if (!nameSpace.stream)
            continue;
        if (nameSpace.stream->isExternallyLoaded || !nameSpace.destroyedObjects.empty())
        {
            ++loaded;
            continue;
        }
        CloseStream(nameSpace);
        ++unloaded;
    }
    PrintfConsole("Unloading %d Unused Serialized files (Serialized files now loaded: %d)\n", unloaded, loaded);
}

// --- Identities ---

int32_t PersistentManager::SerializedObjectIdentifierToInstanceID(const SerializedObjectIdentifier& identifier)
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Remapper.SerializedObjectIdentifierToInstanceID(identifier);
}

int32_t PersistentManager::GetInstanceIDFromPathAndFileID(core::string_ref path, int64_t pathID)
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Remapper.SerializedObjectIdentifierToInstanceID({InsertPathName(path), pathID});
}

bool PersistentManager::InstanceIDToSerializedObjectIdentifier(int32_t instanceID,
                                                               SerializedObjectIdentifier& identifier)
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Remapper.InstanceIDToSerializedObjectIdentifier(instanceID, identifier);
}

int32_t
PersistentManager::LocalSerializedObjectIdentifierToInstanceID(const LocalSerializedObjectIdentifier& identifier,
                                                               int32_t fileIndex)
{
    // s_ReadingFile is kept per thread and starts as -1. If it is still -1, there is no file for
    // the reference to be relative to, and the result is 0, as it is for the path ID 0.
    if (fileIndex == -1)
        fileIndex = s_ReadingFile;
    if (identifier.pathID == 0 || fileIndex == -1)
        return 0;

    int32_t instanceID;
    {
        Mutex::AutoLock lock(m_Mutex);
        const dynamic_array<int32_t>& localToGlobal = m_Streams[fileIndex].localToGlobal;
        // With the list {5, 2, 9}, local index 1 and path ID 40 mean object 40 of file 2. The cast
        // makes negative indices huge, so they give 0, as do all references of a closed file,
        // whose list is empty.
        const size_t local = size_t(identifier.localSerializedFileIndex);
        if (local >= localToGlobal.size())
            return 0;
        instanceID = m_Remapper.SerializedObjectIdentifierToInstanceID({localToGlobal[local], identifier.pathID});
    }
    // The block above has ended its lock, since m_Mutex is to be held briefly and not while an
    // object is made. Through this call, reading one object leads to those it refers to.
    if (instanceID != 0 && m_LoadReferencedObjects)
        PreallocateObjectThreaded(instanceID);
    return instanceID;
}

/// The player writes no serialized files, so that references have no file to be relative to: none is stored.
LocalSerializedObjectIdentifier PersistentManager::InstanceIDToLocalSerializedObjectIdentifier(int32_t)
{
    return {};
}

void PersistentManager::MakeObjectUnpersistent(int32_t instanceID, MakeUnpersistentMode mode)
{
    ProfilerMarker::AutoSample sample(s_MakeObjectUnpersistent);
    Mutex::AutoLock lock(m_Mutex);
    Object* object = Object::FindLoaded(instanceID);
    // An ID without an object in memory goes on, since its mapping still has to be removed and its
    // destruction perhaps noted.
    if (object && !object->IsPersistent())
        return;

    SerializedObjectIdentifier identifier;
    // Has to come before RemoveInstanceID, which deletes the mapping that this lookup needs. The
    // file is opened if need be; when that fails, nothing is noted. With kForgetObject, the file
    // goes on serving the object.
    if (mode == kDestroyFromFile && m_Remapper.InstanceIDToSerializedObjectIdentifier(instanceID, identifier) &&
        GetStream(identifier.serializedFileIndex).stream)
        m_Streams[identifier.serializedFileIndex].destroyedObjects.push_back(identifier.pathID);
    m_Remapper.RemoveInstanceID(instanceID);
    if (!object)
        return;
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectDestroyed(object); // before it stops being an asset
    object->SetIsPersistent(false);
}

void PersistentManager::RemoveInstanceID(int32_t instanceID)
{
    Mutex::AutoLock lock(m_Mutex);
    // Only the mapping goes: the object is not told, and the file goes on serving it.
    m_Remapper.RemoveInstanceID(instanceID);
}

bool PersistentManager::RemoveObjectsOfPath(core::string_ref path)
{
    Mutex::AutoLock lock(m_Mutex);
    const int32_t fileIndex = InsertPathName(path, false);
    if (fileIndex == -1)
        return false;
    // The file stays open and keeps its number. True means that the path was known, not that it
    // had any objects.
    m_Remapper.RemoveFile(fileIndex);
    return true;
}

// --- Questions about stored objects ---

core::string PersistentManager::GetPathName(int32_t instanceID)
{
    Mutex::AutoLock lock(m_Mutex);
    SerializedObjectIdentifier identifier;
    m_Remapper.InstanceIDToSerializedObjectIdentifier(instanceID, identifier);
    return SerializedFileIndexToPathName(identifier.serializedFileIndex);
}

const NativeTypeRecord* PersistentManager::GetSerializedType(int32_t instanceID)
{
    Mutex::AutoLock lock(m_Mutex);
    SerializedObjectIdentifier identifier;
    if (!m_Remapper.InstanceIDToSerializedObjectIdentifier(instanceID, identifier))
        return nullptr;
    // Destroyed objects, and files that have stopped serving, still get an answer here, unlike in
    // IsObjectAvailable.
    const StreamNameSpace& nameSpace = GetStream(identifier.serializedFileIndex);
    return nameSpace.stream ? nameSpace.stream->GetTypeOfObject(identifier.pathID) : nullptr;
}

/// The gate of every load. The caller has the turn, or m_Mutex, as long as he uses the file.
SerializedFile* PersistentManager::GetSerializedFileIfObjectAvailable(const SerializedObjectIdentifier& identifier)
{
    Mutex::AutoLock lock(m_Mutex);
    // GetStream indexes the table without a check, so -1 has to be caught before.
    if (identifier.serializedFileIndex == -1)
        return nullptr;
    const StreamNameSpace& nameSpace = GetStream(identifier.serializedFileIndex);
    const dynamic_array<int64_t>& destroyed = nameSpace.destroyedObjects;
    const bool isAvailable = nameSpace.stream && nameSpace.isServing &&
                             nameSpace.stream->IsAvailable(identifier.pathID) &&
                             !contains(destroyed, identifier.pathID);
    return isAvailable ? nameSpace.stream.get() : nullptr;
}

bool PersistentManager::IsObjectAvailable(int32_t instanceID)
{
    ProfilerMarker::AutoSample sample(s_IsObjectAvailable);
    Mutex::AutoLock lock(m_Mutex);
    SerializedObjectIdentifier identifier;
    if (!m_Remapper.InstanceIDToSerializedObjectIdentifier(instanceID, identifier))
        return false;
    const SerializedFile* file = GetSerializedFileIfObjectAvailable(identifier);
    const NativeTypeRecord* type = file ? file->GetTypeOfObject(identifier.pathID) : nullptr;
    // An object does not count as available when its type is unknown or abstract, even though the
    // file holds its data.
    return type && !type->isAbstract;
}

void PersistentManager::GetAllFileIDs(core::string_ref path, dynamic_array<int64_t>& pathIDs)
{
    Mutex::AutoLock lock(m_Mutex);
    const StreamNameSpace& nameSpace = GetStream(InsertPathName(path));
    if (nameSpace.stream)
        nameSpace.stream->GetAllFileIDs(pathIDs);
    const dynamic_array<int64_t>& destroyed = nameSpace.destroyedObjects;
    // Goes over the whole array, so the caller should not pass one that holds path IDs of another
    // file.
    erase_if(pathIDs, [&](int64_t pathID) { return contains(destroyed, pathID); });
}

const NativeTypeRecord* PersistentManager::GetTypeOfStoredObject(core::string_ref path, int64_t pathID)
{
    Mutex::AutoLock lock(m_Mutex);
    const StreamNameSpace& nameSpace = GetStream(InsertPathName(path));
    return nameSpace.stream ? nameSpace.stream->GetTypeOfObject(pathID) : nullptr;
}

void PersistentManager::GetLoadedInstanceIDsAtPath(core::string_ref path, dynamic_array<int32_t>& instanceIDs)
{
    Mutex::AutoLock lock(m_Mutex);
    const int32_t fileIndex = InsertPathName(path, false);
    if (fileIndex != -1)
        m_Remapper.GetLoadedInstanceIDsOfFile(fileIndex, instanceIDs);
}

void PersistentManager::GetInstanceIDsAtPath(core::string_ref path, dynamic_array<int32_t>& instanceIDs)
{
    Mutex::AutoLock lock(m_Mutex);
    const int32_t fileIndex = InsertPathName(path);
    dynamic_array<int64_t> pathIDs(kMemTempAlloc);
    GetAllFileIDs(path, pathIDs);
    for (const int64_t pathID : pathIDs)
        instanceIDs.push_back(m_Remapper.SerializedObjectIdentifierToInstanceID({fileIndex, pathID}));
    // Adds what is in memory under this file's number, which also works when the file cannot be
    // opened and the loop above had nothing to go through.
    m_Remapper.GetLoadedInstanceIDsOfFile(fileIndex, instanceIDs);
}
