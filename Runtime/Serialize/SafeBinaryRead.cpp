#include "Runtime/Serialize/SafeBinaryRead.h"

#include "Runtime/Core/CommonTypeTreeStrings.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/AllowNameConversion.h"

#include <cstring>

namespace
{
/// Common names are one copy each, so that most names are told apart by their pointers.
bool IsSameName(const char* a, const char* b)
{
    if (a == b)
        return true;
    if (!a || !b || (IsCommonTypeTreeString(a) && IsCommonTypeTreeString(b)))
        return false;
    return strcmp(a, b) == 0;
}

uint64_t Aligned(uint64_t position)
{
    return (position + 3) & ~uint64_t(3);
}

bool IsBlock(const TypeTreeNode& node)
{
    return node.m_ByteSize >= 0 && !(node.m_MetaFlag & (kMetaAligned | kMetaAlignedInside));
}

bool IsManagedReferenceName(const char* typeName)
{
    return strcmp(typeName, "managedReference") == 0 || strcmp(typeName, "managedRefArrayItem") == 0;
}
} // namespace

SafeBinaryRead::SafeBinaryRead(uint64_t flags, TypeTreeIterator storedRoot, uint64_t position)
    : TransferBase(flags), m_Root(storedRoot), m_RootPosition(position)
{
    m_Fields.reserve(64);
    m_Arrays.reserve(64);
}

void SafeBinaryRead::Push(TypeTreeIterator node, const char* typeName, uint64_t position)
{
    m_Fields.push_back({node, typeName, position, 1, node.Children(), position});
}

SafeBinaryRead::Match SafeBinaryRead::BeginTransfer(const char* name, const char* typeName, Converter* converter,
                                                    bool acceptOtherType)
{
    if (converter)
        *converter = nullptr;
    m_DidRead = false;

    if (m_Fields.empty())
    {
        if (!IsSameName(m_Root.Name(), name))
            LogError("SafeBinaryRead::BeginTransfer name mismatch, name='%s' oldBaseTypeName='%s'", name,
                     m_Root.Name());
        Push(m_Root, typeName, m_RootPosition);
        return kFound;
    }

    TypeTreeIterator child;
    uint64_t position;
    if (!FindChild(name, child, position))
        return kNotFound;
    Top().cursor = child;
    Top().cursorPosition = position;

    const bool isElement = Top().node.IsArray() && child != Top().node.Children();
    if (isElement && !m_Arrays.empty())
        position = GetElementPosition(child, position);
    Push(child, typeName, position);

    const TypeTreeNode& node = child.GetNode();
    if (!acceptOtherType && !IsSameName(child.Type(), typeName))
    {
        if (converter && typeName)
            *converter = FindConverter(child.Type(), typeName);
        return kOtherType;
    }
    if (typeName && IsManagedReferenceName(typeName) != bool(node.m_TypeFlags & kTypeTreeManagedReference))
        return kOtherType;
    return IsBlock(node) ? kFoundAsBlock : kFound;
}

void SafeBinaryRead::EndTransfer()
{
    m_Fields.pop_back();
    m_DidRead = true;
}

bool SafeBinaryRead::FindChild(const char* name, TypeTreeIterator& child, uint64_t& position)
{
    const auto skip = [&]
    {
        uint32_t stopMask = kTypeTreeReferences;
        SkipField(child, position, stopMask);
        child = child.Next();
    };

    // Most routines ask in stored order: go on behind the last one found.
    const Field& parent = Top();
    for (child = parent.cursor, position = parent.cursorPosition; child; skip())
        if (IsSameName(child.Name(), name))
            return true;
    for (child = parent.node.Children(), position = parent.position; child; skip())
        if (IsSameName(child.Name(), name) || IsOldFieldName(parent.typeName, name, child.Name()))
            return true;
    return false;
}

uint64_t SafeBinaryRead::GetElementPosition(TypeTreeIterator element, uint64_t firstPosition)
{
    Array& array = m_Arrays.back();
    const uint32_t wanted = array.index++;
    if (IsBlock(element.GetNode()))
        return firstPosition + uint64_t(wanted) * element->m_ByteSize;

    const bool isCacheOfUse = array.cachedIndex <= wanted;
    uint64_t position = isCacheOfUse ? array.cachedPosition : firstPosition;
    uint32_t stopMask = 0;
    for (uint32_t i = isCacheOfUse ? array.cachedIndex : 0; i < wanted && !m_Reader.IsOutOfBounds(); ++i)
        SkipField(element, position, stopMask);
    array.cachedIndex = wanted;
    array.cachedPosition = position;
    return position;
}

void SafeBinaryRead::SkipField(TypeTreeIterator node, uint64_t& position, uint32_t& stopMask)
{
    const TypeTreeNode& stored = node.GetNode();
    if (stored.m_ByteSize >= 0 && !(stored.m_MetaFlag & kMetaAlignedInside))
    {
        position += stored.m_ByteSize;
    }
    else if (node.IsArray())
    {
        int32_t count;
        m_Reader.SetPosition(position);
        m_Reader.Read(count);
        count = HasFlag(kTransferSwapBytes) ? SwapBytes(count) : count;
        position += sizeof(count);

        const TypeTreeIterator size = node.Children();
        const TypeTreeIterator element = size ? size.Next() : size;
        if (!element || count <= 0)
            count = 0;
        else if (IsBlock(element.GetNode()))
            position += uint64_t(count) * element->m_ByteSize;
        else
            // A lying count ends with the data.
            for (int32_t i = 0; i < count && position <= m_Reader.GetWindowEnd(); ++i)
            {
                const bool mayStop = stopMask != 0;
                const uint64_t start = position;
                SkipField(element, position, stopMask);
                if (mayStop && stopMask == 0)
                    return;
                if (position == start)
                    break; // elements without data
            }
    }
    else
    {
        if (stopMask & stored.m_TypeFlags)
        {
            stopMask = 0;
            return;
        }
        for (TypeTreeIterator child = node.Children(); child; child = child.Next())
        {
            const bool mayStop = stopMask != 0;
            SkipField(child, position, stopMask);
            if (mayStop && stopMask == 0)
                return;
        }
    }
    if (stored.m_MetaFlag & kMetaAligned)
        position = Aligned(position);
}

bool SafeBinaryRead::BeginArrayTransfer(const char* name, const char* typeName, int32_t& count)
{
    if (BeginTransfer(name, typeName) == kNotFound)
        return false;
    Transfer(count, "size");
    m_Arrays.emplace_back();
    return true;
}

void SafeBinaryRead::EndArrayTransfer()
{
    m_Arrays.pop_back();
    EndTransfer();
}

bool SafeBinaryRead::CheckStoredCount(int32_t count, uint64_t smallestElement)
{
    m_Reader.SetPosition(Top().position);
    return m_Reader.CheckCount(count, smallestElement);
}

/// Moves the open field to another element of its array.
void SafeBinaryRead::PlaceElement(uint64_t position)
{
    Field& element = Top();
    element.position = element.cursorPosition = position;
    element.cursor = element.node.Children();
}

void SafeBinaryRead::TransferStringData(core::string& data)
{
    int32_t count = 0;
    if (!BeginArrayTransfer("Array", "Array", count))
        return;
    data.clear();
    const uint64_t position = Top().position + sizeof(count);
    m_Reader.SetPosition(position);
    if (m_Reader.CheckCount(count, 1))
    {
        data.resize(count);
        m_Reader.Read(data.data(), count);
    }
    EndArrayTransfer();
}

void SafeBinaryRead::TransferTypelessData(uint32_t& size, const char* name, uint32_t)
{
    size = 0;
    int32_t count = 0;
    if (!BeginArrayTransfer(name, "TypelessData", count))
        return;
    m_Reader.SetPosition(Top().position + sizeof(count)); // where the bytes will be read
    if (m_Reader.CheckCount(count, 1))
        size = count;
    EndArrayTransfer();
}

void SafeBinaryRead::TransferTypelessDataData(uint32_t size, void* data)
{
    if (size != 0 && data)
        m_Reader.Read(data, size);
}
