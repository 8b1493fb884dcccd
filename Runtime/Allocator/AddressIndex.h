#pragma once

#include <cstdint>

/// A set of addresses, multiples of 16, for allocators that hand out memory which the page registry does not know. A
/// few steps tell whether any address is in it. Its owner locks it.
class AddressIndex
{
public:
    AddressIndex() = default;
    AddressIndex(const AddressIndex&) = delete;
    AddressIndex& operator=(const AddressIndex&) = delete;
    ~AddressIndex() { Destroy(m_Root, 0); }

    /// Returns false when the set cannot grow for lack of memory.
    bool Add(const void* address);
    /// Removes an address, which must be there.
    void Remove(const void* address) { Remove(m_Root, 0, reinterpret_cast<uint64_t>(address)); }
    bool Contains(const void* address) const;

    /// How many bytes the index itself takes.
    uint64_t GetBytes() const { return m_Bytes; }

private:
    static constexpr int kDepth = 5; // below lie the leaves
    static constexpr int kChildBits = 7;
    static constexpr int kLeafBits = 9;
    static constexpr int kAlignmentBits = 4;
    static constexpr int kAddressBits = kDepth * kChildBits + kLeafBits + kAlignmentBits;

    struct Node
    {
        uint64_t count; // of used entries in `children`
        void* children[1 << kChildBits];
    };
    struct Leaf
    {
        uint64_t count;
        uint64_t bits[(1 << kLeafBits) / 64];
    };

    static uint64_t GetSize(int level) { return level == kDepth ? sizeof(Leaf) : sizeof(Node); }
    static uint32_t GetChild(uint64_t address, int level)
    {
        return uint32_t(address >> (kAddressBits - kChildBits * (level + 1))) % (1 << kChildBits);
    }
    static uint64_t& GetWord(Leaf& leaf, uint64_t address)
    {
        return leaf.bits[(address >> (kAlignmentBits + 6)) % (sizeof(leaf.bits) / sizeof(leaf.bits[0]))];
    }
    static uint64_t GetBit(uint64_t address) { return uint64_t(1) << ((address >> kAlignmentBits) % 64); }

    bool Add(void*& place, int level, uint64_t address);
    void Remove(void*& place, int level, uint64_t address);
    void Free(void*& place, int level);
    void Destroy(void*& place, int level);

    void* m_Root = nullptr;
    uint64_t m_Bytes = 0;
};
