#pragma once

#include "GameData/TypeTree.h"

namespace GameData
{

/// Files must have been written by this version for the engine to read them without type trees.
inline constexpr char kEngineVersion[] = "2026.4.0f1";

struct StoredObject
{
    int32_t classID;
    std::string className;
    std::vector<Field> fields = {};
    uint16_t version = 1; // of the class's layout
    int64_t pathID = 0;   // 0: the file's next free one

    int16_t scriptType = -1; // from SerializedFile::AddScriptType
    Hash128 scriptHash = {};
    bool stripped = false;
    std::vector<int32_t> referenceTypes = {}; // from SerializedFile::AddReferenceType

    /// The field of this name. Throws when there is none.
    Field& operator[](std::string_view name);
};

/// Another file that objects refer to.
struct External
{
    std::string path;
    Hash128 guid = {};
    int32_t type = 0;
};

/// A class whose instances lie inside objects as managed references.
struct ReferenceType
{
    std::string className;
    std::string namespaceName;
    std::string assembly;
    std::vector<Field> fields;
};

/// A serialized file as a list of objects; turns into its bytes.
///
///     SerializedFile file;
///     const ObjectRef lamp = file.Reserve();
///     file.Add({.classID = 1, .className = "GameObject", .fields = {...}, .version = 6, .pathID = lamp.pathID});
///     const int32_t assets = file.AddExternal("globalgamemanagers.assets");
///     file.Add({... Reference("m_Material", "Material", {assets, 3}) ...});
///     std::string bytes = file.Bytes();
///
/// Objects get ascending path IDs from 1. Every format version from 2 to 22 can be written; those below 13 always carry
/// type trees, and version 3 has no marks for padding in them. Older layouts of a class are made by changing its
/// fields, their names and the layout version.
struct SerializedFile
{
    int formatVersion = 22;
    ByteOrder byteOrder = ByteOrder::Little;
    bool typeTrees = false;
    std::string engineVersion = kEngineVersion;
    uint32_t targetPlatform = 2;

    std::vector<StoredObject> objects;
    std::vector<External> externals;
    std::vector<ObjectRef> scriptTypes;
    std::vector<ReferenceType> referenceTypes;

    /// A reference to an object that is added later, under this path ID.
    ObjectRef Reserve() { return {0, m_NextPathID++}; }

    ObjectRef Add(StoredObject object);

    /// The object of this file that a reference names. Throws when there is none.
    StoredObject& operator[](ObjectRef object);

    /// Returns the file number by which references name the other file.
    int32_t AddExternal(std::string path);

    /// Lists a script that objects of this file are instances of, once.
    int16_t AddScriptType(ObjectRef script);

    /// Lists the type, once.
    int32_t AddReferenceType(ReferenceType type);

    std::string Bytes() const;

private:
    int64_t m_NextPathID = 1;
};

} // namespace GameData
