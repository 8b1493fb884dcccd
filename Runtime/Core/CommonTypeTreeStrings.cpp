/*
 * Holds the single copy of the common type tree names and finds a name in it by hash. The table is
 * built at compile time and stores offsets, not pointers, so lookups work before any constructor
 * has run. InternTypeTreeString tries the pointer first and the table second.
 */
#include "Runtime/Core/CommonTypeTreeStrings.h"

#include "Runtime/Core/Hash.h"

const char CommonTypeTreeStrings[] = COMMON_TYPE_TREE_STRINGS;

namespace
{
/// The offsets of all names by their hash, made by the compiler.
class NameTable
{
public:
    constexpr NameTable()
    {
        for (uint16_t& slot : m_Slots)
            slot = kFree;
        // Reads the macro, since the array above can't be used in a constant expression.
        const char* text = COMMON_TYPE_TREE_STRINGS;
        for (size_t offset = 0; offset < kCommonTypeTreeStringsSize; offset += __builtin_strlen(text + offset) + 1)
        {
            uint32_t slot = core::HashFnv1a(text + offset) % kSlots;
            // Collisions move to the next slot. The names fill fewer than half of the slots, so
            // this search and the one in Find always reach a free one.
            while (m_Slots[slot] != kFree)
                slot = (slot + 1) % kSlots;
            m_Slots[slot] = offset;
        }
    }

    const char* Find(core::string_ref text) const
    {
        for (uint32_t slot = core::HashFnv1a(text) % kSlots; m_Slots[slot] != kFree; slot = (slot + 1) % kSlots)
            if (text == CommonTypeTreeStrings + m_Slots[slot])
                return CommonTypeTreeStrings + m_Slots[slot];
        return nullptr;
    }

private:
    static constexpr uint32_t kSlots = 256;
    static constexpr uint16_t kFree = 0xFFFF;
    uint16_t m_Slots[kSlots];
};

constexpr NameTable kNames;
} // namespace

const char* InternTypeTreeString(core::string_ref text)
{
    if (!text.data())
        return nullptr;
    // A view may end before the name does.
    const bool isName = IsCommonTypeTreeString(text.data()) && text.data()[text.size()] == '\0';
    // A view of just "Texture" within "Texture2D" fails the test for the terminator and gets the
    // separate entry "Texture" from the table.
    return isName ? text.data() : kNames.Find(text);
}
