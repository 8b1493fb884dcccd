#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/String.h"
#include "Runtime/Serialize/CacheReaderBase.h"
#include "Runtime/Serialize/SerializedObjectIdentifier.h"
#include "Runtime/Serialize/TypeTree.h"

#include <atomic>
#include <memory>
#include <span>

class Object;
class StoredInput;
struct ManagedTypeName;
struct NativeTypeRecord;

/// Why a serialized file could not be opened.
enum SerializedFileLoadError : int32_t
{
    kSerializedFileUnknownError = -1,
    kSerializedFileNoError = 0,
    kSerializedFileTooNew = 1,
    kSerializedFileTooLarge = 2,
    kSerializedFileMergeConflict = 3,
    kSerializedFileEmpty = 4,
    kSerializedFileDuplicateIDs = 5,
    kSerializedFileMissing = 6,
};

/// A type of which the file stores objects.
struct SerializedType
{
    enum Layout : int32_t
    {
        kUnknown = -1,
        kPresent = 0, ///< stored as the running engine would
        kOther = 1
    };

    int32_t persistentTypeID = -1;                ///< the class ID as stored
    const NativeTypeRecord* nativeType = nullptr; ///< null when this build has no such class
    Hash128 scriptIDHash;
    Hash128 typeHash;
    bool isStripped = false;
    bool mayCheckLayout = true;
    int16_t scriptTypeIndex = -1;
    std::unique_ptr<TypeTree> typeTree;  ///< null when the file carries none
    int32_t layout = kUnknown;           ///< shared by loading threads: see SerializedFile::GetLayout
    dynamic_array<int32_t> dependencies; ///< referenced script types that may occur in the data

    // Only referenced script types have these.
    core::string className;
    core::string nameSpace;
    core::string assemblyName;
};

/// Where an object lies.
struct ObjectInfo
{
    int64_t pathID;
    uint64_t byteStart; ///< from the start of the serialized file
    uint32_t byteSize;
    uint32_t typeIndex;
};

/// Another file that this one refers to.
struct FileIdentifier
{
    core::string pathName;
    int32_t type = 0;
    GUID guid;
};

/// One file of stored objects: finds them by path ID, and reads them into objects made by the caller.
///
/// Opening checks all that the file says of itself; what does not fit together is refused with a line in the log. The
/// persistent manager owns the files. One thread reads at a time.
class SerializedFile
{
public:
    explicit SerializedFile(MemLabelId label) : m_Label(label) {}
    ~SerializedFile();
    SerializedFile(const SerializedFile&) = delete;

    struct Source
    {
        core::string_ref path;
        uint64_t cacheBlockSize = 7168;
        bool readAhead = false;
        uint64_t options = 0; ///< TransferFlags of every object read
        uint64_t startOffset = 0;
        uint64_t endOffset = ~uint64_t(0);            ///< all ones: to the end
        std::unique_ptr<CacheReaderBase> reader = {}; ///< null: the file at the path
    };
    static constexpr uint64_t kSmallestFile = 48;

    /// How much of a file, from its first byte on, must be there so that it can be opened. `start` are the first bytes,
    /// as many as the smallest file has. 0 for a file that is damaged.
    static uint64_t GetMetadataEnd(const uint8_t* start, uint64_t fileSize);

    /// Logs why a file is refused, unless it is missing.
    SerializedFileLoadError InitializeRead(Source source);

    bool IsAvailable(int64_t pathID) const { return Find(pathID) != nullptr; }
    /// Returns null when there is no such object, or this build has no such class.
    const NativeTypeRecord* GetTypeOfObject(int64_t pathID) const;
    /// The script of a script component; its path ID is 0 for other objects.
    LocalSerializedObjectIdentifier GetScriptOfObject(int64_t pathID) const;
    int64_t GetHighestID() const { return m_Objects.empty() ? 0 : m_Objects.back().pathID; }
    /// Whether all path IDs are positive, as those of scenes must be.
    bool HasOnlyPositiveIDs() const { return m_Objects.empty() || m_Objects[0].pathID > 0; }
    /// Finds the objects whose classes this build has.
    void GetAllFileIDs(dynamic_array<int64_t>& pathIDs) const;
    std::span<const ObjectInfo> GetObjects() const { return m_Objects; } ///< all, by path ID

    /// Fills the object with what is stored. Does nothing when there is no such path ID.
    void ReadObject(int64_t pathID, bool isThreaded, bool isPersistent, Object& object);

    std::span<const FileIdentifier> GetExternals() const { return m_Externals; }
    size_t AddExternalRef(FileIdentifier identifier); ///< returns its number
    /// The type of script objects that others hold by reference. Null when the file has none of that class.
    const SerializedType* FindReferenceType(const ManagedTypeName& name) const;
    std::span<const SerializedType> GetTypes() const { return m_Types; }
    bool HasTypeTrees() const { return m_HasTypeTrees; }

    /// Reads through another reader from here on, and returns the present one.
    std::unique_ptr<CacheReaderBase> SwapReader(std::unique_ptr<CacheReaderBase> reader);

    /// The folder of the resource files that objects name, when it is not part of the names.
    core::string streamedDataPrefix;

    /// True when somebody has opened it who also closes it: see PersistentManager::LoadExternalStream.
    bool isExternallyLoaded = false;

private:
    struct Header;
    class TypeIndex;

    SerializedFileLoadError ReadHeader();
    bool ReadMetadata(uint32_t version, uint64_t dataOffset, uint64_t dataEnd, StoredInput& input);
    bool ReadType(StoredInput& input, uint32_t version, bool isOldEngine, bool isReference, SerializedType& type);
    void IndexReferenceTypes();
    bool ReadObjects(StoredInput& input, uint32_t version, uint64_t dataOffset, uint64_t dataEnd, TypeIndex& types);
    bool MapOldObjectType(uint32_t version, int16_t classID, ObjectInfo& object, bool isStripped,
                          int16_t& scriptTypeIndex, TypeIndex& types);
    bool ExtractScript(const ObjectInfo& object, const TypeTree& typeTree, int16_t& scriptTypeIndex, TypeIndex& types);
    bool CheckEngineVersion(core::string_ref engineVersion) const;
    bool CheckIndices() const;
    void ReplaceTypes(TypeIndex& types);
    uint32_t FindOrAddType(const NativeTypeRecord* nativeType, bool isStripped, int16_t scriptTypeIndex,
                           uint32_t sourceIndex, TypeIndex& types);
    bool IsBuiltInTerrain(const SerializedType& type) const;

    const ObjectInfo* Find(int64_t pathID) const;
    int32_t GetLayout(SerializedType& type, Object& object);
    void ReportMismatch(Object& object, uint64_t expectedSize, uint64_t consumedSize) const;
    void ReportLoadError(SerializedFileLoadError error) const;

    MemLabelId m_Label;
    dynamic_array<SerializedType> m_Types{m_Label};
    dynamic_array<SerializedType> m_ReferenceTypes{m_Label};
    dynamic_array<uint32_t> m_ReferenceTypesByName{m_Label};
    dynamic_array<ObjectInfo> m_Objects{m_Label}; // by path ID
    dynamic_array<LocalSerializedObjectIdentifier> m_ScriptTypes{m_Label};
    dynamic_array<FileIdentifier> m_Externals{m_Label};
    std::unique_ptr<CacheReaderBase> m_Reader;
    core::string m_Path;
    uint64_t m_BaseOffset = 0;
    uint64_t m_EndOffset = 0;
    uint64_t m_Options = 0;
    bool m_SwapBytes = false;
    bool m_HasTypeTrees = true;
};
