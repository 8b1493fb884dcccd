/*
 * Opens a serialized file and fills objects from it. InitializeRead takes or makes a reader,
 * checks the header against the given range and hands the metadata to ReadMetadata, which fills
 * the lists of types, objects and scripts. The other methods work on those lists, so opening has
 * to succeed first. ReadObject finds an object by path ID and reads it straight from the stream
 * when its layout counts as the running one, or else guided by the stored type tree. The result of
 * that layout check is kept in the type, for all its objects.
 */
#include "Runtime/Serialize/SerializedFile.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/ScriptHost.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Serialize/FileBlockCacheReader.h"
#include "Runtime/Serialize/RunningTypeTree.h"
#include "Runtime/Serialize/SafeBinaryRead.h"
#include "Runtime/Serialize/StoredInput.h"
#include "Runtime/Serialize/StreamedBinaryRead.h"

#include <algorithm>

namespace
{
// Serves two ends: ReadHeader refuses versions above it, and Header expects the wide fields from
// it on. Whoever raises it has to keep the second boundary at 22.
constexpr uint32_t kNewestVersion = 22;
constexpr uint32_t kFirstVersionWithMetadataInFront = 9;

// Copies the bytes because they may lie unaligned, and swaps them without asking, which presumes a
// little-endian machine. The bytes 00 00 00 16 (hexadecimal) give 22.
template <class T>
T BigEndian(const uint8_t* bytes)
{
    T value;
    memcpy(&value, bytes, sizeof(T));
    return SwapBytes(value);
}

/// Whether a referenced script class still has the layout that was stored.
bool IsUnchanged(const SerializedType& stored, uint64_t options)
{
    const ScriptingClassPtr scriptClass =
        FindScriptingClass(stored.assemblyName.c_str(), stored.nameSpace.c_str(), stored.className.c_str());
    TypeTree running;
    // A type stored without a tree counts as changed, since there is nothing to compare.
    return stored.typeTree && GenerateTypeTreeForManagedClass(scriptClass, options, running) &&
           TypeTreesEqual(stored.typeTree->Root(), running.Root());
}
} // namespace

SerializedFile::~SerializedFile() = default;

SerializedFileLoadError SerializedFile::InitializeRead(Source source)
{
    m_Path = source.path;
    m_BaseOffset = source.startOffset;
    m_Options = source.options | kTransferFromFile;
    // Noted now, because the reader is moved out of the source below.
    const bool isOwnReader = !source.reader;
    m_Reader = isOwnReader ? std::make_unique<FileBlockCacheReader>(m_Label, source.path, source.cacheBlockSize,
                                                                    source.readAhead)
                           : std::move(source.reader);
    const uint64_t length = m_Reader->GetFileLength();
    // A length of 0 can mean an empty file or none at all, so the file system is asked. Leaving
    // here skips the log; an empty file goes on to ReadHeader and is reported.
    if (isOwnReader && length == 0 && !IsFileCreated(m_Path))
        return kSerializedFileMissing;
    // The default end offset is all ones, so it gives way to the length of the file.
    m_EndOffset = std::min(source.endOffset, length);

    const SerializedFileLoadError error = ReadHeader();
    if (error != kSerializedFileNoError)
        ReportLoadError(error);
    return error;
}

/// The sizes and offsets at the start of a file, which are big-endian whatever follows.
struct SerializedFile::Header
{
    uint32_t version;
    uint64_t metadataSize;
    uint64_t fileSize;
    uint64_t dataOffset;
    uint8_t endianness;
    uint64_t size; ///< of the header itself

    // The version lies at byte 8 in both layouts and decides where the rest is found. Up to 40
    // bytes in front and the one behind them are read, so the caller must supply kSmallestFile
    // bytes.
    explicit Header(const uint8_t* bytes) : version(BigEndian<uint32_t>(bytes + 8))
    {
        if (version >= kNewestVersion)
        {
            metadataSize = BigEndian<uint64_t>(bytes + 16);
            fileSize = BigEndian<uint64_t>(bytes + 24);
            dataOffset = BigEndian<uint64_t>(bytes + 32);
            endianness = bytes[40];
            size = 48;
        }
        else
        {
            // The narrow layout: four 32-bit fields, then the byte order at 16. Below version 9
            // that byte is not the one that counts, and ReadHeader replaces it.
            metadataSize = BigEndian<uint32_t>(bytes);
            fileSize = BigEndian<uint32_t>(bytes + 4);
            dataOffset = BigEndian<uint32_t>(bytes + 12);
            endianness = bytes[16];
            size = 20;
        }
    }
};

uint64_t SerializedFile::GetMetadataEnd(const uint8_t* start, uint64_t fileSize)
{
    if (fileSize < kSmallestFile)
        return 0;
    const Header header(start);
    // The metadata of these versions lies at the end, so the whole file is needed.
    if (header.version < kFirstVersionWithMetadataInFront)
        return fileSize;
    // At least 48 bytes are asked for, because ReadHeader reads that many whatever the version.
    // With a header of 20 bytes, metadata of 10 ends at 30, and the answer is 48; metadata of 500
    // gives 520.
    return header.metadataSize <= fileSize - header.size ? std::max(header.size + header.metadataSize, kSmallestFile)
                                                         : 0;
}

SerializedFileLoadError SerializedFile::ReadHeader()
{
    if (m_EndOffset == 0)
        return kSerializedFileEmpty;
    // Subtracts instead of adding to the base offset, which could overflow; the first test keeps
    // the subtraction from wrapping. With an end of 100, a base of 52 still passes and 53 does
    // not.
    if (m_EndOffset < kSmallestFile || m_BaseOffset > m_EndOffset - kSmallestFile)
        return kSerializedFileUnknownError;

    uint8_t bytes[kSmallestFile];
    if (!m_Reader->DirectRead(bytes, m_BaseOffset, sizeof(bytes)))
        return kSerializedFileUnknownError;
    Header header(bytes);
    if (header.version > kNewestVersion)
        return kSerializedFileTooNew;

    const uint64_t available = m_EndOffset - m_BaseOffset;
    // The stored size may be less than what is available, but never more. The later subtractions
    // rely on these comparisons.
    if (header.version <= 1 || header.fileSize < header.size || header.fileSize > available ||
        header.metadataSize > header.fileSize)
        return kSerializedFileUnknownError;

    uint64_t metadataStart = header.size;
    uint64_t dataEnd = header.fileSize;
    if (header.version >= kFirstVersionWithMetadataInFront)
    {
        // Keeps the data offset within the file, so that ReadObjects can subtract it from the end
        // of the data without wrapping.
        if (header.dataOffset > header.fileSize || header.metadataSize > header.fileSize - header.size)
            return kSerializedFileUnknownError;
    }
    else
    {
        // The metadata lies at the end, behind a byte that tells its byte order.
        if (header.metadataSize == 0)
            return kSerializedFileUnknownError;
        // With a file of 1000 bytes and metadata of 200, the data ends at 800, the byte at 800
        // tells the byte order, and 199 bytes of metadata follow from 801.
        dataEnd = header.fileSize - header.metadataSize;
        metadataStart = dataEnd + 1;
        --header.metadataSize;
        // Objects of these versions count their places from the start of the file.
        header.dataOffset = 0;
        if (!m_Reader->DirectRead(&header.endianness, m_BaseOffset + dataEnd, 1))
            return kSerializedFileUnknownError;
    }
    if (header.endianness > 1)
        return kSerializedFileUnknownError;
    m_SwapBytes = header.endianness == 1;

    dynamic_array<uint8_t> metadata(kMemTempAlloc);
    metadata.resize_uninitialized(header.metadataSize);
    if (!m_Reader->DirectRead(metadata.data(), m_BaseOffset + metadataStart, metadata.size()))
        return kSerializedFileUnknownError;
    // The input reads from the temporary buffer, which is gone when this returns; whatever is kept
    // of the metadata must be copied out of it.
    StoredInput input(metadata.begin(), metadata.end(), m_SwapBytes);
    if (!ReadMetadata(header.version, header.dataOffset, dataEnd, input))
        return kSerializedFileUnknownError;
    return kSerializedFileNoError;
}

void SerializedFile::ReportLoadError(SerializedFileLoadError error) const
{
    const char* path = m_Path.c_str();
    switch (error)
    {
    case kSerializedFileUnknownError:
        LogError("Unknown error occurred while loading '%s'.", path);
        break;
    case kSerializedFileTooNew:
        LogError("Failed to load '%s'. File may be corrupted or was serialized with a newer version of Quarn.", path);
        break;
    case kSerializedFileEmpty:
        LogError("Error loading the file '%s'. File is either empty or corrupted, please verify the file contents.",
                 path);
        break;
    default: // only tools that write files meet the others
        break;
    }
}

const ObjectInfo* SerializedFile::Find(int64_t pathID) const
{
    // Most files count their objects up from the first.
    const uint64_t place = m_Objects.empty() ? 0 : uint64_t(pathID) - uint64_t(m_Objects[0].pathID);
    if (place < m_Objects.size() && m_Objects[place].pathID == pathID)
        return &m_Objects[place];
    // Gaps between the IDs lead here. The search relies on the order that ReadObjects gives the
    // list.
    const ObjectInfo* found = std::lower_bound(m_Objects.begin(), m_Objects.end(), pathID,
                                               [](const ObjectInfo& object, int64_t id) { return object.pathID < id; });
    return found != m_Objects.end() && found->pathID == pathID ? found : nullptr;
}

const NativeTypeRecord* SerializedFile::GetTypeOfObject(int64_t pathID) const
{
    const ObjectInfo* object = Find(pathID);
    return object ? m_Types[object->typeIndex].nativeType : nullptr;
}

LocalSerializedObjectIdentifier SerializedFile::GetScriptOfObject(int64_t pathID) const
{
    const ObjectInfo* object = Find(pathID);
    // Takes -1 both for an unknown object and for a type without script. The upper bound needs no
    // test, as CheckIndices has compared it with the script list.
    const int16_t index = object ? m_Types[object->typeIndex].scriptTypeIndex : -1;
    return index >= 0 ? m_ScriptTypes[index] : LocalSerializedObjectIdentifier{-1, 0};
}

void SerializedFile::GetAllFileIDs(dynamic_array<int64_t>& pathIDs) const
{
    pathIDs.reserve(pathIDs.size() + m_Objects.size());
    // Appends to what the caller already has. Classes without a factory are left out along with
    // those this build does not know.
    for (const ObjectInfo& object : m_Objects)
        if (const NativeTypeRecord* type = m_Types[object.typeIndex].nativeType; type && type->factory)
            pathIDs.push_back(object.pathID);
}

size_t SerializedFile::AddExternalRef(FileIdentifier identifier)
{
    m_Externals.push_back(std::move(identifier));
    // The number counts from 1: the first reference gives 1 and lies at place 0.
    return m_Externals.size();
}

std::unique_ptr<CacheReaderBase> SerializedFile::SwapReader(std::unique_ptr<CacheReaderBase> reader)
{
    std::swap(m_Reader, reader);
    return reader;
}

// --- Reading objects ---

void SerializedFile::ReadObject(int64_t pathID, bool isThreaded, bool isPersistent, Object& object)
{
    const ObjectInfo* info = Find(pathID);
    if (!info)
        return;
    SerializedType& type = m_Types[info->typeIndex];
    // Set before the data is read, and also for objects that turn out to have none.
    object.SetIsPersistent(isPersistent);

    uint64_t flags = m_Options | kTransferOfObject;
    if (m_SwapBytes)
        flags |= kTransferSwapBytes;
    if (isThreaded)
        flags |= kTransferThreaded;
    const char* prefix = streamedDataPrefix.empty() ? nullptr : streamedDataPrefix.c_str();
    const uint64_t position = m_BaseOffset + info->byteStart;
    // Nothing is stored for it, so the object gets its defaults without a transfer.
    if (info->byteSize == 0)
    {
        object.Reset();
    }
    else if (!m_SwapBytes && (!type.typeTree || GetLayout(type, object) == SerializedType::kPresent))
    {
        StreamedBinaryRead transfer(flags);
        transfer.SetStreamedDataPrefix(prefix);
        transfer.GetReader().InitRead(*m_Reader, position, info->byteSize);
        object.VirtualTransferStreamedRead(transfer);
        // A routine that reads more or fewer bytes than were stored has a different layout than
        // the writer had. The object is kept as it was read, and the difference is logged.
        const uint64_t consumed = transfer.GetReader().End() - position;
        if (consumed != info->byteSize)
            ReportMismatch(object, info->byteSize, consumed);
    }
    else if (type.typeTree)
    {
        SafeBinaryRead transfer(flags, type.typeTree->Root(), position);
        transfer.SetFile(*this);
        transfer.SetStreamedDataPrefix(prefix);
        transfer.GetReader().InitRead(*m_Reader, position, info->byteSize);
        // The stored tree may lack fields that the class has now, so the object starts from its
        // defaults.
        object.Reset();
        object.VirtualTransferSafeRead(transfer);
        transfer.GetReader().End();
    }
    // Data in the other byte order that nothing describes cannot be read: the object keeps its defaults.

    if (m_Options & kTransferBuiltInResources)
        object.SetHideFlags(kHiddenAndNeverSaved);
}

/// Compares the stored layout with the running one, once. Threads that come at the same time find the same answer.
int32_t SerializedFile::GetLayout(SerializedType& type, Object& object)
{
    // The field is a plain integer so that types can be moved while the file is opened; only here
    // is it reached atomically, as threads may share it.
    std::atomic_ref<int32_t> layout(type.layout);
    if (layout.load() != SerializedType::kUnknown)
        return layout.load();
    // Not written to the type: the answer costs nothing to find again. MapOldObjectType clears
    // mayCheckLayout for types whose class was replaced.
    if (!m_HasTypeTrees || !type.mayCheckLayout)
        return SerializedType::kOther;

    TypeTree running;
    bool isEqual =
        GenerateTypeTree(object, m_Options, running) && TypeTreesEqual(type.typeTree->Root(), running.Root());
    // Objects held by reference lie within the data, so a change to one of their classes changes
    // the layout too. The first difference ends the comparisons.
    for (const int32_t dependency : type.dependencies)
        isEqual = isEqual && IsUnchanged(m_ReferenceTypes[dependency], m_Options);
    layout.store(isEqual ? SerializedType::kPresent : SerializedType::kOther);
    return layout.load();
}

void SerializedFile::ReportMismatch(Object& object, uint64_t expectedSize, uint64_t consumedSize) const
{
    const NativeTypeRecord& type = object.GetType();
    // Narrowed to fit the %d of the messages.
    const int expected = int(expectedSize), consumed = int(consumedSize);
    const core::string file = m_Reader->GetPathName();
    // Scripted classes come first, since there the likely cause lies in the script and not in the
    // engine; the message names it when the host knows its class.
    if (const ManagedHostAttribute* attribute = ManagedHostAttribute::Of(type))
    {
        const core::string scriptName = attribute->getHost(object)->GetScriptClassName();
        const core::string script =
            scriptName.empty() ? core::string("script unknown or not yet loaded") : "probably " + scriptName + "?";
        LogError("A scripted object (%s) has a different serialization layout when loading. (Read %d bytes but "
                 "expected %d bytes)\nDid you #ifdef QUARN_EDITOR a section of your serialized properties in any of "
                 "your scripts?\nIt lies in %s",
                 script.c_str(), consumed, expected, file.c_str());
    }
    else if (type.factory)
        LogError(
            "Mismatched serialization in the builtin class '%s'. (Read %d bytes but expected %d bytes)\nIt lies in "
            "%s",
            type.className, consumed, expected, file.c_str());
    else
        LogError("Mismatched serialization in the unknown class with type id '%d'. (Read %d bytes but expected %d "
                 "bytes)\nIt lies in %s",
                 type.persistentTypeID, consumed, expected, file.c_str());
}
