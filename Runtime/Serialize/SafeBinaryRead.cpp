/*
 * Reads fields by walking the type tree that was stored with the data. m_Fields is the stack of
 * open fields and m_Arrays that of open sequences: Find searches the innermost field, Open pushes
 * what was found and EndTransfer pops it, so calls must nest. The length of a sequence is known
 * only from its data, so positions are gained by skipping forwards, and fields and arrays remember
 * the last place to keep the way short. Skipping can move the reader, so its position has to be
 * set again before a value is read.
 */
#include "Runtime/Serialize/SafeBinaryRead.h"

#include "Runtime/Core/CommonTypeTreeStrings.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Serialize/AllowNameConversion.h"

#include <cstring>

namespace
{
/// Most names differ in their first letter, or are the same common copy.
inline bool IsSameName(const char* a, const char* b)
{
    return a == b || (a && b && *a == *b && strcmp(a, b) == 0);
}

/// Searches a node and its later siblings.
TypeTreeIterator FindName(TypeTreeIterator node, const char* name)
{
    while (node && !IsSameName(node.Name(), name))
        node = node.Next();
    return node;
}

bool IsBlock(const TypeTreeNode& node)
{
    // A fixed size is not enough: a 5-byte element with padding behind it can take up 8 bytes, and
    // then the place of the n-th element cannot be had by multiplying.
    return node.m_ByteSize >= 0 && !(node.m_MetaFlag & (kMetaAligned | kMetaAlignedInside));
}

bool IsManagedReferenceName(const char* typeName)
{
    return *typeName == 'm' &&
           (strcmp(typeName, "managedReference") == 0 || strcmp(typeName, "managedRefArrayItem") == 0);
}

SafeBinaryRead::Match MatchType(TypeTreeIterator stored, const char* typeName, bool acceptOtherType)
{
    if (!acceptOtherType && !IsSameName(stored.Type(), typeName))
        return SafeBinaryRead::kOtherType;
    // An id in place of the object, or the other way round.
    if (typeName && IsManagedReferenceName(typeName) != bool(stored->m_TypeFlags & kTypeTreeManagedReference))
        return SafeBinaryRead::kOtherType;
    return IsBlock(stored.GetNode()) ? SafeBinaryRead::kFoundAsBlock : SafeBinaryRead::kFound;
}
} // namespace

SafeBinaryRead::SafeBinaryRead(uint64_t flags, TypeTreeIterator storedRoot, uint64_t position)
    : TransferBase(flags), m_Root(storedRoot), m_RootPosition(position)
{
    // Up to 64 open levels fit without growing the stack.
    m_Fields.reserve(64);
    m_Arrays.reserve(64);
}

inline TypeTreeIterator SafeBinaryRead::FindField(const char* name)
{
    const Field& parent = Top();
    TypeTreeIterator child = FindName(parent.cursor, name); // most routines ask in stored order
    // A routine that asks out of order starts over at the first child. Old names come last, so
    // that a stored field with the present name wins.
    if (!child)
        child = FindName(parent.node.Children(), name);
    if (!child)
        for (child = parent.node.Children(); child && !IsOldFieldName(parent.typeName, name, child.Name());)
            child = child.Next();
    return child;
}

/// Finds where a child of the open field lies.
inline uint64_t SafeBinaryRead::MoveCursor(TypeTreeIterator child)
{
    Field& parent = Top();
    // Positions are only gained going forwards, so an earlier child means walking again from the
    // start of the parent.
    if (parent.cursor.GetIndex() > child.GetIndex())
    {
        parent.cursor = parent.node.Children();
        parent.cursorPosition = parent.position;
    }
    for (; parent.cursor != child; parent.cursor = parent.cursor.Next())
    {
        // Set anew for each sibling, because SkipField clears the mask when it stops.
        uint32_t stopMask = kTypeTreeReferences;
        if (IsBlock(parent.cursor.GetNode()))
            parent.cursorPosition += parent.cursor->m_ByteSize;
        else
            SkipField(parent.cursor, parent.cursorPosition, stopMask);
    }
    return parent.cursorPosition;
}

/// Finds the stored field that a routine means, among those in the open one.
SafeBinaryRead::StoredField SafeBinaryRead::Find(const char* name, const char* typeName, bool acceptOtherType)
{
    // Stays false when nothing is found, which is what DidReadLastField then reports.
    m_DidRead = false;
    if (m_Fields.empty())
    {
        // The root has no parent to be searched in. A wrong name is logged, but the root is still
        // returned, and its type is not compared.
        if (!IsSameName(m_Root.Name(), name))
            LogError("SafeBinaryRead::BeginTransfer name mismatch, name='%s' oldBaseTypeName='%s'", name,
                     m_Root.Name());
        return {m_Root, m_RootPosition, kFound, false};
    }

    const TypeTreeIterator child = FindField(name);
    if (!child)
        return {};
    uint64_t position = MoveCursor(child);
    // The first child of an array is its count, the next one its element. For an array at 100,
    // MoveCursor gives 104, the place of element 0, and GetElementPosition goes on from there.
    const bool isElement = Top().node.IsArray() && child != Top().node.Children() && !m_Arrays.empty();
    if (isElement)
        position = GetElementPosition(child, position);
    return {child, position, MatchType(child, typeName, acceptOtherType),
            isElement && !IsBlock(child.GetNode()) && !child.IsArray()};
}

void SafeBinaryRead::Open(const StoredField& stored, const char* typeName)
{
    Field& field = m_Fields.emplace_back();
    field.node = stored.node;
    field.typeName = typeName;
    field.position = stored.position;
    field.cursor = stored.node.Children();
    field.cursorPosition = stored.position;
    // Counts as version 1 until the routine calls SetVersion.
    field.requestedVersion = 1;
    field.isStructElement = stored.isStructElement;
}

void SafeBinaryRead::EndTransfer()
{
    const Field& field = Top();
    if (field.isStructElement)
    {
        // This is where the last child found begins, not where it ends, so the next lookup has to
        // skip that child as well.
        m_Arrays.back().lastChild = field.cursor;
        m_Arrays.back().lastChildPosition = field.cursorPosition;
    }
    m_Fields.pop_back();
    m_DidRead = true;
}

uint64_t SafeBinaryRead::GetElementPosition(TypeTreeIterator element, uint64_t firstPosition)
{
    Array& array = m_Arrays.back();
    // Each lookup of an element moves on by one, even when nothing is read from it. TransferArray
    // therefore sets the index back after its trial lookup.
    const uint32_t wanted = array.index++;
    // With elements of 12 bytes from 104 on, index 2 lies at 104 + 2 * 12 = 128.
    if (IsBlock(element.GetNode()))
        return firstPosition + uint64_t(wanted) * element->m_ByteSize;

    uint32_t index = 0;
    uint64_t position = firstPosition;
    // lastIndex begins at the highest value, so the first lookup walks from element 0, as does one
    // that goes back.
    if (array.lastIndex <= wanted)
    {
        index = array.lastIndex;
        position = array.lastPosition;
        if (index < wanted && array.lastChild)
        {
            // Going from element 3 to 4, only the fields from the last one found in element 3 are
            // skipped, not the whole element again.
            position = array.lastChildPosition;
            SkipChildren(element, array.lastChild, position);
            ++index;
        }
    }
    uint32_t stopMask = 0;
    for (; index < wanted && position <= m_Reader.GetWindowEnd(); ++index)
        SkipField(element, position, stopMask);
    array.lastIndex = wanted;
    array.lastPosition = position;
    // The child belonged to the element before. EndTransfer sets it again when a struct element
    // closes.
    array.lastChild = TypeTreeIterator();
    return position;
}

/// Moves the position from a child to the end of the field that holds it.
void SafeBinaryRead::SkipChildren(TypeTreeIterator field, TypeTreeIterator child, uint64_t& position)
{
    uint32_t stopMask = 0;
    for (; child; child = child.Next())
        SkipField(child, position, stopMask);
    // The walk began inside the field, so the padding behind the field itself must be added here.
    if (field->m_MetaFlag & kMetaAligned)
        position = RoundUp(position, 4);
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
        // With no element type, or a count of zero or less, the array takes up just its count and
        // any padding.
        if (!element || count <= 0)
            count = 0;
        else if (IsBlock(element.GetNode()))
            position += uint64_t(count) * element->m_ByteSize;
        else
            // A lying count ends with the data.
            for (int32_t i = 0; i < count && position <= m_Reader.GetWindowEnd(); ++i)
            {
                // A mask that was set and is now zero tells that a node inside has stopped the
                // walk. The position must stay at that node, so the return also leaves out the
                // padding below.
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
        // Stops at the start of this node. The branches above do not test their own flags, so a
        // field of fixed size never stops the walk.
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
    // An array at 100 with five 1-byte elements ends at 100 + 4 + 5 = 109, or at 112 with padding.
    if (stored.m_MetaFlag & kMetaAligned)
        position = RoundUp(position, 4);
}

bool SafeBinaryRead::BeginArrayTransfer(const char* name, const char* typeName, int32_t& count)
{
    if (BeginTransfer(name, typeName) == kNotFound)
        return false;
    // The usual form is read directly; anything else takes the full lookup by name, with
    // converters.
    if (!ReadCount(Top().node, count))
        Transfer(count, "size");
    m_Arrays.emplace_back();
    return true;
}

/// The count of an array that begins where the open field does. Returns false when it is not stored as usual.
bool SafeBinaryRead::ReadCount(TypeTreeIterator array, int32_t& count)
{
    const TypeTreeIterator size = array.Children();
    if (!size || !IsSameName(size.Name(), CommonTypeTreeString("size")) ||
        !IsSameName(size.Type(), CommonTypeTreeString("int")))
        return false;
    count = ReadValue<int32_t>();
    return true;
}

void SafeBinaryRead::EndArrayTransfer()
{
    // The array goes first: if the closing field is itself an element of an outer array,
    // EndTransfer must find that outer array on top to note its place there.
    m_Arrays.pop_back();
    EndTransfer();
}

uint32_t SafeBinaryRead::CheckElementCount(int32_t count)
{
    const TypeTreeIterator size = Top().node.Children();
    const TypeTreeIterator element = size ? size.Next() : size;
    // Elements of variable size are taken as one byte each: 100 elements of 12 bytes are checked
    // as 1200 bytes, 100 strings as 100.
    const uint64_t smallestElement = !element ? 1 : element->m_ByteSize >= 0 ? uint64_t(element->m_ByteSize) : 1;
    return CheckStoredCount(count, smallestElement) ? uint32_t(count) : 0;
}

bool SafeBinaryRead::CheckStoredCount(int32_t count, uint64_t smallestElement)
{
    // The check counts from where the reader stands, and earlier lookups may have moved it.
    m_Reader.SetPosition(Top().position);
    return m_Reader.CheckCount(count, smallestElement);
}

/// Moves the open field to another element of its array.
void SafeBinaryRead::PlaceElement(uint64_t position)
{
    Field& element = Top();
    // The node stays, as all elements share it; only the place changes, and the search for
    // children starts over.
    element.position = element.cursorPosition = position;
    element.cursor = element.node.Children();
}

void SafeBinaryRead::TransferStringData(core::string& data)
{
    // Strings are everywhere: their one child is not looked up by its name.
    const TypeTreeIterator array = Top().node.Children();
    int32_t count;
    // Without a count in the usual form the string keeps its value. With one that fails the check
    // below it ends up empty.
    if (!array || !array.IsArray() || !ReadCount(array, count))
        return;
    data.clear();
    if (m_Reader.CheckCount(count, 1)) // the reader stands behind the count
    {
        data.resize(count);
        m_Reader.Read(data.data(), count);
    }
}

void SafeBinaryRead::TransferTypelessData(uint32_t& size, const char* name, uint32_t)
{
    size = 0;
    int32_t count = 0;
    if (!BeginArrayTransfer(name, "TypelessData", count))
        return;
    // TransferTypelessDataData reads from wherever the reader stands, so no other read or lookup
    // may come between the two calls. Closing the array does not move the reader.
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
