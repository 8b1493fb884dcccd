#include "GameData/SerializedFile.h"

#include <algorithm>
#include <stdexcept>

namespace GameData
{

static constexpr int32_t kMonoBehaviour = 114;

Field& StoredObject::operator[](std::string_view name)
{
    return FindField(fields, name, className);
}

ObjectRef SerializedFile::Add(StoredObject object)
{
    if (object.pathID == 0)
        object.pathID = m_NextPathID;
    m_NextPathID = std::max(m_NextPathID, object.pathID + 1);
    objects.push_back(std::move(object));
    return {0, objects.back().pathID};
}

StoredObject& SerializedFile::operator[](ObjectRef reference)
{
    // Most files hold objects 1, 2, 3, ... in this order.
    const auto guess = size_t(reference.pathID - 1);
    if (guess < objects.size() && objects[guess].pathID == reference.pathID)
        return objects[guess];
    for (StoredObject& object : objects)
        if (object.pathID == reference.pathID)
            return object;
    throw std::out_of_range("no object " + std::to_string(reference.pathID));
}

int32_t SerializedFile::AddExternal(std::string path)
{
    externals.push_back({std::move(path)});
    return int32_t(externals.size());
}

int16_t SerializedFile::AddScriptType(ObjectRef script)
{
    const auto place = std::find(scriptTypes.begin(), scriptTypes.end(), script);
    const auto index = int16_t(place - scriptTypes.begin());
    if (place == scriptTypes.end())
        scriptTypes.push_back(script);
    return index;
}

int32_t SerializedFile::AddReferenceType(ReferenceType type)
{
    for (size_t i = 0; i < referenceTypes.size(); ++i)
    {
        const ReferenceType& other = referenceTypes[i];
        if (other.className == type.className && other.namespaceName == type.namespaceName &&
            other.assembly == type.assembly)
            return int32_t(i);
    }
    referenceTypes.push_back(std::move(type));
    return int32_t(referenceTypes.size() - 1);
}

namespace
{

/// The data that the objects of one layout share.
struct StoredType
{
    int32_t key; // the class ID; before format 16 a number that no other type of the file has
    const StoredObject* example;
    TypeTree tree;
};

class MetadataWriter
{
public:
    MetadataWriter(const SerializedFile& file, const std::vector<const StoredObject*>& objects)
        : m_File(file)
        , m_Version(file.formatVersion)
        , m_HasTrees(file.typeTrees || m_Version < 13)
        , m_Objects(objects)
        , m_Writer(file.byteOrder)
    {
        for (const StoredObject* object : objects)
            m_TypeOfObject.push_back(TypeOf(*object));
    }

    /// `starts` and `sizes` tell where each object's bytes lie in the file's data.
    std::string Write(const std::vector<uint64_t>& starts, const std::vector<size_t>& sizes)
    {
        if (m_Version >= 7)
            m_Writer.Text(m_File.engineVersion);
        if (m_Version >= 8)
            m_Writer.U32(m_File.targetPlatform);
        if (m_Version >= 13)
            m_Writer.U8(m_HasTrees);

        m_Writer.U32(m_Types.size());
        for (const StoredType& type : m_Types)
        {
            WriteType(type.key, type.example->stripped, type.example->scriptType, type.example->scriptHash, type.tree);
            if (m_Version >= 21 && m_HasTrees)
            {
                m_Writer.U32(type.example->referenceTypes.size());
                for (int32_t index : type.example->referenceTypes)
                    m_Writer.U32(index);
            }
        }
        if (m_Version >= 7 && m_Version <= 13)
            m_Writer.U32(0);

        m_Writer.U32(m_Objects.size());
        for (size_t i = 0; i < m_Objects.size(); ++i)
            WriteObject(*m_Objects[i], m_TypeOfObject[i], starts[i], sizes[i]);

        if (m_Version >= 11)
        {
            m_Writer.U32(m_File.scriptTypes.size());
            for (const ObjectRef& script : m_File.scriptTypes)
            {
                m_Writer.U32(script.file);
                WritePathID(script.pathID);
            }
        }
        m_Writer.U32(m_File.externals.size());
        for (const External& external : m_File.externals)
        {
            if (m_Version >= 6)
                m_Writer.Text("");
            if (m_Version >= 5)
            {
                WriteHash(external.guid);
                m_Writer.U32(external.type);
            }
            m_Writer.Text(external.path);
        }
        if (m_Version >= 20)
            WriteReferenceTypes();
        if (m_Version >= 5)
            m_Writer.Text("");
        return m_Writer.Bytes();
    }

private:
    size_t TypeOf(const StoredObject& object)
    {
        bool isKeyTaken = false;
        for (size_t i = 0; i < m_Types.size(); ++i)
        {
            const StoredType& type = m_Types[i];
            isKeyTaken |= type.key == object.classID;
            if (type.example->classID == object.classID && type.example->scriptType == object.scriptType &&
                type.example->stripped == object.stripped && type.example->referenceTypes == object.referenceTypes &&
                (!m_HasTrees || type.tree == TreeOf(object)))
                return i;
        }
        const int32_t key = isKeyTaken && m_Version < 16 ? -1 - int32_t(m_Types.size()) : object.classID;
        m_Types.push_back({key, &object, TreeOf(object)});
        return m_Types.size() - 1;
    }

    static TypeTree TreeOf(const StoredObject& object)
    {
        return TypeTree(object.className, object.fields, object.version);
    }

    void WriteType(int32_t key, bool stripped, int16_t scriptType, const Hash128& scriptHash, const TypeTree& tree)
    {
        m_Writer.U32(key);
        if (m_Version >= 16)
            m_Writer.U8(stripped);
        if (m_Version >= 17)
            m_Writer.U16(scriptType);
        if (m_Version >= 13)
        {
            if (key == kMonoBehaviour || key < 0 || (m_Version >= 17 && scriptType >= 0))
                WriteHash(scriptHash);
            WriteHash(m_HasTrees ? tree.Hash() : Hash128());
        }
        if (m_HasTrees)
            tree.Write(m_Writer, m_Version);
    }

    void WriteObject(const StoredObject& object, size_t type, uint64_t start, size_t size)
    {
        WritePathID(object.pathID);
        m_Writer.Number(start, m_Version >= 22 ? 8 : 4);
        m_Writer.U32(size);
        m_Writer.U32(m_Version >= 16 ? type : m_Types[type].key);
        if (m_Version <= 15)
            m_Writer.U16(object.classID);
        if (m_Version <= 10)
            m_Writer.U16(0);
        if (m_Version >= 11 && m_Version <= 16)
            m_Writer.U16(object.scriptType);
        if (m_Version == 15 || m_Version == 16)
            m_Writer.U8(object.stripped);
    }

    void WriteReferenceTypes()
    {
        m_Writer.U32(m_File.referenceTypes.size());
        for (const ReferenceType& type : m_File.referenceTypes)
        {
            WriteType(-1, false, -1, {}, TypeTree(type.className, type.fields));
            if (m_Version >= 21 && m_HasTrees)
            {
                m_Writer.Text(type.className);
                m_Writer.Text(type.namespaceName);
                m_Writer.Text(type.assembly);
            }
        }
    }

    void WritePathID(int64_t pathID)
    {
        if (m_Version >= 14)
            m_Writer.Align();
        m_Writer.Number(pathID, m_Version >= 14 ? 8 : 4);
    }

    void WriteHash(const Hash128& hash)
    {
        for (uint32_t word : hash)
            m_Writer.U32(word);
    }

    const SerializedFile& m_File;
    const int m_Version;
    const bool m_HasTrees;
    const std::vector<const StoredObject*>& m_Objects;
    ByteWriter m_Writer;
    std::vector<StoredType> m_Types;
    std::vector<size_t> m_TypeOfObject;
};

} // namespace

std::string SerializedFile::Bytes() const
{
    std::vector<const StoredObject*> sorted;
    for (const StoredObject& object : objects)
        sorted.push_back(&object);
    std::sort(sorted.begin(), sorted.end(), [](auto* a, auto* b) { return a->pathID < b->pathID; });

    // The headers of old formats stand before the data without an offset of their own.
    ByteWriter data(byteOrder);
    if (formatVersion < 9)
        data.Raw(std::string(16, '\0'));
    std::vector<uint64_t> starts;
    std::vector<size_t> sizes;
    for (const StoredObject* object : sorted)
    {
        data.Align(16);
        starts.push_back(data.Size());
        ByteWriter value(byteOrder);
        for (const Field& field : object->fields)
            WriteValue(value, field);
        sizes.push_back(value.Size());
        data.Raw(value.Bytes());
    }

    const std::string metadata = MetadataWriter(*this, sorted).Write(starts, sizes);
    ByteWriter header(ByteOrder::Big);
    if (formatVersion < 9)
    {
        header.U32(metadata.size() + 1);
        header.U32(data.Size() + 1 + metadata.size());
        header.U32(formatVersion);
        header.U32(0);
        return header.Bytes() + data.Bytes().substr(header.Size()) + char(byteOrder) + metadata;
    }

    const size_t headerSize = formatVersion >= 22 ? 48 : 20;
    const size_t dataOffset = (headerSize + metadata.size() + 15) / 16 * 16;
    const size_t fileSize = dataOffset + data.Size();
    if (formatVersion >= 22)
    {
        header.U64(0);
        header.U32(formatVersion);
        header.U32(0);
        header.U64(metadata.size());
        header.U64(fileSize);
        header.U64(dataOffset);
    }
    else
    {
        header.U32(metadata.size());
        header.U32(fileSize);
        header.U32(formatVersion);
        header.U32(dataOffset);
    }
    header.U8(byteOrder == ByteOrder::Big);
    header.Raw(std::string(headerSize - header.Size(), '\0'));
    header.Raw(metadata);
    header.Align(16);
    return header.Bytes() + data.Bytes();
}

} // namespace GameData
