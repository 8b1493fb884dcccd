#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Threads/AtomicQueue.h"
#include "Runtime/Threads/AtomicStack.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>
#include <vector>

namespace
{
struct NumberedNode : AtomicNode
{
    explicit NumberedNode(int number) : number(number) {}
    int number;
};

void RunOnThreads(int count, const std::function<void(int)>& body)
{
    std::vector<std::thread> threads;
    for (int i = 0; i < count; ++i)
        threads.emplace_back(body, i);
    for (std::thread& thread : threads)
        thread.join();
}
} // namespace

TEST(AtomicStack, KeepsChainsInOrder)
{
    AtomicStack* stack = CreateAtomicStack();
    NumberedNode a(0), b(1), c(2), d(3);
    EXPECT_EQ(stack->Pop(), nullptr);
    EXPECT_EQ(stack->PopAll(), nullptr);

    stack->Push(&d);
    a.SetNext(&b);
    b.SetNext(&c);
    stack->PushList(&a, &c);
    EXPECT_EQ(stack->Pop(), &a);
    EXPECT_EQ(stack->PopAll(), &b);
    EXPECT_EQ(b.GetNext(), &c);
    EXPECT_EQ(c.GetNext(), &d);
    EXPECT_EQ(d.GetNext(), nullptr);
    EXPECT_TRUE(stack->IsEmpty());
    DestroyAtomicStack(stack);
}

// Few nodes and many threads: every node comes back at once, which confuses a stack without a change counter.
TEST(AtomicStack, OwnsEachNodeOnce)
{
    constexpr int kNodes = 3, kThreads = 4, kRounds = 20000;
    AtomicStack stack;
    std::vector<NumberedNode*> nodes;
    for (int i = 0; i < kNodes; ++i)
        stack.Push(nodes.emplace_back(new NumberedNode(0)));

    std::atomic<int> popped{0};
    RunOnThreads(kThreads,
                 [&](int)
                 {
                     for (int i = 0; i < kRounds; ++i)
                         if (auto* node = static_cast<NumberedNode*>(stack.Pop()))
                         {
                             ++node->number; // a node with two owners loses counts
                             ++popped;
                             stack.Push(node);
                         }
                 });
    int sum = 0;
    for (NumberedNode* node : nodes)
        sum += node->number, delete node;
    EXPECT_EQ(sum, popped);
}

namespace
{
struct Value
{
    int64_t producer, number;
};

// Producers and consumers recycle a small set of nodes. Nothing may be lost or doubled, and each producer's values must
// stay in order. While a producer has swapped the tail and not yet linked its node, it hides what others enqueued
// behind it; a lone producer hides nothing, so there the queue may never seem empty while a value is in it.
void CheckQueue(int producers)
{
    constexpr int kConsumers = 3, kNodes = 8, kValues = 20000;
    AtomicQueue* queue = CreateAtomicQueue(kMemTest);
    AtomicStack freeNodes;
    for (int i = 0; i < kNodes; ++i)
        freeNodes.Push(NewWithLabel<AtomicQueueNode>(kMemTest));

    std::atomic<int> consumed{0}, falselyEmpty{0}, outOfOrder{0};
    std::atomic<int> certain{0}; // values enqueued for sure that no consumer has spoken for
    std::atomic<int64_t> sum{0};
    const auto produce = [&](int producer)
    {
        for (int number = 1; number <= kValues;)
            if (auto* node = static_cast<AtomicQueueNode*>(freeNodes.Pop()))
            {
                node->SetPayload(Value{producer, number++});
                queue->Enqueue(node);
                ++certain;
            }
            else
                std::this_thread::yield();
    };
    const auto consume = [&]
    {
        std::vector<int64_t> last(producers);
        while (consumed < producers * kValues)
        {
            int available = certain;
            while (available > 0 && !certain.compare_exchange_weak(available, available - 1))
                ;
            if (available <= 0)
            {
                std::this_thread::yield();
                continue;
            }
            AtomicQueueNode* node = queue->Dequeue();
            for (; !node; node = queue->Dequeue())
                falselyEmpty += producers == 1;
            const Value value = node->GetPayload<Value>();
            outOfOrder += value.number <= last[value.producer];
            last[value.producer] = value.number;
            sum += value.number;
            freeNodes.Push(node);
            ++consumed;
        }
    };
    RunOnThreads(producers + kConsumers, [&](int thread) { thread < producers ? produce(thread) : consume(); });

    EXPECT_EQ(falselyEmpty, 0);
    EXPECT_EQ(outOfOrder, 0);
    EXPECT_EQ(sum, int64_t(producers) * kValues * (kValues + 1) / 2);
    EXPECT_TRUE(queue->IsEmpty());

    DestroyAtomicQueue(queue, kMemTest);
    int freed = 0;
    while (AtomicNode* node = freeNodes.Pop())
        DeleteWithLabel(static_cast<AtomicQueueNode*>(node), kMemTest), ++freed;
    EXPECT_EQ(freed, kNodes);
}
} // namespace

TEST(AtomicQueue, KeepsEveryValueInOrder)
{
    CheckQueue(1);
    CheckQueue(3);
}
