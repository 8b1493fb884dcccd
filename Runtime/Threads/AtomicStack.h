#pragma once

#include "Runtime/Threads/AtomicNode.h"
#include "Runtime/Threads/CountedPointer.h"

/// Last in, first out, without a lock: for free lists and pools. Any number of threads may call it at once.
///
///     struct Block : AtomicNode { char bytes[512]; };
///     m_FreeBlocks->Push(block);
///     Block* block = static_cast<Block*>(m_FreeBlocks->Pop());
class AtomicStack
{
public:
    /// Forgets all nodes. Call it only while no other thread uses the stack.
    void Clear() { m_Top.Reset(nullptr); }

    bool IsEmpty() const { return !m_Top.Load().pointer; }

    void Push(AtomicNode* node) { PushList(node, node); }

    /// Pushes a chain that is linked from `first`, the new top, to `last`.
    void PushList(AtomicNode* first, AtomicNode* last);

    /// The top node, or null.
    AtomicNode* Pop();

    /// Takes everything at once. Returns the former top, whose links lead to the rest; null when empty.
    AtomicNode* PopAll();

private:
    CountedPointer<AtomicNode> m_Top;
};

/// A stack on a cache line of its own.
AtomicStack* CreateAtomicStack();
void DestroyAtomicStack(AtomicStack* stack); ///< the nodes stay the caller's
