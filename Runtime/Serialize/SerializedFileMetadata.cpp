// The part of a serialized file that says what it holds: types, objects, scripts and other files. Its fields came and
// went with the format versions, 2 to 22.

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/VersionNumber.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Serialize/CacheReaderBase.h"
#include "Runtime/Serialize/ManagedTypeName.h"
#include "Runtime/Serialize/ReplacedClassIDs.h"
#include "Runtime/Serialize/SerializedFile.h"
#include "Runtime/Serialize/StoredInput.h"
#include "Runtime/Serialize/TransferFlags.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <set>
#include <tuple>

namespace
{
constexpr int32_t kMonoBehaviourID = 114;
constexpr int32_t kTerrainID = 218;

/// The platforms whose data this player reads.
constexpr int32_t kBuildTargets[] = {2, 3, 4, 5, 17, 19, 21, 24, 25, 27, 41};

/// Stands behind a line feed in the engine version of files that every player with the same mark reads.
constexpr char kCompatibilityMark[] = "2";

// The hash is stored as four 32-bit words, so it is read by words, each in the byte order of the
// file, before the bytes are put together.
Hash128 ReadHash(StoredInput& input)
{
    uint32_t words[4];
    for (uint32_t& word : words)
        word = input.Read<uint32_t>();
    Hash128 hash;
    memcpy(hash.GetBytes(), words, sizeof(words));
    return hash;
}

/// Old files have 32 bits for it, newer ones 64, and aligned.
int64_t ReadPathID(StoredInput& input, uint32_t version)
{
    if (version <= 13)
        return input.Read<int32_t>();
    // The padding belongs to the 64-bit form and has to be skipped before the value, or this and
    // the following fields would be read from the wrong place.
    input.Align();
    return input.Read<int64_t>();
}

FileIdentifier ReadExternal(StoredInput& input, uint32_t version)
{
    FileIdentifier external;
    // A string that is not kept, but has to be passed to reach the next field.
    if (version >= 6)
        input.ReadString();
    // Older files store only the path name; the GUID and the type keep their defaults.
    if (version >= 5)
    {
        for (uint32_t& word : external.guid.data)
            word = input.Read<uint32_t>();
        external.type = input.Read<int32_t>();
    }
    external.pathName = input.ReadString();
    return external;
}

bool CheckBuildTarget(int32_t buildTarget)
{
    if (contains(kBuildTargets, buildTarget))
        return true;
    LogError("The file can not be loaded because it was created for another build target that is not compatible with "
             "this platform.\nPlease make sure to build AssetBundles using the build target platform that it is used "
             "by.\nFile's Build target is: %d\n",
             buildTarget);
    return false;
}

const NativeTypeRecord* FindNativeType(int32_t persistentTypeID)
{
    // Negative IDs stand for no class and are not looked up.
    return persistentTypeID >= 0 ? TypeRegistry::FindTypeByPersistentTypeID(persistentTypeID) : nullptr;
}

/// Files of engines before 2018.3 left out the script hashes of types other than script components.
bool IsOldEngine(core::string_ref engineVersion)
{
    // Would otherwise compare as older than 2018.3; a file marked so is read by the newer rule.
    if (engineVersion == "0.0.0")
        return false;
    VersionNumber version;
    ParseVersionNumber(version, core::string(engineVersion).c_str());
    // The limit is the first alpha: 2018.2.5 lies before it and is old, 2018.3.0a1 itself is not.
    return version < VersionNumber{2018, 3, 0, VersionNumber::kAlpha, 1};
}

/// Where the reference to the script lies in a script component. -1 when that depends on the object.
int64_t FindScriptOffset(const TypeTree& typeTree)
{
    // Adds up the sizes of the fields in front. A field of 8 bytes and an aligned one of 1 byte
    // give 9, rounded up to 12, so the script reference starts at byte 12.
    int64_t offset = 0;
    for (TypeTreeIterator field = typeTree.Root().Children(); field; field = field.Next())
    {
        if (strcmp(field.Name(), "m_Script") == 0)
            return offset;
        // A negative size means that the length varies, so what follows has no fixed place.
        if (field->m_ByteSize < 0)
            return -1;
        offset += field->m_ByteSize;
        if (field->m_MetaFlag & kMetaAligned)
            offset = RoundUp(offset, 4);
    }
    // No such field: callers get the same answer as for a place that varies.
    return -1;
}
} // namespace

/// Finds what objects ask of the types while the file is opened. A damaged file may have as many types as objects, so
/// nothing here walks through a list for each object; ordered containers, since a file can choose keys that collide.
class SerializedFile::TypeIndex
{
public:
    // Keeps a reference to the list, so the list must outlive it and may be changed only through
    // Add and Change once `Find` was asked.
    explicit TypeIndex(dynamic_array<SerializedType>& types) : m_Types(types) {}

    /// The first type that was stored under the class ID, or else the first of all.
    uint32_t FindStored(int32_t classID)
    {
        // Built at the first question, before other types are added, so it knows the stored ones
        // only. For equal class IDs try_emplace keeps the first: with ID 1 at places 2 and 5, the
        // answer is 2.
        if (m_ByClassID.empty())
            for (uint32_t i = 0; i < m_Types.size(); ++i)
                m_ByClassID.try_emplace(m_Types[i].persistentTypeID, i);
        const auto found = m_ByClassID.find(classID);
        // Place 0 exists, because ReadMetadata refuses files up to version 15 that list no types.
        return found != m_ByClassID.end() ? found->second : 0;
    }

    /// The first type of this kind, with the tree of the source unless that is of the same class. -1: none.
    int64_t Find(const NativeTypeRecord* nativeType, bool isStripped, int16_t scriptTypeIndex,
                 const SerializedType& source)
    {
        if (m_ByKind.empty()) // few files ask
            for (uint32_t i = 0; i < m_Types.size(); ++i)
                Insert(i);
        // For the class of the source itself any tree will do. For another class the data must
        // have been written with the same tree, told by the address of its data, or else objects
        // would be read by a layout that is not theirs.
        const uintptr_t tree = source.nativeType == nativeType ? kAnyTree : TreeOf(source);
        // Index 0 sorts before all entries of the same kind and tree, so lower_bound stops at the
        // lowest index. With such types at places 3 and 7 it finds 3.
        const auto found = m_ByKind.lower_bound({nativeType, isStripped, scriptTypeIndex, tree, 0});
        if (found == m_ByKind.end())
            return -1;
        const auto& [foundType, foundStripped, foundScript, foundTree, index] = *found;
        // lower_bound may stop at the next greater kind, so all parts but the index are compared.
        const bool isSame = foundType == nativeType && foundStripped == isStripped && foundScript == scriptTypeIndex &&
                            foundTree == tree;
        return isSame ? int64_t(index) : -1;
    }

    // Call this only after `Find`, as FindOrAddType does. In an empty set the new entry would
    // stand alone, and `Find` would take the set as built and miss the older types.
    void Add(SerializedType type)
    {
        // The list may move to new memory here: references to its elements do not hold beyond this
        // call.
        m_Types.push_back(std::move(type));
        Insert(uint32_t(m_Types.size() - 1));
    }

    /// Changes the kind of a type so that `Find` knows of it.
    void Change(uint32_t index, const NativeTypeRecord* nativeType, bool isStripped, int16_t scriptTypeIndex)
    {
        // Asked before the entries are erased, because with a single type that leaves the set
        // empty.
        const bool isIndexed = !m_ByKind.empty();
        SerializedType& type = m_Types[index];
        if (isIndexed)
            for (const uintptr_t tree : {kAnyTree, TreeOf(type)})
                m_ByKind.erase({type.nativeType, type.isStripped, type.scriptTypeIndex, tree, index});
        type.nativeType = nativeType;
        type.isStripped = isStripped;
        type.scriptTypeIndex = scriptTypeIndex;
        if (isIndexed)
            Insert(index);
    }

    int64_t GetScriptOffset(const TypeTree& typeTree)
    {
        // Each tree is walked once, however many objects use it. An answer of -1 is kept as well.
        const auto [found, isNew] = m_ScriptOffsets.try_emplace(&typeTree.GetData());
        if (isNew)
            found->second = FindScriptOffset(typeTree);
        return found->second;
    }

    /// The script types by file and path ID.
    std::map<std::pair<int32_t, int64_t>, int16_t> scripts;

private:
    using Kind = std::tuple<const NativeTypeRecord*, bool, int16_t, uintptr_t, uint32_t>;
    // Differs from 0, which stands for no tree, and from the address of any tree data, since no
    // such object can lie at an odd address.
    static constexpr uintptr_t kAnyTree = 1;

    static uintptr_t TreeOf(const SerializedType& type)
    {
        return type.typeTree ? reinterpret_cast<uintptr_t>(&type.typeTree->GetData()) : 0;
    }
    void Insert(uint32_t index)
    {
        const SerializedType& type = m_Types[index];
        // Each type is entered twice, for searches that accept any tree and for those that need
        // its own.
        for (const uintptr_t tree : {kAnyTree, TreeOf(type)})
            m_ByKind.insert({type.nativeType, type.isStripped, type.scriptTypeIndex, tree, index});
    }

    dynamic_array<SerializedType>& m_Types;
    std::map<int32_t, uint32_t> m_ByClassID;
    std::set<Kind> m_ByKind; // empty until somebody asks
    std::map<const TypeTreeShareableData*, int64_t> m_ScriptOffsets;
};

// --- Reading it ---

bool SerializedFile::ReadMetadata(uint32_t version, uint64_t dataOffset, uint64_t dataEnd, StoredInput& input)
{
    // Files before version 7 do not name their engine. The substitute is never held against the
    // running version, since these files count as having type trees.
    const core::string engineVersion(version >= 7 ? input.ReadString() : core::string_ref("0.0.0"));
    if (version >= 8 && !CheckBuildTarget(input.Read<int32_t>()))
        return false;
    // The byte exists from version 13 on; older files always have trees.
    m_HasTypeTrees = version < 13 || input.Read<uint8_t>() != 0;

    constexpr uint64_t kSmallestType = 8; // a class ID, and an empty type tree
    const uint32_t typeCount = input.ReadCount(kSmallestType);
    // Objects of these versions name their type by class ID, and FindStored falls back on the
    // first type, so there has to be one.
    if (version <= 15 && typeCount == 0)
    {
        LogError("Unable to load type information from this file.");
        return false;
    }
    // Only from version 17 on do types carry a script index, which is what the difference in the
    // hashes hangs on.
    const bool isOldEngine = version >= 17 && IsOldEngine(engineVersion);
    for (uint32_t i = 0; i < typeCount; ++i) // a count may lie: the list grows with what is there
        if (!ReadType(input, version, isOldEngine, false, m_Types.emplace_back()))
            return false;
    // A field that is not kept but must be passed.
    if (version >= 7 && version <= 13)
        input.Read<uint32_t>();

    // Made once all stored types are read, because its indices are built from the whole list at
    // the first question.
    TypeIndex types(m_Types);
    // The engine check comes after the objects, since a file without objects passes whatever
    // engine wrote it.
    if (!ReadObjects(input, version, dataOffset, dataEnd, types) || !CheckEngineVersion(engineVersion))
        return false;

    // Up to version 10 there is no such list: ExtractScript has filled m_ScriptTypes while the
    // objects were read.
    if (version >= 11)
    {
        // The smallest entry is a file index and a 32-bit path ID, as version 11 has them.
        m_ScriptTypes.resize(input.ReadCount(2 * sizeof(int32_t)));
        for (LocalSerializedObjectIdentifier& script : m_ScriptTypes)
        {
            script.localSerializedFileIndex = input.Read<int32_t>();
            script.pathID = ReadPathID(input, version);
        }
    }

    const uint32_t externalCount = input.ReadCount(version >= 5 ? sizeof(GUID) : 1);
    // Stops at the first failure, so that a false count does not fill the list with empty entries.
    for (uint32_t i = 0; i < externalCount && !input.HasFailed(); ++i)
        m_Externals.push_back(ReadExternal(input, version));

    if (version >= 20)
    {
        const uint32_t referenceTypeCount = input.ReadCount(kSmallestType);
        for (uint32_t i = 0; i < referenceTypeCount; ++i)
            if (!ReadType(input, version, false, true, m_ReferenceTypes.emplace_back()))
            {
                LogError("Unable to load reference type information from this file.");
                return false;
            }
        // Needs all the names, so it waits until the last type is read.
        IndexReferenceTypes();
    }
    if (version >= 5)
        input.ReadString();
    // The indices can be checked only here, because types are stored before the scripts and
    // reference types they refer to.
    if (!input.IsComplete() || !CheckIndices())
        return false;
    // Comes after CheckIndices, because it uses the script indices of the types without testing
    // their upper bound.
    ReplaceTypes(types);
    return true;
}

bool SerializedFile::ReadType(StoredInput& input, uint32_t version, bool isOldEngine, bool isReference,
                              SerializedType& type)
{
    // These are laid out by hand, so that nothing stored of them could ever count as unchanged.
    constexpr int32_t kAlwaysOtherLayout = 2089858483;

    const int32_t classID = type.persistentTypeID = input.Read<int32_t>();
    type.nativeType = FindNativeType(classID);
    if (version >= 16)
        type.isStripped = input.Read<uint8_t>() != 0;
    // Older files leave this at -1 here; ReadObjects fills it in from the object records.
    if (version >= 17)
        type.scriptTypeIndex = input.Read<int16_t>();
    if (version >= 13)
    {
        // From version 16 on only -1 means no class; before, any negative ID does.
        const bool hasNoClass = version >= 16 ? classID == -1 : classID < 0;
        // Whether the hash is there must be told exactly, since nothing in the file marks it: a
        // wrong guess shifts all that follows by 16 bytes. For versions 13 to 16 the script index
        // is still -1, so only the class ID decides.
        if (classID == kMonoBehaviourID || hasNoClass || (!isOldEngine && type.scriptTypeIndex >= 0))
            type.scriptIDHash = ReadHash(input);
        else if (classID == kAlwaysOtherLayout)
            type.layout = SerializedType::kOther;
        type.typeHash = ReadHash(input);
    }
    if (m_HasTypeTrees)
    {
        type.typeTree = std::make_unique<TypeTree>(kMemTypeTree);
        if (!type.typeTree->ReadTypeTree(input, version))
            return false;
        // Names and dependencies are stored only along with type trees: reference types have the
        // names, the file's own types the dependencies.
        if (version >= 21 && isReference)
        {
            type.className = input.ReadString();
            type.nameSpace = input.ReadString();
            type.assemblyName = input.ReadString();
        }
        else if (version >= 21)
        {
            type.dependencies.resize(input.ReadCount(sizeof(int32_t)));
            for (int32_t& dependency : type.dependencies)
                dependency = input.Read<int32_t>();
        }
    }
    return !input.HasFailed();
}

bool SerializedFile::ReadObjects(StoredInput& input, uint32_t version, uint64_t dataOffset, uint64_t dataEnd,
                                 TypeIndex& types)
{
    constexpr uint64_t kSmallestRecord = 16;

    const uint32_t count = input.ReadCount(kSmallestRecord);
    m_Objects.reserve(count);
    dynamic_array<bool> hasObject(m_Types.size(), kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
    {
        ObjectInfo object;
        object.pathID = ReadPathID(input, version);
        // Counted from the data offset; the field has 64 bits from version 22 on.
        const uint64_t byteStart = version >= 22 ? input.Read<uint64_t>() : input.Read<uint32_t>();
        object.byteSize = input.Read<uint32_t>();
        // Up to version 15 this is a class ID, not a place in the list; MapOldObjectType turns it
        // into one.
        object.typeIndex = input.Read<uint32_t>();
        const int16_t classID = version <= 15 ? input.Read<int16_t>() : 0;
        // Passed over: in the next versions the script index stands here.
        if (version <= 10)
            input.Read<uint16_t>();
        int16_t scriptTypeIndex = version >= 11 && version <= 16 ? input.Read<int16_t>() : -1;
        const bool isStripped = (version == 15 || version == 16) && input.Read<uint8_t>() != 0;

        // Compares by subtraction, as a sum of stored values could overflow. With data from 4096
        // to 10000 there is room for 5904 bytes: an object at 5900 may have 4 bytes, and one of 8
        // is refused.
        const bool isInFile = byteStart <= dataEnd - dataOffset && object.byteSize <= dataEnd - dataOffset - byteStart;
        if (input.HasFailed() || !isInFile)
            return false;
        object.byteStart = dataOffset + byteStart;

        // Needs the final byteStart, since it may read the script from the object's data, and must
        // come before the kinds are compared below, as it may set scriptTypeIndex.
        if (version <= 15 && !MapOldObjectType(version, classID, object, isStripped, scriptTypeIndex, types))
            return false;
        // Later code indexes the types without a test and relies on this one.
        if (object.typeIndex >= m_Types.size())
            return false;

        if (version <= 16)
        {
            // Old files store with each object what newer ones store with the type.
            hasObject.resize(m_Types.size());
            const SerializedType& type = m_Types[object.typeIndex];
            if (!hasObject[object.typeIndex])
            {
                // The first object settles the kind of its type. If objects of type 0 have the
                // scripts 0, 0 and 1, the first makes it the type for script 0, the second agrees,
                // and the third is given a type of its own.
                types.Change(object.typeIndex, type.nativeType, isStripped, scriptTypeIndex);
                hasObject[object.typeIndex] = true;
            }
            else if (type.isStripped != isStripped)
            {
                LogError("Invalid serialized file. File: \"%s\"", m_Reader->GetPathName().c_str());
                return false;
            }
            else if (type.scriptTypeIndex != scriptTypeIndex)
            {
                object.typeIndex = FindOrAddType(type.nativeType, isStripped, scriptTypeIndex, object.typeIndex, types);
                hasObject.resize(m_Types.size());
                // The type found now has its kind from this object too; without the mark, a later
                // object that leads to it could change the kind under this one.
                hasObject[object.typeIndex] = true;
            }
        }
        m_Objects.push_back(object);
    }

    const auto isBefore = [](const ObjectInfo& a, const ObjectInfo& b) { return a.pathID < b.pathID; };
    // Find searches by path ID and GetHighestID takes the last entry, so the order must hold.
    // Objects with equal IDs stay as they were stored.
    if (!std::is_sorted(m_Objects.begin(), m_Objects.end(), isBefore)) // as those who write files leave them
        std::stable_sort(m_Objects.begin(), m_Objects.end(), isBefore);
    return !input.HasFailed();
}

/// Old records name the type by its class ID, and the object's class beside it; the two may differ.
bool SerializedFile::MapOldObjectType(uint32_t version, int16_t classID, ObjectInfo& object, bool isStripped,
                                      int16_t& scriptTypeIndex, TypeIndex& types)
{
    // From here on typeIndex is a place in m_Types, no longer a class ID.
    object.typeIndex = types.FindStored(int32_t(object.typeIndex));

    const NativeTypeRecord* typeOfObject = FindNativeType(classID);
    const NativeTypeRecord* storedType = m_Types[object.typeIndex].nativeType;
    // This build does not know the class of the type, so the type takes over that of the object,
    // which may be unknown as well. Its tree describes the stored class, so the layout is not
    // compared and objects are read by the tree.
    if (!storedType)
    {
        const SerializedType& type = m_Types[object.typeIndex];
        types.Change(object.typeIndex, typeOfObject, type.isStripped, type.scriptTypeIndex);
        m_Types[object.typeIndex].mayCheckLayout = false;
    }
    else if (storedType->persistentTypeID != classID)
    {
        object.typeIndex = FindOrAddType(typeOfObject, isStripped, scriptTypeIndex, object.typeIndex, types);
        m_Types[object.typeIndex].mayCheckLayout = false;
    }

    // Looked up again, because adding a type may have moved the list.
    const SerializedType& type = m_Types[object.typeIndex];
    const bool isScripted = type.nativeType && type.nativeType->persistentTypeID == kMonoBehaviourID;
    // From version 11 on the record itself holds the script index. Without a tree the place of the
    // script is unknown, and the object goes on without one.
    if (version > 10 || !isScripted || !type.typeTree)
        return true;
    if (ExtractScript(object, *type.typeTree, scriptTypeIndex, types))
        return true;
    LogError("Script extraction failure");
    return false;
}

/// The oldest files name an object's script only within the object.
bool SerializedFile::ExtractScript(const ObjectInfo& object, const TypeTree& typeTree, int16_t& scriptTypeIndex,
                                   TypeIndex& types)
{
    const int64_t offset = types.GetScriptOffset(typeTree);
    int32_t reference[2];
    // The 8 bytes of the reference must lie within the object: at offset 12 it needs at least 20
    // bytes. The negative offset is tested first, since the sum is unsigned.
    if (offset < 0 || offset + sizeof(reference) > object.byteSize ||
        !m_Reader->DirectRead(reference, m_BaseOffset + object.byteStart + offset, sizeof(reference)))
        return false;
    // These bytes come straight from the reader and not through StoredInput, so they are swapped
    // here.
    if (m_SwapBytes)
        for (int32_t& word : reference)
            word = SwapBytes(word);

    // A new script gets the next place in m_ScriptTypes, a known one its old place, so objects
    // with the same script share an index.
    const auto [known, isNew] = types.scripts.try_emplace({reference[0], reference[1]}, int16_t(m_ScriptTypes.size()));
    // The index has 16 bits: place 32767 is the last that fits. A script beyond it makes opening
    // fail before the narrowed number is used.
    if (isNew && m_ScriptTypes.size() > INT16_MAX)
        return false;
    if (isNew)
        m_ScriptTypes.push_back({reference[0], reference[1]});
    scriptTypeIndex = known->second;
    return true;
}

// --- Types by name ---

/// The names, in the order in which they are compared.
template <class Type>
static std::tuple<core::string_ref, core::string_ref, core::string_ref> GetNames(const Type& type)
{
    // Refers to the strings of the type without copying, so the result must not outlive it.
    // Sorting and searching both go through here, which keeps their orders the same.
    return {type.className, type.nameSpace, type.assemblyName};
}

void SerializedFile::IndexReferenceTypes()
{
    // Sorts places instead of the types themselves, because the dependencies of other types refer
    // to reference types by place. Equal names stay in stored order, so a search finds the first.
    m_ReferenceTypesByName.resize_uninitialized(m_ReferenceTypes.size());
    std::iota(m_ReferenceTypesByName.begin(), m_ReferenceTypesByName.end(), 0);
    std::ranges::stable_sort(m_ReferenceTypesByName, {},
                             [this](uint32_t index) { return GetNames(m_ReferenceTypes[index]); });
}

const SerializedType* SerializedFile::FindReferenceType(const ManagedTypeName& name) const
{
    // A file without reference types has an empty list here, and the answer is null.
    const auto found = std::ranges::lower_bound(m_ReferenceTypesByName, GetNames(name), {},
                                                [this](uint32_t index) { return GetNames(m_ReferenceTypes[index]); });
    const bool isThere = found != m_ReferenceTypesByName.end() && GetNames(m_ReferenceTypes[*found]) == GetNames(name);
    return isThere ? &m_ReferenceTypes[*found] : nullptr;
}

// --- What is refused ---

/// Data without type trees can only be read by the engine that wrote it.
bool SerializedFile::CheckEngineVersion(core::string_ref engineVersion) const
{
    // Type trees make data readable across engines, and without objects there is nothing to read.
    // Built-in resources are exempt.
    if (m_Objects.empty() || m_HasTypeTrees || (m_Options & kTransferBuiltInResources))
        return true;
    // In "2019.1.0f1\n2" the part behind the line feed matches the mark, and the version in front
    // does not matter. Without a line feed the whole text must equal the running version.
    const size_t lineFeed = engineVersion.find('\n');
    const bool isReadable = lineFeed != core::string_ref::npos
                                ? engineVersion.substr(lineFeed + 1) == kCompatibilityMark
                                : engineVersion == kEngineVersion;
    if (!isReadable)
        LogError("Invalid serialized file version. File: \"%s\". Expected version: %s. Actual version: %s.",
                 m_Reader->GetPathName().c_str(), kEngineVersion, core::string(engineVersion).c_str());
    return isReadable;
}

/// Whether all that refers to something within the metadata finds it.
bool SerializedFile::CheckIndices() const
{
    for (const SerializedType& type : m_Types)
    {
        // Negative indices mean no script and pass. The list size is made signed, as a comparison
        // with an unsigned number would turn -1 into a huge one.
        if (type.scriptTypeIndex >= int64_t(m_ScriptTypes.size()))
            return false;
        for (const int32_t dependency : type.dependencies)
            if (dependency < 0 || size_t(dependency) >= m_ReferenceTypes.size())
                return false;
    }
    return true;
}

// --- Types of older files ---

/// Leads objects of classes that are gone to those that took over.
void SerializedFile::ReplaceTypes(TypeIndex& types)
{
    // Taken before types are added: objects refer to the present ones only, and added types need
    // no successor.
    const uint32_t typeCount = uint32_t(m_Types.size());
    dynamic_array<uint32_t> successors(kMemTempAlloc);
    for (uint32_t i = 0; i < typeCount; ++i)
    {
        const SerializedType& type = m_Types[i];
        const bool isScripted = type.nativeType && ManagedHostAttribute::Of(*type.nativeType);
        // Scripted classes are not looked up by class ID.
        const NativeTypeRecord* replacement =
            isScripted ? nullptr : ReplacedClassIDs::FindReplacement(type.persistentTypeID);
        // Terrain is sought only among script components and types without a known class, whose
        // class ID alone does not tell.
        if (!replacement && (isScripted || !type.nativeType) && IsBuiltInTerrain(type))
            replacement = TypeRegistry::FindTypeByPersistentTypeID(kTerrainID);
        // The successor has no script, hence -1. If type 1 of three is replaced and no fitting
        // type exists, one is added at place 3, and the successors are 0, 3 and 2.
        successors.push_back(replacement ? FindOrAddType(replacement, type.isStripped, -1, i, types) : i);
    }
    for (ObjectInfo& object : m_Objects)
        object.typeIndex = successors[object.typeIndex];
}

/// Terrains were script components once, with a script among the built-in resources.
bool SerializedFile::IsBuiltInTerrain(const SerializedType& type) const
{
    constexpr int64_t kTerrainScript = 12000;
    constexpr GUID kDefaultResources = {{0, 0, 14, 0}};

    if (type.scriptTypeIndex < 0)
        return false;
    const LocalSerializedObjectIdentifier& script = m_ScriptTypes[type.scriptTypeIndex];
    // File numbers count from 1. Number 0 wraps to a huge value here, as negative ones do, and
    // fails the range check below.
    const size_t external = size_t(script.localSerializedFileIndex) - 1;
    return script.pathID == kTerrainScript && external < m_Externals.size() &&
           (m_Externals[external].pathName == "library/quarn default resources" ||
            m_Externals[external].guid == kDefaultResources);
}

/// A type like the source, except for these.
uint32_t SerializedFile::FindOrAddType(const NativeTypeRecord* nativeType, bool isStripped, int16_t scriptTypeIndex,
                                       uint32_t sourceIndex, TypeIndex& types)
{
    // Valid only until the type is added, which may move the list; what is needed of it is copied
    // before.
    const SerializedType& source = m_Types[sourceIndex];
    const int64_t found = types.Find(nativeType, isStripped, scriptTypeIndex, source);
    if (found >= 0)
        return uint32_t(found);

    // Starts with an unknown layout and no dependencies. The script hash of the source is not
    // taken over either.
    SerializedType added;
    added.nativeType = nativeType;
    added.persistentTypeID = nativeType ? nativeType->persistentTypeID : -1;
    added.isStripped = isStripped;
    added.scriptTypeIndex = scriptTypeIndex;
    added.typeHash = source.typeHash;
    // The data was written in the source's layout, so its tree goes along to read it by.
    if (source.typeTree)
        added.typeTree = std::make_unique<TypeTree>(*source.typeTree);
    types.Add(std::move(added));
    return uint32_t(m_Types.size() - 1);
}
