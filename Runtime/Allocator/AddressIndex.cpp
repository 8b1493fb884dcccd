/*
 * Keeps a set of addresses as a tree that grows and shrinks with it. Five levels of nodes each
 * take 7 bits of a 48-bit address from the top, and a leaf has one bit for each of the 512
 * multiples of 16 in 8 KiB. Add makes what is missing on its way down, and Remove frees what has
 * become empty on its way up.
 */
#include "Runtime/Allocator/AddressIndex.h"

#include "Runtime/Allocator/LowLevelMemory.h"

bool AddressIndex::Add(const void* address)
{
    return Add(m_Root, 0, reinterpret_cast<uint64_t>(address));
}

bool AddressIndex::Contains(const void* pointer) const
{
    const uint64_t address = reinterpret_cast<uint64_t>(pointer);
    // Lookups ignore these bits, so without the test such a pointer could pass for another address
    // that is in the set.
    if (address >> kAddressBits || address % (1 << kAlignmentBits) != 0)
        return false;
    void* place = m_Root;
    for (int level = 0; place && level < kDepth; ++level)
        place = static_cast<Node*>(place)->children[GetChild(address, level)];
    return place && (GetWord(*static_cast<Leaf*>(place), address) & GetBit(address));
}

bool AddressIndex::Add(void*& place, int level, uint64_t address)
{
    if (!place)
    {
        place = LowLevelCallocate(1, GetSize(level));
        if (!place)
            return false;
        m_Bytes += GetSize(level);
    }
    if (level == kDepth)
    {
        Leaf& leaf = *static_cast<Leaf*>(place);
        GetWord(leaf, address) |= GetBit(address);
        // This counts even if the bit was set before, so an address must be added only once until
        // it is removed.
        ++leaf.count;
        return true;
    }
    Node& node = *static_cast<Node*>(place);
    if (Add(node.children[GetChild(address, level)], level + 1, address))
    {
        ++node.count;
        return true;
    }
    // Only a node that this call has made can be empty here, so a failed Add leaves the tree as it
    // was.
    if (node.count == 0)
        Free(place, level);
    return false;
}

void AddressIndex::Remove(void*& place, int level, uint64_t address)
{
    uint64_t count;
    if (level == kDepth)
    {
        Leaf& leaf = *static_cast<Leaf*>(place);
        GetWord(leaf, address) &= ~GetBit(address);
        count = --leaf.count;
    }
    else
    {
        Node& node = *static_cast<Node*>(place);
        Remove(node.children[GetChild(address, level)], level + 1, address);
        count = --node.count;
    }
    // `place` is the parent's own entry, which Free sets to null before the parent counts down.
    if (count == 0)
        Free(place, level);
}

void AddressIndex::Free(void*& place, int level)
{
    LowLevelFree(place, GetSize(level));
    m_Bytes -= GetSize(level);
    place = nullptr;
}

void AddressIndex::Destroy(void*& place, int level)
{
    if (!place)
        return;
    if (level < kDepth)
        for (void*& child : static_cast<Node*>(place)->children)
            Destroy(child, level + 1);
    Free(place, level);
}
