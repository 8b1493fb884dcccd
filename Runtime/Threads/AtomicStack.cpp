/*
 * Every change to the stack is one exchange of its top, tried again with the current top until no
 * other thread has come between.
 */
#include "Runtime/Threads/AtomicStack.h"

#include "Runtime/Allocator/Allocate.h"

void AtomicStack::PushList(AtomicNode* first, AtomicNode* last)
{
    CountedPointer<AtomicNode>::Value top = m_Top.Load();
    // The link must be set before the exchange makes the chain visible, and again for each new
    // top.
    do
        last->SetNext(top.pointer);
    while (!m_Top.CompareExchange(top, first));
}

/// A Treiber stack. The count beside the pointer tells a node that went and came back (ABA).
AtomicNode* AtomicStack::Pop()
{
    CountedPointer<AtomicNode>::Value top = m_Top.Load();
    // The link may be stale if another thread has popped this node, but then the count differs and
    // the exchange fails.
    while (top.pointer)
        if (m_Top.CompareExchange(top, top.pointer->GetNext()))
            return top.pointer;
    return nullptr;
}

AtomicNode* AtomicStack::PopAll()
{
    CountedPointer<AtomicNode>::Value top = m_Top.Load();
    while (top.pointer)
        if (m_Top.CompareExchange(top, nullptr))
            return top.pointer;
    return nullptr;
}

AtomicStack* CreateAtomicStack()
{
    constexpr uint64_t kCacheLine = 64;
    // Size and alignment are both a full line, so no other allocation shares it.
    return new (AllocateWithLabel(kCacheLine, kCacheLine, kMemThread)) AtomicStack;
}

void DestroyAtomicStack(AtomicStack* stack)
{
    DeleteWithLabel(stack, kMemThread);
}
