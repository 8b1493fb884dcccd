/*
 * Tries the bounded queue with several threads at once, then sends a datagram from a registered
 * socket to itself over loopback. Requests pass through three steps in each direction: Schedule
 * takes them in, Process carries them out, and Dequeue hands out the results and makes room again.
 * Payloads and remote addresses lie in slices of one registered buffer, so the test places them by
 * offset and looks for them there afterwards.
 */
#include "Stavlex/RegisteredNetwork.h"
#include "Stavlex/BoundedQueue.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>
#include <vector>

// Every entry comes out once, and those of one thread in order. A queue of one slot is the hardest.
TEST(StavlexBoundedQueue, HandsOverEachEntryOnce)
{
    static constexpr uint32_t kThreads = 2, kEntries = 1000;
    for (const uint32_t capacity : {1u, 3u, 64u})
    {
        SCOPED_TRACE(capacity);
        Stavlex_BoundedQueue<uint32_t> queue(capacity);
        std::atomic<uint32_t> taken = 0;
        std::atomic<uint64_t> sum = 0;
        // Packs the thread into the upper 16 bits and the number into the lower, where 1000
        // entries fit: entry 5 of thread 1 is 0x10005.
        const auto add = [&](uint32_t thread)
        {
            for (uint32_t i = 0; i < kEntries; ++i)
                while (!queue.TryAdd(thread << 16 | i))
                    std::this_thread::yield();
        };
        const auto take = [&]
        {
            uint32_t next[kThreads] = {};
            while (taken < kThreads * kEntries)
                if (uint32_t entry; queue.TryTake(entry))
                {
                    // Not an equality, because the other taker may have got the entries between.
                    // One taker may see 0, 3, 4 of a thread, but not 3 before 0.
                    EXPECT_GE(entry & 0xFFFF, next[entry >> 16]);
                    next[entry >> 16] = (entry & 0xFFFF) + 1;
                    sum += entry & 0xFFFF;
                    ++taken;
                }
                else
                    std::this_thread::yield();
        };
        std::vector<std::thread> threads;
        for (uint32_t i = 0; i < kThreads; ++i)
        {
            threads.emplace_back(add, i);
            threads.emplace_back(take);
        }
        for (std::thread& thread : threads)
            thread.join();
        // Each of the two threads adds 0 to 999, which makes 2 * 1000 * 999 / 2 = 999000.
        EXPECT_EQ(sum, uint64_t(kThreads) * kEntries * (kEntries - 1) / 2);
        EXPECT_TRUE(queue.IsEmpty());
    }
    uint32_t entry = 0;
    Stavlex_BoundedQueue<uint32_t> none(0);
    EXPECT_FALSE(none.TryAdd(1) || none.TryTake(entry));
}

TEST(StavlexRegisteredNetwork, CarriesDatagrams)
{
    // Bytes 0-7 take the received data, 33-60 the sender's address, 65-92 the receiver's address,
    // and 100-102 the payload. The odd offsets show that an address slice needs no alignment.
    alignas(8) uint8_t memory[256] = {};
    Stavlex_ErrorState error = {};
    const auto buffer = Stavlex_RegisteredNetwork_Buffer_Register({memory, 256, 1}, &error);
    const auto slice = [&](uint32_t offset, uint32_t size)
    { return Stavlex_RegisteredNetwork_BufferSlice_Create(buffer, offset, size); };

    Stavlex_NetworkAddress address = {};
    // Port 0 lets the system choose, so the real address has to be read back before anything can
    // be sent to it.
    Stavlex_NetworkAddress_Encode(&address, kStavlex_NetworkFamily_IPv4, "127.0.0.1", 0, &error);
    auto* socket = Stavlex_RegisteredNetwork_Socket_UDP_Create(&address, 0, 2, 1, &error);
    Stavlex_RegisteredNetwork_Socket_UDP_GetNetworkAddress(socket, &address, &error);
    ASSERT_FALSE(error);

    // To itself. Nothing has come yet, so the receiving request stays.
    const Stavlex_RegisteredNetwork_Request receive = {
        slice(0, 8), Stavlex_RegisteredNetwork_Endpoint_Create(nullptr, slice(33, 28), &error), 7};
    EXPECT_EQ(Stavlex_RegisteredNetwork_Socket_UDP_ScheduleRecv(socket, &receive, 1, &error), 1u);
    EXPECT_EQ(Stavlex_RegisteredNetwork_Socket_UDP_ProcessRecv(socket, &error), 0u);
    EXPECT_FALSE(Stavlex_RegisteredNetwork_Socket_UDP_WaitForCompletedRecv(socket, 1, &error));

    memcpy(memory + 100, "abc", 3);
    const auto receiver = Stavlex_RegisteredNetwork_Endpoint_Create(&address, slice(65, 28), &error);
    const Stavlex_RegisteredNetwork_Request sends[3] = {
        {slice(100, 3), receiver, 1}, {slice(100, 3), Stavlex_RegisteredNetwork_Endpoint_Empty(), 2}, {}};
    EXPECT_EQ(Stavlex_RegisteredNetwork_Socket_UDP_ScheduleSend(socket, sends, 3, &error), 2u); // there is room for two
    // Each call carries out one request, so two are needed.
    EXPECT_EQ(Stavlex_RegisteredNetwork_Socket_UDP_ProcessSend(socket, &error), 1u);
    EXPECT_EQ(Stavlex_RegisteredNetwork_Socket_UDP_ProcessSend(socket, &error), 1u);
    Stavlex_RegisteredNetwork_CompletionResult results[3] = {};
    EXPECT_EQ(Stavlex_RegisteredNetwork_Socket_UDP_DequeueSend(socket, results, 3, &error), 2u);
    EXPECT_EQ(results[0].status, 1u);
    EXPECT_EQ(results[0].bytesTransferred, 3u);
    EXPECT_EQ(results[1].status, 0u); // to nobody
    EXPECT_EQ(results[1].userdata, 2u);
    // Dequeuing has made room again. Nothing processes this request, so it is still waiting when
    // the socket closes.
    EXPECT_EQ(Stavlex_RegisteredNetwork_Socket_UDP_ScheduleSend(socket, sends, 1, &error), 1u);

    const auto receiveSoon = [&]
    {
        while (!Stavlex_RegisteredNetwork_Socket_UDP_ProcessRecv(socket, &error))
            std::this_thread::yield();
    };
    // The wait below has to end through a ProcessRecv made by another thread.
    std::thread other(receiveSoon);
    EXPECT_TRUE(Stavlex_RegisteredNetwork_Socket_UDP_WaitForCompletedRecv(socket, 10000, &error));
    other.join();
    EXPECT_EQ(Stavlex_RegisteredNetwork_Socket_UDP_DequeueRecv(socket, results, 3, &error), 1u);
    EXPECT_EQ(results[0].bytesTransferred, 3u);
    EXPECT_EQ(results[0].userdata, 7u);
    // The fourth byte is the zero the memory began with, so nothing was written past the three.
    EXPECT_EQ(memcmp(memory, "abc", 4), 0);
    Stavlex_NetworkAddress sender;
    Stavlex_RegisteredNetwork_Endpoint_GetNetworkAddress(receive.remote, &sender, &error);
    EXPECT_EQ(memcmp(&sender, &address, sizeof(sender)), 0);
    EXPECT_FALSE(error);
    Stavlex_RegisteredNetwork_Socket_UDP_Close(socket);

    EXPECT_EQ(Stavlex_RegisteredNetwork_Socket_UDP_Create(&address, 0, 0, 0, &error), nullptr);
    EXPECT_EQ(error.code, Stavlex_ErrorCode::InvalidArgument);
    error = {};
    // One byte short of the 28 used above.
    Stavlex_RegisteredNetwork_Endpoint_Create(&address, slice(0, 27), &error);
    EXPECT_EQ(error.code, Stavlex_ErrorCode::InvalidBufferSize);
}
