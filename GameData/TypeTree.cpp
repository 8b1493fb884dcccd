/*
 * Flattens nested fields into a list of nodes, parents before children, and writes that list in
 * the form a format version wants. The constructor puts the fields under a root named "Base", and
 * Add walks down from it, working out sizes and alignment on the way back up. Write makes either a
 * flat table with a block of names, or nested records through WriteNested. Hash runs over the flat
 * form, so what Write puts there decides whether two hashes differ.
 */
#include "GameData/TypeTree.h"

#include <map>

namespace GameData
{

/// Files refer to these names by their position among them, each counted with a closing zero. The last one is empty.
static constexpr std::string_view kCommonNames =
    R"(AABB,AnimationClip,AnimationCurve,AnimationState,Array,Base,BitField,bitset,bool,char,ColorRGBA,Component,data,deque,
double,dynamic_array,FastPropertyName,first,float,Font,GameObject,Generic Mono,GradientNEW,GUID,GUIStyle,int,list,
long long,map,Matrix4x4f,MdFour,MonoBehaviour,MonoScript,m_ByteSize,m_Curve,m_EditorClassIdentifier,m_EditorHideFlags,
m_Enabled,m_ExtensionPtr,m_GameObject,m_Index,m_IsArray,m_IsStatic,m_MetaFlag,m_Name,m_ObjectHideFlags,
m_PrefabInternal,m_PrefabParentObject,m_Script,m_StaticEditorFlags,m_Type,m_Version,Object,pair,PPtr<Component>,
PPtr<GameObject>,PPtr<Material>,PPtr<MonoBehaviour>,PPtr<MonoScript>,PPtr<Object>,PPtr<Prefab>,PPtr<Sprite>,
PPtr<TextAsset>,PPtr<Texture>,PPtr<Texture2D>,PPtr<Transform>,Prefab,Quaternionf,Rectf,RectInt,RectOffset,second,set,
short,size,SInt16,SInt32,SInt64,SInt8,staticvector,string,TextAsset,TextMesh,Texture,Texture2D,Transform,TypelessData,
UInt16,UInt32,UInt64,UInt8,unsigned int,unsigned long long,unsigned short,vector,Vector2f,Vector3f,Vector4f,
m_ScriptingClassIdentifier,Gradient,Type*,int2_storage,int3_storage,BoundsInt,m_CorrespondingSourceObject,
m_PrefabInstance,m_PrefabAsset,FileSize,Hash128,,)";

// The map is built on the first call and then shared, so callers that add names must copy it, as
// Write does.
static const std::map<std::string, uint32_t>& CommonNameOffsets()
{
    static const auto offsets = []
    {
        std::map<std::string, uint32_t> result;
        std::string name;
        uint32_t offset = 0;
        for (char character : kCommonNames)
        {
            // A name is stored only when its comma comes. That is why the list ends with two: the
            // first closes "Hash128", the second stores the empty name.
            if (character == ',')
            {
                // The high bit tells these offsets from those into a tree's own names. "AABB" gets
                // 0x80000000 and, after 4 letters and a zero, "AnimationClip" gets 0x80000005.
                result[name] = offset | 0x80000000;
                offset += uint32_t(name.size()) + 1;
                name.clear();
            }
            else if (character != '\n')
                name += character;
        }
        return result;
    }();
    return offsets;
}

TypeTree::TypeTree(const std::string& className, const std::vector<Field>& fields, uint16_t version)
{
    Field root = Struct("Base", className, fields);
    root.version = version;
    Add(root, 0, 0);
}

/// Appends the field's nodes. Answers its byte size, -1 when it varies, and whether alignment occurs inside it.
TypeTree::Extent TypeTree::Add(const Field& field, int level, uint32_t inheritedFlags)
{
    // An index is kept instead of a reference, because adding the children can move the nodes in
    // memory.
    const size_t index = m_Nodes.size();
    const uint32_t flags = field.metaFlags | inheritedFlags;
    m_Nodes.push_back({field.type, field.name, field.version, uint8_t(level), field.typeFlags, field.width, flags});

    Extent extent = {field.width, false};
    const auto addChild = [&](const Field& child)
    {
        const Extent inner = Add(child, level + 1, flags);
        // Once any part varies, the sum stays -1: parts of 4 and 8 bytes give 12, but 4 and -1
        // give -1.
        extent.size = extent.size < 0 || inner.size < 0 ? -1 : extent.size + inner.size;
        extent.hasAlignment |= inner.hasAlignment || child.aligned;
    };
    // A sequence gets a node for its element count before its children. Its size is -1 whatever
    // the elements are, since their number varies.
    const bool sequence = field.kind == Field::Kind::Array || field.kind == Field::Kind::ByteArray;
    if (sequence)
        addChild(Int("size", 0));
    for (const Field& child : field.children)
        addChild(child);
    if (sequence)
        extent.size = -1;

    Node& node = m_Nodes[index];
    node.byteSize = extent.size;
    // 0x4000 marks a field that is aligned itself, 0x8000 one with alignment somewhere inside.
    // They are added after the children are made, so that children do not inherit them.
    node.metaFlags |= (field.aligned ? 0x4000 : 0) | (extent.hasAlignment ? 0x8000 : 0);
    return extent;
}

void TypeTree::Write(ByteWriter& writer, int formatVersion) const
{
    // Version 10 and those from 12 on use the flat table; the others use nested records.
    if (formatVersion < 12 && formatVersion != 10)
    {
        size_t index = 0;
        WriteNested(writer, formatVersion, index);
        return;
    }

    std::string ownNames;
    std::map<std::string, uint32_t> offsets = CommonNameOffsets();
    // Gives a name's offset. Common names are found in the copied map; a new one is appended with
    // its closing zero and remembered, so that repeats share one place. If "Foo" comes first it
    // gets 0, and the next new name gets 4.
    const auto offsetOf = [&](const std::string& name)
    {
        const auto [place, isNew] = offsets.try_emplace(name, uint32_t(ownNames.size()));
        if (isNew)
            ownNames.append(name.c_str(), name.size() + 1);
        return place->second;
    };
    // Nodes are gathered apart, since the size of the names goes before them but is known only
    // after the last node.
    ByteWriter nodes = writer.Empty();
    for (size_t i = 0; i < m_Nodes.size(); ++i)
    {
        const Node& node = m_Nodes[i];
        nodes.U16(node.version);
        nodes.U8(node.level);
        nodes.U8(node.typeFlags);
        nodes.U32(offsetOf(node.type));
        nodes.U32(offsetOf(node.name));
        nodes.U32(node.byteSize);
        nodes.U32(i);
        nodes.U32(node.metaFlags);
        // This brings a node from 24 bytes to 32.
        if (formatVersion >= 18)
            nodes.U64(0);
    }
    writer.U32(m_Nodes.size());
    writer.U32(ownNames.size());
    writer.Raw(nodes.Bytes());
    writer.Raw(ownNames);
}

// Uses version 18 whatever version a file has, so a layout's hash does not depend on the file.
// Four words with different starts each take in every byte by xor and multiplication, as in
// FNV-1a, wrapping at 32 bits.
Hash128 TypeTree::Hash() const
{
    ByteWriter writer;
    Write(writer, 18);
    Hash128 hash = {0x811C9DC5, 0x811C9DC6, 0x811C9DC7, 0x811C9DC8};
    for (char byte : writer.Bytes())
        for (uint32_t& word : hash)
            word = (word ^ uint8_t(byte)) * 16777619;
    return hash;
}

// Writes the node at index and all beneath it, and leaves index at the first node after them. The
// parent's loop relies on this to find the next child.
void TypeTree::WriteNested(ByteWriter& writer, int formatVersion, size_t& index) const
{
    const Node& node = m_Nodes[index];
    size_t childCount = 0;
    // Children are the nodes one level deeper, up to the first that is no deeper. With levels 0,
    // 1, 2, 1 the root has 2.
    for (size_t i = index + 1; i < m_Nodes.size() && m_Nodes[i].level > node.level; ++i)
        childCount += m_Nodes[i].level == node.level + 1;

    writer.Text(node.type);
    writer.Text(node.name);
    writer.U32(node.byteSize);
    if (formatVersion == 2)
        writer.U32(0);
    // Version 3 has neither the index nor the meta flags.
    if (formatVersion != 3)
        writer.U32(index);
    writer.U32(node.typeFlags);
    writer.U32(node.version);
    if (formatVersion != 3)
        writer.U32(node.metaFlags);
    writer.U32(childCount);
    ++index;
    for (size_t i = 0; i < childCount; ++i)
        WriteNested(writer, formatVersion, index);
}

} // namespace GameData
